// ln x and log10 x, double precision. x = 2^e m with m in [1, 2). c is close to 1/m and has few bits, so that
// r = mc - 1 is exact and small; log x = e log 2 - log c + log(1 + r). HA carries all three in two parts.
//
// Worst errors found (EP: of the result):
//   ln      HA 0.617 ulp at 0x1.e1e372d6c0c7ep-1, LA 3.27 at 0x1.040686db57e89p+0, EP 2^-30.8
//   log10   HA 0.604 ulp at 0x1.0127357077693p+0, LA 1.95 at 0x1.f0308822b3d2bp-1, EP 2^-31.6
#include "logarithm.inc"
#include "vm/frame/exports.hpp"
#include "vm/numerics/logarithm.hpp"
#include "simd/polynomial.hpp"

namespace vm {
namespace {
/// c, in [1/2, 1], has `Bits` bits behind the point, and `index` is c - 1/2 in units of the last one. Where c < 3/4, k
/// is e + 1 and stands before -log 2c: so near x = 1 both vanish and nothing cancels.
template <int Bits>
struct Reduced {
  Vec<double> k, r;
  Vec<std::uint64_t> index;

  explicit Reduced(Vec<double> x) {
    using V = Vec<double>;
    const V m = significandOfPositive<_MM_MANT_NORM_1_2>(x), c = integral<nearestEven, Bits>(reciprocalEstimate(m));
    constexpr std::uint64_t half = 1ull << 51;  // added to c, it makes -1 the exponent below 3/4 and 0 from there on
    k = exponent(x) - exponent(V(bits(c) + V::Bits(half)));
    r = fms(m, c, 1.0);
    index = bits(c) >> (53 - Bits);
  }
};

/// The vector code makes an infinity of numbers whose logarithm is one, and a NaN of negative ones.
struct Logarithm {
  using V = Vec<double>;
  template <Compare C>
  static V::Mask notFinite(V y) {
    return notLess<C>(abs(y), double(INFINITY));
  }
  V::Mask settle(V x, V&, V::Mask special) const { return special & isAny<withoutLogarithm>(x); }
  int special(double x, double& y) const { return logarithmOfSpecial(x, y); }
};

template <Accuracy A>
struct Ln : Unary<double, "vdLn">, Logarithm {
  using V = Vec<double>;
  static constexpr int vectors = 4, stridedVectors = A == EP ? 2 : 4;

  template <Compare C>
  Mask core(V x, V& y) const {
    const auto [k, r, index] = Reduced<4>(x);
    if constexpr (A == HA) {
      constexpr double ln2High = 0x1.62e42fefap-1, ln2Low = 0x1.cf79abc9ep-40;
      const V p = polynomial(r, -0x1.0000000000008p-1, 0x1.555555555558p-2, -0x1.ffffffffda662p-3, 0x1.9999999959ea2p-3,
                             -0x1.55555626f41e5p-3, 0x1.24924a36e51ffp-3, -0x1.fffc466af551dp-4, 0x1.c718497bdd31fp-4,
                             -0x1.9d4d94c6a34bdp-4, 0x1.7811843796acap-4);
      const V high = fma(k, ln2High, lookup(load(lnHigh8), index)), low = fma(k, ln2Low, lookup(load(lnLow8), index));
      const V sum = high + r, lost = r - (sum - high);
      y = sum + (fma(p, r * r, lost) + low);
      return notFinite<C>(sum);
    } else {
      V p;
      if constexpr (A == LA)
        p = polynomial(r, -0x1.0000000000007p-1, 0x1.555555554c04ap-2, -0x1.ffffffffdc42cp-3, 0x1.99999a2dfbb47p-3,
                       -0x1.5555562046f41p-3, 0x1.2490abaa89cdep-3, -0x1.fffc5826cf903p-4, 0x1.cac8227f9f69ep-4,
                       -0x1.9d45bafa806c9p-4);
      else
        p = polynomial(r, -0x1.00000006661efp-1, 0x1.555502024aab1p-2, -0x1.ffff289b15435p-3, 0x1.9b53be7ead47dp-3,
                       -0x1.570fad80a4b64p-3);
      y = fma(k, 0x1.62e42fefa39efp-1, lookup(load(ln8), index)) + fma(p, r * r, r);
      return notFinite<C>(y);
    }
  }

  /// In HA a signalling NaN raises the invalid flag wherever it stands, as in single precision.
  Mask settle(V x, V&, Mask special) const {
    return special & isAny<withoutLogarithm | (A == HA ? SignallingNaN : 0)>(x);
  }
};

template <Accuracy A>
struct Log10 : Unary<double, "vdLog10">, Logarithm {
  using V = Vec<double>;
  static constexpr int vectors = 4, stridedVectors = A == HA ? 4 : 2;

  template <Compare C>
  Mask core(V x, V& y) const {
    const auto [k, r, index] = Reduced<5>(x);
    const auto table = [&](const double(&t)[16]) { return lookup(load(t), load(t + 8), index); };
    // log(1 + r) / r, less what is missing from c1
    const auto p = [&](double c1) {
      if constexpr (A == EP)
        return polynomial(r, c1, -0x1.bcb7ae66a7f64p-3, 0x1.287a6fb3f50d4p-3, -0x1.bd14c6bf32947p-4,
                          0x1.6435e178fb651p-4);
      else
        return polynomial(r, c1, -0x1.bcb7b1526e4dbp-3, 0x1.287a7636f428cp-3, -0x1.bcb7b153c06a3p-4,
                          0x1.63c62777f27d9p-4, -0x1.287a63464dc8p-4, 0x1.fc3f6f38b58a2p-5, -0x1.bd80d96029814p-5,
                          0x1.8c2d82848037p-5);
    };
    if constexpr (A == HA) {
      constexpr double log2High = 0x1.34413509fp-2, log2Low = 0x1.e7fbcc47c4acdp-40;
      constexpr double logEHigh = 0x1.bcb7b1526e50ep-2, logELow = 0x1.9a5fdaaf11825p-57;
      const V high = fma(k, log2High, table(logHigh16)), low = fma(k, log2Low, table(logLow16));
      const V sum = fma(r, logEHigh, high), lost = fms(r, logEHigh, sum - high);
      y = sum + fma(p(logELow), r, low + lost);
      return notFinite<C>(sum);
    } else {
      constexpr double log2 = 0x1.34413509f79ffp-2, logE = A == LA ? 0x1.bcb7b1526e50ep-2 : 0x1.bcb7b1527e69p-2;
      y = fma(k, log2, fma(p(logE), r, table(log16)));
      return notFinite<C>(y);
    }
  }
};
}  // namespace
}  // namespace vm

EXPORT_UNARY(d, Ln, Z0LAynn, vm::Ln<vm::LA>)
EXPORT_UNARY(d, Ln, Z0HAynn, vm::Ln<vm::HA>)
EXPORT_UNARY(d, Ln, Z0EPnnn, vm::Ln<vm::EP>)
EXPORT_UNARY(d, Log10, Z0LAynn, vm::Log10<vm::LA>)
EXPORT_UNARY(d, Log10, Z0HAynn, vm::Log10<vm::HA>)
EXPORT_UNARY(d, Log10, Z0EPnnn, vm::Log10<vm::EP>)

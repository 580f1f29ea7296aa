// ln x and log10 x, double precision. x = 2^e m with m in [1, 2). c is close to 1/m and has few bits, so that
// r = mc - 1 is exact and small; log x = e log 2 - log c + log(1 + r). HA carries all three in two parts.
//
// Worst errors found (EP: of the result):
//   ln      HA 0.617 ulp at 0x1.e1e372d6c0c7ep-1, LA 3.27 at 0x1.040686db57e89p+0, EP 2^-30.8
//   log10   HA 0.604 ulp at 0x1.0127357077693p+0, LA 1.95 at 0x1.f0308822b3d2bp-1, EP 2^-31.6
#include "logarithm.inc"
#include "simd/polynomial.hpp"
#include "vm/frame/exports.hpp"
#include "vm/numerics/logarithm.hpp"

namespace vm {
namespace {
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
    const auto [high, low] = lnInParts<A>(x);
    y = high + low;
    return notFinite<C>(A == HA ? high : y);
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
    const auto [k, r, rest, index] = reduced<5>(x);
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
      const V high = fma(k, log2High, lookup(log10High<double, 16>, index)),
              low = fma(k, log2Low, lookup(log10Low<double, 16>, index));
      const V sum = fma(r, logEHigh, high), lost = fms(r, logEHigh, sum - high);
      y = sum + fma(p(logELow), r, low + lost);
      return notFinite<C>(sum);
    } else {
      constexpr double log2 = 0x1.34413509f79ffp-2, logE = A == LA ? 0x1.bcb7b1526e50ep-2 : 0x1.bcb7b1527e69p-2;
      y = fma(k, log2, fma(p(logE), r, lookup(log10Nearest<double, 16>, index)));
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

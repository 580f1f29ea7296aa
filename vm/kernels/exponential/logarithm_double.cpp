// ln x, ln(1 + x), log10 x and log2 x, double precision. x = 2^e m with m in [1, 2). c is close to 1/m and has few
// bits, so that r = mc - 1 is exact and small; log x = e log 2 - log c + log(1 + r). HA carries all three in two parts.
// What 1 + x loses in rounding goes into r.
//
// Worst errors found (EP: of the result):
//   ln        HA 0.617 ulp at 0x1.e1e372d6c0c7ep-1,  LA 3.27 at 0x1.040686db57e89p+0, EP 2^-30.8
//   ln(1+x)   HA 0.600 ulp at -0x1.e1c409ead88e8p-5, LA 3.27 at 0x1.01b674a3e231p-6,  EP 2^-30.8
//   log10     HA 0.604 ulp at 0x1.0127357077693p+0,  LA 1.95 at 0x1.f0308822b3d2bp-1, EP 2^-31.6
//   log2      HA 0.522 ulp at 0x1.f0362f1f442a8p-1,  LA 1.85 at 0x1.edea08640d306p-1, EP 2^-31.6
#include "vm/frame/exports.hpp"
#include "vm/numerics/logarithm.hpp"

namespace vm {
namespace {
/// The vector code makes an infinity of numbers whose logarithm is one, and a NaN of negative ones.
struct Logarithm {
  using V = Vec<double>;
  static V::Mask notFinite(V y) { return notLess(abs(y), double(INFINITY)); }
  V::Mask settle(V x, V&, V::Mask special) const { return special & isAny<withoutLogarithm>(x); }
  int special(double x, double& y) const { return logarithmOfSpecial(x, y); }
};

template <Accuracy A>
struct Ln : Unary<double>, Logarithm {
  using V = Vec<double>;
  static constexpr int vectors = 4;

  Mask core(V x, V& y) const {
    const auto [ln, sum] = tracedLn<A>(x);
    y = ln;
    return notFinite(sum);
  }

  /// In HA a signalling NaN raises the invalid flag wherever it stands, as in single precision.
  Mask settle(V x, V&, Mask special) const {
    return special & isAny<withoutLogarithm | (A == HA ? SignallingNaN : 0)>(x);
  }
};

template <Accuracy A>
struct Log1p : Unary<double>, Logarithm {
  using V = Vec<double>;
  static constexpr int vectors = 4;

  Mask core(V x, V& y) const {
    const auto [whole, lost] = onePlus(x);
    const auto [ln, sum] = tracedLn<A>(whole, lost);
    y = ln | signOf(x);
    return notFinite(sum);
  }
  Mask settle(V x, V& y, Mask special) const { return Logarithm::settle(x + V(1), y, special); }
  int special(double x, double& y) const { return logarithmOfSpecial(x + 1, y); }
};

/// What the steps of log10 and log2 take from their bases: logarithms of 2 and e, and the coefficients of
/// log(1 + r) / r behind the first one.
struct Decimal {
  static constexpr double two = 0x1.34413509f79ffp-2, twoHigh = 0x1.34413509fp-2, twoLow = 0x1.e7fbcc47c4acdp-40;
  static constexpr double e = 0x1.bcb7b1526e50ep-2, eLow = 0x1.9a5fdaaf11825p-57, eForEP = 0x1.bcb7b1527e69p-2;
  static constexpr double la[] = {-0x1.bcb7b1526e4dbp-3, 0x1.287a7636f428cp-3, -0x1.bcb7b153c06a3p-4,
                                  0x1.63c62777f27d9p-4,  -0x1.287a63464dc8p-4, 0x1.fc3f6f38b58a2p-5,
                                  -0x1.bd80d96029814p-5, 0x1.8c2d82848037p-5};
  static constexpr auto& ha = la;
  static constexpr double ep[] = {-0x1.bcb7ae66a7f64p-3, 0x1.287a6fb3f50d4p-3, -0x1.bd14c6bf32947p-4,
                                  0x1.6435e178fb651p-4};
  static constexpr auto &nearest = log10Nearest<double, 16>, &high = log10High<double, 16>, &low = log10Low<double, 16>;
};
struct Dual {
  static constexpr double two = 1, twoHigh = 1, twoLow = 0;
  static constexpr double e = 0x1.71547652b82fep0, eLow = 0x1.7bc726bb4732ep-56, eForEP = 0x1.71547652c58d9p0;
  static constexpr double ha[] = {-0x1.71547652b82fep-1, 0x1.ec709dc3a0328p-2,  -0x1.71547652b8064p-2,
                                  0x1.2776c510a3422p-2,  -0x1.ec709dc9f7735p-3, 0x1.a6173d9393468p-3,
                                  -0x1.715442d67f111p-3, 0x1.48f3d7961ddc4p-3,  -0x1.283074b6385edp-3};
  static constexpr double la[] = {-0x1.71547652b82d4p-1, 0x1.ec709dc3a029fp-2,  -0x1.71547653d0f8dp-2,
                                  0x1.2776c5114d91ap-2,  -0x1.ec707e4e3144cp-3, 0x1.a617351818613p-3,
                                  -0x1.71fb84deb5ccep-3, 0x1.4904bda0e1d12p-3};
  static constexpr double ep[] = {-0x1.715473e5b4b82p-1, 0x1.ec7092f2cdeadp-2, -0x1.71a1c43b6bc0cp-2,
                                  0x1.27d38e848dd63p-2};
  static constexpr auto &nearest = log2Nearest<double, 16>, &high = log2High<double, 16>, &low = log2Low<double, 16>;
};

template <class Base, Accuracy A>
struct Log : Unary<double>, Logarithm {
  using V = Vec<double>;
  static constexpr int vectors = 4;

  Mask core(V x, V& y) const {
    const auto [k, r, rest, index] = reduced<5>(x);
    const auto p = [&](double c1, const auto& c) { return fma(polynomial(r, c), r, c1); };  // log(1 + r) / r
    if constexpr (A == HA) {
      const V high = fma(k, Base::twoHigh, lookup(Base::high, index));
      V low = lookup(Base::low, index);
      if constexpr (Base::twoLow != 0) low = fma(k, Base::twoLow, low);
      const V sum = fma(r, Base::e, high), lost = fms(r, Base::e, sum - high);
      y = sum + fma(p(Base::eLow, Base::ha), r, low + lost);
      return notFinite(sum);
    } else {
      const V log = A == LA ? p(Base::e, Base::la) : p(Base::eForEP, Base::ep);
      y = fma(k, Base::two, fma(log, r, lookup(Base::nearest, index)));
      return notFinite(y);
    }
  }
};
template <Accuracy A>
using Log10 = Log<Decimal, A>;
template <Accuracy A>
using Log2 = Log<Dual, A>;
}  // namespace
}  // namespace vm

EXPORT_UNARY(d, Ln, Z0LAynn, vm::Ln<vm::LA>)
EXPORT_UNARY(d, Ln, Z0HAynn, vm::Ln<vm::HA>)
EXPORT_UNARY(d, Ln, Z0EPnnn, vm::Ln<vm::EP>)
EXPORT_UNARY(d, Log1p, Z0LAynn, vm::Log1p<vm::LA>)
EXPORT_UNARY(d, Log1p, Z0HAynn, vm::Log1p<vm::HA>)
EXPORT_UNARY(d, Log1p, Z0EPnnn, vm::Log1p<vm::EP>)
EXPORT_UNARY(d, Log10, Z0LAynn, vm::Log10<vm::LA>)
EXPORT_UNARY(d, Log10, Z0HAynn, vm::Log10<vm::HA>)
EXPORT_UNARY(d, Log10, Z0EPnnn, vm::Log10<vm::EP>)
EXPORT_UNARY(d, Log2, Z0LAynn, vm::Log2<vm::LA>)
EXPORT_UNARY(d, Log2, Z0HAynn, vm::Log2<vm::HA>)
EXPORT_UNARY(d, Log2, Z0EPnnn, vm::Log2<vm::EP>)

// e^x, double precision. x = k ln 2 + r with k a multiple of 1/8 and 0 <= r < ln2 / 8. 2^k comes from a table of eight
// values in a register and the scale instruction, e^r - 1 from a polynomial of degree 7, for EP of degree 4.
// Worst errors found: HA 0.757 ulp at -0x1.4900c6c2223f5p-22, LA 1.119 at -0x1.e8f2158a72d6ap-1, EP 2^-32.6.
#include "exp2.inc"
#include "vm/frame/exports.hpp"
#include "vm/numerics/exponential.hpp"
#include "simd/polynomial.hpp"

namespace vm {
namespace {
constexpr double ordinary = 0x1.61da04cbafe44p9;  // 1021 ln 2: smaller |x| give normal results without further care
constexpr ExponentialRange<double> range = {
    .largest = 0x1.62e42fefa39efp9, .normal = -0x1.6232bdd7abcd2p9, .smallest = -0x1.74910d52d3051p9};

template <Accuracy A>
struct Exp : Unary<double, "vdExp"> {
  static constexpr int vectors = 4, stridedVectors = A == HA ? 4 : 2;
  static constexpr bool silentSpecials = true;

  template <Compare C>
  Mask core(V x, V& y) const {
    constexpr double log2e = 0x1.71547652b82fep0, ln2High = 0x1.62e42fefa39efp-1, ln2Low = 0x1.abc9e3b39803fp-56;
    constexpr double eighths = 0x1.8p49;  // a sum with this keeps three bits behind the point

    const V t = fma<towardZero>(x, log2e, eighths);
    const V k = t - V(eighths);
    V r = fnma(k, ln2High, x);
    if constexpr (A != EP) r = fnma(k, ln2Low, r);

    const V power = lookup(load(exp2High8), bits(t));
    V p;  // (e^r - 1) / r
    if constexpr (A == EP)
      p = polynomial(r, 0x1.fffffe7109a3p-1, 0x1.000090ee70bf8p-1, 0x1.550bf0b8c5804p-3, 0x1.646ae66c82c5dp-5);
    else
      p = polynomial(r, 0x1.000000000001p0, 0x1.fffffffffc27cp-2, 0x1.555555581ecfp-3, 0x1.5555535a28874p-5,
                     0x1.1111d488f67bep-7, 0x1.6bc377afab2ep-10, 0x1.b28056ea3d8b9p-13);
    if constexpr (A == HA)
      y = fma(fma(p, r, lookup(load(exp2Low8), bits(t))), power, power);
    else
      y = fma(power * r, p, power);
    y = scale(y, k);
    return lessEqual<C>(V(ordinary), abs(x));
  }

  Mask settle(V x, V& y, Mask special) const {
    y = range.bound(x, y);
    return special;
  }
  int special(double x, double& y) const {
    return range.finish(x, y, [](double x) { return exponential(x).value(); });
  }
};
}  // namespace
}  // namespace vm

EXPORT_UNARY(d, Exp, Z0LAynn, vm::Exp<vm::LA>)
EXPORT_UNARY(d, Exp, Z0HAynn, vm::Exp<vm::HA>)
EXPORT_UNARY(d, Exp, Z0EPnnn, vm::Exp<vm::EP>)

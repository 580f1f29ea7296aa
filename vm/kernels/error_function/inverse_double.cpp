// The inverses of erf, erfc and the normal distribution function, double precision. All lead to the h with erf(h) = e.
// HA and LA go on from the nearest of 3,715 nodes by a series; EP has a cubic for each sixteenth of a binade of 1 -
// |e|. Worst errors found: HA 0.512 ulp, LA 1.21, next to the subnormal numbers both 0.89; EP 7.3e-9.
#include <cmath>
#include <limits>

#include "inverse_error_double.inc"
#include "vm/frame/exports.hpp"
#include "vm/kernels/error_function/inverse.hpp"

namespace vm {
namespace {
constexpr double root2 = 0x1.6a09e667f3bcdp0, root2Low = -0x1.bdd3413b26456p-54;

template <Inverted f, Accuracy A>
struct Inverse : Unary<double> {
  using V = Vec<double>;
  using Mask = V::Mask;
  static constexpr int vectors = 2;

  [[gnu::always_inline]] Mask core(V x, V& r) const {
    constexpr double least = 0x1p-53;
    const auto [e, t] = ends<f>(x);
    const V inside = max(t, least);
    if constexpr (A == EP)
      r = inverseByQuotient<f, 48>(inverseErrorRows, least, {e, inside});
    else
      r = fromNode(inside, abs(e)) | signOf(e);
    return ~lessEqual(V(least), t);
  }

  int special(double x, double& r) const {
    if (f == OfErf && std::isgreater(std::abs(x), 1)) {
      r = std::numeric_limits<double>::quiet_NaN();  // without a flag
      return TupStatusDomain;
    }
    return inverseOfSpecial<f>(x, r);
  }

 private:
  /// From the node next to t or to e, whichever is smaller.
  [[gnu::always_inline]] static V fromNode(V t, V e) {
    constexpr int dropped = 46;
    constexpr auto nodeOf = [](double u) { return std::bit_cast<std::uint64_t>(u) >> dropped; };
    constexpr std::uint64_t half = 1ull << (dropped - 1), zero = nodeOf(0x1p-7) - 1;  // where row 0 stands
    constexpr std::uint64_t ofE = nodeOf(0.5) - zero + 1;                             // rows

    const Mask atEnd = notLess<Compare::Quiet>(e, 0.5);  // for a NaN, too
    const V u = select(atEnd, t, e);
    const auto node = (bits(u) + half) >> dropped;
    const auto [h, rest, slope, from] =
        rows(inverseErrorNodes, select(atEnd, node - (nodeOf(0x1p-53) - ofE), max(node, zero) - zero));

    const V d = (u - from) * slope, h2 = h * h;
    const V more =
        polynomial(d, series<1>[1], h * series<2>[0], polynomial(h2, series<3>), h * polynomial(h2, series<4>),
                   polynomial(h2, series<5>), h * polynomial(h2, series<6>), polynomial(h2, series<7>));
    V high = h, low = rest;
    if constexpr (f == OfCdfNorm) {
      high = h * root2;
      low = fma(h, root2Low, fms(h, root2, high));
      if constexpr (A == HA) low = fma(rest, root2, low);
    }
    low = A == LA && f != OfCdfNorm ? d * more : fma(d, more, low);
    return high + fma(d, series<1>[0], low);
  }

  template <int power>
  static constexpr auto& series = inverseErrorSeries<f == OfCdfNorm, power>;
};
template <Accuracy A>
using ErfInv = Inverse<OfErf, A>;
template <Accuracy A>
using ErfcInv = Inverse<OfErfc, A>;
template <Accuracy A>
using CdfNormInv = Inverse<OfCdfNorm, A>;
}  // namespace
}  // namespace vm

EXPORT_UNARY(d, ErfInv, Z0LAynn, vm::ErfInv<vm::LA>)
EXPORT_UNARY(d, ErfInv, Z0HAynn, vm::ErfInv<vm::HA>)
EXPORT_UNARY(d, ErfInv, Z0EPnnn, vm::ErfInv<vm::EP>)
EXPORT_UNARY(d, ErfcInv, Z0LAynn, vm::ErfcInv<vm::LA>)
EXPORT_UNARY(d, ErfcInv, Z0HAynn, vm::ErfcInv<vm::HA>)
EXPORT_UNARY(d, ErfcInv, Z0EPnnn, vm::ErfcInv<vm::EP>)
EXPORT_UNARY(d, CdfNormInv, Z0LAynn, vm::CdfNormInv<vm::LA>)
EXPORT_UNARY(d, CdfNormInv, Z0HAynn, vm::CdfNormInv<vm::HA>)
EXPORT_UNARY(d, CdfNormInv, Z0EPnnn, vm::CdfNormInv<vm::EP>)

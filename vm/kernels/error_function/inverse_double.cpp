// The inverses of erf, erfc and the normal distribution function, double precision. All of them lead to the h with
// erfc(h) = t: HA and LA go on from the nearest of 3,714 nodes by a series, EP has a cubic for each sixteenth of a
// binade of t.
#include <cmath>
#include <limits>

#include "inverse_error_double.inc"
#include "simd/pairs.hpp"
#include "simd/polynomial.hpp"
#include "simd/rows.hpp"
#include "vm/frame/exports.hpp"
#include "vm/kernels/error_function/inverse_tail.hpp"

namespace vm {
namespace {
enum Inverted { OfErf, OfErfc, OfCdfNorm };

constexpr double root2 = 0x1.6a09e667f3bcdp0, root2Low = -0x1.bdd3413b26456p-54;

template <Inverted f, Accuracy A, Name N>
struct Inverse : Unary<double, N> {
  using V = Vec<double>;
  using Mask = V::Mask;
  using Bits = V::Bits;
  static constexpr int vectors = 2, stridedVectors = f == OfErf && A == EP ? 4 : 2;

  template <Compare C>
  [[gnu::always_inline]] Mask core(V x, V& r) const {
    // erf(h) = e. For the normal distribution the result is h √2.
    const V e = f == OfErf ? x : f == OfErfc ? 1.0 - x : fms(x, 2.0, 1.0);
    V t;  // 1 - |e|, but exact where |e| is next to 1
    if constexpr (f == OfErf) t = 1.0 - abs(x);
    if constexpr (f == OfErfc) t = min(x, 2.0 - x);
    if constexpr (f == OfCdfNorm) t = min(x, 1.0 - x), t = t + t;
    const V inside = max(t, least);
    if constexpr (A == EP)
      r = byQuotient(inside, e);
    else
      r = fromNode(inside, abs(e)) | signOf(e);
    return ~lessEqual<C>(V(least), t);
  }

  int special(double x, double& r) const {
    constexpr double end = f == OfErfc ? 2 : 1;
    if (std::isnan(x)) {
      r = x * x;
      return TupStatusOk;
    }
    if (x == end || x == (f == OfErf ? -1 : 0)) {
      r = (f == OfErf ? x : f == OfErfc ? 1 - x : 2 * x - 1) / 0.0;
      return TupStatusSingularity;
    }
    if (f == OfErf || !(0 < x && x < end)) {
      const double infinite = x * INFINITY;
      r = f == OfErf ? std::numeric_limits<double>::quiet_NaN() : infinite - infinite;
      return TupStatusDomain;
    }
    constexpr long double root2 = 1.41421356237309504880168872420969808L;
    r = static_cast<double>(f == OfErfc ? inverseOfTail(x) : -root2 * inverseOfTail(2 * static_cast<long double>(x)));
    return TupStatusOk;
  }

 private:
  static constexpr double least = 0x1p-53;

  /// erfinv(e) = e g(t). The relative error is at most 7.3e-9.
  static V byQuotient(V t, V e) {
    constexpr int dropped = 48;  // bits of t that don't choose the cubic
    constexpr std::uint64_t half = 1ull << (dropped - 1);
    const Bits interval = bits(t) >> dropped;
    const V middle(interval << dropped | half);
    const auto [c0, c1, c2, c3] = rows(inverseErrorRows, interval - (std::bit_cast<std::uint64_t>(least) >> dropped));
    return polynomial(t - middle, c0, c1, c2, c3) * (f == OfCdfNorm ? e * root2 : e);
  }

  /// From the node next to t or to e, whichever is smaller.
  [[gnu::always_inline]] static V fromNode(V t, V e) {
    constexpr int dropped = 46;
    constexpr auto nodeOf = [](double u) { return std::bit_cast<std::uint64_t>(u) >> dropped; };
    constexpr std::uint64_t half = 1ull << (dropped - 1), zero = nodeOf(0x1p-7) - 1;  // where row 0 stands
    constexpr std::uint64_t ofE = nodeOf(0.5) - zero + 1;                             // rows

    const Mask atEnd = notLess<Compare::Quiet>(e, 0.5);  // for a NaN, too
    const V u = select(atEnd, t, e);
    const Bits node = (bits(u) + half) >> dropped;
    const auto [h, rest, slope, from] =
        rows(inverseErrorNodes, select(atEnd, node - (nodeOf(least) - ofE), max(node, zero) - zero));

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
using ErfInv = Inverse<OfErf, A, "vdErfInv">;
template <Accuracy A>
using ErfcInv = Inverse<OfErfc, A, "vdErfcInv">;
template <Accuracy A>
using CdfNormInv = Inverse<OfCdfNorm, A, "vdCdfNormInv">;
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

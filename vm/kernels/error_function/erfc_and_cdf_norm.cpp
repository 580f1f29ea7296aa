// erfc x and the normal distribution function, erfc(-x / √2) / 2, from the nearest value in a table.
// Worst errors found in ulps, of Erfc and of CdfNorm: singles HA 0.78 and 0.77, LA 1.61 and 1.52, EP 403 and 180;
// doubles HA 0.81 and 0.79, LA 1.82 and 1.65, EP 6.8e6 and 3.0e6. HA has them among the least results only.
#include <cmath>
#include <iterator>
#include <limits>

#include "error_function.inc"
#include "vm/frame/exports.hpp"
#include "vm/kernels/error_function/integral.hpp"

namespace vm {
namespace {
// F(p, q) - 1 for |p| < 0.11. The coefficients were fitted together; they are close to those of the series.
template <Accuracy A>
[[gnu::always_inline]] inline Vec<float> fMinus1(Vec<float> p, Vec<float> q) {
  if constexpr (A == EP) return p * polynomial(p, -0x1.ffff16p-1f, 0x1.569e06p-1f, -0x1.56c28ep-2f);
  if constexpr (A == LA)
    return fma(p, polynomial(p, -0x1.fffff8p-1f, 0x1.55554cp-1f, -0x1.559e44p-2f, 0x1.114f94p-3f),
               polynomial(p, -0x1.569db6p-2f, 0x1.00b66cp-1f) * q);
  return fma(p * p, polynomial(p, 0x1.55555p-1f, -0x1.55554ep-2f, 0x1.114528p-3f, -0x1.6c5faep-5f),
             fms(polynomial(p, -0x1.555516p-2f, 0x1.0088cap-1f, -0x1.9a5d02p-2f), q, p));
}

template <Accuracy A>
[[gnu::always_inline]] inline Vec<double> fMinus1(Vec<double> p, Vec<double> q) {
  using V = Vec<double>;
  if constexpr (A == EP) {
    const V ofP = polynomial(p, 0x1.555555933bc54p-1, -0x1.555555adc4eap-2, 0x1.111066671a484p-3, -0x1.6c15c3da087d4p-5,
                             0x1.a1f05f5094fb6p-7, -0x1.a1fdd30652ea1p-9);
    const V ofQ =
        polynomial(p, -0x1.554ee2f28f34dp-2, 0x1.fff6f976a22c5p-2, -0x1.9e0a0fbe743d2p-2, 0x1.cbc5887df9127p-3);
    return fma(p * p, ofP, fms(ofQ, q, p));
  } else if constexpr (A == LA) {
    const V ofP = polynomial(p, 0x1.55555555554cfp-1, -0x1.555555555548ap-2, 0x1.11111111ab082p-3, -0x1.6c16c16d0642p-5,
                             0x1.a019f5aeed25fp-7, -0x1.a019f4f234617p-9, 0x1.72360bac04e7p-11, -0x1.282c89a04c65fp-13);
    const V ofQ = polynomial(p, -0x1.5555555554addp-2, 0x1.000000037973p-1, -0x1.9999999f3d838p-2, 0x1.c71c4b73b20b6p-3,
                             -0x1.8618412bc79ecp-4, 0x1.117abf1fea28cp-5, -0x1.441df86900a46p-7);
    const V ofQ2 =
        polynomial(p, 0x1.9998f9d0729dap-4, -0x1.5554e249ff4a7p-3, 0x1.256e8e6045cdfp-3, -0x1.56433674ba5c2p-4);
    return fma(p * p, ofP, fms(fma(ofQ2, q, ofQ), q, p));
  } else {
    const V ofP = polynomial(p, 0x1.5555555555555p-1, -0x1.55555555554d9p-2, 0x1.111111111108fp-3,
                             -0x1.6c16c16cc1d1dp-5, 0x1.a01a01a0f4f8cp-7, -0x1.a019f74e3697p-9, 0x1.71de30b781626p-11,
                             -0x1.282607c399dbfp-13, 0x1.aec468d02a083p-16);
    const V ofQ =
        polynomial(p, -0x1.5555555555019p-2, 0x1.ffffffffff778p-2, -0x1.9999999d359a6p-2, 0x1.c71c71cb27ab6p-3,
                   -0x1.861848a3ac063p-4, 0x1.1110ffd4fa97fp-5, -0x1.44103d0fa9378p-7, 0x1.4d516d3db4588p-9);
    const V ofQ2 = polynomial(p, 0x1.999999b2e0d33p-4, -0x1.55550d7299c73p-3, 0x1.24921081babfp-3,
                              -0x1.561b8921c8bc7p-4, 0x1.30107685fc1efp-5);
    const V ofQ3 = polynomial(p, -0x1.898a47706cfa8p-6, 0x1.5766603986421p-5);
    return fma(p * p, ofP, fms(fma(fma(ofQ3, q, ofQ2), q, ofQ), q, p));
  }
}

/// Both functions fall to 0, the normal distribution towards negative x. Their tables are scaled up, so that nothing
/// leaves the normal numbers before the last step. That scales back, and on the other side of 0 it takes the tail from
/// the whole.
template <class T, Accuracy A, bool normal>
struct Tail : Unary<T> {
  using V = Vec<T>;
  using Mask = typename V::Mask;
  static constexpr bool single = sizeof(T) == 4;
  static constexpr int vectors = A == HA ? 2 : 1;

  [[gnu::always_inline]] Mask core(V x, V& r) const {
    constexpr int perUnit = single ? 64 : 128;  // rows, of which EP takes every second one
    constexpr T shifter = T(single ? 0x1p23 : 0x1p52) / (A == EP ? perUnit / 2 : perUnit);
    constexpr T scale = single ? 0x1p-64 : 0x1p-128, half = normal ? 0.5 : 1;
    constexpr T end = T(std::size(tailRows<T, normal>) / 4 - 1) / perUnit;

    if constexpr (normal) x = -x;
    const V y = min(abs(x), end), node = y + shifter, from = node - shifter;
    const V d = max(y, scale) - from, part = normal ? d * T(0.5) : d;
    const auto row = (bits(node) - bits(V(shifter))) << (A == EP);
    const auto [value, rest, slope, _] = rows(tailRows<T, normal>, row);
    const V tail = integralFromNode<A>(value, rest, slope, d, fMinus1<A>(from * part, part * d));
    const V sign = signOf(x);
    r = fma(tail, sign | scale, half - (sign | half));
    return ~less(x, V(last));
  }

  int special(T x, T& r) const {
    if (std::isnan(x)) {
      r = x * x;
      return TupStatusOk;
    }
    r = 0;
    if (std::isinf(x)) return TupStatusOk;
    if ((normal ? -x : x) > last) return TupStatusUnderflow;
    T least = std::numeric_limits<T>::min();
    asm("" : "+x"(least));  // computed here, a subnormal number is 0 where the thread wants it so
    r = least * std::numeric_limits<T>::epsilon();
    return TupStatusOk;
  }

 private:
  /// The last argument with a result other than 0, which is the least subnormal number.
  static constexpr T last = normal   ? (single ? 0x1.c57228p3 : 0x1.33e21dc3f3bd7p5)
                            : single ? 0x1.41bbf6p3
                                     : 0x1.b39dc41e48bfcp4;
};
template <class T, Accuracy A>
using Erfc = Tail<T, A, false>;
template <class T, Accuracy A>
using CdfNorm = Tail<T, A, true>;
}  // namespace
}  // namespace vm

EXPORT_UNARY(s, Erfc, Z0LAynn, vm::Erfc<float, vm::LA>)
EXPORT_UNARY(s, Erfc, Z0HAynn, vm::Erfc<float, vm::HA>)
EXPORT_UNARY(s, Erfc, Z0EPnnn, vm::Erfc<float, vm::EP>)
EXPORT_UNARY(d, Erfc, Z0LAynn, vm::Erfc<double, vm::LA>)
EXPORT_UNARY(d, Erfc, Z0HAynn, vm::Erfc<double, vm::HA>)
EXPORT_UNARY(d, Erfc, Z0EPnnn, vm::Erfc<double, vm::EP>)
EXPORT_UNARY(s, CdfNorm, Z0LAynn, vm::CdfNorm<float, vm::LA>)
EXPORT_UNARY(s, CdfNorm, Z0HAynn, vm::CdfNorm<float, vm::HA>)
EXPORT_UNARY(s, CdfNorm, Z0EPnnn, vm::CdfNorm<float, vm::EP>)
EXPORT_UNARY(d, CdfNorm, Z0LAynn, vm::CdfNorm<double, vm::LA>)
EXPORT_UNARY(d, CdfNorm, Z0HAynn, vm::CdfNorm<double, vm::HA>)
EXPORT_UNARY(d, CdfNorm, Z0EPnnn, vm::CdfNorm<double, vm::EP>)

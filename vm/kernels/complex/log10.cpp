// log10 z = log10 |z| + i arg z / ln 10 of complex numbers, the real part from log2 |z|^2. All factors come in parts.
// Worst errors of each part in ulps: 0.501 (single), 0.56.
#include "vm/kernels/complex/by_doubles.hpp"
#include "vm/kernels/complex/scalar.hpp"
#include "vm/numerics/arc_tangent.hpp"
#include "vm/numerics/power.hpp"
#include "vm/numerics/squared_distance.hpp"

namespace vm {
namespace {
using V = Vec<double>;

struct Log10 {
  template <class>
  static Vec<std::complex<double>> of(V x, V y) {
    constexpr double log2E = 0x1.71547652b82fep0, log2ELow = 0x1.777d0ffda0d24p-56;
    constexpr double halfLog2 = 0x1.34413509f79ffp-3, halfLog2Low = -0x1.9dc1da994fd21p-60;
    constexpr double logE = 0x1.bcb7b1526e50ep-2, logELow = 0x1.95355baaafad3p-57;

    const auto square = squaredDistance(x, y);
    const Pair<V> log = log2InParts<HA>(square.high);
    // Next to the unit circle nothing but the rest may remain.
    const V perSquare = V(1.0) / square.high, q = square.rest.high * perSquare;
    const V qLow = (fnma(q, square.high, square.rest.high) + square.rest.low) * perSquare;
    const Pair<V> lost = Pair<V>{q, fma(q * V(-0.5), q, qLow)} * Pair<V>{log2E, log2ELow};  // log2(1 + q)
    const Pair<V> sum = twoSum(log.high, lost.high);
    const V re = roundedProduct({sum.high, sum.low + (log.low + lost.low)}, Pair<V>{halfLog2, halfLog2Low});

    const TurnedPoint<double> point(abs(y), abs(x));
    const Pair<V> angle = angleInParts<HA>(point, less<Compare::Quiet>(x, 0.0));
    const V im = roundedProduct(angle, Pair<V>{logE, logELow}) | signOf(y);
    return {select(isOutside(x) | isOutside(y), V(double(NAN)), re), im};
  }
  static constexpr auto scalar = ozt_tup_kernel_clog10_scalar;

 private:
  /// Numbers whose squares or quotients may leave the range. Zeros don't.
  static V::Mask isOutside(V x) {
    const V::Bits size = bits(abs(x));
    return (size - V::Bits(1) < bits(V(0x1p-400))) | (bits(V(0x1p400)) < size);
  }
};
}  // namespace
}  // namespace vm

EXPORT_BY_DOUBLES(Log10)

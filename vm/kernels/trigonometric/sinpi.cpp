// sin(pi x) and cos(pi x). What x is beyond the nearest step of a half turn is exact, however large x is. HA has steps
// of 1/16, whose sines and cosines are in registers. LA and EP have whole ones, and an odd polynomial gives the sine of
// the rest or that of what is missing to a quarter turn. Worst errors found: HA 0.53 ulp, next to subnormal results
// below 1; LA 2.5; EP 2.5 in single and 2^-34 in double precision.
#include "vm/frame/exports.hpp"
#include "vm/numerics/sine.hpp"

namespace vm {
namespace {
/// sin(pi r) / r in r^2, for |r| <= 1/2. Relative errors: 3.6e-8 for singles, where LA and EP are one; for
/// doubles 3.9e-17 and 5.2e-11.
template <class T, Accuracy A>
constexpr int sineOfPart = 0;
template <Accuracy A>
constexpr float sineOfPart<float, A>[] = {0x1.921fb6p1, -0x1.4abbc4p2, 0x1.4668f2p1, -0x1.32535ap-1, 0x1.3ep-4};
template <>
constexpr double sineOfPart<double, EP>[] = {0x1.921fb54442d18p1,   -0x1.4abbce51d46ffp2, 0x1.466bc06d54f0bp1,
                                             -0x1.32d12f805be40p-1, 0x1.501422dfc7159p-4, -0x1.cc9e2457440bap-8};
template <>
constexpr double sineOfPart<double, LA>[] = {0x1.921fb54442d18p1,   -0x1.4abbce625be52p2,   0x1.466bc6775aa7dp1,
                                             -0x1.32d2cce627c9ep-1, 0x1.50783485523f4p-4,   -0x1.e3074dfb5bb14p-8,
                                             0x1.e8f3677c334d3p-12, -0x1.6f7ad23b5cd51p-16, 0x1.9d46b06ce620ep-21};

template <class T, Wave W, Accuracy A>
struct OfHalfTurns : Unary<T> {
  using V = Vec<T>;
  static constexpr bool single = V::count == 16;
  static constexpr int steps = A == HA ? 16 : 1, vectors = 4;

  V apply(V x) const {
    const auto [step, rest] = stepsOfHalfTurns<steps>(x);
    if constexpr (W == Sine || A == HA) raiseFlags(W == Cosine && !single ? x : rest);
    V y;
    if constexpr (A == HA) {
      const SineCosine<T> both = sineCosine(ExactAngle<T>{step, rest}.inRadians(halfTurn<T>));
      y = W == Sine ? both.sine : both.cosine;
    } else {
      const V r = W == Sine ? rest : T(0.5) - abs(rest);
      y = polynomial(r * r, sineOfPart<T, A>) * r ^ V(step << (8 * sizeof(T) - 1));
    }
    // A sine of 0 has the sign of x. A cosine of 0 has none, nor has a single one of no number.
    if constexpr (W == Sine) return select(equal(y, T(0)), signOf(x), y);
    return single && A == HA ? select(isAny<Zero | NotANumber>(y), abs(y), y) : y + T(0);
  }
};
}  // namespace
}  // namespace vm

EXPORT_UNARY(s, Sinpi, Z0LAynn, vm::OfHalfTurns<float, vm::Sine, vm::LA>)
EXPORT_UNARY(s, Sinpi, Z0HAynn, vm::OfHalfTurns<float, vm::Sine, vm::HA>)
EXPORT_UNARY(s, Sinpi, Z0EPnnn, vm::OfHalfTurns<float, vm::Sine, vm::LA>)
EXPORT_UNARY(d, Sinpi, Z0LAynn, vm::OfHalfTurns<double, vm::Sine, vm::LA>)
EXPORT_UNARY(d, Sinpi, Z0HAynn, vm::OfHalfTurns<double, vm::Sine, vm::HA>)
EXPORT_UNARY(d, Sinpi, Z0EPnnn, vm::OfHalfTurns<double, vm::Sine, vm::EP>)
EXPORT_UNARY(s, Cospi, Z0LAynn, vm::OfHalfTurns<float, vm::Cosine, vm::LA>)
EXPORT_UNARY(s, Cospi, Z0HAynn, vm::OfHalfTurns<float, vm::Cosine, vm::HA>)
EXPORT_UNARY(s, Cospi, Z0EPnnn, vm::OfHalfTurns<float, vm::Cosine, vm::LA>)
EXPORT_UNARY(d, Cospi, Z0LAynn, vm::OfHalfTurns<double, vm::Cosine, vm::LA>)
EXPORT_UNARY(d, Cospi, Z0HAynn, vm::OfHalfTurns<double, vm::Cosine, vm::HA>)
EXPORT_UNARY(d, Cospi, Z0EPnnn, vm::OfHalfTurns<double, vm::Cosine, vm::EP>)

// sin(pi x) and cos(pi x) together, by the steps that the single functions take for HA.
#include "vm/frame/exports.hpp"
#include "vm/numerics/sine.hpp"

namespace vm {
namespace {
template <class T>
struct SinCospi : TwoResults<T> {
  using V = Vec<T>;
  static constexpr int vectors = 2;

  void apply(V x, V& sine, V& cosine) const {
    const ExactAngle<T> angle = stepsOfHalfTurns<16>(x);
    raiseFlags<_CMP_EQ_OS>(angle.rest);
    const SineCosine<T> y = sineCosine(angle.inRadians(halfTurn<T>));
    sine = select(equal(y.sine, T(0)), signOf(x), y.sine);
    cosine = select(isAny<Zero | NotANumber>(y.cosine), abs(y.cosine), y.cosine);
  }
};
}  // namespace
}  // namespace vm

EXPORT_TWO_RESULTS(s, SinCospi, EXHAynn, vm::SinCospi<float>)
EXPORT_TWO_RESULTS(d, SinCospi, EXHAynn, vm::SinCospi<double>)

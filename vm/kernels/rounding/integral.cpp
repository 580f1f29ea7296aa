// Ceil, Floor, Trunc, Rint and NearbyInt: one instruction an element, no flag, no special element.
#include "vm/frame/exports.hpp"

namespace vm {
namespace {
template <class T, int Direction>
struct Integral : Unary<T> {
  using V = Vec<T>;
  static constexpr int vectors = 64 / V::count;
  V apply(V x) const { return integral<Direction>(x); }
};

// Of the caller's rounding direction nothing is left in a kernel: "the current direction" is to nearest.
constexpr int current = _MM_FROUND_TO_NEAREST_INT;
}  // namespace
}  // namespace vm

#define EXPORT(Func, direction)                                      \
  EXPORT_UNARY(s, Func, Z0HAynn, vm::Integral<float, vm::direction>) \
  EXPORT_UNARY(d, Func, Z0HAynn, vm::Integral<double, vm::direction>)
EXPORT(Ceil, up)
EXPORT(Floor, down)
EXPORT(Trunc, towardZero)
EXPORT(Rint, current)
EXPORT(NearbyInt, current)

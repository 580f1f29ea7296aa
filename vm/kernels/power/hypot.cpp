// sqrt(a^2 + b^2), without overflow or underflow on the way. See Hypotenuse for the method.
#include "vm/frame/exports.hpp"
#include "vm/numerics/hypotenuse.hpp"

namespace vm {
namespace {
template <class T, Accuracy A>
struct Hypot : Binary<T>, Hypotenuse<T, A> {
  using V = Vec<T>;
  static constexpr int vectors = 4;
};
}  // namespace
}  // namespace vm

EXPORT_BINARY(s, Hypot, Z0LAynn, vm::Hypot<float, vm::LA>)
EXPORT_BINARY(s, Hypot, Z0HAynn, vm::Hypot<float, vm::HA>)
EXPORT_BINARY(s, Hypot, Z0EPnnn, vm::Hypot<float, vm::EP>)
EXPORT_BINARY(d, Hypot, Z0LAynn, vm::Hypot<double, vm::LA>)
EXPORT_BINARY(d, Hypot, Z0HAynn, vm::Hypot<double, vm::HA>)
EXPORT_BINARY(d, Hypot, Z0EPnnn, vm::Hypot<double, vm::EP>)

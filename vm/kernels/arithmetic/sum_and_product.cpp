// Add, Sub and Mul: the processor's own operations, which leave their flags for the caller.
#include "vm/frame/exports.hpp"

namespace vm {
namespace {
template <class T>
struct Add : Binary<T> {
  using V = Vec<T>;
  static constexpr int vectors = 4;
  V apply(V a, V b) const { return a.v + b.v; }
};

template <class T>
struct Sub : Binary<T> {
  using V = Vec<T>;
  static constexpr int vectors = 4;
  V apply(V a, V b) const { return a.v - b.v; }
};

template <class T>
struct Mul : Binary<T> {
  using V = Vec<T>;
  static constexpr int vectors = 4;
  V apply(V a, V b) const { return a.v * b.v; }
};
}  // namespace
}  // namespace vm

EXPORT_BINARY(s, Add, Z0HAynn, vm::Add<float>)
EXPORT_BINARY(d, Add, Z0HAynn, vm::Add<double>)
EXPORT_BINARY(s, Sub, Z0HAynn, vm::Sub<float>)
EXPORT_BINARY(d, Sub, Z0HAynn, vm::Sub<double>)
EXPORT_BINARY(s, Mul, Z0HAynn, vm::Mul<float>)
EXPORT_BINARY(d, Mul, Z0HAynn, vm::Mul<double>)

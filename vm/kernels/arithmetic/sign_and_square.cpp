// Abs, CopySign and Sqr.
#include "vm/frame/exports.hpp"

namespace vm {
namespace {
template <class T>
struct Abs : Unary<T> {
  using V = Vec<T>;
  static constexpr int vectors = 4;
  // The sum makes NaNs quiet and, when the thread asks for it, subnormals zero.
  V apply(V x) const { return abs(x) + T(0); }
};

template <class T>
struct CopySign : Binary<T> {
  using V = Vec<T>;
  using Environment = AnyEnvironment;
  static constexpr int vectors = 4;
  V apply(V x, V sign) const { return abs(x) | signOf(sign); }
};

template <class T>
struct Sqr : Unary<T> {
  using V = Vec<T>;
  static constexpr int vectors = 4;
  // An ordinary product: overflow, underflow and the rest leave their flags for the caller.
  V apply(V x) const { return x.v * x.v; }
};
}  // namespace
}  // namespace vm

EXPORT_UNARY(s, Abs, Z0HAynn, vm::Abs<float>)
EXPORT_UNARY(d, Abs, Z0HAynn, vm::Abs<double>)
EXPORT_UNARY(d, Abs, Z0EPnnn, vm::Abs<double>)
EXPORT_BINARY(s, CopySign, Z0HAynn, vm::CopySign<float>)
EXPORT_BINARY(d, CopySign, Z0HAynn, vm::CopySign<double>)
EXPORT_UNARY(s, Sqr, Z0HAynn, vm::Sqr<float>)
EXPORT_UNARY(d, Sqr, Z0HAynn, vm::Sqr<double>)

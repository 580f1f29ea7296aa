// Add and Sub of complex numbers, part by part. High accuracy reports parts that overflow where no part of an argument
// is infinite.
#include "vm/kernels/complex/arithmetic.hpp"

namespace vm {
namespace {
enum Sign { Plus, Minus };

/// With Flags the sums raise theirs, as ordinary ones do.
template <class T, Sign sign, bool Flags>
struct Parts {
  static Vec<T> sum(Vec<T> x, Vec<T> y) {
    if constexpr (Flags) return sign == Plus ? x.v + y.v : x.v - y.v;
    return sign == Plus ? x + y : x - y;
  }
  static Vec<std::complex<T>> sum(const Vec<std::complex<T>>& a, const Vec<std::complex<T>>& b) {
    Vec<std::complex<T>> r;
    r.first = sum(a.first, b.first);
    r.second = sum(a.second, b.second);
    return r;
  }
};

template <class T, Sign sign>
struct Sum : Binary<std::complex<T>> {
  using V = Vec<std::complex<T>>;
  using Mask = typename V::Mask;
  static constexpr int vectors = 4;
  static constexpr bool single = sizeof(T) == sizeof(float);

  // One test for both vectors: where a part is infinite or a NaN, so is its sum with another one, and else hardly ever.
  Mask core(V a, V b, V& r) const {
    r = Parts<T, sign, single>::sum(a, b);
    return isAny<Infinity | NotANumber>(r.first + r.second) != 0 ? ~Mask(0) : Mask(0);
  }
  // Sums of doubles leave NaNs to scalar code, which raises the flag of infinity less infinity.
  Mask settle(V, V, V& r, Mask special) const {
    constexpr int kinds = single || sign == Minus ? Infinity : Infinity | NotANumber;
    const std::uint32_t found = isAny<kinds>(r.first) | std::uint32_t{isAny<kinds>(r.second)} << V::count;
    return special & static_cast<Mask>(_pext_u32(found | found >> 1, 0x55555555));
  }
  int special(std::complex<T> a, std::complex<T> b, std::complex<T>& r) const {
    r = sign == Plus ? a + b : a - b;
    return hasInfinity(a) || hasInfinity(b) ? TupStatusOk : overflow(r);
  }
};

template <class T, Sign sign>
struct PlainSum : Binary<std::complex<T>> {
  using V = Vec<std::complex<T>>;
  static constexpr int vectors = 4;
  V apply(V a, V b) const { return Parts<T, sign, sizeof(T) == sizeof(double)>::sum(a, b); }
};
}  // namespace
}  // namespace vm

EXPORT_BINARY(c, Add, L9HAynn, vm::Sum<float, vm::Plus>)
EXPORT_BINARY(c, Add, Z0EPnnn, vm::PlainSum<float, vm::Plus>)
EXPORT_BINARY(c, Sub, L9HAynn, vm::Sum<float, vm::Minus>)
EXPORT_BINARY(c, Sub, Z0EPnnn, vm::PlainSum<float, vm::Minus>)
EXPORT_BINARY(z, Add, Z0HAynn, vm::Sum<double, vm::Plus>)
EXPORT_BINARY(z, Add, L9EPnnn, vm::PlainSum<double, vm::Plus>)
EXPORT_BINARY(z, Sub, Z0HAynn, vm::Sum<double, vm::Minus>)
EXPORT_BINARY(z, Sub, L9EPnnn, vm::PlainSum<double, vm::Minus>)

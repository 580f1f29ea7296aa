// Conj: a copy with the sign bit of every imaginary part flipped. No arithmetic, so the floating-point control plays no
// part.
#include "vm/frame/exports.hpp"

namespace vm {
namespace {
template <class R>
[[gnu::noinline]] void conjugate(int n, const std::complex<R>* a, std::complex<R>* r) {
  constexpr int lanes = Vec<R>::count;
  const Vec<R> flip = zip(Vec<R>(R(0)), Vec<R>(-R(0)), 0);
  const R* x = parts(a);
  R* y = parts(r);
  const long count = 2l * n;
  long i = 0;
#pragma GCC unroll 8
  for (; i <= count - lanes; i += lanes) store(y + i, load(x + i) ^ flip);
  if (i < count) store(y + i, count - i, load(x + i, count - i) ^ flip);
}

template <class R>
[[gnu::noinline]] void conjugate(int n, const std::complex<R>* a, int inca, std::complex<R>* r, int incr) {
  // One by one takes half as long again where the loop happens to begin in the middle of a cache line.
#pragma GCC unroll 4
  for (long i = 0; i < n; ++i) r[i * incr] = std::conj(a[i * inca]);
}
}  // namespace
}  // namespace vm

#define EXPORT(t, R)                                                                                               \
  EXPORT_KERNEL(t, Conj, Z0HAynn, (int n, const std::complex<R>* a, std::complex<R>* r), (n, a, r),                \
                vm::conjugate(n, a, r), (int n, const std::complex<R>* a, int inca, std::complex<R>* r, int incr), \
                inca == 1 && incr == 1, vm::conjugate(n, a, inca, r, incr))
EXPORT(c, float)
EXPORT(z, double)

// Conj: a copy with the sign bit of every imaginary part flipped. No arithmetic, so the thread's mode plays no part,
// and the strided kernels don't lead on to the unit-stride ones.
#include "vm/frame/exports.hpp"

namespace vm {
namespace {
template <class R>
[[gnu::noinline]] void conjugate(int n, const std::complex<R>* a, std::complex<R>* r) {
  const MaskedExceptions environment;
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
  const MaskedExceptions environment;
  for (long i = 0; i < n; ++i) r[i * incr] = std::conj(a[i * inca]);
}
}  // namespace
}  // namespace vm

#define EXPORT(t, R)                                                                                               \
  OZT_EXPORT void ozt_tup_kernel_##t##Conj_Z0HAynn(int n, const std::complex<R>* a, std::complex<R>* r) {          \
    vm::conjugate(n, a, r);                                                                                        \
  }                                                                                                                \
  OZT_EXPORT void ozt_tup_kernel_##t##ConjI_Z0HAynn(int n, const std::complex<R>* a, int inca, std::complex<R>* r, \
                                                    int incr) {                                                    \
    vm::conjugate(n, a, inca, r, incr);                                                                            \
  }
EXPORT(c, float)
EXPORT(z, double)

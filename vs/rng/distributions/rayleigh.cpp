// Rayleigh numbers: a + beta sqrt(-ln u), u being uniform.
#include "vs/rng/distributions/distribution.hpp"

namespace rng {
namespace {

template <class T>
int rayleigh(int method, Stream* stream, int n, T* r, T a, T beta) {
  return guarded(logarithmOfZero<T>, [=] {
    const T least = lowerBound(method, a);
    return fromUniform(cacheBlock<T>(), stream, n, r, [=](int m, T* x) {
      ln(m, x);
      for (int i = 0; i < m; ++i) x[i] = -x[i];
      sqrt(m, x);
      for (int i = 0; i < m; ++i) x[i] = std::max(std::fma(x[i], beta, a), least);
    });
  });
}

}  // namespace
}  // namespace rng

EXPORT_DISTRIBUTION(Rayleigh, rayleigh, (T a, T beta), (a, beta))

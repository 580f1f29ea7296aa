// Exponential numbers: a - beta ln u, u being uniform.
#include "vs/rng/distributions/distribution.hpp"

namespace rng {
namespace {

template <class T>
int exponential(int method, Stream* stream, int n, T* r, T a, T beta) {
  return guarded(logarithmOfZero<T, true>, [=] {
    const T least = lowerBound(method, a);
    return fromUniform(cacheBlock<T>(), stream, n, r, [=](int m, T* x) {
      ln(m, x);
      for (int i = 0; i < m; ++i) x[i] = std::max(std::fma(-x[i], beta, a), least);
    });
  });
}

}  // namespace
}  // namespace rng

EXPORT_DISTRIBUTION(Exponential, exponential, (T a, T beta), (a, beta))

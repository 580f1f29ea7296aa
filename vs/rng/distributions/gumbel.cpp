// Gumbel numbers: a + beta ln x, x being exponential.
#include "vs/rng/distributions/distribution.hpp"

namespace rng {
namespace {

template <class T>
int gumbel(int, Stream* stream, int n, T* r, T a, T beta) {
  return guarded(logarithmOfZero<T, true>, [=] {
    return inBlocks(cacheBlock<T>(), n, r, [=](T* x, int m) {
      const int status = standardExponential(stream, m, x);
      if (status < 0) return status;
      ln(m, x);
      for (int i = 0; i < m; ++i) x[i] = std::fma(x[i], beta, a);
      return status;
    });
  });
}

}  // namespace
}  // namespace rng

EXPORT_DISTRIBUTION(Gumbel, gumbel, (T a, T beta), (a, beta))

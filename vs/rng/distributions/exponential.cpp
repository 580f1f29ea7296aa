// Exponential numbers: a - beta ln u, u being uniform.
#include <cmath>

#include "vs/rng/distributions/distribution.hpp"

namespace rng {
namespace {

template <class T>
int exponential(int method, Stream* stream, int n, T* r, T a, T beta) {
  const Guard guard(logarithmOfZero<T, true>);
  const T least = method & RngMethodAccurate ? a : -INFINITY;
  return inBlocks(cacheBlock<T>(), n, r, [=](T* r, int m) {
    const int status = uniform(stream, m, r);
    if (status < 0) return status;
    ln(m, r);
    for (int i = 0; i < m; ++i) r[i] = std::max(std::fma(-r[i], beta, a), least);
    return status;
  });
}

}  // namespace
}  // namespace rng

EXPORT_DISTRIBUTION(Exponential, exponential)

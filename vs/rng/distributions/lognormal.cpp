// Lognormal numbers: b + beta e^x, x being Gaussian.
#include "vs/rng/distributions/distribution.hpp"

namespace rng {
namespace {

template <class T>
int lognormal(int method, Stream* stream, int n, T* r, T a, T sigma, T b, T beta) {
  const T least = lowerBound(method, b);
  // The RngMethodAccurate bit is masked out first, since the comparison would fail with it set;
  // any other method falls back to the inverse.
  const int source = (method & ~RngMethodAccurate) == LognormalBoxMuller2 ? GaussianBoxMuller2 : GaussianInverse;
  return inBlocks(smallBlock<T>, n, r, [=](T* x, int m) {
    const int status = normal(source, stream, m, x, a, sigma);
    if (status < 0) return status;
    exp(m, x);
    // A Gaussian 0 has become 1 by now and gives b + beta; results below least are raised to it.
    for (int i = 0; i < m; ++i) x[i] = std::max(std::fma(x[i], beta, b), least);
    return status;
  });
}

}  // namespace
}  // namespace rng

EXPORT_DISTRIBUTION(Lognormal, lognormal, (T a, T sigma, T b, T beta), (a, sigma, b, beta))

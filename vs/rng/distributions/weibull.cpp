// Weibull numbers: a + beta (-ln u)^(1/alpha), u being uniform.
#include "vs/rng/distributions/distribution.hpp"

namespace rng {
namespace {

template <class T>
int weibull(int method, Stream* stream, int n, T* r, T alpha, T a, T beta) {
  return guarded(logarithmOfZero<T>, [=] {
    const T least = lowerBound(method, a), exponent = 1 / alpha;
    return fromUniform(cacheBlock<T>(), stream, n, r, [=](int m, T* x) {
      ln(m, x);
      for (int i = 0; i < m; ++i) x[i] = -x[i];
      // The logarithms are negated before this, as a negative base with a fractional exponent
      // would give NaN. With alpha = 2, a = 1 and beta = 3, -ln u = 4 becomes 2 and then 7.
      if (alpha != 1) pow(m, x, exponent);
      for (int i = 0; i < m; ++i) x[i] = std::max(std::fma(x[i], beta, a), least);
    });
  });
}

}  // namespace
}  // namespace rng

EXPORT_DISTRIBUTION(Weibull, weibull, (T alpha, T a, T beta), (alpha, a, beta))

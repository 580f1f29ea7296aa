// Cauchy numbers: a + beta tan v, v being uniform between two right angles.
#include "vs/rng/distributions/distribution.hpp"

namespace rng {
namespace {

template <class T>
int cauchy(int, Stream* stream, int n, T* r, T a, T beta) {
  constexpr T rightAngle = 1.5707963267948966;
  const auto transform = [=](int m, T* x) {
    tan(m, x);
    for (int i = 0; i < m; ++i) x[i] = std::fma(x[i], beta, a);
  };
  return fromUniform(cacheBlock<T>(), stream, n, r, transform, -rightAngle, rightAngle);
}

}  // namespace
}  // namespace rng

EXPORT_DISTRIBUTION(Cauchy, cauchy, (T a, T beta), (a, beta))

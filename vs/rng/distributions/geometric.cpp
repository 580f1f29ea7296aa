// Geometric numbers: the failures before the first success, ln u / ln(1 - p) without its fraction, u being uniform.
#include "vs/rng/distributions/distribution.hpp"
#include "vs/rng/scalar.hpp"

OZT_EXPORT int _gakiRngGeometric(int, Stream* stream, int n, std::int32_t* r, double p) {
  constexpr int block = 1024;
  return rng::guarded(rng::logarithmOfZero<float, true>, [=] {
    // The logarithm of the smallest 1 - p is 0. Either way the results are then as large as they can be.
    const float scale = static_cast<float>(-1 / std::abs(__gakdLn(1 - p)));
    return rng::inBlocks(block, n, r, [=](std::int32_t* r, int m) {
      alignas(64) float u[block];
      const int status = rng::uniformBelow1(stream, m, u);
      if (status < 0) return status;
      rng::ln(m, u);
      for (int i = 0; i < m; ++i) r[i] = rng::toInteger(u[i] * scale);
      return status;
    });
  });
}

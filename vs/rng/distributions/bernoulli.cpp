// Bernoulli numbers: 1 where a uniform number lies below p, else 0.
#include "vs/rng/distributions/distribution.hpp"

OZT_EXPORT int _gakiRngBernoulli(int, Stream* stream, int n, std::int32_t* r, double p) {
  constexpr int block = 2048;
  return rng::inBlocks(block, n, r, [probability = static_cast<float>(p), stream](std::int32_t* r, int m) {
    alignas(64) float u[block];
    const int status = rng::uniformBelow1(stream, m, u);
    if (status >= 0)
      for (int i = 0; i < m; ++i) r[i] = u[i] < probability;
    return status;
  });
}

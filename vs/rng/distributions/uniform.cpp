// Uniform numbers, as the stream's generator makes them, and integers from them.
#include "vs/rng/distributions/distribution.hpp"
#include "vs/rng/generators/lanes.hpp"

OZT_EXPORT int _gaksRngUniform(int method, Stream* stream, int n, float* r, float a, float b) {
  return rng::keptInside(rng::propertiesOf(*stream).output_single(stream, n, r, a, b), method, n, r, a, b);
}

OZT_EXPORT int _gakdRngUniform(int method, Stream* stream, int n, double* r, double a, double b) {
  return rng::keptInside(rng::propertiesOf(*stream).output_double(stream, n, r, a, b), method, n, r, a, b);
}

OZT_EXPORT int _gakiRngUniform(int, Stream* stream, int n, std::int32_t* r, std::int32_t a, std::int32_t b) {
  // Some generators round up to b.
  const __m512d last = _mm512_set1_pd(std::max<double>(a, b - 1.0));
  constexpr int block = 1024;
  return rng::inBlocks(block, n, r, [=](std::int32_t* r, int m) {
    alignas(64) double x[block];
    const int status = rng::uniform(stream, m, x, a, b);
    if (status >= 0)
      for (int i = 0; i < m; i += 8) {
        // What lies behind the last number could be a NaN, which may trap.
        const __mmask8 lanes = rng::lanesOf(i, m);
        const __m512d number = _mm512_min_pd(_mm512_maskz_load_pd(lanes, x + i), last);
        _mm256_mask_storeu_epi32(r + i, lanes, _mm512_cvt_roundpd_epi32(number, simd::down));
      }
    return status;
  });
}

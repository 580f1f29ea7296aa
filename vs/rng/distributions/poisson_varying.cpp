// Poisson numbers, each with a mean of its own, nearly so from Gaussian ones.
#include "simd/elements.hpp"
#include "simd/polynomial.hpp"
#include "vs/rng/distributions/distribution.hpp"

namespace rng {
namespace {

using Singles = simd::Vec<float>;
using simd::polynomial;

constexpr double least = 1 / 16.;  // mean that the expansion below serves

/// The coefficients of that expansion are cubics of the mean's significand for each octave, and the same for all means
/// from 8192 on: those of an offset and of the scale come first, then four by powers of z. Columns fill two registers.
/// tools/search/poisson_varying_quantiles.cpp fits them.
struct Coefficients {
  alignas(64) float column[20][32] = {};
  consteval Coefficients() {
    constexpr double rows[18][20] = {
#include "vs/rng/distributions/poisson_varying_quantiles.inc"
    };
    for (int i = 0; i < 20; ++i)
      for (int octave = 0; octave < 18; ++octave) column[i][octave] = static_cast<float>(rows[octave][i]);
  }
};
constexpr Coefficients coefficients;

/// Cornish and Fisher's expansion: a result is what the mean plus this has before the decimal point.
Singles expansion(Singles mean, Singles z) {
  constexpr std::uint32_t first = 127 - 4;  // the exponent field of 1/16
  const Singles::Bits octave = min((bits(mean) >> 23) - first, 17);
  const Singles t = significand(mean) - 1;
  const auto c = [&](int i) { return lookup(coefficients.column[i], octave); };
  const auto cubic = [&](int i) { return polynomial(t, c(i), c(i + 1), c(i + 2), c(i + 3)); };
  const Singles scale = sqrt(mean) + fma(t, c(3), c(2)), offset = fma(t, c(1), c(0)) + 1;
  return fma(scale * z, polynomial(z, cubic(4), cubic(8), cubic(12), cubic(16)), offset);
}

/// Smaller means: how many terms of e^mean don't add up to u e^mean.
int terms(double mean, double u) {
  const double bound =
      u * polynomial(mean, 0.9999999978976929, 1.000000235204182, 0.49999555884885266, 0.16669916415448055);
  int k = 0;
  for (double term = 1, sum = 1; sum < bound && k < 11; sum += term) term *= mean / ++k;
  return k;
}

int poissonNumbers(Stream* stream, int n, std::int32_t* r, const double* means) {
  constexpr int block = 1024;
  return inBlocks(block, n, r, [&](std::int32_t* r, int m) {
    alignas(64) float z[block], u[block];
    alignas(64) double mean[block], x[block];
    const int status = normal(GaussianInverse, stream, m, z);
    if (status < 0) return status;
    // Of infinite means the results are as large as they can be, of negative ones and of NaN they are 0.
    for (int i = 0; i < m; ++i) mean[i] = std::min(std::max(0., means[i]), 0x1p40);
    for (int i = 0; i < m; i += Singles::count) {
      const simd::Doubles exact(simd::load(mean + i), simd::load(mean + i + 8));
      const simd::Doubles sum = exact + simd::Doubles(expansion(toSingle(exact), simd::load(z + i)));
      simd::store(x + i, sum.first);
      simd::store(x + i + 8, sum.second);
    }
    for (int i = 0; i < m; ++i) r[i] = toInteger(std::max(x[i], 0.));

    if (std::any_of(mean, mean + m, [](double mean) { return mean < least; })) {
      for (int i = 0; i < m; ++i) u[i] = z[i] * 0.70710677f;
      erf(m, u);  // whose size is uniform
      for (int i = 0; i < m; ++i)
        if (mean[i] < least) r[i] = terms(mean[i], std::abs(u[i]));
    }
    means += m;
    return status;
  });
}

}  // namespace
}  // namespace rng

OZT_EXPORT int _gakiRngPoissonV(int, Stream* stream, int n, std::int32_t* r, const double* means) {
  return rng::withoutTraps([=] { return rng::poissonNumbers(stream, n, r, means); });
}

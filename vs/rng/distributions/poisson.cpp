// Poisson numbers: by inversion of the distribution function up to a mean of 27 and by rejection from there on, or, as
// another method, nearly so from Gaussian numbers.
#include "vs/rng/distributions/cumulative.hpp"
#include "vs/rng/distributions/rejection.hpp"
#include "vs/rng/scalar.hpp"

namespace rng {
namespace {

/// What a stream keeps: a hat, and a table for inversion. Saved streams have all of it for other programs to read.
struct Setup {
  // The hat for this mean.
  float mean, mode, modeInverse, modeInverseCube, lnModeRatio;
  float triangle, parallelogram, left, right;
  float height, heightInverse, triangleInverse;
  float middle, leftEdge, rightEdge;
  float leftRate, rightRate, leftRateInverse, rightRateInverse;
  float lnOfMode;
  float below[32], above[32];  // probabilities of the neighbours of the mode
  // The table for this other mean.
  double tableMean, table[42];
  double exactMean;  // of the hat
  double reserved;

  void makeHat(double lambda);
  std::span<const double> makeTable(double lambda);
};
static_assert(sizeof(Setup) == 696);

void Setup::makeHat(double lambda) {
  if (exactMean == lambda) return;
  mean = exactMean = lambda;
  mode = std::trunc(lambda);
  modeInverse = 1 / mode;
  modeInverseCube = modeInverse * modeInverse * modeInverse;
  lnModeRatio = __gakdLn(mode * (1 / lambda));

  const float width = std::fma(__gakdSqrt(mode), 2.195f, -2.2f), half = std::trunc(width);
  triangle = half + 0.5f;
  triangleInverse = 1 / triangle;
  height = 0.133f + 8.56f / (6.83f + lambda);
  heightInverse = 1 / height;
  middle = mode + 0.5f;
  leftEdge = mode - half;
  rightEdge = middle + triangle;
  const float leftSlope = (lambda - leftEdge) * (1 / lambda), rightSlope = (rightEdge - lambda) / rightEdge;
  leftRate = leftSlope * (1 + 0.5f * leftSlope);
  rightRate = rightSlope * (1 + 0.5 * rightSlope);
  leftRateInverse = 1 / leftRate;
  rightRateInverse = 1 / rightRate;
  parallelogram = triangle * (1 + 2 * height);
  left = parallelogram + (0.109f + 8.25f / (10.86f + lambda)) / leftRate;
  right = left + height / rightRate;

  lnOfMode = middle * lnModeRatio - mode + modeInverse * (1 / 12.f) - modeInverseCube * (1 / 360.f);
  double down = 1, up = 1;
  for (int k = 1; k <= 32; ++k) {
    below[k - 1] = down *= (mode - k + 1.) / mean;
    above[k - 1] = up *= mean / (double{mode} + k);
  }
}

std::span<const double> Setup::makeTable(double lambda) {
  const int count = static_cast<int>(lambda) + 16;
  if (tableMean != lambda) {
    double probability = -lambda;
    exp(1, &probability, vm::HA);
    double sum = 0;
    for (int k = 0; k < count; ++k) {
      if (k > 0) probability *= lambda / k;
      table[k] = sum += probability;
    }
    tableMean = lambda;
  }
  return {table, static_cast<std::size_t>(count)};
}

/// The method is known as PTPE.
struct Hat : FourPieces {
  GammaRatio factorial;
  double lnStep;  // from the mode to its neighbour

  Hat(const Setup& s, double lambda)
      : FourPieces(s, largestInteger), factorial{s.mode + 1.}, lnStep(__gakdLn(lambda / factorial.x)) {}
  Doubles logarithm(Doubles d) const { return d * lnStep - factorial(d); }
};

int exact(Stream* stream, int n, std::int32_t* r, double lambda) {
  Setup* const setup = kept(stream, ChunkPoisson, Setup{});
  if (setup == nullptr) return RngStatusNoMemory;
  if (lambda >= 27) {
    setup->makeHat(lambda);
    return underHat(stream, n, r, Hat(*setup, lambda));
  }
  return byInversion(stream, n, r, setup->makeTable(lambda), static_cast<int>(lambda),
                     ShortTail{[=](int k) { return lambda / k; }});
}

// The approximate method. A result is what a continuous function, fitted to the quantiles, has before the decimal
// point.
using simd::polynomial;
constexpr int block = 1024;

/// Means below 1: the number of terms of e^lambda that don't add up to a uniform number below e^lambda.
int fromTerms(Stream* stream, int n, std::int32_t* r, double lambda) {
  const auto total = static_cast<float>(polynomial(lambda, 0.9999999978976929, 1.000000235204182, 0.49999555884885266,
                                                   0.16669916415448055, 0.0415487961378904, 0.008565930750590653,
                                                   0.0011369805324212754, 0.0003351641595394528));
  float sums[11];
  double term = 1, sum = 1;
  for (int k = 0; k < 11; ++k) {
    if (k > 0) sum += term *= lambda / k;
    sums[k] = static_cast<float>(sum);
  }
  return inBlocks(block, n, r, [&](std::int32_t* r, int m) {
    alignas(64) float u[block];
    const int status = uniform(stream, m, u, 0, total);
    if (status < 0) return status;
    std::fill_n(r, m, 0);
    for (float sum : sums)
      for (int i = 0; i < m; ++i) r[i] += sum < u[i];
    return status;
  });
}

/// result(z) for n Gaussian numbers z.
template <class Result>
int fromGaussian(Stream* stream, int n, std::int32_t* r, float mean, float sigma, Result result) {
  return inBlocks(block, n, r, [=](std::int32_t* r, int m) {
    alignas(64) float z[block];
    const int status = normal(GaussianInverse, stream, m, z, mean, sigma);
    if (status >= 0)
      for (int i = 0; i < m; ++i) r[i] = toInteger(std::max(result(z[i]), 0.f));
    return status;
  });
}

/// Means from 1 to 100: Cornish and Fisher's expansion, whose coefficients are polynomials for each octave of the mean.
int fromOctave(Stream* stream, int n, std::int32_t* r, double lambda) {
  static constexpr double octaves[7][23] = {
#include "vs/rng/distributions/poisson_quantiles.inc"
  };
  const int octave = std::ilogb(lambda);
  const double* row = octaves[octave];
  const float t = static_cast<float>(std::ldexp(lambda, -octave) - 1);
  const auto cubic = [=](int i) {
    return static_cast<float>(polynomial(double{t}, row[i], row[i + 1], row[i + 2], row[i + 3]));
  };
  const auto c0 = static_cast<float>(1 + polynomial(double{t}, row[0], row[1], row[2]));
  const float b = cubic(3), c1 = cubic(7), c2 = cubic(11), c3 = cubic(15), c4 = cubic(19);
  return fromGaussian(stream, n, r, 0, 1, [=](float z) { return c0 + b * z * (c1 + z * (c2 + z * (c3 + z * c4))); });
}

/// Greater means: a Gaussian number x of nearly the same moments, corrected.
int fromMoments(Stream* stream, int n, std::int32_t* r, double lambda) {
  const double t = 1 / lambda;
  const auto mean =
      static_cast<float>(lambda + polynomial(t, -0.6666957198, -0.01941020862, -0.001288719308, 0.001645153709));
  const auto sigma = static_cast<float>(
      __gakdSqrt(lambda + polynomial(t, -0.05580667628, -0.000975814817, -0.005534854444, 0.00519830812)));
  const auto q1 = static_cast<float>(t * polynomial(t, -0.0001145865551857, -0.0126559989233446, 0.0232257954288354,
                                                    -0.0291113093667918, 0.014389264627966));
  const auto q2 = static_cast<float>(t * polynomial(t, 0.168577008904505, 0.0472242348292688, -0.228162379800275,
                                                    0.358642226989579, -0.185436433294704));
  const auto q3 = static_cast<float>(
      t * polynomial(t, 0.00774710541609, -0.443911391797447, 2.29098262740971, -3.85841212878712, 2.02847035732762));
  return fromGaussian(stream, n, r, mean, sigma, [=](float x) {
    const float w = x - mean;
    return x + 1 + w * (q3 + w * (q2 + w * q1));
  });
}

int approximate(Stream* stream, int n, std::int32_t* r, double lambda) {
  return (lambda < 1 ? fromTerms : lambda < 100 ? fromOctave : fromMoments)(stream, n, r, lambda);
}

}  // namespace
}  // namespace rng

OZT_EXPORT int _gakiRngPoisson(int method, Stream* stream, int n, std::int32_t* r, double lambda) {
  if (!(lambda > 0 && lambda < 0x1p31)) return StatusBadArgument;
  switch (method) {
    case PoissonExact:
      return rng::guarded(rng::logarithmOfZero<float>, [=] { return rng::exact(stream, n, r, lambda); });
    case PoissonApproximate:
      return rng::withoutTraps([=] { return rng::approximate(stream, n, r, lambda); });
    default:
      return StatusBadArgument;
  }
}

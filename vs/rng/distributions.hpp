#pragma once

#include "vs/rng/stream.hpp"

/// Random numbers of many distributions, drawn from a stream: n of them go to r. Every function returns a status; after
/// a failure the results of the blocks before it stand. Parameters that have no distribution go into the formula, or
/// are refused with StatusBadArgument where there is none.
///
/// A request gives the same numbers whether it is made in one call or in several, with these exceptions:
/// - multinomial vectors of up to 512 categories, as many are drawn together;
/// - the last digits of Gaussian numbers by GaussianBoxMuller2, and of lognormal numbers and vectors made from them;
/// - the last digits of reals from Wichmann-Hill streams, which are added up in another order for fewer than 16;
/// - the 32nd bit of quasi-random numbers, which is 0 unless several threads make them.

/// In the method word of the distributions that have a bounded support: no result may leave it by rounding.
inline constexpr int RngMethodAccurate = 0x40000000;

/// Uniform on [a, b). Without RngMethodAccurate a result may be b.
OZT_EXPORT int _gaksRngUniform(int method, Stream* stream, int n, float* r, float a, float b);
OZT_EXPORT int _gakdRngUniform(int method, Stream* stream, int n, double* r, double a, double b);
/// Integers from a to b - 1. The method word isn't read.
OZT_EXPORT int _gakiRngUniform(int method, Stream* stream, int n, std::int32_t* r, std::int32_t a, std::int32_t b);

/// The generator's own integer outputs, of 4, 8 or 16 bytes each as its registry row says. The method word isn't read.
OZT_EXPORT int _gakiRngUniformBits(int method, Stream* stream, int n, void* r);
/// Words of uniform bits, from generators that have them. Of two that make a longer one the first is the lower half.
OZT_EXPORT int _gakiRngUniformBits32(int method, Stream* stream, int n, std::uint32_t* r);
OZT_EXPORT int _gakiRngUniformBits64(int method, Stream* stream, int n, std::uint64_t* r);

/// Gaussian with mean a and standard deviation sigma. The method is one of these; any other is refused.
enum GaussianMethod : int {
  GaussianBoxMuller,   // one result from two uniform numbers
  GaussianBoxMuller2,  // two results from two uniform numbers; the stream keeps one that isn't asked for yet
  GaussianInverse,     // one result from one uniform number
};
OZT_EXPORT int _gaksRngGaussian(int method, Stream* stream, int n, float* r, float a, float sigma);
OZT_EXPORT int _gakdRngGaussian(int method, Stream* stream, int n, double* r, double a, double sigma);

/// n vectors of a dimension, one after the other: a + T z with Gaussian z, which the method draws. T is a lower
/// triangle, in one of these forms.
enum TriangleStorage : int {
  TriangleFull,    // by rows; what lies above the diagonal isn't read
  TrianglePacked,  // by columns, without gaps
  TriangleDiagonal,
};
OZT_EXPORT int _gaksRngGaussianMV(int method, Stream* stream, int n, float* r, int dimension, int storage,
                                  const float* a, const float* t);
OZT_EXPORT int _gakdRngGaussianMV(int method, Stream* stream, int n, double* r, int dimension, int storage,
                                  const double* a, const double* t);

/// With displacement a and scale beta: the density is exp(-(x - a) / beta) / beta from a on.
OZT_EXPORT int _gaksRngExponential(int method, Stream* stream, int n, float* r, float a, float beta);
OZT_EXPORT int _gakdRngExponential(int method, Stream* stream, int n, double* r, double a, double beta);

/// Weibull with shape alpha: ((x - a) / beta)^alpha is exponential.
OZT_EXPORT int _gaksRngWeibull(int method, Stream* stream, int n, float* r, float alpha, float a, float beta);
OZT_EXPORT int _gakdRngWeibull(int method, Stream* stream, int n, double* r, double alpha, double a, double beta);

/// The same with ((x - a) / beta)^2.
OZT_EXPORT int _gaksRngRayleigh(int method, Stream* stream, int n, float* r, float a, float beta);
OZT_EXPORT int _gakdRngRayleigh(int method, Stream* stream, int n, double* r, double a, double beta);

/// For Laplace, Cauchy and Gumbel numbers the method word isn't read. Gumbel's are the logarithms of exponential ones.
OZT_EXPORT int _gaksRngLaplace(int method, Stream* stream, int n, float* r, float a, float beta);
OZT_EXPORT int _gakdRngLaplace(int method, Stream* stream, int n, double* r, double a, double beta);
OZT_EXPORT int _gaksRngCauchy(int method, Stream* stream, int n, float* r, float a, float beta);
OZT_EXPORT int _gakdRngCauchy(int method, Stream* stream, int n, double* r, double a, double beta);
OZT_EXPORT int _gaksRngGumbel(int method, Stream* stream, int n, float* r, float a, float beta);
OZT_EXPORT int _gakdRngGumbel(int method, Stream* stream, int n, double* r, double a, double beta);

/// Gamma with shape alpha: (x - a) / beta has the density y^(alpha - 1) e^-y / Gamma(alpha).
OZT_EXPORT int _gaksRngGamma(int method, Stream* stream, int n, float* r, float alpha, float a, float beta);
OZT_EXPORT int _gakdRngGamma(int method, Stream* stream, int n, double* r, double alpha, double a, double beta);
/// Beta with shapes p and q: y = (x - a) / beta has the density y^(p - 1) (1 - y)^(q - 1) / B(p, q).
OZT_EXPORT int _gaksRngBeta(int method, Stream* stream, int n, float* r, float p, float q, float a, float beta);
OZT_EXPORT int _gakdRngBeta(int method, Stream* stream, int n, double* r, double p, double q, double a, double beta);
/// The sum of nu squares of Gaussian numbers. The method word isn't read.
OZT_EXPORT int _gaksRngChiSquare(int method, Stream* stream, int n, float* r, int nu);
OZT_EXPORT int _gakdRngChiSquare(int method, Stream* stream, int n, double* r, int nu);

/// b + beta e^x with x Gaussian, of mean a and standard deviation sigma. The method says how that is drawn.
enum LognormalMethod : int { LognormalBoxMuller2, LognormalInverse };
OZT_EXPORT int _gaksRngLognormal(int method, Stream* stream, int n, float* r, float a, float sigma, float b,
                                 float beta);
OZT_EXPORT int _gakdRngLognormal(int method, Stream* stream, int n, double* r, double a, double sigma, double b,
                                 double beta);

/// 1 with probability p, else 0.
OZT_EXPORT int _gakiRngBernoulli(int method, Stream* stream, int n, std::int32_t* r, double p);
/// The number of failures before the first success, each trial being one with probability p.
OZT_EXPORT int _gakiRngGeometric(int method, Stream* stream, int n, std::int32_t* r, double p);

/// Poisson with a mean from above 0 to below 2^31. Results that approximate are off by up to 0.0006 in probability.
enum PoissonMethod : int { PoissonExact, PoissonApproximate };
OZT_EXPORT int _gakiRngPoisson(int method, Stream* stream, int n, std::int32_t* r, double lambda);

/// The failures before the a-th success, each trial being one with probability p; a needn't be a whole number.
OZT_EXPORT int _gakiRngNegbinomial(int method, Stream* stream, int n, std::int32_t* r, double a, double p);
/// The successes among some trials, each being one with probability p.
OZT_EXPORT int _gakiRngBinomial(int method, Stream* stream, int n, std::int32_t* r, int trials, double p);

/// The marked elements in a sample from a lot, none drawn twice.
OZT_EXPORT int _gakiRngHypergeometric(int method, Stream* stream, int n, std::int32_t* r, int lot, int sample,
                                      int marked);
/// Nearly Poisson, number i with means[i]. A mean that isn't positive gives 0. The method word isn't read.
OZT_EXPORT int _gakiRngPoissonV(int method, Stream* stream, int n, std::int32_t* r, const double* means);
/// n vectors, one after the other: how many of the trials fall into each of k categories with probabilities p.
OZT_EXPORT int _gakiRngMultinomial(int method, Stream* stream, int n, std::int32_t* r, int trials, int k,
                                   const double* p);

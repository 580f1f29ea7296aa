#pragma once

#include "vs/rng/stream.hpp"

/// Random numbers of many distributions, drawn from a stream: n of them go to r. Every function returns a status; after
/// a failure the results of the blocks before it stand. Parameters aren't checked: what they are goes into the formula.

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

/// With displacement a and scale beta: the density is exp(-(x - a) / beta) / beta from a on.
OZT_EXPORT int _gaksRngExponential(int method, Stream* stream, int n, float* r, float a, float beta);
OZT_EXPORT int _gakdRngExponential(int method, Stream* stream, int n, double* r, double a, double beta);

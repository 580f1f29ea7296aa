#include "vs/rng/scalar.hpp"

#include <immintrin.h>

#include <bit>
#include <cmath>
#include <cstdint>

#include "scalar_log.inc"

OZT_EXPORT double __gakdFloor(double x) { return std::floor(x); }

OZT_EXPORT double __gakdSqrt(double x) {
  const __m128d v = _mm_set_sd(x);  // std::sqrt would set errno
  return _mm_cvtsd_f64(_mm_sqrt_sd(v, v));
}

/* x = 2^k m with m in [1, 2), and B close to 1/m from a table: ln x = k ln 2 - ln B + ln(1 + r), r = m B - 1 up to
   about 1/128. m is split so that m B - 1 has no rounding error; every step is rounded on its own. Worst error
   measured: 1.0 ulp (0.53 for 2^-10 < x < 2^10). Just below 1 the parts of r cancel, and 2^-86 is left of the absolute
   error. */
OZT_EXPORT double __gakdLn(double x) {
  constexpr double smallest = -0x1.74385446d71c3p+9;  // ln 2^-1074
  constexpr std::uint64_t significand = 0x000FFFFFFFFFFFFF, upperHalf = 0x7FFFFFFFFFE00000;
  constexpr int digits = 52, bias = 1023;
  if (x == 0) return smallest;

  std::uint64_t bits = std::bit_cast<std::uint64_t>(x);
  int exponent = -bias;
  if (bits >> digits == 0) {
    bits = std::bit_cast<std::uint64_t>(x * 0x1p52);
    exponent -= 52;
  }
  const double k = exponent + static_cast<int>(bits >> digits);
  const double m = std::bit_cast<double>((bits & significand) | std::bit_cast<std::uint64_t>(1.0));
  const int j = static_cast<int>((m - 1) * 64 + 0.5);

  const double mHigh = std::bit_cast<double>(std::bit_cast<std::uint64_t>(m) & upperHalf), mLow = m - mHigh;
  const double rHigh = mHigh * reciprocal[j] - 1, rLow = mLow * reciprocal[j], r = rHigh + rLow;
  const double r2 = r * r;
  const double fifth = r2 * r2 * r * (0.1999999994995557 + r * (-0.1666800146149218 + r * 0.1428709072311373));
  const double second = r2 * (-0.5000000000000031 + r * (0.33333333333333787 + r * -0.24999999959276006));

  double high = logarithmHigh[j] + rHigh + k * ln2[0];
  double low = logarithmLow[j] + k * ln2[1];
  (k == 0 && j == 0 ? high : low) += rLow;
  return fifth + second + low + high;
}

OZT_EXPORT float __gaksLn(float x) { return static_cast<float>(__gakdLn(x)); }

/*
 * Gives the cvt and cvtt intrinsics, built from one loop over the lanes and a step for a single
 * value. The macros at the end name the two types of lanes and the step; convert takes lanes from
 * the source, applies the step and fills a register as large as the result needs. A plain cast is
 * the step everywhere but from real to integer, where rounding, range and flags need care.
 */
#pragma once

#include <algorithm>
#include <limits>

#include "tests/support/avx512/real.hpp"

/// Conversions between all types of lanes.
namespace avx512 {

inline constexpr auto converted = [](auto x, auto to) { return static_cast<decltype(to)>(x); };

/// Rounds as the immediate operand of vroundss says.
template <int way, class T>
T integralValue(T x) {
  if constexpr (sizeof x == 4)
    asm volatile("vroundss %1, %0, %0, %0" : "+x"(x) : "i"(way));
  else
    asm volatile("vroundsd %1, %0, %0, %0" : "+x"(x) : "i"(way));
  return x;
}
/// What has no place in the integer type becomes its value with the highest bit or all bits set.
template <int way>
constexpr auto toInteger = [](auto x, auto to) {
  using T = decltype(x);
  using I = decltype(to);
  using Limits = std::numeric_limits<I>;
  // Without flags at first: a value out of range raises the invalid flag, not the inexact one.
  const T r = integralValue<way | _MM_FROUND_NO_EXC>(x);
  // The end is a power of two because the greatest integer may not exist in T: 2^31 - 1 becomes
  // 2^31 as a float. NaN fails both comparisons.
  if (r >= static_cast<T>(Limits::min()) && r < powerOfTwo<T>(Limits::digits))
    return static_cast<I>(integralValue<way>(x));
  invalid<T>();
  return std::is_signed_v<I> ? Limits::min() : Limits::max();
};
// The mode in force decides: 2.5 becomes 2 to nearest, but 3 upwards.
inline constexpr auto toNearInteger = toInteger<_MM_FROUND_CUR_DIRECTION>;
inline constexpr auto truncated = toInteger<_MM_FROUND_TO_ZERO>;

/// As many lanes as a register has of the wider type.
template <class From, class To, class S, class A>
auto convert(S step, A a, int rounding = current) {
  // From 8 to 64 bits that makes 8 lanes, so only the lower 8 bytes of the source count.
  constexpr int lanes = 64 / std::max(sizeof(From), sizeof(To));
  using R = Register<To, lanes * sizeof(To)>;
  return rounded(
      rounding,
      [=](A a) {
        Vector<To, sizeof(R)> r;
        for (int i = 0; i < lanes; ++i) r[i] = step(((Vector<From, sizeof a>)a)[i], To());
        return (R)r;
      },
      a);
}
}  // namespace avx512

#define CONVERSION(cvt, from, From, to, To, step) \
  AVX512_NAME(_mm512_##cvt##from##_##to, (avx512::convert<From, To>), avx512::step)
CONVERSION(cvt, epi32, std::int32_t, epi16, std::int16_t, converted)
CONVERSION(cvt, epi32, std::int32_t, epi64, std::int64_t, converted)
CONVERSION(cvt, epi64, std::int64_t, epi32, std::int32_t, converted)
CONVERSION(cvt, epu8, std::uint8_t, epi64, std::int64_t, converted)
CONVERSION(cvt, epu16, std::uint16_t, epi32, std::int32_t, converted)

#define ROUNDED(cvt, from, From, to, To, step) \
  CONVERSION(cvt, from, From, to, To, step)    \
  CONVERSION(cvt##_round, from, From, to, To, step)
#define WITH_INTEGERS(P, E, I, Int)         \
  ROUNDED(cvt, I, Int, P, E, converted)     \
  ROUNDED(cvt, P, E, I, Int, toNearInteger) \
  ROUNDED(cvtt, P, E, I, Int, truncated)
#define WITH_REAL(I, Int)          \
  WITH_INTEGERS(ps, float, I, Int) \
  WITH_INTEGERS(pd, double, I, Int)
WITH_REAL(epi32, std::int32_t)
WITH_REAL(epu32, std::uint32_t)
WITH_REAL(epi64, std::int64_t)
WITH_REAL(epu64, std::uint64_t)
ROUNDED(cvt, ps, float, pd, double, converted)
ROUNDED(cvt, pd, double, ps, float, converted)
#undef WITH_REAL
#undef WITH_INTEGERS
#undef ROUNDED
#undef CONVERSION

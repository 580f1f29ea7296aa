#pragma once

#include <algorithm>
#include <limits>

#include "tests/support/avx512/real.hpp"

/// Conversions between all types of lanes.
namespace avx512 {

/// As many lanes of one type as there are of another. What a register has beyond them becomes zeros.
template <class To, class From, int bytes>
struct Conversion {
  static constexpr int lanes = bytes / std::max(sizeof(To), sizeof(From));
  using R = RegisterFor<To, lanes>;
  using A = RegisterFor<From, lanes>;
  using M = Mask<To, lanes * sizeof(To)>;

  template <class S>
  static R plain(S step, A a, int rounding = current) {
    return rounded(
        rounding,
        [=](A a) {
          Vector<To, sizeof(R)> r{};
          for (int i = 0; i < lanes; ++i) r[i] = step(as<From>(a)[i], To());
          return (R)r;
        },
        a);
  }
  template <class S>
  static R mask(S step, R others, M mask, A a, int rounding = current) {
    const auto quiet = select(mask, as<From>(a), Vector<From, sizeof(A)>{});
    return (R)select(mask | ~0ull << lanes, as<To>(plain(step, (A)quiet, rounding)), as<To>(others));
  }
  template <class S>
  static R maskz(S step, M mask, A a, int rounding = current) {
    return Conversion::mask(step, R{}, mask, a, rounding);
  }
};

inline constexpr auto converted = [](auto x, auto to) { return static_cast<decltype(to)>(x); };
/// To the nearest integer that there is.
inline constexpr auto saturated = [](auto x, auto to) {
  using Limits = std::numeric_limits<decltype(to)>;
  return static_cast<decltype(to)>(std::clamp<decltype(x)>(x, Limits::min(), Limits::max()));
};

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
  const T r = integralValue<way | _MM_FROUND_NO_EXC>(x);
  if (r >= static_cast<T>(Limits::min()) && r < powerOfTwo<T>(Limits::digits))
    return static_cast<I>(integralValue<way>(x));
  invalid<T>();
  return std::is_signed_v<I> ? Limits::min() : Limits::max();
};
inline constexpr auto toNearInteger = toInteger<_MM_FROUND_CUR_DIRECTION>;
inline constexpr auto truncated = toInteger<_MM_FROUND_TO_ZERO>;

template <class T>
struct Lowest {
  using V = Register<T, 16>;

  template <class I>
  static I to(V a, int rounding = current) {
    return rounded(
        rounding, [](T x) { return toNearInteger(x, I()); }, a[0]);
  }
  template <class I>
  static I truncatedTo(V a, int rounding = current) {
    return rounded(
        rounding, [](T x) { return truncated(x, I()); }, a[0]);
  }
  template <class X>
  static V from(V a, X x, int rounding = current) {
    a[0] = rounded(
        rounding, [](X x) { return static_cast<T>(x); }, x);
    return a;
  }
  template <class B>
  static V fromLowest(V a, B b, int rounding) {
    return from(a, b[0], rounding);
  }
};
}  // namespace avx512

#define CONVERSION(w, bytes, from, From, to, To, cvt, step)                                   \
  AVX512_NAME(w##_##cvt##from##_##to, (avx512::Conversion<To, From, bytes>::plain), step)     \
  AVX512_NAME(w##_mask_##cvt##from##_##to, (avx512::Conversion<To, From, bytes>::mask), step) \
  AVX512_NAME(w##_maskz_##cvt##from##_##to, (avx512::Conversion<To, From, bytes>::maskz), step)
#define WIDEN(S, I)                                                                           \
  AVX512_WIDTHS(CONVERSION, S##8, std::I##8_t, epi16, std::int16_t, cvt, avx512::converted)   \
  AVX512_WIDTHS(CONVERSION, S##8, std::I##8_t, epi32, std::int32_t, cvt, avx512::converted)   \
  AVX512_WIDTHS(CONVERSION, S##8, std::I##8_t, epi64, std::int64_t, cvt, avx512::converted)   \
  AVX512_WIDTHS(CONVERSION, S##16, std::I##16_t, epi32, std::int32_t, cvt, avx512::converted) \
  AVX512_WIDTHS(CONVERSION, S##16, std::I##16_t, epi64, std::int64_t, cvt, avx512::converted) \
  AVX512_WIDTHS(CONVERSION, S##32, std::I##32_t, epi64, std::int64_t, cvt, avx512::converted)
WIDEN(epi, int)
WIDEN(epu, uint)
#define NARROW(I, cvt, step)                                                     \
  AVX512_WIDTHS(CONVERSION, epi64, std::I##64_t, epi32, std::I##32_t, cvt, step) \
  AVX512_WIDTHS(CONVERSION, epi64, std::I##64_t, epi16, std::I##16_t, cvt, step) \
  AVX512_WIDTHS(CONVERSION, epi64, std::I##64_t, epi8, std::I##8_t, cvt, step)   \
  AVX512_WIDTHS(CONVERSION, epi32, std::I##32_t, epi16, std::I##16_t, cvt, step) \
  AVX512_WIDTHS(CONVERSION, epi32, std::I##32_t, epi8, std::I##8_t, cvt, step)   \
  AVX512_WIDTHS(CONVERSION, epi16, std::I##16_t, epi8, std::I##8_t, cvt, step)
NARROW(int, cvt, avx512::converted)
NARROW(int, cvts, avx512::saturated)
NARROW(uint, cvtus, avx512::saturated)
#undef NARROW
#undef WIDEN

#define ROUNDED(from, From, to, To, cvt, step)             \
  AVX512_WIDTHS(CONVERSION, from, From, to, To, cvt, step) \
  CONVERSION(_mm512, 64, from, From, to, To, cvt##_round, step)
#define WITH_INTEGERS(I, Int, P, E)                 \
  ROUNDED(I, Int, P, E, cvt, avx512::converted)     \
  ROUNDED(P, E, I, Int, cvt, avx512::toNearInteger) \
  ROUNDED(P, E, I, Int, cvtt, avx512::truncated)
#define WITH_REAL(P, E)                     \
  WITH_INTEGERS(epi32, std::int32_t, P, E)  \
  WITH_INTEGERS(epu32, std::uint32_t, P, E) \
  WITH_INTEGERS(epi64, std::int64_t, P, E)  \
  WITH_INTEGERS(epu64, std::uint64_t, P, E)
WITH_REAL(ps, float)
WITH_REAL(pd, double)
ROUNDED(ps, float, pd, double, cvt, avx512::converted)
ROUNDED(pd, double, ps, float, cvt, avx512::converted)
#undef WITH_REAL
#undef WITH_INTEGERS
#undef ROUNDED
#undef CONVERSION

// ---- A single number, to and from the lowest lane

#define NUMBER(S, T, I, Int)                                                \
  AVX512_NAME(_mm_cvt##S##_##I, avx512::Lowest<T>::to<Int>)                 \
  AVX512_NAME(_mm_cvt_round##S##_##I, avx512::Lowest<T>::to<Int>)           \
  AVX512_NAME(_mm_cvtt##S##_##I, avx512::Lowest<T>::truncatedTo<Int>)       \
  AVX512_NAME(_mm_cvtt_round##S##_##I, avx512::Lowest<T>::truncatedTo<Int>) \
  AVX512_NAME(_mm_cvt##I##_##S, avx512::Lowest<T>::from<Int>)               \
  AVX512_NAME(_mm_cvt_round##I##_##S, avx512::Lowest<T>::from<Int>)
#define NUMBERS(S, T)              \
  NUMBER(S, T, i32, std::int32_t)  \
  NUMBER(S, T, si32, std::int32_t) \
  NUMBER(S, T, u32, std::uint32_t) \
  NUMBER(S, T, i64, std::int64_t)  \
  NUMBER(S, T, si64, std::int64_t) \
  NUMBER(S, T, u64, std::uint64_t)
NUMBERS(ss, float)
NUMBERS(sd, double)
#undef NUMBERS
#undef NUMBER
AVX512_NAME(_mm_cvt_roundsd_ss, avx512::Lowest<float>::fromLowest)
AVX512_NAME(_mm_cvt_roundss_sd, avx512::Lowest<double>::fromLowest)

/*
 * Folds the lanes of a 512-bit register into one number and runs AES rounds on its four 128-bit
 * blocks. Each reduction macro pairs a step with its neutral value and defines a plain and a
 * masked intrinsic; the masked one fills the lanes left out, then takes the plain one's path.
 */
#pragma once

#include "tests/support/avx512/integer.hpp"
#include "tests/support/avx512/moves.hpp"
#include "tests/support/avx512/real.hpp"

/// One number from all lanes, and what works on 128 bits at a time.
namespace avx512 {

template <class E>
struct Reduction {
  using R = Register<E, 64>;
  using M = Mask<E, 64>;

  /// The halves together, then the halves of those, and so on.
  template <class S>
  static E all(S step, E, R a) {
    const auto v = as<E>(a);
    // Sixteen lanes become eight and then four; eight become four and then two. Floating-point
    // sums depend on the grouping, so another order could change the last bits.
    auto pairs = step(half(v, 1), half(v, 0));
    auto r = step(half(pairs, 1), half(pairs, 0));
    // Each lane meets the one n places on, wrapping around. Of four lanes, n = 2 joins 0 with 2
    // and 1 with 3, then n = 1 joins both results in lane 0. Of two lanes, only n = 1 runs.
    for (int n = count<decltype(r)> / 2; n > 0; n /= 2)
      r = step(r, arrange<decltype(r)>([&](int i) { return r[(i + n) % count<decltype(r)>]; }));
    return r[0];
  }
  template <class S>
  static E chosen(S step, E neutral, M mask, R a) {
    // With an empty mask all lanes are neutral, and so is the result.
    return all(step, neutral, (R)select(mask, as<E>(a), repeatedNumber<E, 64>(neutral)));
  }
};
}  // namespace avx512

#define REDUCTION(P, E, name, step, neutral)                                        \
  AVX512_NAME(_mm512_reduce_##name##_##P, avx512::Reduction<E>::all, step, neutral) \
  AVX512_NAME(_mm512_mask_reduce_##name##_##P, avx512::Reduction<E>::chosen, step, neutral)
#define REAL(P, E)                                       \
  REDUCTION(P, E, add, avx512::add, 0)                   \
  REDUCTION(P, E, mul, avx512::mul, 1)                   \
  REDUCTION(P, E, min, avx512::min, avx512::infinity<E>) \
  REDUCTION(P, E, max, avx512::max, -avx512::infinity<E>)
#define WORDS(P, E)                                                   \
  REDUCTION(P, E, min, avx512::lesser, std::numeric_limits<E>::max()) \
  REDUCTION(P, E, max, avx512::greater, std::numeric_limits<E>::min())
// -1 has all bits set, so a lane left out clears none in an and.
#define SIGNED_WORDS(P, E)               \
  WORDS(P, E)                            \
  REDUCTION(P, E, add, avx512::plus, 0)  \
  REDUCTION(P, E, mul, avx512::times, 1) \
  REDUCTION(P, E, and, avx512::both, -1) \
  REDUCTION(P, E, or, avx512::either, 0)
REAL(ps, float)
REAL(pd, double)
SIGNED_WORDS(epi32, std::int32_t)
SIGNED_WORDS(epi64, std::int64_t)
WORDS(epu32, std::uint32_t)
WORDS(epu64, std::uint64_t)
#undef SIGNED_WORDS
#undef WORDS
#undef REAL
#undef REDUCTION

#define AES(step)                                                                        \
  [[gnu::target("aes")]] inline __m512i _mm512_##step##_epi128(__m512i a, __m512i key) { \
    __m128i part[4], keys[4];                                                            \
    std::memcpy(part, &a, sizeof a);                                                     \
    std::memcpy(keys, &key, sizeof key);                                                 \
    for (int i = 0; i < 4; ++i) part[i] = _mm_##step##_si128(part[i], keys[i]);          \
    std::memcpy(&a, part, sizeof a);                                                     \
    return a;                                                                            \
  }
AES(aesenc)
AES(aesenclast)
AES(aesdec)
AES(aesdeclast)
#undef AES

/*
 * Builds the integer intrinsics from generic steps, mostly the compiler's own operators on
 * vectors. The macros bind a step to signed or unsigned lanes, and that choice decides how values
 * are ordered and what a right shift fills in. Comparisons and bit tests end in a mask, the rest
 * in a register. AES goes through the 128-bit instructions, a quarter of the register at a time.
 */
#pragma once

#include <functional>

#include "tests/support/avx512/moves.hpp"

/// Arithmetic, logic, shifts and comparisons of integer lanes.
namespace avx512 {

/// Of the lower halves of the lanes.
inline constexpr auto wideProduct = [](auto a, auto b) { return (a << 32 >> 32) * (b << 32 >> 32); };
// The type of the lanes tells the order: of 0xFFFFFFFF and 1 the first is the lesser if they are
// signed, being -1, and the second if not.
inline constexpr auto lesser = [](auto a, auto b) {
  return inHalves([](auto a, auto b) { return a < b ? a : b; }, a, b);
};
inline constexpr auto greater = [](auto a, auto b) {
  return inHalves([](auto a, auto b) { return a > b ? a : b; }, a, b);
};

/// Of real lanes too, bit by bit.
inline constexpr auto bitwise = [](auto f) {
  // Real lanes have no such operators, so the bits pass through __m512i and return as the type of
  // a.
  return [=](auto a, auto b) { return (decltype(a))f((__m512i)a, (__m512i)b); };
};
/// Bit 4a + 2b + c of the table for the bits a, b and c.
inline constexpr auto ternary = [](auto a, auto b, auto c, int table) {
  auto r = a ^ a;
  // Each set bit of the table adds the places where a, b and c have just that combination. Table
  // 0xCA has bits 1, 3, 6 and 7: b where a is 1, c where it is 0.
  for (int i = 0; i < 8; ++i)
    if (table >> i & 1) r |= (i & 4 ? a : ~a) & (i & 2 ? b : ~b) & (i & 1 ? c : ~c);
  return r;
};

// From the width of a lane on a shift leaves nothing, or only the sign.
template <class V>
constexpr unsigned width = 8 * sizeof(Element<V>);
// C++ leaves shifts that far undefined, hence the test before it.
inline constexpr auto shiftLeft = [](auto a, unsigned n) { return n < width<decltype(a)> ? a << n : a ^ a; };
inline constexpr auto shiftRight = [](auto a, unsigned n) { return n < width<decltype(a)> ? a >> n : a ^ a; };
// A count of 40 on 32-bit lanes becomes 31, which leaves 0 or -1.
inline constexpr auto shiftRightSigned = [](auto a, unsigned n) { return a >> std::min(n, width<decltype(a)> - 1); };

// The test makes lanes of all ones or all zeros, and signs turns them into the bits of a mask.
inline constexpr auto comparing = [](auto test) { return [=](auto a, auto b) { return signs(inHalves(test, a, b)); }; };
inline constexpr auto meeting = comparing([](auto a, auto b) { return (a & b) != 0; });
}  // namespace avx512

// Unsigned lanes wrap around, 0xFFFFFFFF + 1 to 0, and the bits are those of signed lanes too.
AVX512_WORDS(add, epi, uint, std::plus())
AVX512_WORDS(sub, epi, uint, std::minus())
AVX512_WORDS(mullo, epi, uint, std::multiplies())
AVX512_NAME(_mm512_mul_epu32, avx512::onLanes<std::uint64_t>, avx512::wideProduct)
AVX512_WORDS(min, epi, int, avx512::lesser)
AVX512_WORDS(min, epu, uint, avx512::lesser)
AVX512_WORDS(max, epi, int, avx512::greater)
AVX512_WORDS(max, epu, uint, avx512::greater)
AVX512_WORDS(slli, epi, uint, avx512::shiftLeft)
AVX512_WORDS(srli, epi, uint, avx512::shiftRight)
AVX512_WORDS(srai, epi, int, avx512::shiftRightSigned)
inline __m512i _mm512_mask_add_epi64(__m512i others, __mmask8 mask, __m512i a, __m512i b) {
  return _mm512_mask_blend_epi64(mask, others, _mm512_add_epi64(a, b));
}

#define LOGIC(name, step)                  \
  AVX512_REAL(name, avx512::bitwise(step)) \
  AVX512_NAME(_mm512_##name##_si512, avx512::bitwise(step))
LOGIC(and, std::bit_and())
LOGIC(or, std::bit_or())
LOGIC(xor, std::bit_xor())
LOGIC(andnot, [](auto a, auto b) { return ~a & b; })
#undef LOGIC
AVX512_NAME(_mm512_ternarylogic_epi32, avx512::ternary)

#define COMPARISON(name, test)                                 \
  AVX512_WORDS(name, epi, int, avx512::comparing(test), _mask) \
  AVX512_WORDS(name, epu, uint, avx512::comparing(test), _mask)
COMPARISON(cmpeq, std::equal_to())
COMPARISON(cmplt, std::less())
COMPARISON(cmple, std::less_equal())
COMPARISON(cmpge, std::greater_equal())
#undef COMPARISON
AVX512_WORDS(test, epi, int, avx512::meeting, _mask)
inline __mmask16 _mm512_mask_testn_epi32_mask(__mmask16 mask, __m512i a, __m512i b) {
  // The complement also sets bits above the lanes; the mask clears them.
  return mask & ~_mm512_test_epi32_mask(a, b);
}
inline __mmask8 _mm512_mask_testn_epi64_mask(__mmask8 mask, __m512i a, __m512i b) {
  return mask & ~_mm512_test_epi64_mask(a, b);
}

// ---- A round of AES on each 128 bits

#define AES(step)                                                                                          \
  [[gnu::target("aes")]] inline __m512i _mm512_##step##_epi128(__m512i a, __m512i key) {                   \
    for (int i = 0; i < 4; ++i)                                                                            \
      a = avx512::inserted(                                                                                \
          a, _mm_##step##_si128(avx512::extracted<__m128i>(a, i), avx512::extracted<__m128i>(key, i)), i); \
    return a;                                                                                              \
  }
// Each 128 bits take the round key from the same place in `key`.
AES(aesenc)
AES(aesenclast)
#undef AES

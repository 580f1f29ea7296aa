#pragma once

#include <bit>

#include "tests/support/avx512/steps.hpp"

enum _MM_CMPINT_ENUM {
  _MM_CMPINT_EQ,
  _MM_CMPINT_LT,
  _MM_CMPINT_LE,
  _MM_CMPINT_UNUSED,
  _MM_CMPINT_NE,
  _MM_CMPINT_NLT,
  _MM_CMPINT_GE = _MM_CMPINT_NLT,
  _MM_CMPINT_NLE,
  _MM_CMPINT_GT = _MM_CMPINT_NLE
};

/// Arithmetic, logic, shifts and comparisons of integer lanes.
namespace avx512 {

template <class V>
constexpr int width = 8 * sizeof(Element<V>);

inline constexpr auto plus = [](auto a, auto b) { return a + b; };
inline constexpr auto minus = [](auto a, auto b) { return a - b; };
inline constexpr auto times = [](auto a, auto b) { return a * b; };
/// Of the lower halves of the lanes.
inline constexpr auto wideProduct = [](auto a, auto b) { return (a << 32 >> 32) * (b << 32 >> 32); };
inline constexpr auto lesser = [](auto a, auto b) {
  return inHalves([](auto a, auto b) { return a < b ? a : b; }, a, b);
};
inline constexpr auto greater = [](auto a, auto b) {
  return inHalves([](auto a, auto b) { return a > b ? a : b; }, a, b);
};
inline constexpr auto absolute = [](auto a) {
  return (a ^ (a >> (width<decltype(a)> - 1))) - (a >> (width<decltype(a)> - 1));
};
inline constexpr auto leadingZeros = perLane([](auto x) { return static_cast<decltype(x)>(std::countl_zero(x)); });

// Of real lanes too, bit by bit.
inline constexpr auto bitwise = [](auto f) {
  return [=](auto a, auto b) { return (decltype(a))f((Signed<decltype(a)>)a, (Signed<decltype(a)>)b); };
};
inline constexpr auto both = bitwise([](auto a, auto b) { return a & b; });
inline constexpr auto either = bitwise([](auto a, auto b) { return a | b; });
inline constexpr auto oneOnly = bitwise([](auto a, auto b) { return a ^ b; });
inline constexpr auto secondOnly = bitwise([](auto a, auto b) { return ~a & b; });
inline constexpr auto withoutSign = [](auto a) { return (decltype(a))((Unsigned<decltype(a)>)a << 1 >> 1); };
/// Bit 4a + 2b + c of the table for the bits a, b and c.
inline constexpr auto ternary = [](auto a, auto b, auto c, int table) {
  auto r = a ^ a;
  for (int i = 0; i < 8; ++i)
    if (table >> i & 1) r |= (i & 4 ? a : ~a) & (i & 2 ? b : ~b) & (i & 1 ? c : ~c);
  return r;
};

// Shifts by a number for all lanes or one for each. From the width of a lane on nothing is left, or only the sign.
inline constexpr auto shiftLeft = [](auto a, unsigned n) { return n < width<decltype(a)> ? a << n : a ^ a; };
inline constexpr auto shiftRight = [](auto a, unsigned n) {
  if constexpr (std::is_signed_v<Element<decltype(a)>>)
    return a >> std::min<unsigned>(n, width<decltype(a)> - 1);
  else
    return n < width<decltype(a)> ? a >> n : a ^ a;
};
inline constexpr auto shiftEachLeft = [](auto a, auto n) {
  return inHalves([](auto a, auto n) { return n < width<decltype(a)> ? a << n : a ^ a; }, a, n);
};
inline constexpr auto shiftEachRight = [](auto a, auto n) {
  return perLane([](auto x, auto n) {
    const auto count = static_cast<std::make_unsigned_t<decltype(n)>>(n);
    return static_cast<decltype(x)>(count < 8 * sizeof x ? x >> count : x < 0 ? -1 : 0);
  })(a, n);
};
/// By the number in the lowest 64 bits of a register.
inline constexpr auto byRegister = [](auto shift) {
  return [=](auto a, auto n) { return shift(a, std::min<std::uint64_t>(((__m128i)n)[0], 64)); };
};
/// By a number or a vector.
inline constexpr auto rotateLeft = [](auto a, auto n) {
  constexpr int places = width<decltype(a)> - 1;
  return (a << (n & places)) | (a >> (-n & places));
};
inline constexpr auto rotateRight = [](auto a, auto n) { return rotateLeft(a, -n); };

inline constexpr auto compare = [](auto a, auto b, int predicate) {
  return signs(inHalves(
      [=](auto a, auto b) {
        using I = Signed<decltype(a)>;
        const I r = predicate % 4 == _MM_CMPINT_EQ   ? (I)(a == b)
                    : predicate % 4 == _MM_CMPINT_LT ? (I)(a < b)
                    : predicate % 4 == _MM_CMPINT_LE ? (I)(a <= b)
                                                     : I{};
        return predicate & 4 ? ~r : r;
      },
      a, b));
};
inline constexpr auto negative = [](auto a) { return signs(a); };
template <class E, int bytes>
Register<E, bytes> spreadMask(std::uint64_t mask) {
  return (Register<E, bytes>)spread<Vector<E, bytes>>(mask);
}
template <int predicate>
constexpr auto comparing = [](auto a, auto b) { return compare(a, b, predicate); };
template <int predicate>
constexpr auto testing = [](auto a, auto b) { return compare(a & b, a ^ a, predicate); };
}  // namespace avx512

AVX512_INTEGERS(AVX512_FORMS, epi, uint, add, Forms, avx512::plus)
AVX512_INTEGERS(AVX512_FORMS, epi, uint, sub, Forms, avx512::minus)
AVX512_FROM_16(AVX512_FORMS, epi, uint, mullo, Forms, avx512::times)
AVX512_WIDTHS(AVX512_FORMS, epi32, std::int64_t, mul, Forms, avx512::wideProduct)
AVX512_WIDTHS(AVX512_FORMS, epu32, std::uint64_t, mul, Forms, avx512::wideProduct)
AVX512_INTEGERS(AVX512_FORMS, epi, int, min, Forms, avx512::lesser)
AVX512_INTEGERS(AVX512_FORMS, epu, uint, min, Forms, avx512::lesser)
AVX512_INTEGERS(AVX512_FORMS, epi, int, max, Forms, avx512::greater)
AVX512_INTEGERS(AVX512_FORMS, epu, uint, max, Forms, avx512::greater)
AVX512_INTEGERS(AVX512_FORMS, epi, int, abs, Forms, avx512::absolute)
AVX512_REAL(AVX512_FORMS, abs, Forms, avx512::withoutSign)
AVX512_WORDS(AVX512_FORMS, epi, uint, lzcnt, Forms, avx512::leadingZeros)

#define LOGIC(name, step)                                 \
  AVX512_REAL(AVX512_FORMS, name, Forms, step)            \
  AVX512_WORDS(AVX512_FORMS, epi, int, name, Forms, step) \
  AVX512_NAME(_mm512_##name##_si512, (avx512::Forms<long long, 64>::plain), step)
LOGIC(and, avx512::both)
LOGIC(or, avx512::either)
LOGIC(xor, avx512::oneOnly)
LOGIC(andnot, avx512::secondOnly)
#undef LOGIC
AVX512_WORDS(AVX512_FORMS_ONTO_FIRST, epi, int, ternarylogic, Forms, avx512::ternary)

#define SHIFT(name, I, shift, shiftEach)                                  \
  AVX512_FROM_16(AVX512_FORMS, epi, I, name##i, Forms, avx512::shift)     \
  AVX512_FROM_16(AVX512_FORMS, epi, I, name##v, Forms, avx512::shiftEach) \
  AVX512_FROM_16(AVX512_FORMS, epi, I, name, Forms, avx512::byRegister(avx512::shift))
SHIFT(sll, uint, shiftLeft, shiftEachLeft)
SHIFT(srl, uint, shiftRight, shiftEachRight)
SHIFT(sra, int, shiftRight, shiftEachRight)
#undef SHIFT
AVX512_WORDS(AVX512_FORMS, epi, uint, rol, Forms, avx512::rotateLeft)
AVX512_WORDS(AVX512_FORMS, epi, uint, rolv, Forms, avx512::rotateLeft)
AVX512_WORDS(AVX512_FORMS, epi, uint, ror, Forms, avx512::rotateRight)
AVX512_WORDS(AVX512_FORMS, epi, uint, rorv, Forms, avx512::rotateRight)

#define COMPARISON(name, step)                               \
  AVX512_INTEGERS(AVX512_TESTS, epi, int, name, Forms, step) \
  AVX512_INTEGERS(AVX512_TESTS, epu, uint, name, Forms, step)
COMPARISON(cmp, avx512::compare)
COMPARISON(cmpeq, avx512::comparing<_MM_CMPINT_EQ>)
COMPARISON(cmplt, avx512::comparing<_MM_CMPINT_LT>)
COMPARISON(cmple, avx512::comparing<_MM_CMPINT_LE>)
COMPARISON(cmpneq, avx512::comparing<_MM_CMPINT_NE>)
COMPARISON(cmpge, avx512::comparing<_MM_CMPINT_GE>)
COMPARISON(cmpgt, avx512::comparing<_MM_CMPINT_GT>)
#undef COMPARISON
AVX512_INTEGERS(AVX512_TESTS, epi, int, test, Forms, avx512::testing<_MM_CMPINT_NE>)
AVX512_INTEGERS(AVX512_TESTS, epi, int, testn, Forms, avx512::testing<_MM_CMPINT_EQ>)

// ---- Masks as numbers and as lanes

#define MASKS(lanes, number)                                                                                   \
  inline __mmask##lanes _kand_mask##lanes(__mmask##lanes a, __mmask##lanes b) { return a & b; }                \
  inline __mmask##lanes _kandn_mask##lanes(__mmask##lanes a, __mmask##lanes b) { return ~a & b; }              \
  inline __mmask##lanes _kor_mask##lanes(__mmask##lanes a, __mmask##lanes b) { return a | b; }                 \
  inline __mmask##lanes _kxor_mask##lanes(__mmask##lanes a, __mmask##lanes b) { return a ^ b; }                \
  inline __mmask##lanes _kxnor_mask##lanes(__mmask##lanes a, __mmask##lanes b) { return ~(a ^ b); }            \
  inline __mmask##lanes _knot_mask##lanes(__mmask##lanes a) { return ~a; }                                     \
  inline __mmask##lanes _kshiftli_mask##lanes(__mmask##lanes a, unsigned n) { return n < lanes ? a << n : 0; } \
  inline __mmask##lanes _kshiftri_mask##lanes(__mmask##lanes a, unsigned n) { return n < lanes ? a >> n : 0; } \
  inline unsigned char _kortestz_mask##lanes##_u8(__mmask##lanes a, __mmask##lanes b) { return (a | b) == 0; } \
  inline std::uint##number##_t _cvtmask##lanes##_u##number(__mmask##lanes a) { return a; }                     \
  inline __mmask##lanes _cvtu##number##_mask##lanes(std::uint##number##_t a) { return a; }
MASKS(8, 32)
MASKS(16, 32)
MASKS(32, 32)
MASKS(64, 64)
#undef MASKS
AVX512_NAME(_mm512_kand, _kand_mask16)
AVX512_NAME(_mm512_kandn, _kandn_mask16)
AVX512_NAME(_mm512_kor, _kor_mask16)
AVX512_NAME(_mm512_kxor, _kxor_mask16)
AVX512_NAME(_mm512_kxnor, _kxnor_mask16)
AVX512_NAME(_mm512_knot, _knot_mask16)
inline __mmask16 _mm512_kunpackb(__mmask16 a, __mmask16 b) { return a << 8 | (b & 0xFF); }

#define LANES(w, bytes, P, E, lanes)                                                       \
  AVX512_NAME(w##_movepi##lanes##_mask, (avx512::Forms<E, bytes>::test), avx512::negative) \
  AVX512_NAME(w##_movm_##P, (avx512::spreadMask<E, bytes>))
AVX512_WIDTHS(LANES, epi8, std::int8_t, 8)
AVX512_WIDTHS(LANES, epi16, std::int16_t, 16)
AVX512_WIDTHS(LANES, epi32, std::int32_t, 32)
AVX512_WIDTHS(LANES, epi64, std::int64_t, 64)
#undef LANES

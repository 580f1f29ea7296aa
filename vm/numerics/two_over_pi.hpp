#pragma once

#include <cstdint>

#include "two_over_pi.inc"
#include "vm/frame/lanes.hpp"

/// Reduction of arguments of any size (Payne and Hanek): |x| = m 2^n with an integer m, so of 2/pi only those bits
/// matter whose products with m are neither whole turns nor too small to count. They are three words.
namespace vm {

/// x is `step` steps and high + low radians, to the nearest step and but for whole turns. A turn has 256 steps in
/// single and 512 in double precision; the bits of `step` above those mean nothing.
template <class T>
struct Angle {
  typename Vec<T>::Bits step;
  Vec<T> high, low;
};

namespace detail {
template <class T>
struct Turn;  // 2 pi in radians, and a number whose neighbours lie one step of a turn apart
template <>
struct Turn<float> {
  using Word = std::uint32_t;
  static constexpr int digits = 23;
  static constexpr float high = 0x1.921fb6p2f, low = -0x1.777a5cp-23f, steps = 0x1.8p15f;
};
template <>
struct Turn<double> {
  using Word = std::uint64_t;
  static constexpr int digits = 52;
  static constexpr double high = 0x1.921fb54442d18p2, low = 0x1.1a62633145c07p-52, steps = 0x1.8p43;
};

inline Vec<std::uint32_t> twoOverPiWord(Vec<std::uint32_t> j) { return lookup(_mm512_load_si512(twoOverPiSingle), j); }
inline Vec<std::uint64_t> twoOverPiWord(Vec<std::uint64_t> j) {
  const auto words = [](int first) { return Vec<std::uint64_t>(_mm512_load_si512(twoOverPiDouble + 2 * first)); };
  return select(j >= 16, lookup(words(16), j), lookup(words(0), words(8), j));
}

/// The product of two numbers of half a word.
inline Vec<std::uint32_t> product(Vec<std::uint32_t> a, Vec<std::uint32_t> b) { return a * b; }
inline Vec<std::uint64_t> product(Vec<std::uint64_t> a, Vec<std::uint64_t> b) { return _mm512_mul_epu32(a.v, b.v); }
}  // namespace detail

/// For 1 <= |x| < infinity; what other lanes get means nothing.
template <class T>
[[gnu::always_inline]] inline Angle<T> reduceByTurns(Vec<T> x) {
  using V = Vec<T>;
  using U = typename V::Bits;
  using Turn = detail::Turn<T>;
  using Word = typename Turn::Word;
  using detail::product;
  constexpr int digits = Turn::digits, width = 8 * sizeof(T), half = width / 2;
  constexpr Word infinity = V::infinityBits, hiddenBit = Word(1) << digits;
  const auto upper = [](U a) { return a >> half; };
  const auto lower = [](U a) { return a & U((Word(1) << half) - 1); };
  const auto fraction = [](U a) { return a & U(hiddenBit - 1); };

  // The greatest exponent takes the table to its last bit, each smaller one leaves out one bit more.
  const U unused = (U(infinity) - (bits(x) & U(infinity))) >> digits;
  const U j = unused >> std::countr_zero(unsigned(width)), n = unused & U(width - 1);
  const auto word = [=](Word i) {
    return detail::twoOverPiWord(j + i) >> n | detail::twoOverPiWord(j + (i + 1)) << (U(width) - n);
  };
  const U w0 = word(0), w1 = word(1), w2 = word(2);

  // |x| / 2 pi behind the point: the upper two words of the product, in columns of half a word. Of the lowest word only
  // what it carries over is formed.
  const U m = fraction(bits(x)) | U(hiddenBit), a = upper(m), b = lower(m);
  const U b1 = product(lower(w1), b), b2 = product(upper(w1), b);
  const U c0 = product(upper(w0), a) + lower(b1) + upper(product(upper(w0), b)) + upper(product(lower(w0), a));
  const U c1 = product(lower(w1), a) + upper(b1) + lower(b2) + upper(c0);
  const U high = w2 * m + product(upper(w1), a) + upper(b2) + upper(c1), low = c1 << half | lower(c0);

  // The same as a sum of three numbers with the sign of x. The first has a whole turn too many, which does no harm.
  constexpr int spare = width - digits;  // bits of a word that a number can't hold
  const U sign = bits(signOf(x));
  const auto number = [=](T unit, U part) {
    return V(sign | bits(V(unit)) | fraction(part)) - V(sign | bits(V(unit)));
  };
  constexpr T unit = T(1) / hiddenBit;
  const V first = V(sign | bits(V(T(1))) | high >> spare);
  const V second = number(unit, high << (digits - spare) | low >> (2 * spare));
  const V third = number(unit * unit, low << (digits - 2 * spare));

  const V nearest = first + Turn::steps, rest = first - (nearest - Turn::steps);
  const V turns = rest + second, tail = rest - turns + second + third;
  const V radians = turns * Turn::high;
  return {bits(nearest), radians,
          fma(V(Turn::high), tail, fma(V(Turn::low), turns, fms(V(Turn::high), turns, radians)))};
}
}  // namespace vm

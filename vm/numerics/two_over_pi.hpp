#pragma once

#include <cstdint>
#include <limits>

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
/// What |x| / 2 pi has behind the point, in two words.
template <class T>
struct Fraction {
  typename Vec<T>::Bits high, low;
};

/// Eight exponents share three words of 2/pi: what is left of the exponent fits into m.
inline Fraction<float> fractionOfTurn(Vec<float> x) {
  using U = Vec<std::uint32_t>;
  using Wide = Vec<std::uint64_t>;
  constexpr std::uint32_t hiddenBit = 1u << 23;
  constexpr __mmask16 odd = 0xAAAA;
  const U exponent = bits(x) >> 23, m = ((bits(x) & U(hiddenBit - 1)) | U(hiddenBit)) << (exponent & U(7));
  const auto word = [row = exponent >> 3](int i) { return lookup(_mm512_load_si512(twoOverPiSingle + 16 * i), row); };
  const U w0 = word(0), w1 = word(1), w2 = word(2);

  // Products of two words take the room of two lanes.
  const auto product = [](U a, U b) -> Wide { return _mm512_mul_epu32(a.v, b.v); };
  const auto upper = [](U a) -> U { return (Wide(a.v) >> 32).v; };
  const auto lower = [](U a) -> U { return (Wide(a.v) << 32).v; };
  const auto sum = [=](U m, U w0, U w1) -> U { return (product(m, w1) + (product(m, w0) >> 32)).v; };
  const U evenLanes = sum(m, w0, w1), oddLanes = sum(upper(m), upper(w0), upper(w1));
  return {w2 * m + select(odd, oddLanes, upper(evenLanes)), select(odd, lower(oddLanes), evenLanes)};
}

/// The product in columns of half a word. Below the two upper words only what they carry over is formed.
inline Fraction<double> fractionOfTurn(Vec<double> x) {
  using U = Vec<std::uint64_t>;
  constexpr std::uint64_t hiddenBit = 1ull << 52, greatestExponent = 2047;
  // The greatest exponent takes the table to its last bit, each smaller one leaves out one bit more.
  const U unused = U(greatestExponent) - (bits(abs(x)) >> 52), n = unused & U(63);
  const auto entry = [first = unused >> 6](std::uint64_t i) {
    const auto table = [](int j) -> U { return _mm512_load_si512(twoOverPiDouble + 2 * j); };
    const U j = first + i;
    return select(j >= 16, lookup(table(16), j), lookup(table(0), table(8), j));
  };
  const auto word = [=](std::uint64_t i) { return entry(i) >> n | entry(i + 1) << (U(64) - n); };
  const U w0 = word(0), w1 = word(1), w2 = word(2);

  const auto product = [](U a, U b) -> U { return _mm512_mul_epu32(a.v, b.v); };  // of the lower halves
  const auto upper = [](U a) { return a >> 32; };
  const auto lower = [](U a) { return a & U(0xFFFFFFFF); };
  const U m = (bits(x) & U(hiddenBit - 1)) | U(hiddenBit), a = upper(m), b = m;
  const U b1 = product(w1, b), b2 = product(upper(w1), b);
  const U c0 = product(upper(w0), a) + lower(b1) + upper(product(upper(w0), b)) + upper(product(w0, a));
  const U c1 = product(w1, a) + upper(b1) + lower(b2) + upper(c0);
  return {w2 * m + product(upper(w1), a) + upper(b2) + upper(c1), c1 << 32 | lower(c0)};
}

template <class T>
struct Turn;  // 2 pi in radians, and a number whose neighbours lie one step of a turn apart
template <>
struct Turn<float> {
  static constexpr float high = 0x1.921fb6p2f, low = -0x1.777a5cp-23f, steps = 0x1.8p15f;
};
template <>
struct Turn<double> {
  static constexpr double high = 0x1.921fb54442d18p2, low = 0x1.1a62633145c07p-52, steps = 0x1.8p43;
};
}  // namespace detail

/// For 2 <= |x| < infinity; what other lanes get means nothing.
template <class T>
[[gnu::always_inline]] inline Angle<T> reduceByTurns(Vec<T> x) {
  using V = Vec<T>;
  using U = typename V::Bits;
  using Turn = detail::Turn<T>;
  const auto [high, low] = detail::fractionOfTurn(x);

  // As a sum of three numbers with the sign of x. The first has a whole turn too many, which does no harm.
  constexpr int digits = std::numeric_limits<T>::digits - 1, spare = 8 * sizeof(T) - digits;
  constexpr T last = std::numeric_limits<T>::epsilon();
  const auto withDigits = [sign = signOf(x)](T unit, U behindPoint) {
    constexpr auto room = ~(V::signBit | V::infinityBits);
    return V(bits(sign | V(unit)) | (behindPoint & U(room)));
  };
  const V first = withDigits(1, high >> spare);
  const V second = withDigits(last, high << (digits - spare) | low >> (2 * spare)) - withDigits(last, U(0));
  const V third = withDigits(last * last, low << (digits - 2 * spare)) - withDigits(last * last, U(0));

  const V nearest = first + Turn::steps, rest = first - (nearest - Turn::steps);
  const V turns = rest + second, tail = rest - turns + second + third;
  const V radians = turns * Turn::high;
  return {bits(nearest), radians,
          fma(V(Turn::high), tail, fma(V(Turn::low), turns, fms(V(Turn::high), turns, radians)))};
}
}  // namespace vm

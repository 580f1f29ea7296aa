#pragma once

#include "simd/pairs.hpp"
#include "simd/polynomial.hpp"
#include "simd/rows.hpp"
#include "vm/frame/vectors.hpp"

namespace vm {

/// f(x + shift) from the table that expansions() makes of f from 2^first on: polynomials around the middles of sixteen
/// intervals to a binade. A result without a low part is good to some 35 bits and reads two thirds of a row. Outside
/// the table the result may be anything.
template <class Low, int first = 0, int size>
[[gnu::always_inline]] inline Pair<Vec<double>, Low> expansion(const double (&table)[size], Vec<double> x,
                                                               Vec<double> shift = 0.0) {
  using V = Vec<double>;
  using Bits = V::Bits;
  constexpr int length = 12, fractionBits = 52 - 4;
  constexpr std::uint64_t interval = 1ull << fractionBits;
  const Bits y = bits(x + shift);
  const V middle((y & Bits(-interval)) | Bits(interval / 2)), r = x - (middle - shift);

  const Bits row = min((y >> fractionBits) - Bits((1023 + first) << 4), Bits(size / length - 1));
  alignas(64) std::uint64_t start[V::count];
  _mm512_store_si512(start, ((row << 3) + (row << 2)).v);
  const auto four = [&](int column) __attribute__((always_inline)) {
    return columns<double>([&](int lane) { return table + start[lane] + column; });
  };
  const auto [c0, c0Low, c1, c2] = four(0);
  const auto [c3, c4, c5, c6] = four(4);
  if constexpr (std::is_same_v<Low, Nothing>) {
    return {polynomial(r, c0, c1, c2, c3, c4, c5, c6), {}};
  } else {
    const auto [c7, c8, c9, c10] = four(8);
    const V more = r * polynomial(r, c1, c2, c3, c4, c5, c6, c7, c8, c9, c10), sum = c0 + more;
    return {sum, (c0 - sum) + more + c0Low};
  }
}
/// The same from the short rows of single precision, good to some last places.
template <int first, int size>
[[gnu::always_inline]] inline Vec<float> expansion(const float (&table)[size], Vec<float> x) {
  using V = Vec<float>;
  using Bits = V::Bits;
  constexpr int fractionBits = 23 - 4;
  constexpr std::uint32_t interval = 1u << fractionBits;
  const V middle((bits(x) & Bits(-interval)) | Bits(interval / 2));
  const auto [c0, c1, c2, c3] =
      rows(table, min((bits(x) >> fractionBits) - Bits((127 + first) << 4), Bits(size / 4 - 1)));
  return polynomial(x - middle, c0, c1, c2, c3);
}

/// f<Low>(x), where f computes in doubles: their results get low parts on the way, those of singles don't need them.
template <class F>
[[gnu::always_inline]] inline Vec<double> inDoubles(F f, Vec<double> x) {
  return f.template operator()<Vec<double>>(x);
}
template <class F>
[[gnu::always_inline]] inline Vec<float> inDoubles(F f, Vec<float> x) {
  const Doubles wide(x);
  return toSingle(Doubles(f.template operator()<Nothing>(wide.first), f.template operator()<Nothing>(wide.second)));
}
}  // namespace vm

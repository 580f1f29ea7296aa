#pragma once

#include "vm/numerics/expansion.hpp"
#include "vm/numerics/sine.hpp"

/// Gamma(x) Gamma(-x) = -pi / (x sin(pi x)) leads from positive to negative numbers.
namespace vm {

/// sin(pi x) for positive x, and its sign still to be applied.
template <class Low>
struct SineOfHalfTurns {
  Pair<Vec<double>, Low> size;
  Vec<double> sign;
};
template <class Low>
[[gnu::always_inline]] inline SineOfHalfTurns<Low> sineOfHalfTurns(Vec<double> x) {
  using V = Vec<double>;
  if constexpr (std::is_same_v<Low, Nothing>) {
    const V whole = integral<nearestEven>(x), r = (x - whole) * pi<double>[0], sine = sineByDegree15(r, r * r);
    return {{abs(sine), {}}, signOf(sine) ^ V(bits(whole + integers<double>) << 63)};
  } else {
    const auto [sine, cosine, sign] = sineCosineInParts(stepsOfHalfTurns<16>(x).inRadians(pi<double>));
    return {fastTwoSum(sine.high, sine.low), sign};
  }
}

/// Settles some of the special lanes by f(-x): negative numbers from one to another, but not poles nor those for which
/// f gives a NaN. Returns the others.
template <class T, class F>
[[gnu::always_inline]] inline typename Vec<T>::Mask reflect(F f, Vec<T> x, Vec<T>& y, typename Vec<T>::Mask special,
                                                            T from, T to) {
  constexpr auto quiet = Compare::Quiet;
  auto settled = special & lessEqual<quiet>(from, x) & lessEqual<quiet>(x, to) & ~equal(x, integral<nearestEven>(x));
  if (settled == 0) return special;
  const Vec<T> r = inDoubles(f, abs(x));
  settled &= equal(r, r);
  y = select(settled, r, y);
  return special & ~settled;
}
}  // namespace vm

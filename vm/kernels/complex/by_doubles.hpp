#pragma once

#include <type_traits>
#include <utility>

#include "simd/pairs.hpp"
#include "vm/kernels/complex/arithmetic.hpp"

namespace vm {

/// f of singles, which it gets and gives as doubles. One half comes after the other, since both together would need
/// more registers than there are.
template <class F, class... Z>
[[gnu::always_inline]] inline Vec<std::complex<float>> inDoubles(F f, const Z&... z) {
  const auto wide = [](Vec<float> parts) {
    const Doubles d(parts);
    Vec<std::complex<double>> a;
    a.first = d.first, a.second = d.second;
    return a;
  };
  const Vec<float> halves[2][sizeof...(Z)] = {{z.first...}, {z.second...}};
  Vec<float> r[2];
#pragma GCC unroll 1
  for (int half = 0; half < 2; ++half) {
    const auto a = [&]<std::size_t... i>(std::index_sequence<i...>) __attribute__((always_inline)) {
      return f(wide(halves[half][i])...);
    }
    (std::make_index_sequence<sizeof...(Z)>());
    r[half] = toSingle(Doubles(a.first, a.second));
  }
  Vec<std::complex<float>> result;
  result.first = r[0], result.second = r[1];
  return result;
}

/// A function of one complex number without reports, which doesn't read the thread's mode. F has
///   of<Low>(x, y)   the result in doubles, with pairs in between if Low is Vec<double>; NaN where its formula fails
///   scalar(z)       such results
template <class T, class F>
struct ByDoubles : Unary<std::complex<T>> {
  using Environment = MaskedExceptions;
  using V = Vec<std::complex<T>>;
  static constexpr int vectors = 2;

  typename V::Mask core(V z, V& r) const {
    if constexpr (std::is_same_v<T, double>)
      r = F::template of<Vec<double>>(z.re(), z.im());
    else
      r = inDoubles([](const auto& z) { return F::template of<Nothing>(z.re(), z.im()); }, z);
    return notFinite(r);
  }
  void special(std::complex<T> z, std::complex<T>& r) const { r = static_cast<std::complex<T>>(F::scalar(z)); }
};
}  // namespace vm

#define EXPORT_BY_DOUBLES(Func)                                  \
  EXPORT_UNARY(c, Func, EXHAynn, vm::ByDoubles<float, vm::Func>) \
  EXPORT_UNARY(z, Func, EXHAynn, vm::ByDoubles<double, vm::Func>)

#pragma once

#include <type_traits>

#include "simd/pairs.hpp"
#include "vm/frame/exports.hpp"

namespace vm {

/// A function of complex numbers whose formula takes their parts as doubles: those of singles as they are, those of
/// doubles with pairs for what it computes in between. F says
///   Mask compute<Low>(x, y, re, im)   the formula, Low being the lower part of its numbers, Vec<double> or Nothing;
///                                     returns the lanes for which it doesn't hold
///   scalar(z)                         one such element
/// Nothing is reported, and the thread's mode isn't read.
template <class T, class F>
struct ByDoubles : Unary<std::complex<T>, ""> {
  using V = Vec<std::complex<T>>;
  using Mask = typename V::Mask;
  using Environment = MaskedExceptions;
  static constexpr int vectors = 2;

  template <Compare>
  Mask core(V z, V& r) const {
    if constexpr (std::is_same_v<T, double>) {
      Vec<double> re, im;
      const Mask special = F::template compute<Vec<double>>(z.re(), z.im(), re, im);
      r = {re, im};
      return special;
    } else {
      const Doubles x(z.re()), y(z.im());
      const Vec<double> xs[] = {x.first, x.second}, ys[] = {y.first, y.second};
      Vec<double> re[2], im[2];
      unsigned special = 0;
#pragma GCC unroll 1
      for (int half = 0; half < 2; ++half)
        special |= F::template compute<Nothing>(xs[half], ys[half], re[half], im[half]) << 8 * half;
      r = {toSingle(Doubles(re[0], re[1])), toSingle(Doubles(im[0], im[1]))};
      return special;
    }
  }
  void special(std::complex<T> z, std::complex<T>& r) const { r = std::complex<T>(F::scalar(std::complex<double>(z))); }
};

/// Parts so small that rounding errors of their products may be lost. Zeros have none. For a >= 0.
inline Vec<double>::Mask isTiny(Vec<double> a) {
  using Bits = Vec<double>::Bits;
  return bits(a) - Bits(1) < Bits(std::bit_cast<std::uint64_t>(0x1p-450));
}
}  // namespace vm

#define EXPORT_BY_DOUBLES(Func)                                  \
  EXPORT_UNARY(c, Func, EXHAynn, vm::ByDoubles<float, vm::Func>) \
  EXPORT_UNARY(z, Func, EXHAynn, vm::ByDoubles<double, vm::Func>)

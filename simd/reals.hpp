#pragma once

#include "simd/lanes.hpp"

namespace simd {

/// Real numbers that are rounded as the control register says and raise its flags. Those of Vec are rounded to nearest
/// and raise none.
template <class T>
struct Reals : Vec<T> {
  using Base = Vec<T>;
  using Base::Base;
  Reals(Base x) : Base(x) {}
  friend Reals operator+(Reals a, Reals b) { return a.v + b.v; }
  friend Reals operator-(Reals a, Reals b) { return a.v - b.v; }
  friend Reals operator*(Reals a, Reals b) { return a.v * b.v; }
  friend Reals fma(Reals a, Reals b, Reals c) {
    return fma<_MM_FROUND_CUR_DIRECTION>(static_cast<Base>(a), static_cast<Base>(b), static_cast<Base>(c));
  }
  friend Reals fms(Reals a, Reals b, Reals c) {
    return fms<_MM_FROUND_CUR_DIRECTION>(static_cast<Base>(a), static_cast<Base>(b), static_cast<Base>(c));
  }
};
}  // namespace simd

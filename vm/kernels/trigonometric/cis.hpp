#pragma once

#include "vm/frame/kernel.hpp"

namespace vm {
/// cos x + i sin x by the steps of a function that gives both. Nothing is reported.
template <class Both>
struct Cis : Unary<typename Both::Argument, std::complex<typename Both::Argument>> {
  using T = typename Both::Argument;
  using V = Vec<std::complex<T>>;
  using Mask = typename V::Mask;
  static constexpr int vectors = Both::vectors;

  Mask core(Vec<T> x, V& y) const {
    Vec<T> sine, cosine;
    const Mask large = Both().core(x, sine, cosine);
    y = {cosine, sine};
    return large;
  }
  void large(Vec<T> x, V& y) const {
    Vec<T> sine, cosine;
    Both().large(x, sine, cosine);
    y = {cosine, sine};
  }
  void special(T x, std::complex<T>& y) const {
    T sine, cosine;
    Both().special(x, sine, cosine);
    y = {cosine, sine};
  }
};
}  // namespace vm

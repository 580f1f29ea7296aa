#pragma once

#include <bit>

#include "vm/frame/vectors.hpp"

namespace vm {

/// The large elements of some vectors, put side by side so that a few of them cost little: they take the function's
/// steps for large arguments together.
template <class F>
class LargeElements {
  using A = Vec<typename F::Argument>;
  using R = Vec<typename F::Result>;
  using Mask = typename R::Mask;

 public:
  static constexpr int mostVectors = 32;

  // Callers count, since a count beside the arrays would go through memory for every vector.

  /// Takes the large lanes of vector v, behind `count` elements of those before it. Returns how many there are now.
  int add(int v, Mask mask, A x, int count) {
    masks[v] = mask;
    store(arguments.elements + count, compress(mask, x));
    return count + std::popcount(mask);
  }

  /// For all at once. Arguments and results keep their order.
  void settle(const F& f, int count) {
    store(arguments.elements + count, A(typename F::Argument(0)));
    for (int k = 0; k < count; k += R::count) {
      R y[F::results];
      settle(f, load(arguments.elements + k), y);
      for (int j = 0; j < F::results; ++j) store(results[j].elements + k, y[j]);
    }
  }
  static void settle(const F& f, A x, R (&y)[F::results]) {
    if constexpr (F::results == 2)
      f.large(x, y[0], y[1]);
    else
      f.large(x, y[0]);
  }

  /// Gives back the lanes of vector v: their arguments beside zeros, their results beside what stands in y.
  int take(int v, A& x, R (&y)[F::results], int count) const {
    x = expand(masks[v], load(arguments.elements + count), A(typename F::Argument(0)));
    for (int j = 0; j < F::results; ++j) y[j] = expand(masks[v], load(results[j].elements + count), y[j]);
    return count + std::popcount(masks[v]);
  }

 private:
  static constexpr int room = (mostVectors + 1) * R::count;
  Mask masks[mostVectors];
  Room<typename F::Argument, room> arguments;
  Room<typename F::Result, room> results[F::results];
};
}  // namespace vm

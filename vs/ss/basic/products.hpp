#pragma once

#include <cmath>
#include <type_traits>

#include "vs/ss/basic/blocks.hpp"
#include "vs/ss/basic/kernels.hpp"

namespace ss::basic {

/// What the observations of a block do to the sums before them. With n the weight before an observation, w its own and
/// N = n + w: old = n/N, part = w/N, and the factors of the powers of the deviation in the central sums.
template <class T>
struct Factors {
  alignas(64) T weight[blockLength], inverse[blockLength], old[blockLength], d2[blockLength], d3[blockLength],
      d4[blockLength], part3[blockLength], part4[blockLength], part6[blockLength];
  bool running;  // the means move with each observation

  /// Of means that are given, and that no observation moves.
  explicit Factors(const Block<T>& block) : running(false) {
    for (int i = 0; i < block.count; ++i) {
      weight[i] = d2[i] = block.data.weights != nullptr ? block.data.weights[block.first + i] : T(1);
      inverse[i] = 0;
      old[i] = 1;
    }
  }

  /// Counts the block's weights as well. `high`: for central sums up to the fourth order.
  Factors(const Block<T>& block, bool high, State<T>& state) : running(true) {
    const T* weights = block.data.weights != nullptr ? block.data.weights + block.first : nullptr;
    alignas(64) T before[blockLength];
    T sum = state.weight, squares = state.squares;
    for (int i = 0; i < block.count; ++i) {
      const T w = weight[i] = weights != nullptr ? weights[i] : T(1);
      before[i] = sum;
      sum += w;
      squares = high ? squares + w * w : std::fma(w, w, squares);
    }
    state.weight = sum;
    state.squares = squares;
    // The lanes behind the last observation must not raise a flag, let alone a signal.
    for (int i = block.count; i % lanes<T> != 0; ++i) weight[i] = before[i] = 1;

    // The compiler's operations round as the caller wants, and so does this one.
    using V = decltype(Vec<T>::v);
    auto fused = [](V a, V b, V c) { return fma<_MM_FROUND_CUR_DIRECTION>(Vec<T>(a), Vec<T>(b), Vec<T>(c)).v; };
    for (int i = 0; i < block.count; i += lanes<T>) {
      const V w = load(weight + i).v, n = load(before + i).v;
      const V inverse = 1 / (n + w), old = inverse * n, part = inverse * w, square = inverse * inverse;
      store(this->inverse + i, inverse);
      store(this->old + i, old);
      store(d2 + i, high ? part * n : old * w);
      if (!high) continue;
      constexpr bool isDouble = std::is_same_v<T, double>;
      if (weights == nullptr) {
        store(d3 + i, square * (n * (n - 1)));
        store(d4 + i, isDouble ? (old * square) * ((1 - n) + n * n) : (fused(n, n, 1 - n) * old) * square);
      } else {
        store(d3 + i, isDouble ? old * ((n - w) * part) : (old * (n - w)) * part);
        store(d4 + i, (square * (n * fused(n - w, n, w * w))) * part);
      }
      store(part3 + i, part * -3);
      store(part4 + i, part * -4);
      store(part6 + i, part * part * 6);
    }
  }
};

/// Adds a block's cross-products about given means, or about running means that begin with these; null is zero.
template <class T>
void addProducts(const Block<T>& block, const Factors<T>& factors, const T* means, T* products);

}  // namespace ss::basic

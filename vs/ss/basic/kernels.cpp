// The kernels of the basic statistics, one variable at a time.
#include "vs/ss/basic/kernels.hpp"

#include <cmath>
#include <type_traits>

namespace ss::basic {
namespace {
template <class T>
T value(const Observations<T>& data, std::int64_t i, std::int64_t j) {
  return data.rows ? data.x[j * data.n + i] : data.x[i * data.p + j];
}

template <class T>
std::int64_t firstWeighted(const Observations<T>& data, std::int64_t first, std::int64_t end) {
  while (data.weights != nullptr && first < end && data.weights[first] == 0) ++first;
  return first;
}
}  // namespace

template <class T>
void onePass(Orders keep, bool products, const Observations<T>& data, std::int64_t first, std::int64_t end,
             State<T>& state) {
  const auto& [mean, raw2, raw3, raw4] = state.average;
  const auto& [sum2, sum3, sum4] = state.central;
  const bool high = keep.centrals > 1;
  for (std::int64_t i = firstWeighted(data, first, end); i < end; ++i) {
    const T w = data.weights != nullptr ? data.weights[i] : T(1);
    // With n the weight before the observation and N behind it: old = n/N, part = w/N, and the factors of the powers
    // of the deviation d in the central sums.
    const T n = state.weight, inverse = 1 / (n + w), old = inverse * n, part = inverse * w;
    const T d2 = high ? part * n : old * w;
    T d3, d4;
    if (data.weights == nullptr) {
      const T squares = inverse * inverse;
      d3 = squares * (n * (n - 1));
      d4 = std::is_same_v<T, double> ? (old * squares) * ((1 - n) + n * n) : (std::fma(n, n, 1 - n) * old) * squares;
    } else {
      d3 = std::is_same_v<T, double> ? old * ((n - w) * part) : (old * (n - w)) * part;
      d4 = ((inverse * inverse) * (n * std::fma(n - w, n, w * w))) * part;
    }
    if (products)
      for (std::int64_t r = 0; r < data.p; ++r) {
        const T deviation = value(data, i, r) - mean[r];
        for (std::int64_t c = 0; c <= r; ++c) {
          T& product = state.products[r * data.p + c];
          product = std::fma((value(data, i, c) - mean[c]) * d2, deviation, product);
        }
      }
    for (std::int64_t j = 0; j < data.p; ++j) {
      const T x = value(data, i, j), d = x - mean[j], dd = d * d;
      if (high) {
        sum4[j] =
            std::fma(part * -4, sum3[j] * d, std::fma(part * part * 6, sum2[j] * dd, std::fma(d4, dd * dd, sum4[j])));
        sum3[j] = std::fma(part * -3, sum2[j] * d, std::fma(d3, dd * d, sum3[j]));
      }
      if (keep.centrals > 0) sum2[j] = std::fma(d2, dd, sum2[j]);
      T power = w;
      for (int k = 0; k < keep.averages; ++k) {
        power *= x;
        state.average[k][j] = std::fma(inverse, power, state.average[k][j] * old);
      }
    }
    state.weight = n + w;
    state.squares = high ? state.squares + w * w : std::fma(w, w, state.squares);
  }
}

template <class T>
void powers(Orders keep, const Observations<T>& data, std::int64_t first, std::int64_t end, State<T>& state) {
  const int given = keep.centrals > 0;  // the means
  auto scale = [&](T factor) {
    if (state.weight > 0)
      for (int k = given; k < keep.averages; ++k)
        for (std::int64_t j = 0; j < data.p; ++j) state.average[k][j] *= factor;
  };
  scale(state.weight);
  for (std::int64_t i = firstWeighted(data, first, end); i < end; ++i) {
    const T w = data.weights != nullptr ? data.weights[i] : T(1);
    for (std::int64_t j = 0; j < data.p; ++j) {
      const T x = value(data, i, j);
      T power = w;
      for (int k = 0; k < keep.averages; ++k) {
        power *= x;
        if (k >= given) state.average[k][j] += power;
      }
      if (keep.centrals == 0) continue;
      const T d = x - state.average[0][j];
      power = w * d;
      for (int k = 0; k < keep.centrals; ++k) {
        power *= d;
        state.central[k][j] += power;
      }
    }
    state.weight += w;
    state.squares = std::fma(w, w, state.squares);
  }
  scale(1 / state.weight);
}

#define KERNELS(T)                                                                                    \
  template void onePass(Orders, bool, const Observations<T>&, std::int64_t, std::int64_t, State<T>&); \
  template void powers(Orders, const Observations<T>&, std::int64_t, std::int64_t, State<T>&);
KERNELS(float)
KERNELS(double)
}  // namespace ss::basic

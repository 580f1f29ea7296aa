// The estimates that come out of averages of powers, central sums and cross-products.
#include "vs/ss/basic/estimates.hpp"

#include <cmath>

#include "vs/rng/scalar.hpp"

namespace ss::basic {

template <class T>
T centralFromRaw(const State<T>& state, int k, std::int64_t j) {
  const T m = state.average[0][j], a2 = state.average[1][j], square = m * m;
  if (k == 0) return std::fma(-m, m, a2);
  const T a3 = state.average[2][j];
  if (k == 1) return std::fma(-m, std::fma(T(-2), square, 3 * a2), a3);
  return std::fma(square, std::fma(T(-3), square, 6 * a2), std::fma(m, -4 * a3, state.average[3][j]));
}

namespace {

/// The products may lie in one of the matrices: each element is written after its last use, the diagonal behind all.
template <class T>
void finishMatrices(SSTask& task, const Request& request, const State<T>& state) {
  const std::int64_t p = request.p;
  const T* products = state.products;
  const T weight = state.weight;
  for (int which : {Correlation, Covariance, CrossProduct}) {
    if (!request.wants(which)) continue;
    SymmetricMatrix<T> to = matrixOf<T>(task, request, which);
    const T factor = which != CrossProduct && weight > 0 ? 1 / (weight - state.squares / weight) : T(1);
    overTriangle(p, [&](std::int64_t i, std::int64_t j) {
      if (i == j || !task.selects(i) || !task.selects(j)) return;
      const T product = products[i * p + j];
      if (which == Correlation)
        to.set(i, j, static_cast<T>(product / __gakdSqrt(double(products[i * p + i]) * products[j * p + j])));
      else
        to.set(i, j, product * factor);
    });
    // The correlation's diagonal holds the variances.
    for (std::int64_t i = 0; i < p; ++i)
      if (task.selects(i)) to.set(i, i, products[i * p + i] * factor);
  }
}

/// Gives the task value(j) for the selected variables j, where `which` is wanted.
template <class T, class Value>
void give(SSTask& task, const Request& request, int which, Value value) {
  const bool given = (request.twoPass && which == Mean) || (request.fromSums && which >= Sum);
  if (!request.wants(which) || given) return;
  T* to = fieldOf(task, which);
  for (std::int64_t j = 0; j < request.p; ++j)
    if (task.selects(j)) to[j] = value(j);
}

/// Computes nothing but what is wanted: callers may trap the division by zero in the variance of one observation.
template <class T>
void finishVariables(SSTask& task, const Request& request, Orders keep, const State<T>& state) {
  const T weight = state.weight, squares = state.squares;
  const auto put = [&](int which, auto value) { give<T>(task, request, which, value); };
  for (int k = 0; k < keep.averages; ++k) {
    put(Mean + k, [&](std::int64_t j) { return state.average[k][j]; });
    put(Sum + k, [&](std::int64_t j) { return state.average[k][j] * weight; });
  }
  for (int k = 0; k < 3; ++k) {
    // Averages of powers by the fast method, sums by the others.
    auto central = [&](std::int64_t j) { return request.fast ? centralFromRaw(state, k, j) : state.central[k][j]; };
    put(CentralSum + k, [&](std::int64_t j) { return request.fast ? central(j) * weight : central(j); });
    if (!request.wants(CentralMoment + k)) continue;
    T factor = request.fast ? T(1) : 1 / weight;
    if (k == 0) {
      const T square = weight * weight;
      factor = request.fast ? square * (1 / (square - squares)) : weight * (1 / std::fma(weight, weight, -squares));
    }
    put(CentralMoment + k, [&](std::int64_t j) { return central(j) * factor; });
  }
  // The others come out of central moments that the task has by now.
  const T *variance = fieldOf(task, CentralMoment), *third = fieldOf(task, CentralMoment + 1),
          *fourth = fieldOf(task, CentralMoment + 2);
  put(Kurtosis, [&](std::int64_t j) { return fourth[j] / (variance[j] * variance[j]) - 3; });
  put(Skewness, [&](std::int64_t j) {
    return static_cast<T>(third[j] / __gakdSqrt(double(variance[j]) * variance[j] * variance[j]));
  });
  put(Variation, [&](std::int64_t j) { return static_cast<T>(__gakdSqrt(variance[j]) / state.average[0][j]); });
}

}  // namespace

template <class T>
void writeEstimates(SSTask& task, const Request& request, Orders keep, const State<T>& state) {
  if (request.wantsMatrix()) finishMatrices(task, request, state);
  finishVariables(task, request, keep, state);
}

#define ESTIMATES(T)                                             \
  template T centralFromRaw(const State<T>&, int, std::int64_t); \
  template void writeEstimates(SSTask&, const Request&, Orders, const State<T>&);
ESTIMATES(float)
ESTIMATES(double)
}  // namespace ss::basic

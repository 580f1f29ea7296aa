// What one call leaves for the next, and how that one goes on from there.
#include "vs/ss/basic/earlier_calls.hpp"

#include <algorithm>
#include <cmath>

#include "platform/memory.hpp"
#include "vs/rng/scalar.hpp"
#include "vs/ss/basic/estimates.hpp"

namespace ss::basic {

/// What a task keeps of its last call beside the caller's arrays, so that the next one can go on from there: averages
/// and central sums, of which the caller may want but the highest, and may have changed the means that they are about.
struct alignas(blockAlignment) LastCall {
  std::int64_t variables, valueBytes;
  double weight, squares;  // of all observations so far
  Orders kept;
  bool single;  // all the weight was that of the observation kept

  /// The averages 0 to 3, the central sums 4 to 6, and an observation, 7, of all variables. They follow this head.
  template <class T>
  T* values(int k) {
    return reinterpret_cast<T*>(this + 1) + k * variables;
  }
};

namespace {

/// The highest central order, counted from 0, that the kernels must get right; -1 for none.
int highestCentral(const Request& request) {
  int highest = -1;
  for (int k = 0; k < 3; ++k)
    if (request.wants(CentralMoment + k) || request.wants(CentralSum + k)) highest = k;
  return highest;
}

/// Equal, or both no number.
bool same(double a, double b) { return a == b || (std::isnan(a) && std::isnan(b)); }

}  // namespace

template <class T>
bool EarlierCalls<T>::goesOn(const State<T>& state) const {
  return last != nullptr && same(last->weight, state.weight) && same(last->squares, state.squares);
}

template <class T>
bool EarlierCalls<T>::needsLowerSum(int k) const {
  return !request.fast && !twoPass && !request.fromSums && highestCentral(request) > k &&
         !request.wants(CentralSum + k) && !request.wants(CentralMoment + k);
}

template <class T>
bool EarlierCalls<T>::allocate() {
  const bool sumsAreLost = task.accumulatedWeights && (needsLowerSum(0) || needsLowerSum(1));
  if (!twoPass && !sumsAreLost) return true;
  last = static_cast<LastCall*>(task.basicWorkBuffer);
  if (last != nullptr && last->variables == p && last->valueBytes == sizeof(T)) return true;
  last = static_cast<LastCall*>(ozt_serv_allocate(sizeof(LastCall) + 8 * p * sizeof(T), blockAlignment));
  if (last == nullptr) return false;
  *last = {.variables = p, .valueBytes = sizeof(T), .weight = 0, .squares = 0, .kept = {}, .single = false};
  std::fill_n(last->template values<T>(0), 8 * p, T(0));
  core::release(task.basicWorkBuffer);
  task.basicWorkBuffer = last;
  return true;
}

template <class T>
int EarlierCalls<T>::load(State<T>& state, T* earlierMeans) {
  if (const T* accumulated = task.accumulatedWeights; accumulated != nullptr) {
    state.weight = accumulated[0];
    state.squares = accumulated[1];
  } else if (request.fromSums) {
    state.weight = state.squares = static_cast<T>(request.n);
  }
  if (!request.fromSums && state.weight == 0) {
    clear(keep, twoPass, p, state);
    return 0;
  }
  if (twoPass && goesOn(state) && last->single) {
    addSingle(state);
    if (earlierMeans != nullptr) std::copy_n(state.average[0], p, earlierMeans);
    return 0;
  }

  const T weight = state.weight, inverse = 1 / weight;
  for (int k = twoPass ? 1 : 0; k < keep.averages; ++k)
    if (request.wants(Sum + k))
      for (std::int64_t j = 0; j < p; ++j) state.average[k][j] = array(Sum + k)[j] * inverse;
    else if (request.wants(Mean + k))
      std::copy_n(array(Mean + k), p, state.average[k]);
    else
      std::fill_n(state.average[k], p, T(0));

  const T factors[] = {std::fma(weight, weight, -state.squares) * inverse, weight, weight};
  for (int k = 0; k < keep.centrals; ++k)
    if (request.wants(CentralSum + k)) {
      std::copy_n(array(CentralSum + k), p, state.central[k]);
    } else if (request.wants(CentralMoment + k)) {
      for (std::int64_t j = 0; j < p; ++j) state.central[k][j] = sumOf(array(CentralMoment + k)[j], factors[k]);
    } else if (needsLowerSum(k)) {
      if (const int status = loadLowerSum(k, state); status != 0) return status;
    } else if (twoPass && goesOn(state) && last->kept.centrals > k) {
      std::copy_n(last->template values<T>(4 + k), p, state.central[k]);
    } else {
      std::fill_n(state.central[k], p, T(0));
    }
  if (request.wantsMatrix()) loadMatrix(state);
  if (earlierMeans != nullptr)
    std::copy_n(twoPass && goesOn(state) ? last->template values<T>(0) : state.average[0], p, earlierMeans);
  if (twoPass && goesOn(state)) moveSums(state);
  return 0;
}

/// A single observation has no variance to go on from. Two passes add it again, about the means of this call.
template <class T>
void EarlierCalls<T>::addSingle(State<T>& state) {
  const T weight = state.weight;
  clear(keep, twoPass, p, state);
  powers(keep, request.wantsMatrix(), {last->template values<T>(7), &weight, 1, p, false}, 0, 1, state);
}

/// Moves the central sums from the last call's means, if those were its observations' own, to the means of this one.
template <class T>
void EarlierCalls<T>::moveSums(const State<T>& state) {
  const auto& [sum2, sum3, sum4] = state.central;
  for (std::int64_t j = 0; j < p; ++j) {
    const T d = last->template values<T>(0)[j] - state.average[0][j], square = state.weight * d * d;
    if (d == 0) continue;
    if (keep.centrals > 2) sum4[j] += d * (4 * sum3[j] + d * (6 * sum2[j] + square));
    if (keep.centrals > 1) sum3[j] += d * (3 * sum2[j] + square);
    sum2[j] += square;
  }
}

/// Takes a central sum that the caller has no array for from the last call. Where the arrays aren't as that left them,
/// the averages of powers give it, with fewer digits.
template <class T>
int EarlierCalls<T>::loadLowerSum(int k, State<T>& state) {
  const bool known = goesOn(state) && last->kept.centrals > k;
  bool averages = true;
  for (int order = 0; order <= k + 1; ++order)
    averages = averages && (request.wants(Mean + order) || request.wants(Sum + order));
  auto unchanged = [&](std::int64_t j) {
    for (int i = 0; i < 7; ++i)
      if (const int which = i < 4 ? Mean + i : CentralSum + i - 4;
          request.wants(which) && !same(array(which)[j], last->template values<T>(i)[j]))
        return false;
    return true;
  };
  for (std::int64_t j = 0; j < p; ++j)
    if (known && unchanged(j))
      state.central[k][j] = last->template values<T>(4 + k)[j];
    else if (averages)
      state.central[k][j] = centralFromRaw(state, k, j) * state.weight;
    else if (task.selects(j))
      return missing(CentralSum + k);
    else
      state.central[k][j] = 0;
  return 0;
}

template <class T>
void EarlierCalls<T>::loadMatrix(State<T>& state) {
  const T weight = state.weight, factor = weight - state.squares / weight;
  const int source = request.firstMatrix();
  const SymmetricMatrix<T> from = matrixOf<T>(task, request, source);
  overTriangle(p, [&](std::int64_t i, std::int64_t j) {
    T product = from.get(i, j);
    if (source == Correlation && i != j) {
      // A variable without variance has no correlation, but products of zero.
      const double scale = __gakdSqrt(static_cast<double>(from.get(i, i)) * from.get(j, j));
      product = scale != 0 ? static_cast<T>(product * scale) : T(0);
    }
    state.products[i * p + j] = product;
  });
  if (source != CrossProduct)
    overTriangle(p, [&](std::int64_t i, std::int64_t j) {
      state.products[i * p + j] = sumOf(state.products[i * p + j], factor);
    });
}

template <class T>
void EarlierCalls<T>::save(const State<T>& state, const Observations<T>& data) {
  if (last == nullptr) return;
  last->weight = state.weight;
  last->squares = state.squares;
  last->kept = keep;
  for (int k = 0; k < keep.averages; ++k) std::copy_n(state.average[k], p, last->template values<T>(k));
  for (int k = 0; k < keep.centrals; ++k) std::copy_n(state.central[k], p, last->template values<T>(4 + k));
  if (state.weight * state.weight != state.squares) {
    last->single = false;
    return;
  }
  // Where none of this call's observations has the weight, an earlier one has it.
  std::int64_t i = 0;
  while (data.weights != nullptr && i < data.n && data.weights[i] != state.weight) ++i;
  if (i == data.n) return;
  last->single = true;
  for (std::int64_t j = 0; j < p; ++j) last->template values<T>(7)[j] = data.x[data.rows ? j * data.n + i : i * p + j];
}

template class EarlierCalls<float>;
template class EarlierCalls<double>;
}  // namespace ss::basic

// Long data: sums about centres, and how these follow the means.
#include "vs/ss/basic/long_data.hpp"

#include <array>
#include <bit>
#include <cmath>
#include <utility>

#include "simd/wide.hpp"
#include "vs/ss/basic/power_sums.hpp"
#include "vs/ss/basic/products.hpp"

namespace ss::basic {
namespace {

using simd::loadWide;
using V = Vec<double>;

void addTo(double* to, Vec<double> x) { store(to, load(to) + x); }
void addTo(double* to, Vec<float> x) {
  const simd::Doubles wide(x);
  addTo(to, wide.first);
  addTo(to + V::count, wide.second);
}

/// Adds a run of observations to the sums of some vectors of variables.
template <int vectors, int orders, bool weighted, class T>
[[gnu::noinline]] void addRun(const Block<T>& run, std::int64_t variable, const LongState<T>& state) {
  const auto& [data, first, count] = run;
  Vec<T> centre[vectors];
#pragma GCC unroll 4
  for (int v = 0; v < vectors; ++v) {
    const std::int64_t j = variable + v * lanes<T>;
    centre[v] = load(state.centre + j, run.active(j));
  }
  std::array<PowerSums<T, orders>, 4> sums;  // they don't wait for one another
  const auto add = [&](const Block<T>& part) {
    auto partial = sums;  // in registers
    const T* weights = weighted ? data.weights + part.first : nullptr;
    overBlock<vectors, 4 / vectors>(
        part, variable, [&](int i, int v, Vec<T> x) __attribute__((always_inline)) {
          partial[v].template add<weighted>(x - centre[v % vectors], weighted ? weights[i] : T(1));
        });
    sums = partial;
  };
  overBlocks(data, first, first + count, add, data.rows ? blockLength : count);
#pragma GCC unroll 4
  for (int v = vectors; v < 4; ++v) sums[v % vectors].add(sums[v]);
#pragma GCC unroll 4
  for (int v = 0; v < vectors; ++v)
#pragma GCC unroll 4
    for (int k = 0; k < orders; ++k) addTo(state.sums(k + 1) + variable + v * lanes<T>, sums[v].sum[k]);
}

template <class T>
void addMany(int orders, const Observations<T>& data, std::int64_t first, std::int64_t end, LongState<T>& state) {
  // By columns, a run is as long as the nearest cache holds. By rows it is no longer, or the bits would differ, but a
  // variable has some runs one after the other: its numbers lie side by side.
  const int length = std::clamp<int>(std::bit_floor(32768 / sizeof(T) / data.p), blockLength, longestRun);
  const auto addTheirProducts = [&](const Block<T>& block) {
    overBlocks(data, block.first, block.first + block.count,
               [&](const Block<T>& part) { addProducts(part, Factors<T>(part), state.centre, state.newProducts); });
  };
  withOrders(orders, data.weights != nullptr, [&]<int known, bool weighted>() {
    const auto add = [&](const Block<T>& block) {
      if (state.products != nullptr) addTheirProducts(block);
      overVariables<T, 4>(0, data.p, [&]<int vectors>(std::int64_t variable) {
        const auto addNext = [&](const Block<T>& run) { addRun<vectors, known, weighted>(run, variable, state); };
        overBlocks(data, block.first, block.first + block.count, addNext, length);
      });
    };
    overBlocks(data, first, end, add, data.rows ? longestRun : length);
  });
}

template <class T>
void addWeights(const T* weights, std::int64_t count, State<double, T>& state) {
  if (weights == nullptr) {
    state.weight += count;
    state.squares += count;
    return;
  }
  V sum = 0., squares = 0.;
  for (std::int64_t i = 0; i < count; i += V::count) {
    const V weight = loadWide(weights + i, std::min<std::int64_t>(count - i, V::count));
    sum = sum + weight;
    squares = fma(weight, weight, squares);
  }
  state.weight += _mm512_reduce_add_pd(sum.v);
  state.squares += _mm512_reduce_add_pd(squares.v);
}

/// Calls visit(j, active) for the variables from j on, a vector at a time.
template <class Visit>
void overVectors(std::int64_t p, Visit visit) {
  for (std::int64_t j = 0; j < p; j += V::count) visit(j, static_cast<int>(std::min<std::int64_t>(p - j, V::count)));
}

/// Makes sums of weight * (x - centre)^k those about a centre that is higher by a step. Infinite ones stay as they are.
void move(V weight, V (&sum)[4], V d) {
  const V first = d * weight;
  const V moved[] = {sum[0] - first, sum[1] - d * (V(2.) * sum[0] - first),
                     sum[2] - d * (V(3.) * sum[1] - d * (V(3.) * sum[0] - first)),
                     sum[3] - d * (V(4.) * sum[2] - d * (V(6.) * sum[1] - d * (V(4.) * sum[0] - first)))};
  for (int k = 0; k < 4; ++k) sum[k] = select(isAny<simd::Infinity | simd::NotANumber>(sum[k]), sum[k], moved[k]);
}

/// Makes all sums those about centres that are higher by the steps.
template <class T>
void moveAll(int orders, std::int64_t p, LongState<T>& state) {
  const double *steps = state.steps, *sums = state.sums(1);
  for (std::int64_t i = 0; i < p && state.products != nullptr; ++i) {
    const double step = steps[i], rest = sums[i] - state.weight * step;
    for (std::int64_t j = 0; j <= i; ++j) state.products[i * p + j] -= static_cast<T>(step * sums[j] + rest * steps[j]);
  }
  overVectors(p, [&](std::int64_t j, int) {
    V sum[4]{};
    for (int k = 0; k < orders; ++k) sum[k] = load(state.sums(k + 1) + j);
    move(state.weight, sum, load(steps + j));
    for (int k = 0; k < orders; ++k) store(state.sums(k + 1) + j, sum[k]);
  });
}

/// The step, or none where it has no end.
V finite(V step) { return select(isAny<simd::Infinity | simd::NotANumber>(step), V(0.), step); }

/// Finds the steps from the centres to the means.
template <class T>
void findSteps(std::int64_t p, LongState<T>& state) {
  const V inverse = 1 / state.weight;
  overVectors(p, [&](std::int64_t j, int) { store(state.steps + j, finite(load(state.sums(1) + j) * inverse)); });
}

/// Finds the steps to the mean of the first few observations, and returns how much these weigh. For a constant that
/// mean is exact, and no deviation is left.
template <class T>
double guessSteps(const Observations<T>& data, std::int64_t first, std::int64_t end, LongState<T>& state) {
  const std::int64_t p = data.p;
  const auto x = [&](std::int64_t i, std::int64_t j) { return double{data.x[data.rows ? j * data.n + i : i * p + j]}; };
  double sum = 0;
  overVectors(p, [&](std::int64_t j, int) { store(state.steps + j, V(0.)); });
  for (std::int64_t i = first; i < std::min(end, first + 8); ++i) {
    const double weight = data.weights != nullptr ? data.weights[i] : 1;
    sum += weight;
    for (std::int64_t j = 0; j < p; ++j) state.steps[j] += weight * (x(i, j) - x(first, j));
  }
  for (std::int64_t j = 0; j < p; ++j) state.steps[j] = x(first, j) - state.centre[j] + state.steps[j] / sum;
  overVectors(p, [&](std::int64_t j, int) { store(state.steps + j, finite(load(state.steps + j))); });
  return sum;
}

/// Moves the centres by the steps, and the sums with them.
template <class T>
void moveCentres(int orders, std::int64_t p, LongState<T>& state) {
  overVectors(p, [&](std::int64_t j, int active) {
    const V old = loadWide(state.centre + j, active);
    store(state.centre + j, active, old + load(state.steps + j));
    store(state.steps + j, loadWide(state.centre + j, active) - old);
  });
  moveAll(orders, p, state);
}

/// Makes averages of powers, about zero, and central sums out of the sums about the centres.
template <class T>
void finish(Orders keep, int orders, bool meansGiven, std::int64_t p, LongState<T>& state) {
  const V inverse = 1 / state.weight;
  if (!meansGiven) {
    findSteps(p, state);
    moveAll(orders, p, state);
  }
  overVectors(p, [&](std::int64_t j, int active) {
    V mean = loadWide(state.centre + j, active);
    if (!meansGiven) mean = mean + load(state.steps + j);
    if (keep.averages > 1) {
      V sum[4]{};
      for (int k = 0; k < orders; ++k) sum[k] = load(state.sums(k + 1) + j);
      move(state.weight, sum, -mean);
      for (int k = 1; k < keep.averages; ++k) store(state.average[k] + j, sum[k] * inverse);
    }
    // Of the first sum nothing is left, unless it is infinite.
    store(state.average[0] + j, meansGiven ? mean : mean + load(state.sums(1) + j) * inverse);
  });
}
}  // namespace

template <class T>
bool LongStates<T>::allocate(std::int64_t count, std::int64_t p, T* givenMeans) {
  constexpr std::int64_t line = blockAlignment / sizeof(T);  // threads don't write to each other's cache lines
  const std::int64_t length = (p + line - 1) / line * line;
  room = core::allocate<double>(count * (9 * length + sizeof(LongState<T>) / sizeof(double)));
  if (!room) return false;
  states = reinterpret_cast<LongState<T>*>(room.get() + count * 9 * length);
  double* next = room.get();
  const auto vector = [&] { return std::exchange(next, next + length); };
  for (std::int64_t i = 0; i < count; ++i) {
    LongState<T>& state = states[i] = {};
    for (double*& average : state.average) average = vector();
    for (double*& central : state.central) central = vector();
    state.steps = vector();
    state.centre = reinterpret_cast<T*>(vector());
    if (givenMeans != nullptr) state.centre = givenMeans;
  }
  return true;
}

template <class T>
void addLong(Orders keep, bool meansGiven, const Observations<T>& data, std::int64_t first, std::int64_t end,
             LongState<T>& state) {
  const std::int64_t p = data.p;
  const int orders = std::max(keep.averages, keep.centrals + 1);
  const bool products = state.products != nullptr;
  state.weight = state.squares = 0;
  first = firstWeighted(data, first, end);
  if (first == end) return;
  if (!meansGiven) std::fill_n(state.centre, p, T(0));
  for (int k = 1; k <= orders; ++k) std::fill_n(state.sums(k), (p + lanes<T> - 1) / lanes<T> * lanes<T>, 0.);
  if (state.newProducts != state.products) std::fill_n(state.newProducts, p * p, T(0));

  // From four variables on, those without products go faster in neighbouring lanes.
  const auto add = p > mostFew ? addMany<T> : products || p < 4 ? addFew<T> : data.rows ? addFewRows<T> : addMany<T>;
  for (std::int64_t next, flushed = first;; first = next) {
    next = std::min<std::int64_t>(end, first + 4096);
    State<double, T> added{};
    addWeights(data.weights != nullptr ? data.weights + first : nullptr, next - first, added);
    // What weighs next to nothing beside these may lie anywhere, and some of them may, too.
    const auto isNothing = [&](double weight) { return std::abs(weight) * 1024 <= std::abs(added.weight); };
    if (!meansGiven && isNothing(state.weight)) {
      if (isNothing(guessSteps(data, first, next, state)) && data.weights != nullptr)
        guessSteps(data, std::max_element(data.weights + first, data.weights + next) - data.weights, next, state);
      moveCentres(orders, p, state);
    }
    state.weight += added.weight;
    state.squares += added.squares;
    add(orders, data, first, next, state);
    if (state.newProducts != state.products && (next == end || next - flushed >= longestSum<T>)) {
      for (std::int64_t i = 0; i < p * p; ++i) state.products[i] += std::exchange(state.newProducts[i], T(0));
      flushed = next;
    }
    if (next == end) break;
    if (meansGiven) continue;
    findSteps(p, state);
    moveCentres(orders, p, state);
  }
  finish(keep, orders, meansGiven, p, state);
}

template class LongStates<float>;
template class LongStates<double>;
template void addLong(Orders, bool, const Observations<float>&, std::int64_t, std::int64_t, LongState<float>&);
template void addLong(Orders, bool, const Observations<double>&, std::int64_t, std::int64_t, LongState<double>&);
}  // namespace ss::basic

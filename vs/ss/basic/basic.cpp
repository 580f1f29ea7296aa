// Basic statistics: threads add up blocks of observations, their sums are merged, and the estimates come out of them.
#include "vs/ss/basic/basic.hpp"

#include <algorithm>
#include <cmath>
#include <utility>

#include "platform/core.hpp"
#include "platform/linear_algebra.hpp"
#include "platform/memory.hpp"
#include "platform/tasks.hpp"
#include "vs/rng/scalar.hpp"
#include "vs/ss/basic/long_data.hpp"
#include "vs/ss/basic/request.hpp"
#include "vs/ss/matrix.hpp"

namespace ss::basic {
namespace {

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

Orders ordersToKeep(const Request& request) {
  auto raw = [&](int order) { return request.wants(Mean + order - 1) || request.wants(Sum + order - 1); };
  auto central = [&](int order) {
    return request.wants(CentralMoment + order - 2) || request.wants(CentralSum + order - 2);
  };
  if (request.fromSums) return {4, 3};
  if (request.fast) return {raw(4) ? 4 : raw(3) ? 3 : raw(2) ? 2 : 1, 0};
  if (request.twoPass) {
    if (raw(2) || raw(3) || raw(4)) return {4, 3};
    return {1, central(4) ? 3 : central(3) ? 2 : 1};
  }
  if (raw(3) || raw(4) || central(3) || central(4)) return {4, 3};
  return {raw(2) ? 2 : 1, raw(2) || central(2) ? 1 : 0};
}

/// Variable j's average of (x - m)^(k+2), from those of x to x^(k+2): m, a2, a3 and a4.
template <class T>
T centralFromRaw(const State<T>& state, int k, std::int64_t j) {
  const T m = state.average[0][j], a2 = state.average[1][j], square = m * m;
  if (k == 0) return std::fma(-m, m, a2);
  const T a3 = state.average[2][j];
  if (k == 1) return std::fma(-m, std::fma(T(-2), square, 3 * a2), a3);
  return std::fma(square, std::fma(T(-3), square, 6 * a2), std::fma(m, -4 * a3, state.average[3][j]));
}

/// The highest central order, counted from 0, that the kernels must get right; -1 for none.
int highestCentral(const Request& request) {
  int highest = -1;
  for (int k = 0; k < 3; ++k)
    if (request.wants(CentralMoment + k) || request.wants(CentralSum + k)) highest = k;
  return highest;
}

/// Equal, or both no number.
bool same(double a, double b) { return a == b || (std::isnan(a) && std::isnan(b)); }

template <class T>
class Computation {
 public:
  Computation(SSTask& task, const Request& request) : task(task), request(request), keep(ordersToKeep(request)) {}
  int run(const ThreadingServices* services);

 private:
  using Algebra = LinearAlgebra<T>;

  void plan(std::int64_t maxThreads);
  bool allocate();
  bool allocateLastCall();
  int load();
  int loadLowerSum(int k);
  void loadMatrix();
  void addSingle();
  void moveSums();
  void work(std::int64_t thread);
  void add(State<T>& state, std::int64_t first, std::int64_t end);
  void shift(State<T>& state, T weight, const T* centre);
  void clear(State<T>& state);
  void addTiles(const ThreadingServices* services);
  void moveProducts(T weight);
  void save();
  void finishMatrices();
  template <class Value>
  void put(int which, Value value);
  void finishVariables();

  T* array(int which) const { return fieldOf(task, which); }
  /// The sum that an estimate came from. A single observation has no variance, but its sums about itself are zero.
  T sumOf(T estimate, T divisor) const { return divisor != 0 || twoPass ? estimate * divisor : T(0); }
  /// Whether the observations so far are those of the task's last call.
  bool goesOn() const {
    return last != nullptr && same(last->weight, states[0].weight) && same(last->squares, states[0].squares);
  }
  /// Whether higher central sums build on this one, which nobody asked for.
  bool needsLowerSum(int k) const {
    return !request.fast && !twoPass && !request.fromSums && highestCentral(request) > k &&
           !request.wants(CentralSum + k) && !request.wants(CentralMoment + k);
  }
  int firstMatrix() const {
    return request.wants(CrossProduct) ? CrossProduct : request.wants(Covariance) ? Covariance : Correlation;
  }
  SymmetricMatrix<T> matrix(int which) const {
    const IntegerArray storage = which == Covariance    ? task.covarianceStorage
                                 : which == Correlation ? task.correlationStorage
                                                        : task.crossProductStorage;
    return {array(which), p, task.integer(storage)};
  }

  SSTask& task;
  const Request request;
  const bool twoPass = request.twoPass;  // the means are given
  const Orders keep;
  const std::int64_t p = request.p, n = request.n;
  Observations<T> data{};
  std::int64_t threads = 1;
  bool tiled = false;  // threads share out the matrix, not the observations, for the products
  bool longData = false;

  core::Block<State<T>> states;  // the threads', or one, to which their long ones are added
  LongStates<T> longStates;
  core::Block<T> vectors, matrices, tiles;
  core::Block<T> earlierMeans;  // what the task's products are about, where this call's are about others
  LastCall* last = nullptr;     // the task's, where this call or the next one may need it
};

template <class T>
void Computation<T>::plan(std::int64_t maxThreads) {
  const T* accumulated = task.accumulatedWeights;
  data = Observations<T>::of(task);
  // What single precision knows already counts as well: unequal weights for fewer observations than there are.
  const bool goesOn = std::is_same_v<T, float> && accumulated != nullptr && accumulated[0] > 0;
  const T known = goesOn ? accumulated[0] * (accumulated[0] / accumulated[1]) : T(0);
  longData = known + n > mostOfShortData;

  const __int128 steps = static_cast<__int128>(request.wantsMatrix() ? p : 1) * p * n;
  threads = std::min<__int128>({maxThreads, steps >> 13, n >> 4});
  threads = std::max<std::int64_t>(threads, 1);
  // Threads that have a matrix each read the observations but once. Large ones would take more memory than these.
  tiled = request.wantsMatrix() && threads > 1 && p > 8 * tileWidth<T>;
}

template <class T>
bool Computation<T>::allocate() {
  const std::int64_t count = longData ? 1 : threads, orders = keep.averages + keep.centrals;
  const std::int64_t products = !request.wantsMatrix() ? 0 : tiled ? 1 : threads;
  const std::int64_t newProducts = products == threads && longData && n / threads > longestSum<T> ? threads : 0;
  // The products are added up in a matrix of the caller's where that has room for them.
  const bool inPlace = products > 0 && !task.variableIndices && (matrix(firstMatrix()).storage & 3) == SSMatrixFull;
  constexpr std::int64_t line = blockAlignment / sizeof(T);  // threads don't write to each other's cache lines
  const std::int64_t length = (p + line - 1) / line * line, square = (p * p + line - 1) / line * line;
  const std::int64_t needed = products + newProducts - inPlace;
  states = core::allocate<State<T>>(count);
  vectors = core::allocate<T>(count * orders * length);
  if (needed > 0) matrices = core::allocate<T>(needed * square);
  if (!states || !vectors || (needed > 0 && !matrices)) return false;
  if (longData && !longStates.allocate(threads, p, twoPass ? array(Mean) : nullptr)) return false;
  if (tiled && !(tiles = core::allocate<T>(threads * tileWidth<T> * tileWidth<T>))) return false;
  if (request.wantsMatrix() && (twoPass || tiled) && !(earlierMeans = core::allocate<T>(p))) return false;
  const bool sumsAreLost = task.accumulatedWeights && (needsLowerSum(0) || needsLowerSum(1));
  if ((twoPass || sumsAreLost) && !allocateLastCall()) return false;

  T *vector = vectors.get(), *nextMatrix = matrices.get();
  const auto newMatrix = [&] { return std::exchange(nextMatrix, nextMatrix + square); };
  for (std::int64_t i = 0; i < threads; ++i) {
    T* const own = i >= products ? nullptr : inPlace && i == 0 ? array(firstMatrix()) : newMatrix();
    if (longData && !tiled) {
      longStates[i].products = own;
      longStates[i].newProducts = newProducts > 0 ? newMatrix() : own;
    }
    if (i >= count) continue;
    State<T>& state = states[i] = {};
    for (int k = 0; k < keep.averages; ++k, vector += length) state.average[k] = vector;
    for (int k = 0; k < keep.centrals; ++k, vector += length) state.central[k] = vector;
    if (twoPass) state.average[0] = task.mean;
    state.products = own;
  }
  return true;
}

template <class T>
bool Computation<T>::allocateLastCall() {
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
void Computation<T>::clear(State<T>& state) {
  state.weight = state.squares = 0;
  for (int k = twoPass ? 1 : 0; k < keep.averages; ++k) std::fill_n(state.average[k], p, T(0));
  for (int k = 0; k < keep.centrals; ++k) std::fill_n(state.central[k], p, T(0));
  if (state.products != nullptr) std::fill_n(state.products, p * p, T(0));
}

/// products += weight * centre * centre'. The lower triangle by rows is the upper one by columns.
template <class T>
void Computation<T>::shift(State<T>& state, T weight, const T* centre) {
  Algebra::InCallback::syr('u', p, weight, centre, 1, state.products, p);
}

template <class T>
void Computation<T>::add(State<T>& state, std::int64_t first, std::int64_t end) {
  const bool products = request.wantsMatrix() && !tiled;
  if (!request.fast && !twoPass) return onePass(keep, products, data, first, end, state);
  // The fast method's products are about zero while they are added up.
  const bool aboutZero = products && request.fast;
  if (aboutZero) shift(state, state.weight, state.average[0]);
  powers(keep, products, data, first, end, state);
  if (aboutZero) shift(state, -state.weight, state.average[0]);
}

template <class T>
void Computation<T>::work(std::int64_t thread) {
  const std::int64_t length = n / threads, first = thread * length, end = thread + 1 < threads ? first + length : n;
  if (longData) {
    if (T* products = longStates[thread].products; products != nullptr && thread > 0)
      std::fill_n(products, p * p, T(0));
    return addLong(keep, twoPass, data, first, end, longStates[thread]);
  }
  if (thread > 0) clear(states[thread]);
  add(states[thread], first, end);
}

/// What earlier calls, or the caller, left in the task.
template <class T>
int Computation<T>::load() {
  State<T>& state = states[0];
  if (const T* accumulated = task.accumulatedWeights; accumulated != nullptr) {
    state.weight = accumulated[0];
    state.squares = accumulated[1];
  } else if (request.fromSums) {
    state.weight = state.squares = static_cast<T>(n);
  }
  if (!request.fromSums && state.weight == 0) {
    clear(state);
    return 0;
  }
  if (twoPass && goesOn() && last->single) {
    addSingle();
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
      if (const int status = loadLowerSum(k); status != 0) return status;
    } else if (twoPass && goesOn() && last->kept.centrals > k) {
      std::copy_n(last->template values<T>(4 + k), p, state.central[k]);
    } else {
      std::fill_n(state.central[k], p, T(0));
    }
  if (request.wantsMatrix()) loadMatrix();
  if (twoPass && goesOn()) moveSums();
  return 0;
}

/// A single observation has no variance to go on from. Two passes add it again, about the means of this call.
template <class T>
void Computation<T>::addSingle() {
  State<T>& state = states[0];
  const T weight = state.weight;
  clear(state);
  powers(keep, request.wantsMatrix(), {last->template values<T>(7), &weight, 1, p, false}, 0, 1, state);
  if (earlierMeans) std::copy_n(state.average[0], p, earlierMeans.get());
}

/// Moves the central sums from the last call's means, if those were its observations' own, to the means of this one.
template <class T>
void Computation<T>::moveSums() {
  const State<T>& state = states[0];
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
int Computation<T>::loadLowerSum(int k) {
  State<T>& state = states[0];
  const bool known = goesOn() && last->kept.centrals > k;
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
void Computation<T>::loadMatrix() {
  State<T>& state = states[0];
  const T weight = state.weight, factor = weight - state.squares / weight;
  const int source = firstMatrix();
  const SymmetricMatrix<T> from = matrix(source);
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
  if (earlierMeans)
    std::copy_n(twoPass && goesOn() ? last->template values<T>(0) : state.average[0], p, earlierMeans.get());
}

/// Adds the products of all observations about the means that are known by now.
template <class T>
void Computation<T>::addTiles(const ThreadingServices* services) {
  constexpr std::int64_t width = tileWidth<T>;
  const std::int64_t side = (p + width - 1) / width;
  core::runTasks(services, side * (side + 1) / 2, threads, [this](std::int64_t index, std::int64_t thread) {
    std::int64_t row = 0;
    while (index > row) index -= ++row;
    const State<T>& state = states[0];
    const std::int64_t top = row * width, left = index * width;
    T* tile = tiles.get() + thread * width * width;
    for (std::int64_t first = 0, next; first < n; first = next) {
      next = first + std::min(n - first, longestSum<T>);
      productsOfTile(data, first, next, state.average[0], top, left, tile);
      for (std::int64_t i = top; i < std::min(top + width, p); ++i)
        for (std::int64_t j = left; j < std::min(left + width, i + 1); ++j)
          state.products[i * p + j] += tile[(i - top) * width + (j - left)];
    }
  });
}

/// Moves the products of earlier observations from their means to those of all.
template <class T>
void Computation<T>::moveProducts(T weight) {
  for (std::int64_t j = 0; j < p; ++j) earlierMeans[j] -= states[0].average[0][j];
  shift(states[0], weight, earlierMeans.get());
}

/// The products may lie in one of the matrices: each element is written after its last use, the diagonal behind all.
template <class T>
void Computation<T>::finishMatrices() {
  const State<T>& state = states[0];
  const T* products = state.products;
  const T weight = state.weight;
  for (int which : {Correlation, Covariance, CrossProduct}) {
    if (!request.wants(which)) continue;
    SymmetricMatrix<T> to = matrix(which);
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
template <class T>
template <class Value>
void Computation<T>::put(int which, Value value) {
  const bool given = (twoPass && which == Mean) || (request.fromSums && which >= Sum);
  if (!request.wants(which) || given) return;
  T* to = array(which);
  for (std::int64_t j = 0; j < p; ++j)
    if (task.selects(j)) to[j] = value(j);
}

/// Computes nothing but what is wanted: callers may trap the division by zero in the variance of one observation.
template <class T>
void Computation<T>::finishVariables() {
  const State<T>& state = states[0];
  const T weight = state.weight, squares = state.squares;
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
  const T *variance = array(CentralMoment), *third = array(CentralMoment + 1), *fourth = array(CentralMoment + 2);
  put(Kurtosis, [&](std::int64_t j) { return fourth[j] / (variance[j] * variance[j]) - 3; });
  put(Skewness, [&](std::int64_t j) {
    return static_cast<T>(third[j] / __gakdSqrt(double(variance[j]) * variance[j] * variance[j]));
  });
  put(Variation, [&](std::int64_t j) { return static_cast<T>(__gakdSqrt(variance[j]) / state.average[0][j]); });
}

template <class T>
void Computation<T>::save() {
  const State<T>& state = states[0];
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
  while (data.weights != nullptr && i < n && data.weights[i] != state.weight) ++i;
  if (i == n) return;
  last->single = true;
  for (std::int64_t j = 0; j < p; ++j) last->template values<T>(7)[j] = data.x[data.rows ? j * n + i : i * p + j];
}

template <class T>
int Computation<T>::run(const ThreadingServices* services) {
  if (!request.fromSums) plan(services->maxThreads());
  if (!allocate()) return SSStatusNoMemory;
  if (const int status = load(); status != 0) return status;
  State<T>& state = states[0];
  if (!request.fromSums) {
    const T earlierWeight = state.weight;
    services->team(threads, this, [](std::int64_t thread, std::int64_t, std::int64_t, void* context) {
      static_cast<Computation*>(context)->work(thread);
    });
    for (std::int64_t thread = 0; thread < threads && longData; ++thread)
      merge(keep, twoPass, p, longStates[thread], state);
    for (std::int64_t thread = 1; thread < threads && !longData; ++thread)
      merge(keep, twoPass, p, states[thread], state);
    if (tiled) addTiles(services);
    if (earlierMeans && earlierWeight > 0) moveProducts(earlierWeight);
    if (T* accumulated = task.accumulatedWeights; accumulated != nullptr) {
      accumulated[0] = state.weight;
      accumulated[1] = state.squares;
    }
  }
  if (request.wantsMatrix()) finishMatrices();
  finishVariables();
  if (last != nullptr) save();
  return 0;
}

}  // namespace

template <class T>
int compute(SSTask* task, std::uint64_t estimates, std::uint64_t method, const ThreadingServices* services) {
  // The double-precision entry takes the sums also where a method is named beside them.
  Request request;
  if (const int status = readRequest(*task, estimates, method, std::is_same_v<T, double>, request); status != 0)
    return status;
  return Computation<T>(*task, request).run(services);
}
template int compute<float>(SSTask*, std::uint64_t, std::uint64_t, const ThreadingServices*);
template int compute<double>(SSTask*, std::uint64_t, std::uint64_t, const ThreadingServices*);
}  // namespace ss::basic

int _gakdSSBasic(SSTask* task, std::uint64_t estimates, std::uint64_t method, const ThreadingServices* services) {
  return ss::basic::compute<double>(task, estimates, method, services);
}

int _gaksSSBasic(SSTask* task, std::uint64_t estimates, std::uint64_t method, const ThreadingServices* services) {
  return ss::basic::compute<float>(task, estimates, method, services);
}

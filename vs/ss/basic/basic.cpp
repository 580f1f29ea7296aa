// Basic statistics: threads add up the observations, their sums are merged, and the estimates come out of them.
#include "vs/ss/basic/basic.hpp"

#include <algorithm>
#include <utility>

#include "platform/core.hpp"
#include "platform/linear_algebra.hpp"
#include "platform/memory.hpp"
#include "platform/tasks.hpp"
#include "vs/ss/basic/earlier_calls.hpp"
#include "vs/ss/basic/estimates.hpp"
#include "vs/ss/basic/long_data.hpp"

namespace ss::basic {
namespace {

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

template <class T>
class Computation {
 public:
  Computation(SSTask& task, const Request& request, bool likeLongData)
      : task(task), request(request), keep(ordersToKeep(request)), longData(likeLongData) {}
  int run(const ThreadingServices* services);

 private:
  using Algebra = LinearAlgebra<T>;

  void plan(std::int64_t maxThreads);
  bool allocate();
  void work(std::int64_t thread);
  void add(State<T>& state, std::int64_t first, std::int64_t end);
  void shift(State<T>& state, T weight, const T* centre);
  void addTiles(const ThreadingServices* services);
  void moveProducts(T weight);

  SSTask& task;
  const Request request;
  const bool twoPass = request.twoPass;  // the means are given
  const Orders keep;
  const std::int64_t p = request.p, n = request.n;
  Observations<T> data{};
  std::int64_t threads = 1;
  bool tiled = false;  // threads share out the matrix, not the observations, for the products
  bool longData;

  core::Block<State<T>> states;  // the threads', or one, to which their long ones are added
  LongStates<T> longStates;
  core::Block<T> vectors, matrices, tiles;
  core::Block<T> earlierMeans;  // what the task's products are about, where this call's are about others
  EarlierCalls<T> earlierCalls{task, request, keep};
};

template <class T>
void Computation<T>::plan(std::int64_t maxThreads) {
  const T* accumulated = task.accumulatedWeights;
  data = Observations<T>::of(task);
  // What single precision knows already counts as well: unequal weights for fewer observations than there are.
  const bool goesOn = std::is_same_v<T, float> && accumulated != nullptr && accumulated[0] > 0;
  const T known = goesOn ? accumulated[0] * (accumulated[0] / accumulated[1]) : T(0);
  longData = longData || known + n > mostOfShortData;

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
  const SymmetricMatrix<T> matrix =
      products > 0 ? matrixOf<T>(task, request, request.firstMatrix()) : SymmetricMatrix<T>{};
  const bool inPlace = products > 0 && !task.variableIndices && (matrix.storage & 3) == SSMatrixFull;
  constexpr std::int64_t line = blockAlignment / sizeof(T);  // threads don't write to each other's cache lines
  const std::int64_t length = (p + line - 1) / line * line, square = (p * p + line - 1) / line * line;
  const std::int64_t needed = products + newProducts - inPlace;
  states = core::allocate<State<T>>(count);
  vectors = core::allocate<T>(count * orders * length);
  if (needed > 0) matrices = core::allocate<T>(needed * square);
  if (!states || !vectors || (needed > 0 && !matrices)) return false;
  T* const givenMeans = twoPass ? task.mean : RealArray{};
  if (longData && !longStates.allocate(threads, p, givenMeans)) return false;
  if (tiled && !(tiles = core::allocate<T>(threads * tileWidth<T> * tileWidth<T>))) return false;
  if (request.wantsMatrix() && (twoPass || tiled) && !(earlierMeans = core::allocate<T>(p))) return false;
  if (!earlierCalls.allocate()) return false;

  T *vector = vectors.get(), *nextMatrix = matrices.get();
  const auto newMatrix = [&] { return std::exchange(nextMatrix, nextMatrix + square); };
  for (std::int64_t i = 0; i < threads; ++i) {
    T* const own = i >= products ? nullptr : inPlace && i == 0 ? matrix.elements : newMatrix();
    if (longData && !tiled) {
      longStates[i].products = own;
      longStates[i].newProducts = newProducts > 0 ? newMatrix() : own;
    }
    if (i >= count) continue;
    State<T>& state = states[i] = {};
    for (int k = 0; k < keep.averages; ++k, vector += length) state.average[k] = vector;
    for (int k = 0; k < keep.centrals; ++k, vector += length) state.central[k] = vector;
    if (twoPass) state.average[0] = givenMeans;
    state.products = own;
  }
  return true;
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
  if (thread > 0) clear(keep, twoPass, p, states[thread]);
  add(states[thread], first, end);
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

template <class T>
int Computation<T>::run(const ThreadingServices* services) {
  if (!request.fromSums) plan(services->maxThreads());
  if (!allocate()) return SSStatusNoMemory;
  if (const int status = earlierCalls.load(states[0], earlierMeans.get()); status != 0) return status;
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
  writeEstimates(task, request, keep, state);
  earlierCalls.save(state, data);
  return 0;
}

}  // namespace

template <class T>
int compute(SSTask* task, std::uint64_t estimates, std::uint64_t method, const ThreadingServices* services,
            bool likeLongData) {
  // The double-precision entry takes the sums also where a method is named beside them.
  Request request;
  if (const int status = readRequest(*task, estimates, method, std::is_same_v<T, double>, request); status != 0)
    return status;
  return Computation<T>(*task, request, likeLongData).run(services);
}
template int compute<float>(SSTask*, std::uint64_t, std::uint64_t, const ThreadingServices*, bool);
template int compute<double>(SSTask*, std::uint64_t, std::uint64_t, const ThreadingServices*, bool);
}  // namespace ss::basic

int _gakdSSBasic(SSTask* task, std::uint64_t estimates, std::uint64_t method, const ThreadingServices* services) {
  return ss::basic::compute<double>(task, estimates, method, services);
}

int _gaksSSBasic(SSTask* task, std::uint64_t estimates, std::uint64_t method, const ThreadingServices* services) {
  return ss::basic::compute<float>(task, estimates, method, services);
}

// Mahalanobis distances. Observations stand side by side in vectors, so that the quadratic form takes one fused step
// for each element of the triangle.
#include "vs/ss/covariance/distances.hpp"

#include <algorithm>
#include <cmath>

#include "platform/tasks.hpp"
#include "simd/rows.hpp"
#include "vs/ss/basic/basic.hpp"
#include "vs/ss/matrix.hpp"

namespace ss::covariance {
namespace {

using simd::load, simd::store, simd::Vec;
template <class T>
constexpr int lanes = Vec<T>::count;
constexpr int vectors = 8;  // as many sums as keep the processor busy
// Observations taken together in one block. With four lanes that is 32, so a buffer for p
// variables needs 32p elements.
template <class T>
constexpr std::int64_t width = vectors* lanes<T>;

/// The deviations of `count` observations, variable by variable.
template <class T>
void findDeviations(const Observations<T>& data, std::int64_t first, std::int64_t count, const T* centre, T* to) {
  const auto& [x, weights, n, p, rows] = data;
  // Here each variable's values lie side by side, so a block of one variable is a plain run of x.
  // Unused places get 0, because findNorms works on full blocks whatever the count.
  if (rows) {
    for (std::int64_t k = 0; k < p; ++k, to += width<T>) {
      for (std::int64_t i = 0; i < count; ++i) to[i] = x[k * n + first + i] - centre[k];
      std::fill(to + count, to + width<T>, T(0));
    }
    return;
  }
  // Here each observation's variables lie side by side, so every vector gathers one variable from
  // as many observations as it has lanes.
  for (std::int64_t i = 0; i < width<T>; i += lanes<T>, to += lanes<T>) {
    const T* observation[lanes<T>];
    // Lanes past the end repeat the last observation, which keeps reads inside the data. With
    // count = 5 and four lanes, the second vector reads observation 4 four times.
    for (int lane = 0; lane < lanes<T>; ++lane) observation[lane] = x + (first + std::min(i + lane, count - 1)) * p;
    // Variables go four at a time, the last group being shorter: p = 6 gives groups of 4 and 2.
    // Just `length` columns are stored, as the row after the last variable would lie outside the
    // buffer.
    for (std::int64_t k = 0; k < p; k += 4) {
      const int length = static_cast<int>(std::min<std::int64_t>(p - k, 4));
      const auto [a, b, c, d] = simd::columns<T>([&](int lane) { return observation[lane] + k; }, length);
      const Vec<T> columns[] = {a, b, c, d};
      for (int j = 0; j < length; ++j) store(to + (k + j) * width<T>, columns[j] - centre[k + j]);
    }
  }
}

/// d' inverse d = 2 sum over k of d_k (inverse_kk d_k / 2 + sum over l > k of inverse_kl d_l)
template <class T>
void findNorms(std::int64_t p, const T* deviations, const T* inverse, T* norms) {
  Vec<T> sum[vectors];
  for (Vec<T>& s : sum) s = T(0);
  for (std::int64_t k = 0; k < p; ++k) {
    // With columns one behind the other, this is column k of the inverse, and its elements from k
    // on are the lower triangle. The upper one is never read.
    const T *row = inverse + k * p, *d = deviations + k * width<T>;
    Vec<T> product[vectors];
#pragma GCC unroll 8
    // The diagonal is halved because the whole sum is doubled at the end. For the inverse (2 1; 1
    // 3) and d = (1, 2), k = 0 adds 1 * (1 + 2) = 3 and k = 1 adds 2 * 3 = 6. Twice 9 is 18, the
    // same as 2 + 4 + 12.
    for (int v = 0; v < vectors; ++v) product[v] = load(d + v * lanes<T>) * Vec<T>(row[k] / 2);
    for (std::int64_t l = k + 1; l < p; ++l) {
      const Vec<T> factor(row[l]);
      const T* other = deviations + l * width<T>;
#pragma GCC unroll 8
      for (int v = 0; v < vectors; ++v) product[v] = fma(factor, load(other + v * lanes<T>), product[v]);
    }
#pragma GCC unroll 8
    for (int v = 0; v < vectors; ++v) sum[v] = fma(load(d + v * lanes<T>), product[v], sum[v]);
  }
  // A sum that rounding has made negative gives a NaN here, just as a NaN among the deviations
  // does.
  for (int v = 0; v < vectors; ++v) store(norms + v * lanes<T>, sqrt(sum[v] + sum[v]));
}

// Distances are written from the start of `distances`, which belongs to observation `first` and
// not to observation 0. `deviations` is scratch room for p * width elements.
template <class T>
void measure(const Observations<T>& data, std::int64_t first, std::int64_t end, const T* centre, const T* inverse,
             T* distances, T* deviations) {
  for (; first < end; first += width<T>) {
    const std::int64_t count = std::min(end - first, width<T>);
    findDeviations(data, first, count, centre, deviations);
    // findNorms stores a full block, while the caller's array may have room for only `count` more
    // distances.
    T norms[width<T>];
    findNorms(data.p, deviations, inverse, norms);
    distances = std::copy_n(norms, count, distances);
  }
}

template <class T>
int findTaskDistances(const SSTask& task) {
  const T *const centre = task.mahCenter, *const inverse = task.mahInverseCov;
  T* const distances = task.mahDistances;
  auto data = Observations<T>::of(task);
  // With one variable both layouts are the same in memory, and the path by rows reads it without
  // gathering lanes.
  data.rows = data.p == 1 || task.integer(task.observationStorage) == SSStorageRows;
  return findDistances(data, task.integer(task.mahStart), task.integer(task.mahEnd), centre, inverse, distances);
}
}  // namespace

// Wraps the arrays in a task of its own and lets the basic estimates do the work. The task holds
// pointers to locals and to `data`, all of which must live until compute returns.
template <class T>
int findMoments(const Observations<T>& data, const T* weights, std::uint64_t estimate, T* mean, T* matrix,
                const ThreadingServices* services) {
  const std::int64_t storage = data.rows ? SSStorageRows : SSStorageColumns, whole = SSMatrixFull;
  SSTask task{.intWidthFlag = 1,
              .dimension = {&data.p},
              .observationCount = {&data.n},
              .observations = {const_cast<T*>(data.x)},
              .weights = {const_cast<T*>(weights)},
              .observationStorage = {&storage}};
  task.mean = {mean};
  // Both results share one matrix, so `estimate` should ask for one of them, not both.
  task.covariance = task.crossProduct = {matrix};
  task.covarianceStorage = task.crossProductStorage = {&whole};
  const int status = basic::compute<T>(&task, estimate, SSMethodOnePass, services, true);
  const auto isFinite = [](T x) { return std::isfinite(x); };
  // The copy below is made only when it can help: after a success, with weights, and with
  // something in the matrix that isn't finite.
  if (status != 0 || weights == nullptr || std::all_of(matrix, matrix + data.p * data.p, isFinite)) return status;

  // An observation without weight may be infinite, and 0 times that is a NaN. The others are copied.
  const std::int64_t count = data.n - std::count(weights, weights + data.n, T(0));
  // With no weight other than 0 nothing would be left to copy, and with no weight of 0 the copy
  // would equal the data. The second case also ends the recursion, since the copy has no zero
  // weights.
  if (count == 0 || count == data.n) return status;
  // One block for both: count * p values, then `count` weights.
  const auto copy = core::allocate<T>(count * (data.p + 1));
  if (!copy) return SSStatusNoMemory;
  T *x = copy.get(), *const others = x + count * data.p, *weight = others;
  for (std::int64_t i = 0; i < data.n; ++i) {
    if (weights[i] == 0) continue;
    *weight++ = weights[i];
    // Whatever the layout of the source, the copy puts each observation's variables side by side,
    // hence the false for `rows` below.
    for (std::int64_t j = 0; j < data.p; ++j) *x++ = data.x[data.rows ? j * data.n + i : i * data.p + j];
  }
  return findMoments<T>({copy.get(), nullptr, count, data.p, false}, others, estimate, mean, matrix, services);
}

// Runs on the calling thread with room for a single block, and leaves a NaN distance as it is.
template <class T>
int findDistances(const Observations<T>& data, std::int64_t first, std::int64_t end, const T* centre, const T* inverse,
                  T* distances) {
  const auto deviations = core::allocate<T>(data.p * width<T>);
  if (!deviations) return SSStatusNoMemory;
  measure(data, first, end, centre, inverse, distances, deviations.get());
  return 0;
}

template <class T>
int findDistances(const Observations<T>& data, const T* centre, const T* inverse, T* distances,
                  const ThreadingServices* services) {
  // Tasks are whole numbers of blocks, so that only the last task can have a partly filled one.
  // With a width of 32 a task has 512 observations, and 1000 observations make 2 tasks.
  constexpr std::int64_t length = 16 * width<T>;
  const std::int64_t count = (data.n + length - 1) / length;
  // A single task needs one thread, and the services aren't asked for their number then.
  const std::int64_t threads = count > 1 ? std::min(services->maxThreads(), count) : 1, room = data.p * width<T>;
  const auto deviations = core::allocate<T>(threads * room);
  if (!deviations) return SSStatusNoMemory;
  core::runTasks(services, count, threads, [&](std::int64_t index, std::int64_t thread) {
    const std::int64_t first = index * length, end = std::min(first + length, data.n);
    // Tasks write to separate parts of `distances`, and each thread has its own part of the
    // scratch room, so no locks are needed.
    measure(data, first, end, centre, inverse, distances + first, deviations.get() + thread * room);
    // A NaN compares false with everything, which would spoil any search for the nearest or
    // farthest observation.
    for (std::int64_t i = first; i < end; ++i)
      if (std::isnan(distances[i])) distances[i] = INFINITY;
  });
  return 0;
}

// The templates are defined in this file, so other files can link only to the types instantiated
// here.
#define DISTANCES(T)                                                                                           \
  template int findMoments(const Observations<T>&, const T*, std::uint64_t, T*, T*, const ThreadingServices*); \
  template int findDistances(const Observations<T>&, std::int64_t, std::int64_t, const T*, const T*, T*);      \
  template int findDistances(const Observations<T>&, const T*, const T*, T*, const ThreadingServices*);
DISTANCES(float)
DISTANCES(double)
}  // namespace ss::covariance

// Only the task matters: the work is done on the calling thread, and the other arguments stay
// unused.
int _gakdSSMahDistance(SSTask* task, std::uint64_t, std::uint32_t, const ThreadingServices*) {
  return ss::covariance::findTaskDistances<double>(*task);
}
int _gaksSSMahDistance(SSTask* task, std::uint64_t, std::uint32_t, const ThreadingServices*) {
  return ss::covariance::findTaskDistances<float>(*task);
}

// Covariances of groups of observations. Threads add up pieces of groups, which are merged in the order of the groups:
// the results don't depend on the threads.
#include <algorithm>
#include <limits>

#include "platform/tasks.hpp"
#include "vs/ss/basic/kernels.hpp"
#include "vs/ss/compute.hpp"
#include "vs/ss/matrix.hpp"
#include "vs/ss/observations.hpp"

namespace ss::covariance {
namespace {

/// A piece is short enough for sums in single precision and long enough to be worth a merger.
constexpr std::int64_t pieceLength = 8192;
/// Observations that lie apart are copied side by side, so many at a time.
constexpr std::int64_t copyLength = 256;

/// The observations by their groups: those of group g are order[first[g]] to order[first[g + 1] - 1], ascending.
class Groups {
 public:
  int find(const SSTask& task) {
    const std::int64_t n = task.integer(task.observationCount);
    std::int64_t last = 0;
    for (std::int64_t i = 0; i < n; ++i) {
      const std::int64_t group = task.integer(task.groupIndices, i);
      if (group < 0) return SSStatusBadGroupIndices;
      last = std::max(last, group);
    }
    if (last > std::numeric_limits<std::int64_t>::max() / 64) return SSStatusNoMemory;
    count = last + 1;
    for (std::int64_t g = 0; g < count && task.groupEstimateFlags; ++g)
      if (const std::int64_t flag = task.integer(task.groupEstimateFlags, g); flag != 0 && flag != 1)
        return SSStatusBadGroupIndices;

    first = core::allocate<std::int64_t>(count + 2);
    firstPiece = core::allocate<std::int64_t>(count + 1);
    order = core::allocate<std::int64_t>(n);
    if (!first || !firstPiece || !order) return SSStatusNoMemory;
    // Each group's beginning stands one place too high until its observations are in place.
    std::fill_n(first.get(), count + 2, 0);
    for (std::int64_t i = 0; i < n; ++i) ++first[task.integer(task.groupIndices, i) + 2];
    for (std::int64_t g = 0; g < count; ++g) first[g + 2] += first[g + 1];
    for (std::int64_t i = 0; i < n; ++i) order[first[task.integer(task.groupIndices, i) + 1]++] = i;
    firstPiece[0] = 0;
    for (std::int64_t g = 0; g < count; ++g)
      firstPiece[g + 1] = firstPiece[g] + std::max<std::int64_t>((size(g) + pieceLength - 1) / pieceLength, 1);
    return 0;
  }

  std::int64_t pieces() const { return firstPiece[count]; }
  std::int64_t groupOf(std::int64_t piece) const {
    return std::upper_bound(firstPiece.get(), firstPiece.get() + count, piece) - firstPiece.get() - 1;
  }
  bool isLastOfGroup(std::int64_t piece) const { return firstPiece[groupOf(piece) + 1] == piece + 1; }
  /// The numbers of a piece's observations.
  std::pair<const std::int64_t*, const std::int64_t*> members(std::int64_t piece) const {
    const std::int64_t group = groupOf(piece), from = first[group] + (piece - firstPiece[group]) * pieceLength;
    return {order.get() + from, order.get() + std::min(from + pieceLength, first[group + 1])};
  }

 private:
  std::int64_t size(std::int64_t group) const { return first[group + 1] - first[group]; }

  std::int64_t count;
  core::Block<std::int64_t> first, firstPiece, order;
};

template <class T>
class Pooling {
 public:
  Pooling(const SSTask& task, std::uint64_t estimates) : task(task), data(Observations<T>::of(task)) {
    groupCovariances = (estimates & SSEstimateGroupCovariances) != 0;
    groupMeans = groupCovariances || (estimates & SSEstimateGroupMeans) != 0;
    pooledCovariance = (estimates & SSEstimatePooledCovariance) != 0;
    pooledMean = pooledCovariance || (estimates & SSEstimatePooledMean) != 0;
  }

  int run(const ThreadingServices* services) {
    if (const int status = groups.find(task); status != 0) return status;
    const double steps = static_cast<double>(data.n) * p * (products() ? p : 1);
    const std::int64_t threads = steps < 1e5 ? 1 : std::min(services->maxThreads(), groups.pieces());
    selection = Selection::of(task);
    copies = core::allocate<T>(threads * copyLength * (p + 1));
    states = core::allocate<basic::State<T>>(threads + 2);
    sums = core::allocate<T>((threads + 2) * stateSize());
    if (!selection.variables || !copies || !states || !sums) return SSStatusNoMemory;
    for (std::int64_t i = 0; i < threads + 2; ++i) clear(i);

    // Behind the states of the threads are those of the current group and of all.
    basic::State<T>&group = states[threads], &pooled = states[threads + 1];
    T divisor = 0;
    core::runTasksInOrder(
        services, groups.pieces(), threads, [this](std::int64_t piece, std::int64_t thread) { add(piece, thread); },
        [&](std::int64_t piece, std::int64_t thread) {
          merge(keep, false, p, states[thread], group);
          if (!groups.isLastOfGroup(piece)) return;
          const T degrees = group.weight - group.squares / group.weight;
          if (groupMeans && task.integer(task.groupEstimateFlags, groups.groupOf(piece)) != 0)
            writeGroup(group, degrees);
          // A group without weight says nothing.
          if (group.weight != 0) {
            pool(group, pooled);
            divisor += degrees;
          }
          clear(threads);
        });
    if (pooledMean)
      write(pooled, divisor, task.pooledMean, pooledCovariance ? task.pooledCovariance : RealArray{},
            task.pooledCovarianceStorage);
    return 0;
  }

 private:
  static constexpr basic::Orders keep{1, 0};

  bool products() const { return groupCovariances || pooledCovariance; }
  std::int64_t stateSize() const { return products() ? p + p * p : p; }

  void clear(std::int64_t state) {
    T* const values = sums.get() + state * stateSize();
    std::fill_n(values, stateSize(), T(0));
    states[state] = {};
    states[state].average[0] = values;
    if (products()) states[state].products = values + p;
  }

  void add(std::int64_t piece, std::int64_t thread) {
    clear(thread);
    auto [first, end] = groups.members(piece);
    if (first == end) return;
    if (end[-1] - first[0] == end - first - 1)
      return basic::onePass(keep, products(), data, first[0], end[-1] + 1, states[thread]);
    T *const x = copies.get() + thread * copyLength * (p + 1), *const weights = x + copyLength * p;
    for (std::int64_t count; first < end; first += count) {
      count = std::min(end - first, copyLength);
      for (std::int64_t j = 0; j < p && data.rows; ++j)
        for (std::int64_t i = 0; i < count; ++i) x[j * count + i] = data.x[j * data.n + first[i]];
      for (std::int64_t i = 0; i < count && !data.rows; ++i) std::copy_n(data.x + first[i] * p, p, x + i * p);
      for (std::int64_t i = 0; i < count && data.weights != nullptr; ++i) weights[i] = data.weights[first[i]];
      const Observations<T> copy{x, data.weights != nullptr ? weights : nullptr, count, p, data.rows};
      basic::onePass(keep, products(), copy, 0, count, states[thread]);
    }
  }

  /// The products stay about the means of their groups.
  void pool(const basic::State<T>& group, basic::State<T>& pooled) {
    pooled.weight += group.weight;
    const T part = group.weight / pooled.weight;
    for (std::int64_t j = 0; j < p; ++j) pooled.average[0][j] += part * (group.average[0][j] - pooled.average[0][j]);
    for (std::int64_t i = 0; i < p * p && products(); ++i) pooled.products[i] += group.products[i];
  }

  void writeGroup(const basic::State<T>& group, T degrees) {
    T *const means = task.groupMeans, *matrices = nullptr;
    if (groupCovariances) {
      const bool whole = (task.integer(task.groupCovarianceStorage) & 3) == SSMatrixFull;
      matrices = static_cast<T*>(task.groupCovariances) + written * (whole ? p * p : p * (p + 1) / 2);
    }
    write(group, degrees, {means + written * p}, {matrices}, task.groupCovarianceStorage);
    ++written;
  }

  /// A packed matrix has the selected variables only, a whole one keeps its places for the others.
  void write(const basic::State<T>& state, T degrees, T* mean, T* matrix, IntegerArray storage) {
    const std::int64_t* const variables = selection.variables.get();
    for (std::int64_t a = 0; a < selection.count; ++a)
      mean[variables[a]] = state.weight != 0 ? state.average[0][variables[a]] : std::numeric_limits<T>::quiet_NaN();
    if (matrix == nullptr) return;
    const std::int64_t word = task.integer(storage);
    const bool whole = (word & 3) == SSMatrixFull;
    SymmetricMatrix<T> to{matrix, whole ? p : selection.count, word};
    overTriangle(selection.count, [&](std::int64_t a, std::int64_t b) {
      const std::int64_t i = variables[a], j = variables[b];
      to.set(whole ? i : a, whole ? j : b, state.products[i * p + j] / degrees);
    });
  }

  const SSTask& task;
  const Observations<T> data;
  const std::int64_t& p = data.p;
  bool groupMeans, groupCovariances, pooledMean, pooledCovariance;
  Groups groups;
  Selection selection;
  std::int64_t written = 0;  // groups
  core::Block<basic::State<T>> states;
  core::Block<T> sums, copies;
};

template <class T>
int pool(const SSTask& task, std::uint64_t estimates, std::uint32_t method, const ThreadingServices* services) {
  const auto wants = [=](std::uint64_t some) { return (estimates & some) != 0; };
  if (!task.observationStorage || !isStorage(task.integer(task.observationStorage))) return SSStatusBadStorage;
  if (!task.groupIndices) return SSStatusNoGroupIndices;
  if (wants(SSEstimatePooledMean | SSEstimatePooledCovariance) && !task.pooledMean) return SSStatusNoPooledMean;
  if (wants(SSEstimatePooledCovariance)) {
    if (!task.pooledCovarianceStorage) return SSStatusNoIntegerParameter;
    if (!task.pooledCovariance) return SSStatusNoPooledCovariance;
  }
  if (wants(SSEstimateGroupMeans | SSEstimateGroupCovariances)) {
    if (!task.groupEstimateFlags) return SSStatusNoGroupIndices;
    if (!task.groupMeans) return SSStatusNoGroupMeans;
  }
  if (wants(SSEstimateGroupCovariances)) {
    if (!task.groupCovarianceStorage) return SSStatusNoIntegerParameter;
    if (!task.groupCovariances) return SSStatusNoGroupCovariances;
  }
  if ((method & SSMethodOnePass) == 0) return SSStatusBadMethod;
  if (const int status = missingData(task); status != 0) return status;
  if (task.integer(task.dimension) < 1) return SSStatusBadDimension;
  if (task.integer(task.observationCount) < 1) return SSStatusBadObservationCount;
  return Pooling<T>(task, estimates).run(services);
}
}  // namespace
}  // namespace ss::covariance

int _gakdSSPooledCovariance(SSTask* task, std::uint64_t estimates, std::uint32_t method,
                            const ThreadingServices* services) {
  return ss::covariance::pool<double>(*task, estimates, method, services);
}
int _gaksSSPooledCovariance(SSTask* task, std::uint64_t estimates, std::uint32_t method,
                            const ThreadingServices* services) {
  return ss::covariance::pool<float>(*task, estimates, method, services);
}

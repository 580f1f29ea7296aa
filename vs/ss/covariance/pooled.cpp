// Covariances of groups of observations. Threads take segments of the data, sort each by groups while it is in the
// cache, and add the groups up. What they find is merged in the order of the segments: the results don't depend on the
// threads.
#include <algorithm>
#include <limits>
#include <span>

#include "platform/tasks.hpp"
#include "simd/elements.hpp"
#include "vs/ss/basic/kernels.hpp"
#include "vs/ss/compute.hpp"
#include "vs/ss/matrix.hpp"
#include "vs/ss/observations.hpp"

namespace ss::covariance {
namespace {

/// A segment has so many values, and for each group so many observations on the average.
constexpr std::int64_t segmentValues = 1 << 18, segmentGroup = 256;
/// Sums in single precision go no farther: longer ones are merged from pieces.
constexpr std::int64_t pieceLength = 4096;
/// Observations that lie apart are copied side by side, so many at a time.
constexpr std::int64_t copyLength = 256;

/// The observations of a segment by their groups, ascending in each.
struct Sorted {
  std::int64_t *first, *order;  // one for each group, and two more; one for each observation

  void sort(const SSTask& task, std::int64_t groups, std::int64_t begin, std::int64_t end) const {
    const void* const indices = task.groupIndices.address;
    if (task.intWidthFlag != 0)
      sort(static_cast<const std::int64_t*>(indices), groups, begin, end);
    else
      sort(static_cast<const std::int32_t*>(indices), groups, begin, end);
  }
  std::span<const std::int64_t> members(std::int64_t group) const {
    return {order + first[group], order + first[group + 1]};
  }

 private:
  template <class Integer>
  void sort(const Integer* indices, std::int64_t groups, std::int64_t begin, std::int64_t end) const {
    // Each group's beginning stands one place too high until its observations are in place.
    std::fill_n(first, groups + 2, 0);
    for (std::int64_t i = begin; i < end; ++i) ++first[indices[i] + 2];
    for (std::int64_t g = 0; g < groups; ++g) first[g + 2] += first[g + 1];
    for (std::int64_t i = begin; i < end; ++i) order[first[indices[i] + 1]++] = i;
  }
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
    if (const int status = countGroups(); status != 0) return status;
    const double steps = static_cast<double>(data.n) * p * (products() ? p : 1);
    threads = steps < 1e5 ? 1 : services->maxThreads();
    // Threads that keep the sums of all groups need room and time for them.
    const bool fewGroups = groups <= 4 || __int128{groups} * p * 128 <= data.n;
    const int status = fewGroups ? addSegments(services) : addGroups(services);
    if (status == 0 && pooledMean)
      write(states[0], pooledDegrees, task.pooledMean, pooledCovariance ? task.pooledCovariance : RealArray{},
            task.pooledCovarianceStorage);
    return status;
  }

 private:
  static constexpr basic::Orders keep{1, 0};
  static constexpr std::int64_t lanes = simd::Vec<T>::count;

  bool products() const { return groupCovariances || pooledCovariance; }
  Sorted segment(std::int64_t thread) const {
    std::int64_t* const first = numbers.get() + thread * segmentSize;
    return {first, first + groups + 2};
  }

  int countGroups() {
    std::int64_t last = 0, least = 0;
    for (std::int64_t i = 0; i < data.n; ++i) {
      const std::int64_t group = task.integer(task.groupIndices, i);
      last = std::max(last, group);
      least = std::min(least, group);
    }
    if (least < 0) return SSStatusBadGroupIndices;
    if (last > std::numeric_limits<std::int64_t>::max() / 64) return SSStatusNoMemory;
    groups = last + 1;
    for (std::int64_t g = 0; g < groups && task.groupEstimateFlags; ++g)
      if (const std::int64_t flag = task.integer(task.groupEstimateFlags, g); flag != 0 && flag != 1)
        return SSStatusBadGroupIndices;
    return 0;
  }

  /// The first state is that of all groups together. `segments` of a length can be sorted at a time.
  bool allocate(std::int64_t count, std::int64_t segments, std::int64_t length) {
    selection = Selection::of(task);
    copies = core::allocate<T>(threads * copyLength * (p + 1));
    states = core::allocate<basic::State<T>>(count);
    const std::int64_t size = products() ? p + p * p : p;
    sums = core::allocate<T>(count * size);
    segmentSize = groups + 2 + length;
    numbers = core::allocate<std::int64_t>(segments * segmentSize);
    if (!selection.variables || !copies || !states || !sums || !numbers) return false;
    for (std::int64_t i = 0; i < count; ++i) {
      states[i] = {};
      states[i].average[0] = sums.get() + i * size;
      if (products()) states[i].products = sums.get() + i * size + p;
      clear(states[i]);
    }
    return true;
  }

  void clear(basic::State<T>& state) {
    state.weight = state.squares = 0;
    std::fill_n(state.average[0], p, T(0));
    if (products()) std::fill_n(state.products, p * p, T(0));
  }

  int addSegments(const ThreadingServices* services) {
    const std::int64_t length = std::max(segmentValues / p, groups * std::max(segmentGroup, p));
    const std::int64_t count = (data.n + length - 1) / length;
    threads = std::min(threads, count);
    // Behind the state of all, those of the groups, and then each thread's: its spare one and those of the groups.
    if (!allocate(1 + groups + threads * (groups + 1), threads, std::min(length, data.n))) return SSStatusNoMemory;
    const auto own = [&](std::int64_t thread) { return &states[1 + groups + thread * (groups + 1)]; };
    core::runTasksInOrder(
        services, count, threads,
        [&](std::int64_t index, std::int64_t thread) {
          const std::int64_t begin = index * length;
          const Sorted sorted = segment(thread);
          sorted.sort(task, groups, begin, std::min(begin + length, data.n));
          for (std::int64_t g = 0; g < groups; ++g) add(sorted.members(g), thread, own(thread)[1 + g], *own(thread));
        },
        [&](std::int64_t, std::int64_t thread) {
          for (std::int64_t g = 0; g < groups; ++g) merge(keep, false, p, own(thread)[1 + g], states[1 + g]);
        });
    for (std::int64_t g = 0; g < groups; ++g) finish(g, states[1 + g]);
    return 0;
  }

  /// All observations are one segment, and threads take its groups.
  int addGroups(const ThreadingServices* services) {
    threads = std::min(threads, groups);
    if (!allocate(1 + 2 * threads, 1, data.n)) return SSStatusNoMemory;
    const Sorted sorted = segment(0);
    sorted.sort(task, groups, 0, data.n);
    core::runTasksInOrder(
        services, groups, threads,
        [&](std::int64_t g, std::int64_t thread) {
          add(sorted.members(g), thread, states[1 + 2 * thread], states[2 + 2 * thread]);
        },
        [&](std::int64_t g, std::int64_t thread) { finish(g, states[1 + 2 * thread]); });
    return 0;
  }

  /// Makes `state` that of some observations.
  void add(std::span<const std::int64_t> members, std::int64_t thread, basic::State<T>& state, basic::State<T>& spare) {
    state.weight = state.squares = 0;
    if (members.empty()) return;
    clear(state);
    while (!members.empty()) {
      const auto piece = members.first(std::min<std::size_t>(members.size(), pieceLength));
      members = members.subspan(piece.size());
      if (state.weight == 0) {
        addPiece(piece, thread, state);
      } else {
        clear(spare);
        addPiece(piece, thread, spare);
        merge(keep, false, p, spare, state);
      }
    }
  }

  void addPiece(std::span<const std::int64_t> members, std::int64_t thread, basic::State<T>& state) {
    const std::int64_t first = members.front(), end = members.back() + 1;
    if (end - first == std::ssize(members)) return basic::onePass(keep, products(), data, first, end, state);
    T *const x = copies.get() + thread * copyLength * (p + 1), *const weights = x + copyLength * p;
    while (!members.empty()) {
      const std::int64_t count = std::min<std::int64_t>(members.size(), copyLength);
      for (std::int64_t j = 0; j < p && data.rows; ++j)
        for (std::int64_t i = 0; i < count; ++i) x[j * count + i] = data.x[j * data.n + members[i]];
      for (std::int64_t i = 0; i < count && !data.rows; ++i) {
        // The processor doesn't see by itself where the next ones lie.
        const T* const ahead = data.x + members[std::min<std::size_t>(i + 8, members.size() - 1)] * p;
        for (std::int64_t j = 0; j < p; j += lanes) _mm_prefetch(ahead + j, _MM_HINT_T0);
        _mm_prefetch(ahead + p - 1, _MM_HINT_T0);
        copyObservation(data.x + members[i] * p, x + i * p);
      }
      for (std::int64_t i = 0; i < count && data.weights != nullptr; ++i) weights[i] = data.weights[members[i]];
      const Observations<T> copy{x, data.weights != nullptr ? weights : nullptr, count, p, data.rows};
      basic::onePass(keep, products(), copy, 0, count, state);
      members = members.subspan(count);
    }
  }

  /// Most are too short for a call.
  void copyObservation(const T* from, T* to) const {
    std::int64_t j = 0;
    for (; j + lanes <= p; j += lanes) simd::store(to + j, simd::load(from + j));
    if (const int rest = static_cast<int>(p - j); rest > 0) simd::store(to + j, rest, simd::load(from + j, rest));
  }

  void finish(std::int64_t number, const basic::State<T>& group) {
    basic::State<T>& all = states[0];
    const T degrees = group.weight - group.squares / group.weight;
    if (groupMeans && task.integer(task.groupEstimateFlags, number) != 0) writeGroup(group, degrees);
    if (group.weight == 0) return;  // it says nothing about the others
    all.weight += group.weight;
    pooledDegrees += degrees;
    const T part = group.weight / all.weight;
    for (std::int64_t j = 0; j < p; ++j) all.average[0][j] += part * (group.average[0][j] - all.average[0][j]);
    // The products stay about the means of their groups.
    for (std::int64_t i = 0; i < p && products(); ++i) {
      T* const to = all.products + i * p;
      const T* const from = group.products + i * p;
      for (std::int64_t j = 0; j <= i; ++j) to[j] += from[j];
    }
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
  std::int64_t groups = 0, threads = 1, segmentSize = 0;
  Selection selection;
  std::int64_t written = 0;  // groups
  T pooledDegrees = 0;
  core::Block<basic::State<T>> states;
  core::Block<T> sums, copies;
  core::Block<std::int64_t> numbers;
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

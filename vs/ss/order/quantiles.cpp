// Quantiles, order statistics and sorted observations of a task's variables.
#include "vs/ss/compute.hpp"
#include "vs/ss/order/groups.hpp"
#include "vs/ss/order/quantile.hpp"

namespace ss::order {
namespace {

/// A few quantiles are selected one by one; so many come faster out of sorted observations.
constexpr std::int64_t manyQuantiles = 8;

// Once this returns 0, both counts are at least 1, which the quantile functions need of n.
int checkData(const SSTask& task) {
  if (const int status = missingData(task); status != 0) return status;
  if (task.integer(task.dimension) < 1) return SSStatusBadDimension;
  return task.integer(task.observationCount) < 1 ? SSStatusBadObservationCount : 0;
}

/// Sorts a group's observations into `results`, if there are any, where variables stand by their rank among the
/// selected ones. Returns where those of the first variable, and behind them the others', lie side by side.
template <class T>
const T* sortInto(T* results, bool rows, const Observations<T>& data, const Group<T>& group) {
  const auto& [x, weights, n, p, dataRows] = data;
  T* const sorted = results != nullptr && rows ? results + group.rank * n : group.copies;
  // The copy is left out only where the observations already lie in the place of the result, as
  // when sorting in place by rows.
  if (sorted != x + group.variables[0] * n) data.copy(group.variables, group.count, sorted);
  for (int v = 0; v < group.count; ++v) sort(sorted + v * n, n);
  // By columns each observation takes p places, and a variable stands at its rank within them:
  // with p = 3 and rank 1, observation 2 goes to results[7]. Sorting comes first, in the group's
  // copies, since a column isn't contiguous.
  for (std::int64_t i = 0; i < n && results != nullptr && !rows; ++i)
    for (int v = 0; v < group.count; ++v) results[i * p + group.rank + v] = sorted[v * n + i];
  return sorted;
}

template <class T>
int computeQuantiles(const SSTask& task, std::uint64_t estimates, std::uint32_t method,
                     const ThreadingServices* services) {
  if (!task.observationStorage) return SSStatusNoIntegerParameter;
  if (!isStorage(task.integer(task.observationStorage))) return SSStatusBadStorage;
  T *quantiles = nullptr, *statistics = nullptr;
  const T* const orders = task.quantileOrders;
  std::int64_t count = 0, storage = 0;
  // Without this estimate count stays 0, so the loop over the orders below never touches the null
  // quantiles.
  if ((estimates & SSEstimateQuantiles) != 0) {
    quantiles = task.quantiles;
    if (quantiles == nullptr) return SSStatusNoQuantiles;
    if (orders == nullptr) return SSStatusNoQuantileOrders;
    if (!task.quantileOrderCount) return SSStatusBadQuantileOrderCount;
    count = task.integer(task.quantileOrderCount);
    // A negative count has to be caught first, as it would put the end of the range before its
    // start. A NaN among the orders fails isOrder() and is refused too.
    if (count < 0 || !std::all_of(orders, orders + count, isOrder<T>)) return SSStatusBadQuantileOrderCount;
  }
  if ((estimates & SSEstimateOrderStatistics) != 0) {
    statistics = task.orderStatistics;
    if (statistics == nullptr) return SSStatusNoOrderStatistics;
    if (!task.orderStatisticsStorage) return SSStatusNoIntegerParameter;
    storage = task.integer(task.orderStatisticsStorage);
    if (!isStorage(storage)) return SSStatusBadStorage;
  }
  if ((method & SSMethodFast) == 0) return SSStatusBadMethod;
  if (const int status = checkData(task); status != 0) return status;
  // Without orders and order statistics nothing is left to compute, but faulty arguments have been
  // reported by now.
  if (count == 0 && statistics == nullptr) return 0;

  const auto data = Observations<T>::of(task);
  // A single variable looks the same by rows and by columns, so it can be sorted straight in the
  // results.
  const bool rows = data.p == 1 || (storage & SSStorageRows) != 0;
  return overGroups(data, Selection::of(task), services, [&](const Group<T>& group) {
    // Order statistics need the sorting anyway, so quantiles then read from it whatever their
    // count. Without them, 7 orders are selected one by one with group.spare as work, while 8 have
    // the group sorted once.
    const bool sorted = statistics != nullptr || count >= manyQuantiles;
    const T* x = sorted ? sortInto(statistics, rows, data, group) : group.observations(data);
    // A group's variables lie n numbers apart. The results have a row of count quantiles for each
    // variable: rank 2, count 3 and k = 1 give quantiles[7].
    for (int v = 0; v < group.count; ++v, x += data.n)
      for (std::int64_t k = 0; k < count; ++k)
        quantiles[(group.rank + v) * count + k] =
            sorted ? quantileOfSorted(x, data.n, orders[k]) : quantile(x, data.n, orders[k], group.spare);
  });
}

template <class T>
int computeSorted(const SSTask& task, std::uint32_t method, const ThreadingServices* services) {
  T* const sorted = task.sortedObservations;
  if (sorted == nullptr) return SSStatusNoSortedObservations;
  if (!task.sortedObservationsStorage || !task.observationStorage) return SSStatusNoIntegerParameter;
  const std::int64_t from = task.integer(task.observationStorage), to = task.integer(task.sortedObservationsStorage);
  if (sorted == static_cast<const T*>(task.observations)) {
    // In place, rows can't become columns or the reverse: results would fall on observations of
    // other variables.
    if (((from ^ to) & SSStorageRows) != 0) return SSStatusNoIntegerParameter;
    // Results stand by rank, but observations by variable number: with 0 and 2 selected, the
    // sorted variable 2 would fall on variable 1.
    if (task.variableIndices) return SSStatusBadInPlaceSort;
  }
  if (!isStorage(from) || !isStorage(to)) return SSStatusBadStorage;
  if ((method & SSMethodSort) == 0) return SSStatusBadMethod;
  if (const int status = checkData(task); status != 0) return status;

  const auto data = Observations<T>::of(task);
  const bool rows = data.p == 1 || (to & SSStorageRows) != 0;
  return overGroups(data, Selection::of(task), services,
                    [&](const Group<T>& group) { sortInto(sorted, rows, data, group); });
}
}  // namespace
}  // namespace ss::order

int _gakdSSQuantiles(SSTask* task, std::uint64_t estimates, std::uint32_t method, const ThreadingServices* services) {
  return ss::order::computeQuantiles<double>(*task, estimates, method, services);
}
int _gaksSSQuantiles(SSTask* task, std::uint64_t estimates, std::uint32_t method, const ThreadingServices* services) {
  return ss::order::computeQuantiles<float>(*task, estimates, method, services);
}
int _gakdSSSort(SSTask* task, std::uint64_t, std::uint32_t method, const ThreadingServices* services) {
  return ss::order::computeSorted<double>(*task, method, services);
}
int _gaksSSSort(SSTask* task, std::uint64_t, std::uint32_t method, const ThreadingServices* services) {
  return ss::order::computeSorted<float>(*task, method, services);
}

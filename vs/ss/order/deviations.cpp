// Absolute deviations: the median of those from the median, and the mean of those from the mean.
#include <atomic>
#include <cmath>

#include "vs/ss/basic/basic.hpp"
#include "vs/ss/order/groups.hpp"
#include "vs/ss/order/quantile.hpp"

namespace ss::order {
namespace {

/// `to` may be x.
template <class T>
void findDeviations(const T* x, std::int64_t n, T centre, T* to) {
  for (std::int64_t i = 0; i < n; ++i) to[i] = std::abs(x[i] - centre);
}

template <class T>
int findMean(const T* x, const Observations<T>& data, const ThreadingServices* services, T& mean) {
  const std::int64_t one = 1, rows = SSStorageRows;
  SSTask task{.intWidthFlag = 1,
              .dimension = {&one},
              .observationCount = {&data.n},
              .observations = {const_cast<T*>(x)},
              .weights = {const_cast<T*>(data.weights)},
              .observationStorage = {&rows}};
  task.mean = {&mean};
  return basic::compute<T>(&task, SSEstimateMean, SSMethodFast, services);
}

template <class T>
int computeMedianDeviations(const SSTask& task, const ThreadingServices* services) {
  const auto data = Observations<T>::of(task);
  T* const results = task.medianAbsDeviation;
  return overGroups(data, Selection::of(task), services, [&](const Group<T>& group) {
    const T* x = group.observations(data);
    for (int v = 0; v < group.count; ++v) {
      T* const deviations = group.copies + v * data.n;
      findDeviations(x + v * data.n, data.n, median(x + v * data.n, data.n, group.spare), deviations);
      results[group.variables[v]] = median(deviations, data.n, group.spare);
    }
  });
}

template <class T>
int computeMeanDeviations(const SSTask& task, const T* means, const ThreadingServices* services) {
  const auto data = Observations<T>::of(task);
  T* const results = task.meanAbsDeviation;
  std::atomic<int> failure = 0;
  const int status = overGroups(data, Selection::of(task), services, [&](const Group<T>& group) {
    const T* x = group.observations(data);
    for (int v = 0; v < group.count; ++v) {
      const std::int64_t variable = group.variables[v];
      T* const deviations = group.copies + v * data.n;
      T mean = means != nullptr ? means[variable] : T(0);
      int status = means != nullptr ? 0 : findMean(x + v * data.n, data, services, mean);
      findDeviations(x + v * data.n, data.n, mean, deviations);
      if (status == 0) status = findMean(deviations, data, services, mean);
      if (status == 0) results[variable] = mean;
      if (status != 0) failure = status;
    }
  });
  return status != 0 ? status : failure.load();
}

template <class T>
int computeDeviations(const SSTask& task, std::uint64_t estimates, std::uint32_t method,
                      const ThreadingServices* services) {
  if (!task.dimension || task.integer(task.dimension) < 1) return SSStatusBadDimension;
  if (!task.observationCount || task.integer(task.observationCount) < 1) return SSStatusBadObservationCount;
  if (!task.observationStorage) return SSStatusNoIntegerParameter;
  const std::int64_t storage = task.integer(task.observationStorage);
  if (storage != SSStorageRows && storage != SSStorageColumns) return SSStatusBadStorage;
  if (!task.observations) return SSStatusNoObservations;

  // One estimate doesn't wait for what the other one lacks, but for its array.
  int status = 0;
  if ((estimates & SSEstimateMedianAbsDeviation) != 0) {
    if (!task.medianAbsDeviation) return SSStatusNoMedianAbsDeviation;
    status = (method & SSMethodFast) != 0 ? computeMedianDeviations<T>(task, services) : SSStatusBadMethod;
  }
  if ((estimates & SSEstimateMeanAbsDeviation) == 0) return status;
  const auto meanStatus = [&]() -> int {
    if (!task.meanAbsDeviation) return SSStatusNoMeanAbsDeviation;
    if ((method & (SSMethodFast | SSMethodTwoPass)) == 0) return SSStatusBadMethod;
    const T* const means = (method & SSMethodTwoPass) != 0 ? task.mean : RealArray{};
    if ((method & SSMethodTwoPass) != 0 && means == nullptr) return SSStatusNoMean;
    return computeMeanDeviations(task, means, services);
  }();
  return status != 0 ? status : meanStatus;
}
}  // namespace
}  // namespace ss::order

int _gakdSSMAD(SSTask* task, std::uint64_t estimates, std::uint32_t method, const ThreadingServices* services) {
  return ss::order::computeDeviations<double>(*task, estimates, method, services);
}
int _gaksSSMAD(SSTask* task, std::uint64_t estimates, std::uint32_t method, const ThreadingServices* services) {
  return ss::order::computeDeviations<float>(*task, estimates, method, services);
}

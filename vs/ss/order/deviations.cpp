// Absolute deviations: the median of those from the median, and the mean of those from the mean.
#include <cmath>
#include <numeric>

#include "vs/ss/compute.hpp"
#include "vs/ss/order/groups.hpp"
#include "vs/ss/order/quantile.hpp"

namespace ss::order {
namespace {

/// `to` may be x.
template <class T>
void findDeviations(const T* x, std::int64_t n, T centre, T* to) {
  // Each element is read before its own place is written, which is what allows x itself as the
  // target.
  for (std::int64_t i = 0; i < n; ++i) to[i] = std::abs(x[i] - centre);
}

/// The weighted mean of value(x[i]), or 0 where nothing has a weight. Sums of floats would lose what deviations are
/// made of, and a single sum would wait for itself.
template <class T, class Value>
double findMean(const T* x, const Observations<T>& data, Value value) {
  // Of 70 observations, two rounds fill all 32 lanes and the last 6 go to lane 0. The lanes are
  // added up only at the end, sums and weights alike.
  constexpr int lanes = 32;
  double sums[lanes] = {}, weights[lanes] = {};
  const auto add = [&](std::int64_t i, int lane) {
    const double number = x[i], weight = data.weights != nullptr ? data.weights[i] : T(1);
    weights[lane] += weight;
    sums[lane] += weight * value(weight != 0 ? number : 0.);  // a number without weight may be infinite
  };
  std::int64_t i = 0;
  for (; i + lanes <= data.n; i += lanes)
    for (int lane = 0; lane < lanes; ++lane) add(i + lane, lane);
  for (; i < data.n; ++i) add(i, 0);
  const double weight = std::accumulate(weights, weights + lanes, 0.);
  return weight != 0 ? std::accumulate(sums, sums + lanes, 0.) / weight : 0;
}

// Each variable takes two medians: that of its observations, as the centre, and that of the
// distances from it. By columns x is the group's copies, and the deviations replace the
// observations there once their median is known. By rows x is the caller's data, which stays as it
// is while the deviations go to the copies.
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

// The mean is the caller's if means isn't null; otherwise a first pass over the variable finds it.
// The deviations take another pass, with the same weights.
template <class T>
int computeMeanDeviations(const SSTask& task, const T* means, const ThreadingServices* services) {
  const auto data = Observations<T>::of(task);
  T* const results = task.meanAbsDeviation;
  return overGroups(data, Selection::of(task), services, [&](const Group<T>& group) {
    const T* x = group.observations(data);
    for (int v = 0; v < group.count; ++v, x += data.n) {
      const std::int64_t variable = group.variables[v];
      const double mean = means != nullptr ? means[variable] : findMean(x, data, [](double x) { return x; });
      const auto findDeviation = [&](double rest) {
        return findMean(x, data, [=](double x) { return std::abs(x - mean - rest); });
      };
      // With a mean of 2^20, a deviation below 1 is small enough for the correction that follows.
      // A third pass then finds how far the rounded mean is off, as the mean of x - mean, and a
      // fourth takes this away as well. Means from the caller are used as they are.
      double deviation = findDeviation(0);
      // Beside small deviations, what rounding takes from the mean counts.
      if (means == nullptr && deviation < 0x1p-20 * std::abs(mean))
        deviation = findDeviation(findMean(x, data, [=](double x) { return x - mean; }));
      results[variable] = static_cast<T>(deviation);
    }
  });
}

template <class T>
int computeDeviations(const SSTask& task, std::uint64_t estimates, std::uint32_t method,
                      const ThreadingServices* services) {
  if (!task.dimension || task.integer(task.dimension) < 1) return SSStatusBadDimension;
  // At least one observation is needed further on, as overGroups divides by their number.
  if (!task.observationCount || task.integer(task.observationCount) < 1) return SSStatusBadObservationCount;
  if (!task.observationStorage) return SSStatusNoIntegerParameter;
  const std::int64_t storage = task.integer(task.observationStorage);
  if (storage != SSStorageRows && storage != SSStorageColumns) return SSStatusBadStorage;
  if (!task.observations) return SSStatusNoObservations;

  // One estimate doesn't wait for what the other one lacks, but for its array.
  int status = 0;
  // A missing array ends the call at once, even if the mean deviations were wanted too. A bad
  // method only sets the status, and the mean deviations are still computed.
  if ((estimates & SSEstimateMedianAbsDeviation) != 0) {
    if (!task.medianAbsDeviation) return SSStatusNoMedianAbsDeviation;
    status = (method & SSMethodFast) != 0 ? computeMedianDeviations<T>(task, services) : SSStatusBadMethod;
  }
  if ((estimates & SSEstimateMeanAbsDeviation) == 0) return status;
  const auto meanStatus = [&]() -> int {
    if (!task.meanAbsDeviation) return SSStatusNoMeanAbsDeviation;
    if ((method & (SSMethodFast | SSMethodTwoPass)) == 0) return SSStatusBadMethod;
    // Means come from the task only with the two-pass method, which wins if both bits are set.
    // With the fast one alone, null makes computeMeanDeviations find them itself.
    const T* const means = (method & SSMethodTwoPass) != 0 ? task.mean : RealArray{};
    if ((method & SSMethodTwoPass) != 0 && means == nullptr) return SSStatusNoMean;
    return computeMeanDeviations(task, means, services);
  }();
  // Where both estimates failed, the status of the median deviations is the one returned.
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

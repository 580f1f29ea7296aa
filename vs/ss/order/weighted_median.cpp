// Weighted medians, and quantiles of any other order.
#include <utility>

#include "simd/pairs.hpp"
#include "vs/ss/compute.hpp"
#include "vs/ss/observations.hpp"
#include "vs/ss/order/quantile.hpp"

namespace ss::order {
namespace {

/// A sum of weights in two numbers. Sums are compared with each other: in a single number those of weights such as 0.1
/// would meet a little before or behind each other, and a median beside its place.
class Weight {
 public:
  Weight(double weight = 0) : sum{weight, 0} {}
  friend Weight operator+(Weight a, double b) {
    const auto [high, low] = simd::twoSum(a.sum.high, b);
    return simd::fastTwoSum(high, low + a.sum.low);
  }
  friend Weight operator*(Weight a, double b) {
    const auto [high, low] = simd::twoProduct(a.sum.high, b);
    return simd::fastTwoSum(high, low + a.sum.low * b);
  }
  friend auto operator<=>(Weight a, Weight b) {
    return std::pair(a.sum.high, a.sum.low) <=> std::pair(b.sum.high, b.sum.low);
  }
  friend bool operator==(Weight a, Weight b) { return (a <=> b) == 0; }
  /// a - b, of sums that are close to each other.
  friend double operator-(Weight a, Weight b) { return (a.sum.high - b.sum.high) + (a.sum.low - b.sum.low); }

 private:
  Weight(simd::Pair<double> sum) : sum(sum) {}
  simd::Pair<double> sum;
};

/// Where the weights, added up in the order of the numbers, reach a part of them all.
template <class T>
T weightedQuantile(const T* x, const T* weights, std::int64_t n, const std::uint64_t* order, Weight all, double part) {
  const auto weight = [=](std::int64_t i) { return weights[order[i]]; };
  const Weight target = all * part;
  Weight sum, before;
  std::int64_t k = 0;
  for (; k < n; ++k) {
    before = sum;
    sum = sum + weight(k);
    if (sum >= target) break;
  }
  if (k == n) return x[order[n - 1]];
  const T found = x[order[k]];
  if (sum == target) {
    // Halfway between two numbers, unless there is one in the middle.
    if (n % 2 != 0 || k == n - 1) return found;
    std::int64_t next = k + 1;
    while (next < n - 1 && !(weight(next) > 0)) ++next;
    return between(found, x[order[next]], T(0.5));
  }
  if (!(before > Weight()) || (n % 2 != 0 && before == (all + -weight(k)) * part)) return found;
  std::int64_t last = k - 1;
  while (!(weight(last) > 0)) --last;
  return between(x[order[last]], found, static_cast<T>((target - before) / weight(k)));
}

template <class T>
int computeWeightedMedian(const SSTask& task) {
  if (const int status = missingData(task); status != 0) return status;
  if (!task.observationStorage) return SSStatusNoIntegerParameter;
  if (!task.weights) return SSStatusNoWeights;
  if (!task.quantileOrders) return SSStatusNoQuantileOrders;
  if (!task.quantiles) return SSStatusNoQuantiles;
  auto data = Observations<T>::of(task);
  data.rows = data.p == 1 || task.integer(task.observationStorage) == SSStorageRows;
  if (data.p < 1 || data.n < 1) return 0;
  const auto order = core::allocate<std::uint64_t>(data.n);
  const auto x = core::allocate<T>(data.n);
  if (!order || !x) return SSStatusNoMemory;

  const T* const parts = task.quantileOrders;
  T* const results = task.quantiles;
  Weight all;
  for (std::int64_t i = 0; i < data.n; ++i) all = all + data.weights[i];
  for (std::int64_t j = 0; j < data.p; ++j) {
    data.copy(j, x.get());
    sortIndices(x.get(), data.n, order.get());
    results[j] = weightedQuantile(x.get(), data.weights, data.n, order.get(), all, parts[0]);
  }
  return 0;
}
}  // namespace
}  // namespace ss::order

int _gakdSSWMedian(SSTask* task, std::uint64_t, std::uint32_t, const ThreadingServices*) {
  return ss::order::computeWeightedMedian<double>(*task);
}
int _gaksSSWMedian(SSTask* task, std::uint64_t, std::uint32_t, const ThreadingServices*) {
  return ss::order::computeWeightedMedian<float>(*task);
}

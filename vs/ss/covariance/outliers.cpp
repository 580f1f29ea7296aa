// Outliers by the BACON method (Billor, Hadi, Velleman): a few observations close to the centre grow into a subset
// without outliers. Whatever lies far from the mean of one subset, measured by its covariance, isn't in the next.
#include <cmath>
#include <numeric>

#include "vs/ss/compute.hpp"
#include "vs/ss/covariance/chi_square.hpp"
#include "vs/ss/covariance/distances.hpp"
#include "vs/ss/covariance/inverse.hpp"

namespace ss::covariance {
namespace {

// The defaults hold unless the task brings exactly three parameters. Each of the three is then
// judged alone, so that one out of range leaves the others in force.
struct Parameters {
  bool fromMean = false;  // else the first subset is that around the median
  double significance = 0.05, tolerance = 0.005;

  template <class T>
  static Parameters of(const SSTask& task) {
    Parameters parameters;
    const T* const given = task.outlierParams;
    if (given == nullptr || !task.outlierParamCount || task.integer(task.outlierParamCount) != 3) return parameters;
    // The choice comes as a floating-point number and counts by its whole part: 1.7 means 1.
    // Anything else, a NaN included, means the median.
    parameters.fromMean = given[0] >= 1 && given[0] < 2;
    if (given[1] >= 0 && given[1] <= 1) parameters.significance = given[1];
    if (given[2] > 0) parameters.tolerance = given[2];
    return parameters;
  }
};

/// Subsets may go on changing forever; the last one counts then. Sets of real data took up to 13.
constexpr int mostSubsets = 100;

// One run of the method. The caller's weights are both the result and the state between steps: an
// observation in the subset has its own weight there, any other 0.
template <class T>
class Detection {
 public:
  Detection(const SSTask& task, const ThreadingServices* services)
      : data(Observations<T>::of(task)),
        parameters(Parameters::of<T>(task)),
        weights(task.outlierWeights),
        services(services) {}

  int run() {
    distances = core::allocate<T>(n);
    centre = core::allocate<T>(p);
    matrix = core::allocate<T>(p * p);
    // chooseSubset fills all 5p places from the first observations, which needs n >= 5p. detect
    // has checked that.
    subset = core::allocate<std::int64_t>(5 * p);
    if (!distances || !centre || !matrix || !subset) return SSStatusNoMemory;
    // chooseSubset writes the weights of its members only, so the others must be 0 before.
    std::fill_n(weights, n, T(0));
    const int status = parameters.fromMean ? measureFromMean(data.weights) : measureFromMedian();
    if (status != 0) return status;
    chooseSubset();
    return growSubset();
  }

 private:
  T weight(std::int64_t i) const { return data.weights != nullptr ? data.weights[i] : T(1); }

  // `matrix` first holds the covariance and then, in its place, the inverse. The parameter hides
  // the member: the first call passes the data's own weights, later ones those of the subset.
  int measureFromMean(const T* weights) {
    int status = findMoments(data, weights, SSEstimateCovariance, centre.get(), matrix.get(), services);
    if (status == 0) status = invert(p, matrix.get(), centre.get());
    return status != 0 ? status : findDistances(data, centre.get(), matrix.get(), distances.get(), services);
  }

  // Squared Euclidean distances from the median of each variable. No root is taken, as
  // chooseSubset needs only their order, and growSubset measures anew before it compares with a
  // limit.
  int measureFromMedian() {
    const std::int64_t one = 1, storage = data.rows ? SSStorageRows : SSStorageColumns;
    T half = T(0.5);
    SSTask task{.intWidthFlag = 1,
                .dimension = {&p},
                .observationCount = {&n},
                .observations = {const_cast<T*>(data.x)},
                .weights = {const_cast<T*>(data.weights)},
                .observationStorage = {&storage}};
    task.quantileOrderCount = {&one};
    task.quantileOrders = {&half};
    task.quantiles = {centre.get()};
    constexpr bool isDouble = sizeof(T) == sizeof(double);
    const auto median = data.weights != nullptr ? (isDouble ? _gakdSSWMedian : _gaksSSWMedian)
                                                : (isDouble ? _gakdSSQuantiles : _gaksSSQuantiles);
    if (const int status = median(&task, SSEstimateQuantiles, SSMethodFast, services); status != 0) return status;
    std::fill_n(distances.get(), n, T(0));
    // The loops follow the memory: i is the variable and k the observation for rows, the other way
    // round for columns.
    for (std::int64_t i = 0; i < (data.rows ? p : n); ++i)
      for (std::int64_t k = 0; k < (data.rows ? n : p); ++k) {
        const T d = data.rows ? data.x[i * n + k] - centre[i] : data.x[i * p + k] - centre[k];
        distances[data.rows ? k : i] += d * d;
      }
    for (std::int64_t i = 0; i < n; ++i)
      if (std::isnan(distances[i])) distances[i] = INFINITY;
    return 0;
  }

  /// The 5p nearest observations.
  void chooseSubset() {
    std::int64_t *const first = subset.get(), *const end = first + 5 * p;
    const auto nearer = [this](std::int64_t a, std::int64_t b) { return distances[a] < distances[b]; };
    // Starts with the first 5p observations and lets each nearer one replace the farthest. For p =
    // 1 and the distances 3, 8, 1, 5, 2, 4, the last takes the place of the 8, and the 5 is the
    // farthest then. Ties keep the earlier observation.
    std::iota(first, end, 0);
    std::int64_t* farthest = std::max_element(first, end, nearer);
    for (std::int64_t i = 5 * p; i < n; ++i)
      if (nearer(i, *farthest)) {
        *farthest = i;
        farthest = std::max_element(first, end, nearer);
      }
    for (const std::int64_t* i = first; i < end; ++i) weights[*i] = weight(*i);
  }

  int growSubset() {
    // Small samples are wider than their covariance says, and a subset of close observations is narrower.
    const double quantile = std::sqrt(__gakdChi2ICDF(static_cast<double>(p), 1 - parameters.significance));
    // The divisors stay positive because n >= 5p. For n = 100 and p = 2, sample is 1 + 3/98 + 2/93
    // = 1.052 and half is 51.5. The first subset of 10 adds 41.5/61.5 = 0.675 to that factor, and
    // one of 52 or more adds nothing.
    const double size = static_cast<double>(n), sample = 1 + (p + 1) / (size - p) + 2 / (size - 1 - 3 * p);
    const double half = (size + p + 1) / 2;
    double retained = 5. * p;
    for (int i = 0; i < mostSubsets; ++i) {
      if (const int status = measureFromMean(weights); status != 0) return status;
      const T limit = static_cast<T>((sample + std::max(0., (half - retained) / (half + retained))) * quantile);
      std::int64_t count = 0;
      // All observations are tested again, not just those outside, so that one can leave the
      // subset and come back. An infinite distance is never below the limit.
      for (std::int64_t i = 0; i < n; ++i) {
        const bool isClose = distances[i] < limit;
        weights[i] = isClose ? weight(i) : T(0);
        count += isClose;
      }
      // Only the size is compared, not the members. From 100 to 101 the change is 0.01 and goes on
      // at the default tolerance; from 400 to 401 it is 0.0025 and ends the loop.
      const double change = std::abs(count - retained) / retained;
      retained = count;
      // The negated comparison also stops at a NaN, which an empty subset after an empty one
      // gives.
      if (count == n || !(change >= parameters.tolerance)) break;
    }
    return retained > 4. * p ? 0 : SSStatusSubsetTooSmall;
  }

  const Observations<T> data;
  // These refer to this object's own `data`, which must be declared before them. A copied object
  // would still refer to the first one's.
  const std::int64_t &n = data.n, &p = data.p;
  const Parameters parameters;
  T* const weights;
  const ThreadingServices* const services;
  core::Block<T> distances, centre, matrix;
  core::Block<std::int64_t> subset;
};

template <class T>
int detect(const SSTask& task, std::uint32_t method, const ThreadingServices* services) {
  if (!task.dimension || task.integer(task.dimension) < 1) return SSStatusBadDimension;
  const std::int64_t p = task.integer(task.dimension);
  // The division avoids an overflow of 5p and is exact enough: for p = 3, n = 14 gives 2 and is
  // refused, while 15 gives 3 and passes.
  if (!task.observationCount || task.integer(task.observationCount) / 5 < p) return SSStatusBadObservationCount;
  const std::int64_t storage = task.observationStorage ? task.integer(task.observationStorage) : 0;
  if (storage != SSStorageRows && storage != SSStorageColumns) return SSStatusBadStorage;
  if (!task.observations) return SSStatusNoObservations;
  if (!task.outlierWeights) return SSStatusNoOutlierWeights;
  if ((method & SSMethodBacon) == 0) return SSStatusBadMethod;
  return Detection<T>(task, services).run();
}
}  // namespace
}  // namespace ss::covariance

// The estimates asked for play no part; the method's bits must include BACON.
int _gakdSSOutliersDetection(SSTask* task, std::uint64_t, std::uint32_t method, const ThreadingServices* services) {
  return ss::covariance::detect<double>(*task, method, services);
}
int _gaksSSOutliersDetection(SSTask* task, std::uint64_t, std::uint32_t method, const ThreadingServices* services) {
  return ss::covariance::detect<float>(*task, method, services);
}

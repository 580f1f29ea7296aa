// Robust mean and covariance: Rocke's S-estimator with the translated biweight. Observations are weighted by their
// distances from the last estimate, which the next one is made from.
#include <cmath>

#include "vs/ss/compute.hpp"
#include "vs/ss/covariance/biweight.hpp"
#include "vs/ss/covariance/chi_square.hpp"
#include "vs/ss/covariance/distances.hpp"
#include "vs/ss/covariance/inverse.hpp"
#include "vs/ss/covariance/robust_distances.hpp"
#include "vs/ss/matrix.hpp"
#include "vs/ss/order/quantile.hpp"

namespace ss::covariance {
namespace {

/// Weights may go on changing by rounding forever.
constexpr double mostSteps = 1000;

struct Parameters {
  double breakdown, rejected = 0.001, tolerance = 0.001, steps = 100;

  template <class T>
  static Parameters of(const SSTask& task) {
    const std::int64_t n = task.integer(task.observationCount), p = task.integer(task.dimension);
    Parameters parameters{.breakdown = static_cast<double>(n - p) / (2. * n)};
    const T* const given = task.robustParams;
    if (given == nullptr || !task.robustParamCount || task.integer(task.robustParamCount) != 4) return parameters;
    parameters.breakdown = std::min<double>(given[0], parameters.breakdown);
    if (given[1] > 0 && given[1] < 1) parameters.rejected = given[1];
    if (given[2] > 0) parameters.tolerance = given[2];
    if (given[3] > -1) parameters.steps = std::min<double>(std::trunc(given[3]), mostSteps);
    return parameters;
  }
};

template <class T>
class Estimation {
 public:
  Estimation(const SSTask& task, const ThreadingServices* services)
      : data(Observations<T>::of(task)), parameters(Parameters::of<T>(task)), services(services) {}

  int run(const SSTask& task) {
    for (core::Block<T>* vector : {&distances, &weights, &work})
      if (!(*vector = core::allocate<T>(n))) return SSStatusNoMemory;
    mean = core::allocate<T>(p);
    matrix = core::allocate<T>(p * p);
    if (!mean || !matrix) return SSStatusNoMemory;
    int status = start();
    if (status == 0) status = improve();
    if (status != 0) return status;
    std::copy_n(mean.get(), p, static_cast<T*>(task.robustMean));
    SymmetricMatrix<T> result{task.robustCovariance, p, task.integer(task.robustCovarianceStorage)};
    overTriangle(p, [&](std::int64_t i, std::int64_t j) { result.set(i, j, matrix[i * p + j]); });
    return 0;
  }

 private:
  double quantile(double probability) const { return __gakdChi2ICDF(static_cast<double>(p), probability); }

  /// The weighted mean, and the cross-products about it divided by `divisor`.
  int estimate(double divisor) {
    if (!(divisor > 0)) return SSStatusSubsetTooSmall;
    const int status = findMoments(data, weights.get(), SSEstimateCrossProduct, mean.get(), matrix.get(), services);
    for (std::int64_t i = 0; i < p * p; ++i) matrix[i] = static_cast<T>(matrix[i] / divisor);
    return status;
  }

  /// From the observations that lie close to a robust centre.
  int start() {
    if (const int status = findRobustDistances(data, distances.get(), services); status != 0) return status;
    const double limit = quantile(0.9) / quantile(0.5) * order::median(distances.get(), n, work.get());
    double count = 0;
    for (std::int64_t i = 0; i < n; ++i) {
      weights[i] = distances[i] < limit;
      count += weights[i];
    }
    return estimate(count);
  }

  int improve() {
    if (parameters.steps == 0) return 0;
    const Biweight biweight = chooseBiweight(p, parameters.breakdown, parameters.rejected);
    // Half of the observations are as far away as half of clean ones would be.
    const std::int64_t half = (n + p + 1) / 2;
    const double middle = std::sqrt(quantile(half / (n + 1.)));
    std::fill_n(weights.get(), n, T(1));
    double change = INFINITY;
    for (double step = 0; step < parameters.steps && change > parameters.tolerance * parameters.tolerance; ++step) {
      if (const int status = invert(p, matrix.get(), mean.get()); status != 0) return status;
      if (const int status = findDistances(data, mean.get(), matrix.get(), distances.get(), services); status != 0)
        return status;
      const T scale = static_cast<T>(middle / order::ofRank(distances.get(), n, half - 1, work.get()));
      double spread = 0;
      change = 0;
      for (std::int64_t i = 0; i < n; ++i) {
        const T distance = distances[i] * scale, weight = weigh(biweight, distance), d = weight - weights[i];
        weights[i] = weight;
        if (weight > 0) spread += weight * distance * distance;
        change += d * d;
      }
      if (const int status = estimate(spread / p); status != 0) return status;
    }
    return 0;
  }

  static T weigh(Biweight biweight, T distance) {
    if (distance < biweight.full) return 1;
    const T part = static_cast<T>((distance - biweight.full) / biweight.width);
    return part < 1 ? (1 - part * part) * (1 - part * part) : T(0);
  }

  const Observations<T> data;
  const std::int64_t &n = data.n, &p = data.p;
  const Parameters parameters;
  const ThreadingServices* const services;
  core::Block<T> distances, weights, work, mean, matrix;
};

template <class T>
int estimate(const SSTask& task, std::uint32_t method, const ThreadingServices* services) {
  if (!task.dimension || task.integer(task.dimension) < 1) return SSStatusBadDimension;
  const std::int64_t p = task.integer(task.dimension);
  if (!task.observationCount || (task.integer(task.observationCount) - 1) / 2 < p) return SSStatusBadObservationCount;
  if (!task.observationStorage) return SSStatusNoIntegerParameter;
  const std::int64_t storage = task.integer(task.observationStorage);
  if (storage != SSStorageRows && storage != SSStorageColumns) return SSStatusBadStorage;
  if (!task.robustMean) return SSStatusNoRobustMean;
  if (!task.robustCovariance) return SSStatusNoRobustCovariance;
  if (!task.robustCovarianceStorage) return SSStatusNoIntegerParameter;
  if (const std::int64_t word = task.integer(task.robustCovarianceStorage); word < 0 || word > SSMatrixUpperPacked)
    return SSStatusBadStorage;
  if ((method & SSMethodBiweight) == 0) return SSStatusBadMethod;
  if (!task.observations) return SSStatusNoObservations;
  return Estimation<T>(task, services).run(task);
}
}  // namespace
}  // namespace ss::covariance

int _gakdSSRobustCovariance(SSTask* task, std::uint64_t, std::uint32_t method, const ThreadingServices* services) {
  return ss::covariance::estimate<double>(*task, method, services);
}
int _gaksSSRobustCovariance(SSTask* task, std::uint64_t, std::uint32_t method, const ThreadingServices* services) {
  return ss::covariance::estimate<float>(*task, method, services);
}

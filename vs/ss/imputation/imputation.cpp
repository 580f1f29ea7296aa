// Multiple imputation of missing values under a normal distribution. Expectation and maximisation in turns estimate
// that from the incomplete data. From there a chain of draws goes on: the missing values given the distribution, and a
// distribution given the completed data.
#include <algorithm>
#include <cmath>
#include <limits>
#include <memory>
#include <numeric>

#include "platform/linear_algebra.hpp"
#include "vs/rng/distributions.hpp"
#include "vs/ss/compute.hpp"
#include "vs/ss/imputation/incomplete_data.hpp"
#include "vs/ss/imputation/sweep.hpp"

namespace ss::imputation {
namespace {

int gaussian(Stream* stream, int n, double* r) { return _gakdRngGaussian(GaussianInverse, stream, n, r, 0, 1); }
int gaussian(Stream* stream, int n, float* r) { return _gaksRngGaussian(GaussianInverse, stream, n, r, 0, 1); }
int gaussians(Stream* stream, int n, double* r, int dimension, const double* a, const double* t) {
  return _gakdRngGaussianMV(GaussianInverse, stream, n, r, dimension, TriangleFull, a, t);
}
int gaussians(Stream* stream, int n, float* r, int dimension, const float* a, const float* t) {
  return _gaksRngGaussianMV(GaussianInverse, stream, n, r, dimension, TriangleFull, a, t);
}

struct DeleteStream {
  void operator()(Stream* stream) const { __gakDeleteStream(&stream); }
};

/// A count among real parameters. What isn't one is below all.
template <class T>
std::int64_t toCount(T x) {
  return std::abs(x) < T(0x1p63) ? static_cast<std::int64_t>(x) : std::numeric_limits<std::int64_t>::min();
}

/// In lanes, for a single sum would wait for itself.
template <class T>
double sumOfSquares(const T* z, int count) {
  constexpr int lanes = 256 / sizeof(T);
  T sums[lanes] = {};
  for (; count >= lanes; count -= lanes, z += lanes)
    for (int k = 0; k < lanes; ++k) sums[k] += z[k] * z[k];
  for (int k = 0; k < count; ++k) sums[k] += z[k] * z[k];
  return std::accumulate(sums, sums + lanes, 0.0);
}

/// A variable that has less than this part of its variance left is determined by others.
constexpr double leastPart = 1e-12;

/// Means, and the upper triangle of the covariance by rows.
std::int64_t recordSize(std::int64_t p) { return p * (p + 3) / 2; }

/// The distributions of the means and of the covariance: normal around a mean that counts for as many observations as
/// its weight says, and inverse Wishart.
struct Prior {
  core::Block<double> mean, scale;  // of the scale matrix the lower triangle by rows
  double weight;
  std::int64_t freedom;
};

template <class T>
class Imputation {
 public:
  explicit Imputation(const SSTask& task) : task(task), p(task.integer(task.dimension)) {}
  int run();

 private:
  using Algebra = LinearAlgebra<T>::InCallback;  // threads would cost more than products of this size

  int checkParameters();
  bool allocate();
  void load();
  void findUnits();
  void fit();
  void estimate();
  int complete(Stream* stream);
  void condition(const Pattern& pattern);
  int findNoise(const Pattern& pattern);
  void addProducts(const Pattern& pattern, int first, int end, const T* rows, std::int64_t count, SweepMatrix& to);
  int drawDistribution();
  void write(T* record);
  template <class Use>
  int draw(std::int64_t count, Use use);

  const SSTask& task;
  const std::int64_t p;
  std::int64_t missing = 0, iterations = 0, imputations = 0;
  T* simulated = nullptr;
  T* estimates = nullptr;

  std::unique_ptr<Stream, DeleteStream> stream;
  IncompleteData<T> data;
  SweepMatrix observedSums, sums, model, previous;
  core::Block<double> units;  // the constant's, 1, and the variables'
  core::Block<bool> steady;   // the variables whose missing values can but be like the others, which are all equal
  core::Block<bool> given;    // the variables that are swept into the model
  Prior prior;
  std::int64_t blockRows = 0;  // that are worked on together
  core::Block<T> coefficients, products, noise, noiseRoot, zeros;
  core::Block<double> root, draws, covariance;  // p by p
};

template <class T>
int Imputation<T>::checkParameters() {
  const std::int64_t n = task.integer(task.observationCount);
  const T* const parameters = task.missingValuesParams;
  missing = countMissing<T>(task.observations, p * n);
  if (toCount(parameters[4]) != missing) return SSStatusBadMissingValuesCount;
  imputations = toCount(parameters[3]);
  if (imputations < 1 || missing < 1) return SSStatusBadMissingValuesParams;
  iterations = toCount(parameters[1]);
  if (iterations < 1) iterations = 30;

  simulated = task.simulatedValues;
  if (simulated != nullptr && task.integer(task.simulatedValuesCount) != __int128{imputations} * missing)
    return SSStatusBadSimulatedValuesCount;
  const std::int64_t count =
      task.imputationEstimates && task.imputationEstimatesCount ? task.integer(task.imputationEstimatesCount) : 0;
  if (count == 0) return 0;
  estimates = task.imputationEstimates;
  const std::int64_t size = recordSize(p);
  return count % size == 0 && count / size == __int128{imputations} * iterations ? 0
                                                                                 : SSStatusBadImputationEstimatesCount;
}

template <class T>
bool Imputation<T>::allocate() {
  const std::int64_t width = p + 1;
  blockRows = std::max<std::int64_t>(16384 / width, 128);
  for (SweepMatrix* matrix : {&observedSums, &sums, &model, &previous})
    if (!matrix->allocate(p)) return false;
  for (core::Block<T>* block : {&coefficients, &products, &noiseRoot})
    if (!(*block = core::allocate<T>(width * width))) return false;
  for (core::Block<double>* block : {&prior.scale, &root, &draws, &covariance})
    if (!(*block = core::allocate<double>(p * p))) return false;
  units = core::allocate<double>(width);
  steady = core::allocate<bool>(width);
  given = core::allocate<bool>(width);
  prior.mean = core::allocate<double>(p);
  noise = core::allocate<T>(blockRows * p);
  zeros = core::allocate<T>(p);
  return units && steady && given && prior.mean && noise && zeros && data.read(Observations<T>::of(task));
}

/// The sums of what there is, and what the caller knows beforehand.
template <class T>
void Imputation<T>::load() {
  std::fill_n(zeros.get(), p, T(0));
  observedSums.clear();
  for (const Pattern& pattern : data)
    for (std::int64_t done = 0, count; done < pattern.count; done += count) {
      count = std::min(blockRows, pattern.count - done);
      addProducts(pattern, pattern.missing, p + 1, data.row(pattern.first + done), count, observedSums);
    }
  findUnits();

  model.clear();
  model(0, 0) = -1;
  const T* start = task.imputationStart;
  for (std::int64_t j = 0; j < p; ++j) model(0, j + 1) = (start != nullptr ? double{*start++} : 0.0) - data.mean(j);
  for (std::int64_t i = 1; i <= p; ++i)
    for (std::int64_t j = i; j <= p; ++j)
      model(i, j) = start != nullptr ? double{*start++} : i == j ? units[i] * units[i] : 0;

  const T* known = task.imputationPrior;
  if (!task.imputationPriorCount || task.integer(task.imputationPriorCount) < recordSize(p) + 2) known = nullptr;
  prior.weight = known != nullptr && !(known[p] < 0) ? known[p] : T(0);
  prior.freedom = known != nullptr ? std::max(p, toCount(known[p + 1])) : p;
  for (std::int64_t j = 0; j < p; ++j) prior.mean[j] = known != nullptr ? double{known[j]} - data.mean(j) : 0;
  if (known != nullptr) known += p + 2;
  for (std::int64_t i = 0; i < p; ++i)
    for (std::int64_t j = i; j < p; ++j) prior.scale[j * p + i] = known != nullptr ? double{*known++} : 0;
}

/// Finds units in which the deviations of what there is are near 1. Powers of 16 leave ordinary ones, from 1/4 to 4, as
/// they are.
template <class T>
void Imputation<T>::findUnits() {
  std::fill_n(units.get(), p + 1, 0.0);
  for (const Pattern& pattern : data)
    for (std::int64_t k = pattern.missing; k <= p; ++k) units[pattern.variables[k]] += pattern.count;
  units[0] = 1;
  for (std::int64_t j = 1; j <= p; ++j) {
    const double square = observedSums(j, j), count = units[j], mean = std::abs(data.mean(j - 1));
    steady[j] = square == 0 && count > 1 && count < observedSums(0, 0);
    // Equal values have no deviation but what rounding would make of one.
    const double least = std::numeric_limits<T>::epsilon() * (mean > 0 ? mean : 1);
    const double deviation = std::max(std::sqrt(square / count), least);
    units[j] = std::isfinite(deviation) ? std::exp2(4 * std::round(std::log2(deviation) / 4)) : 1;
  }
}

/// Makes the model the distribution of the completed data. A steady variable keeps a variance of its own, too small to
/// be seen: else nothing could be drawn for it, nor for several of them together.
template <class T>
void Imputation<T>::fit() {
  model.fit(sums);
  for (std::int64_t j = 1; j <= p; ++j) {
    if (!steady[j]) continue;
    for (std::int64_t i = 0; i <= p; ++i) model(i, j) = 0;
    model(j, j) = leastPart * units[j] * units[j];
  }
}

/// Adds the products of some of a pattern's columns with these and all later ones to the sums.
template <class T>
void Imputation<T>::addProducts(const Pattern& pattern, int first, int end, const T* rows, std::int64_t count,
                                SweepMatrix& to) {
  const std::int64_t width = p + 1, height = end - first;
  Algebra::gemm('N', 'T', height, width - first, count, 1, rows + first, width, rows + first, width, 0, products.get(),
                height);
  const T* product = products.get();
  for (std::int64_t j = first; j < width; ++j, product += height)
    for (std::int64_t i = first; i < std::min<std::int64_t>(end, j + 1); ++i)
      to(pattern.variables[i], pattern.variables[j]) += product[i - first];
}

/// Sweeps in what a pattern has, and what it misses out. The latter goes first: a variable may depend on it so much
/// that it can't be swept in beside it.
template <class T>
void Imputation<T>::condition(const Pattern& pattern) {
  const auto sweep = [this](std::int32_t j) {
    model.sweep(j);
    given[j] = !given[j];
  };
  const auto isFree = [this](std::int32_t j) { return !steady[j] && model(j, j) > leastPart * units[j] * units[j]; };
  const std::int32_t* const variables = pattern.variables;
  for (std::int32_t k = 0; k < pattern.missing; ++k)
    if (given[variables[k]]) sweep(variables[k]);
  for (std::int64_t k = pattern.missing + 1; k <= p; ++k)
    if (!given[variables[k]] && isFree(variables[k])) sweep(variables[k]);
}

/// The root of the covariance that a pattern's missing values have, given the others.
template <class T>
int Imputation<T>::findNoise(const Pattern& pattern) {
  const std::int64_t size = pattern.missing;
  for (std::int64_t i = 0; i < size; ++i)
    for (std::int64_t j = 0; j <= i; ++j) root[i * size + j] = model(pattern.variables[i], pattern.variables[j]);
  if (!findRoot('U', size, root.get(), size)) return SSStatusImputationRootFailed;  // by rows it's the lower triangle
  std::copy_n(root.get(), size * size, noiseRoot.get());
  return 0;
}

/// Fills in the missing values and sums up the completed data. With a stream the values are drawn, and go to the
/// caller; without one they are expected values, as are their products.
template <class T>
int Imputation<T>::complete(Stream* stream) {
  const std::int64_t width = p + 1;
  sums.copy(observedSums);
  std::fill_n(given.get(), width, false);
  for (const Pattern& pattern : data) {
    const std::int32_t size = pattern.missing;
    const std::int32_t* const variables = pattern.variables;
    if (size == 0) continue;
    condition(pattern);
    T* coefficient = coefficients.get();
    for (std::int64_t j = size; j < width; ++j)
      for (std::int32_t i = 0; i < size; ++i) *coefficient++ = static_cast<T>(model(variables[i], variables[j]));
    if (stream == nullptr) {
      for (std::int32_t i = 0; i < size; ++i)
        for (std::int32_t j = 0; j <= i; ++j)
          sums(variables[i], variables[j]) += pattern.count * model(variables[i], variables[j]);
    } else if (const int status = findNoise(pattern); status != 0) {
      return status;
    }

    for (std::int64_t done = 0, count; done < pattern.count; done += count) {
      count = std::min(blockRows, pattern.count - done);
      const std::int64_t first = pattern.first + done;
      T* const rows = data.row(first);
      Algebra::gemm('N', 'N', size, count, width - size, 1, coefficients.get(), size, rows + size, width, 0, rows,
                    width);
      if (stream != nullptr) {
        if (gaussians(stream, static_cast<int>(count), noise.get(), size, zeros.get(), noiseRoot.get()) < 0)
          return SSStatusImputationVectorsFailed;
        for (std::int64_t r = 0; r < count; ++r)
          for (std::int32_t i = 0; i < size; ++i) rows[r * width + i] += noise[r * size + i];
        data.fillIn(pattern, first, first + count, task.observations, simulated);
      }
      addProducts(pattern, 0, size, rows, count, sums);
    }
  }
  return 0;
}

/// The most likely distribution, or what comes close to it in the iterations that the caller allows.
template <class T>
void Imputation<T>::estimate() {
  const T* const parameters = task.missingValuesParams;
  std::int64_t most = toCount(parameters[0]);
  if (most < 1) most = 50;
  const T tolerance = parameters[2] <= 0 ? T(0.001) : parameters[2];
  for (std::int64_t i = 0; i < most; ++i) {
    previous.copy(model);
    complete(nullptr);
    fit();
    if (model.distance(previous, units.get()) < tolerance) break;
  }
}

/// Calls use(z, n) for Gaussian numbers from the stream, some at a time.
template <class T>
template <class Use>
int Imputation<T>::draw(std::int64_t count, Use use) {
  constexpr std::int64_t most = 1024;
  alignas(64) T z[most];
  for (; count > 0; count -= most) {
    const int n = static_cast<int>(std::min(count, most));
    if (gaussian(stream.get(), n, z) < 0) return SSStatusImputationNumbersFailed;
    use(z, n);
  }
  return 0;
}

/// Replaces the prior by what it and the completed data say together, and draws a distribution from that.
template <class T>
int Imputation<T>::drawDistribution() {
  using Algebra = LinearAlgebra<double>;
  const double n = sums(0, 0), weight = n + prior.weight, both = n * prior.weight / weight;
  double* const scale = prior.scale.get();
  double* const mean = prior.mean.get();
  fit();
  for (std::int64_t i = 0; i < p; ++i)
    for (std::int64_t j = 0; j <= i; ++j)
      scale[i * p + j] += n * model(i + 1, j + 1) + both * (model(0, i + 1) - mean[i]) * (model(0, j + 1) - mean[j]);
  for (std::int64_t j = 0; j < p; ++j) mean[j] = (n * model(0, j + 1) + prior.weight * mean[j]) / weight;
  prior.weight = weight;
  prior.freedom += static_cast<std::int64_t>(n);

  // After Bartlett: U'U is a Wishart draw if U is a triangle of Gaussian numbers, and has on its diagonal the roots of
  // chi-square numbers, which are sums of so many squares.
  double* const triangle = draws.get();
  for (std::int64_t j = 0; j < p; ++j) {
    double sum = 0;
    const int status = draw(prior.freedom - j, [&](const T* z, int count) { sum += sumOfSquares(z, count); });
    if (status != 0) return status;
    triangle[j * p + j] = std::sqrt(sum);
  }
  for (std::int64_t j = 1; j < p; ++j) {
    double* to = triangle + j * p;
    if (const int status = draw(j, [&](const T* z, int count) { to = std::copy_n(z, count, to); }); status != 0)
      return status;
  }
  double* const z = covariance.get();  // until it takes that
  double* to = z;
  if (const int status = draw(p, [&](const T* z, int count) { to = std::copy_n(z, count, to); }); status != 0)
    return status;

  // With the scale matrix LL' the covariance is FF', F being L / U.
  double* const factor = root.get();
  for (std::int64_t i = 0; i < p; ++i)
    for (std::int64_t j = 0; j < p; ++j) factor[j * p + i] = j <= i ? scale[i * p + j] : 0;
  if (!findRoot('L', p, factor, p)) return SSStatusPosteriorRootFailed;
  std::int64_t info;
  Algebra::trtri('U', 'N', p, triangle, p, &info);
  if (info != 0) return SSStatusPosteriorInverseFailed;
  Algebra::trmm('R', 'U', 'N', 'N', p, p, 1, triangle, p, factor, p);
  Algebra::gemv('N', p, p, 1 / std::sqrt(weight), factor, p, z, 1, 0, triangle, 1);
  for (std::int64_t j = 0; j < p; ++j) model(0, j + 1) = mean[j] + triangle[j];
  Algebra::syrk('U', 'N', p, p, 1, factor, p, 0, covariance.get(), p);
  for (std::int64_t i = 0; i < p; ++i)
    for (std::int64_t j = 0; j <= i; ++j) model(i + 1, j + 1) = covariance[i * p + j];
  model(0, 0) = -1;
  return 0;
}

template <class T>
void Imputation<T>::write(T* record) {
  for (std::int64_t j = 0; j < p; ++j) *record++ = static_cast<T>(model(0, j + 1) + data.mean(j));
  for (std::int64_t i = 1; i <= p; ++i)
    for (std::int64_t j = i; j <= p; ++j) *record++ = static_cast<T>(model(i, j));
}

template <class T>
int Imputation<T>::run() {
  if (const int status = checkParameters(); status != 0) return status;
  // Always the same stream: equal calls give equal results. An even start would make its period short, and a small one
  // the first imputed value always low.
  constexpr std::uint32_t seeds[] = {0x85a308d3, 0x243f6a8};
  Stream* created = nullptr;
  const int status = __gakNewStreamEx(&created, rng::id::MCG59, 2, seeds);
  stream.reset(created);
  if (status < 0) return status;
  if (!allocate()) return SSStatusNoMemory;

  load();
  estimate();
  if (estimates != nullptr) write(estimates);
  for (std::int64_t k = 0; k < imputations; ++k) {
    for (std::int64_t i = 0; i < iterations; ++i) {
      if (const int status = complete(stream.get()); status != 0) return status;
      if (const int status = drawDistribution(); status != 0) return status;
      if (estimates != nullptr) {
        write(estimates);
        estimates += recordSize(p);
      }
    }
    if (simulated != nullptr) simulated += missing;
  }
  return 0;
}

template <class T>
int impute(const SSTask& task, std::uint32_t method) {
  if (!task.dimension || task.integer(task.dimension) < 1) return SSStatusBadDimension;
  if (!task.observationStorage) return SSStatusBadStorage;
  const std::int64_t storage = task.integer(task.observationStorage);
  if (storage != SSStorageRows && storage != SSStorageColumns) return SSStatusBadStorage;
  if (const int status = missingData(task); status != 0) return status;
  if (!task.missingValuesParams) return SSStatusNoMissingValuesParams;
  if (!task.missingValuesParamCount) return SSStatusNoMissingValuesParamCount;
  if (task.integer(task.missingValuesParamCount) != 5) return SSStatusBadMissingValuesParamCount;
  if (task.simulatedValues && !task.simulatedValuesCount) return SSStatusNoSimulatedValuesCount;
  if (!task.simulatedValues && task.simulatedValuesCount) return SSStatusNoSimulatedValues;
  const bool estimates = task.imputationEstimates && task.imputationEstimatesCount;
  if (!estimates && (!task.simulatedValues || task.integer(task.simulatedValuesCount) == 0))
    return SSStatusNoMissingValuesResult;
  if ((method & SSMethodMultipleImputation) == 0) return SSStatusBadMethod;
  return Imputation<T>(task).run();
}

}  // namespace
}  // namespace ss::imputation

int _gakdSSMissingValues(SSTask* task, std::uint64_t, std::uint32_t method, const ThreadingServices*) {
  return ss::imputation::impute<double>(*task, method);
}
int _gaksSSMissingValues(SSTask* task, std::uint64_t, std::uint32_t method, const ThreadingServices*) {
  return ss::imputation::impute<float>(*task, method);
}

// Summary statistics of 100 variables, beside reading the data, OpenBLAS, GSL and a plain loop; order statistics of a
// million normal numbers, beside GSL, the C++ library and Highway's sort; missing values beside Amelia.
#include <benchmark/benchmark.h>
#include <gsl/gsl_rstat.h>
#include <gsl/gsl_statistics_double.h>
#include <hwy/contrib/sort/vqsort.h>
#include <omp.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <limits>
#include <numeric>
#include <random>
#include <string>
#include <vector>

#include "platform/linear_algebra.hpp"
#include "vs/ss/compute.hpp"
#include "vs/ss/matrix.hpp"
#include "vs/ss/order/arrays.hpp"

namespace {
constexpr std::int64_t p = 100, many = 1'000'000, few = 20'000;

template <class T>
const T* data() {
  static const std::vector<T> x = [] {
    std::vector<T> x(p * many);
    std::uint32_t state = 1;
    for (T& value : x) value = static_cast<T>((state = state * 1664525 + 1013904223) >> 8) * T(0x1p-24);
    return x;
  }();
  return x.data();
}

const ThreadingServices* oneThread() {
  static const ThreadingServices table = [] {
    ThreadingServices t = *ozt_serv_threading_services();
    t.maxThreads = []() -> std::int64_t { return 1; };
    return t;
  }();
  return &table;
}

template <class T>
void basic(benchmark::State& state, std::int64_t variables, std::uint64_t estimates, std::uint64_t method,
           std::int64_t n, SSStorage storage, const ThreadingServices* services) {
  const std::int64_t word = storage, full = SSMatrixFull;
  std::vector<T> vectors(13 * variables), matrix(variables * variables);
  auto at = [&](int i) { return RealArray{vectors.data() + i * variables}; };
  SSTask task{.intWidthFlag = 1,
              .dimension = {&variables},
              .observationCount = {&n},
              .observations = {const_cast<T*>(data<T>())},
              .observationStorage = {&word}};
  task.mean = at(0), task.rawMoment2 = at(1), task.rawMoment3 = at(2), task.rawMoment4 = at(3);
  task.centralMoment2 = at(4), task.centralMoment3 = at(5), task.centralMoment4 = at(6);
  task.covariance = {matrix.data()};
  task.covarianceStorage = {&full};
  for (auto _ : state) {
    if constexpr (std::is_same_v<T, double>)
      _gakdSSBasic(&task, estimates, method, services);
    else
      _gaksSSBasic(&task, estimates, method, services);
  }
  state.SetBytesProcessed(state.iterations() * variables * n * sizeof(T));
}

template <class T>
void readMemory(benchmark::State& state) {
  const T* x = data<T>();
  for (auto _ : state) {
    T sum = 0;
#pragma omp parallel for simd reduction(+ : sum)
    for (std::int64_t i = 0; i < p * many; ++i) sum += x[i];
    benchmark::DoNotOptimize(sum);
  }
  state.SetBytesProcessed(state.iterations() * p * many * sizeof(T));
}

template <class T>
void syrk(benchmark::State& state) {
  std::vector<T> c(p * p);
  for (auto _ : state) LinearAlgebra<T>::syrk('u', 'n', p, many, 1, data<T>(), p, 0, c.data(), p);
  state.SetBytesProcessed(state.iterations() * p * many * sizeof(T));
}

void gsl(benchmark::State& state) {
  const double* x = data<double>();
  for (auto _ : state)
    for (std::int64_t j = 0; j < p; ++j) {
      const double mean = gsl_stats_mean(x + j, p, few), sd = gsl_stats_sd_m(x + j, p, few, mean);
      benchmark::DoNotOptimize(gsl_stats_skew_m_sd(x + j, p, few, mean, sd));
      benchmark::DoNotOptimize(gsl_stats_kurtosis_m_sd(x + j, p, few, mean, sd));
    }
  state.SetBytesProcessed(state.iterations() * p * few * sizeof(double));
}

void plainLoop(benchmark::State& state) {
  const double* x = data<double>();
  std::vector<double> sums(4 * p);
  for (auto _ : state)
    for (std::int64_t i = 0; i < few; ++i)
      for (std::int64_t j = 0; j < p; ++j) {
        const double v = x[i * p + j];
        sums[j] += v, sums[p + j] += v * v, sums[2 * p + j] += v * v * v, sums[3 * p + j] += v * v * v * v;
      }
  benchmark::DoNotOptimize(sums.data());
  state.SetBytesProcessed(state.iterations() * p * few * sizeof(double));
}

// ---- Order statistics: of one variable, on one thread.

constexpr std::int64_t million = 1'000'000, one = 1;

template <class T>
const std::vector<T>& normal() {
  static const std::vector<T> x = [] {
    std::vector<T> x(million);
    std::mt19937 random;
    for (T& value : x) value = std::normal_distribution<T>()(random);
    return x;
  }();
  return x;
}

template <class T>
SSTask variable() {
  static const std::int64_t rows = SSStorageRows;
  return {.intWidthFlag = 1,
          .dimension = {&one},
          .observationCount = {&million},
          .observations = {const_cast<T*>(normal<T>().data())},
          .observationStorage = {&rows}};
}

/// work(x) gets the numbers anew each time.
template <class T>
void onCopies(benchmark::State& state, void (*work)(std::vector<T>&)) {
  std::vector<T> x;
  for (auto _ : state) {
    state.PauseTiming();
    x = normal<T>();
    state.ResumeTiming();
    work(x);
    benchmark::DoNotOptimize(x.data());
  }
}
template <class T>
void highwaySort(std::vector<T>& x) {
  static const hwy::Sorter sorter;
  sorter(x.data(), x.size(), hwy::SortAscending());
}
template <class T>
void standardSort(std::vector<T>& x) {
  std::ranges::sort(x);
}
void sortDoubles(std::vector<double>& x) {
  static std::vector<double> work(million);
  ozt_dft_avx2_hoxsSortRadixAscend_64f_I(x.data(), work.data(), million);
}
void sortFloats(std::vector<float>& x) {
  static std::vector<float> work(million);
  ozt_dft_avx2_hoxsSortRadixAscend_32f_I(x.data(), work.data(), million);
}
void standardMedian(std::vector<double>& x) { std::ranges::nth_element(x, x.begin() + million / 2); }
void gslMedian(std::vector<double>& x) { benchmark::DoNotOptimize(gsl_stats_median(x.data(), 1, million)); }

void standardIndices(benchmark::State& state) {
  std::vector<int> indices(million);
  for (auto _ : state) {
    std::iota(indices.begin(), indices.end(), 0);
    std::ranges::sort(indices, {}, [](int i) { return normal<float>()[i]; });
  }
}
void indices(benchmark::State& state) {
  std::vector<int> indices(million), work(million);
  for (auto _ : state)
    ozt_dft_avx2_hoxsSortRadixIndexAscend_32f(normal<float>().data(), 4, indices.data(), work.data(), million);
}

void quantiles(benchmark::State& state, std::int64_t count) {
  std::vector<double> orders, results(count);
  for (int k = 1; k <= count; ++k) orders.push_back(k / (count + 1.));
  SSTask task = variable<double>();
  task.quantileOrderCount = {&count};
  task.quantileOrders = {orders.data()};
  task.quantiles = {results.data()};
  for (auto _ : state) _gakdSSQuantiles(&task, SSEstimateQuantiles, SSMethodFast, oneThread());
}

void gslDeviation(benchmark::State& state) {
  std::vector<double> work(million);
  for (auto _ : state) benchmark::DoNotOptimize(gsl_stats_mad0(normal<double>().data(), 1, million, work.data()));
}
void deviation(benchmark::State& state, std::uint64_t estimate) {
  double median, mean;
  SSTask task = variable<double>();
  task.medianAbsDeviation = {&median};
  task.meanAbsDeviation = {&mean};
  for (auto _ : state) _gakdSSMAD(&task, estimate, SSMethodFast, oneThread());
}

void extremes(benchmark::State& state, SSStorage storage) {
  std::vector<double> minima(p), maxima(p);
  const std::int64_t word = storage;
  SSTask task = variable<double>();
  task.dimension = {&p};
  task.observations = {const_cast<double*>(data<double>())};
  task.observationStorage = {&word};
  task.minimum = {minima.data()};
  task.maximum = {maxima.data()};
  for (auto _ : state) _gakdSSMinmax(&task, SSEstimateMinimum | SSEstimateMaximum, SSMethodFast, nullptr);
  state.SetBytesProcessed(state.iterations() * p * million * sizeof(double));
}

void gslStream(benchmark::State& state) {
  for (auto _ : state) {
    gsl_rstat_quantile_workspace* const stream = gsl_rstat_quantile_alloc(0.5);
    for (double x : normal<double>()) gsl_rstat_quantile_add(x, stream);
    benchmark::DoNotOptimize(gsl_rstat_quantile_get(stream));
    gsl_rstat_quantile_free(stream);
  }
}
void stream(benchmark::State& state) {
  double accuracy = 0.01, order = 0.5, quantile;
  for (auto _ : state) {
    SSTask task = variable<double>();
    task.streamQuantileOrderCount = task.streamQuantileParamCount = {&one};
    task.streamQuantileOrders = {&order};
    task.streamQuantiles = {&quantile};
    task.streamQuantileParams = {&accuracy};
    _gakdSSStreamQuantiles(&task, 0, SSMethodReadStream, oneThread());
    __gakSQuantilesFreeBuffers(&task);
  }
}

// ---- Missing values: a tenth of 20,000 by 10.

/// Amelia is an R package: r-cran-amelia.
void amelia(benchmark::State& state, int imputations) {
  const std::string script =
      "set.seed(1); x <- rnorm(20000) + matrix(rnorm(2e5), ncol = 10); x[runif(2e5) < 0.1] <- NA;"
      "cat(system.time(Amelia::amelia(x, p2s = 0, m = " +
      std::to_string(imputations) + "))[['elapsed']])";
  for (auto _ : state) {
    std::FILE* const r = popen(("Rscript -e \"" + script + "\" 2> /dev/null").c_str(), "r");
    double seconds;
    const bool found = r != nullptr && std::fscanf(r, "%lf", &seconds) == 1;
    if (r != nullptr) pclose(r);
    if (!found) return state.SkipWithError("r-cran-amelia isn't installed");
    state.SetIterationTime(seconds);
  }
}

template <class T>
void impute(benchmark::State& state, int imputations, int iterations) {
  const std::int64_t variables = 10, n = 20'000, storage = SSStorageColumns, parameterCount = 5;
  std::mt19937 random;
  std::vector<T> x;
  std::int64_t missing = 0;
  for (std::int64_t i = 0; i < n; ++i) {
    std::normal_distribution<T> normal;
    const T common = normal(random);
    for (std::int64_t j = 0; j < variables; ++j)
      if (random() % 10 == 0) {
        x.push_back(std::copysign(std::numeric_limits<T>::quiet_NaN(), T(-1)));
        ++missing;
      } else {
        x.push_back(common + normal(random));
      }
  }
  std::vector<T> parameters = {0, T(iterations), 0, T(imputations), T(missing)}, simulated(imputations * missing);
  const std::int64_t simulatedCount = simulated.size();
  for (auto _ : state) {
    state.PauseTiming();
    std::vector<T> completed = x;
    SSTask task{.intWidthFlag = 1,
                .dimension = {&variables},
                .observationCount = {&n},
                .observations = {completed.data()},
                .observationStorage = {&storage}};
    task.missingValuesParamCount = {&parameterCount};
    task.missingValuesParams = {parameters.data()};
    task.simulatedValuesCount = {&simulatedCount};
    task.simulatedValues = {simulated.data()};
    state.ResumeTiming();
    const auto entry = std::is_same_v<T, double> ? _gakdSSMissingValues : _gaksSSMissingValues;
    if (entry(&task, 0, SSMethodMultipleImputation, nullptr) != 0) return state.SkipWithError("refused");
  }
}

// ---- What is made from covariances: of 50 variables of 10,000 observations, unless said otherwise.
constexpr std::int64_t fifty = 50, observations = 10'000;

SSTask fiftyVariables() {
  static const std::int64_t columns = SSStorageColumns;
  static const std::vector<double> x = [] {
    std::vector<double> x(normal<double>().begin(), normal<double>().begin() + fifty * observations);
    for (std::int64_t i = 0; i < observations; ++i)
      for (std::int64_t j = 1; j < fifty; ++j) x[i * fifty + j] += x[i * fifty];
    return x;
  }();
  return {.intWidthFlag = 1,
          .dimension = {&fifty},
          .observationCount = {&observations},
          .observations = {const_cast<double*>(x.data())},
          .observationStorage = {&columns}};
}

void robust(benchmark::State& state, double steps) {
  const std::int64_t full = SSMatrixFull, count = 4;
  std::vector<double> mean(fifty), covariance(fifty * fifty), parameters{0.5, 0.001, 0.001, steps};
  SSTask task = fiftyVariables();
  task.robustMean = {mean.data()};
  task.robustCovariance = {covariance.data()};
  task.robustCovarianceStorage = {&full};
  task.robustParamCount = {&count};
  task.robustParams = {parameters.data()};
  for (auto _ : state) _gakdSSRobustCovariance(&task, 0, SSMethodBiweight, oneThread());
}

void outliers(benchmark::State& state) {
  std::vector<double> weights(observations);
  SSTask task = fiftyVariables();
  task.outlierWeights = {weights.data()};
  for (auto _ : state) _gakdSSOutliersDetection(&task, 0, SSMethodBacon, oneThread());
}

/// Groups of observations that stand side by side, or one by one in turns.
void pooled(benchmark::State& state, std::int64_t variables, std::int64_t n, std::int64_t groups, bool inTurns,
            const ThreadingServices* services) {
  const std::int64_t columns = SSStorageColumns, full = SSMatrixFull;
  std::vector<std::int64_t> indices(n);
  for (std::int64_t i = 0; i < n && groups > 0; ++i) indices[i] = inTurns ? i % groups : i * groups / n;
  std::vector<double> mean(variables), covariance(variables * variables);
  SSTask task{.intWidthFlag = 1,
              .dimension = {&variables},
              .observationCount = {&n},
              .observations = {const_cast<double*>(data<double>())},
              .observationStorage = {&columns}};
  task.mean = task.pooledMean = {mean.data()};
  task.covariance = task.pooledCovariance = {covariance.data()};
  task.covarianceStorage = task.pooledCovarianceStorage = {&full};
  task.groupIndices = {indices.data()};
  for (auto _ : state)
    if (groups == 0)
      _gakdSSBasic(&task, SSEstimateCovariance, SSMethodOnePass, services);
    else
      _gakdSSPooledCovariance(&task, SSEstimatePooledCovariance, SSMethodOnePass, services);
}

}  // namespace

int main(int argc, char** argv) {
  benchmark::Initialize(&argc, argv);
  auto add = [](const char* name, auto... run) {
    benchmark::RegisterBenchmark(name, run...)->Unit(benchmark::kMillisecond)->UseRealTime()->MinTime(1);
  };
  constexpr std::uint64_t variance = SSEstimateMean | SSEstimateCentralMoment2, toFourth = 0x7f;
  const ThreadingServices* const all = ozt_serv_threading_services();

  add("read memory", readMemory<double>);
  add("variance, fast", basic<double>, p, variance, SSMethodFast, many, SSStorageColumns, all);
  add("variance, fast, rows", basic<double>, p, variance, SSMethodFast, many, SSStorageRows, all);
  add("variance, one pass", basic<double>, p, variance, SSMethodOnePass, many, SSStorageColumns, all);
  add("variance, one pass, rows", basic<double>, p, variance, SSMethodOnePass, many, SSStorageRows, all);
  add("variance, one pass, float", basic<float>, p, variance, SSMethodOnePass, many, SSStorageColumns, all);

  add("OpenBLAS syrk", syrk<double>);
  add("covariance, fast", basic<double>, p, SSEstimateCovariance, SSMethodFast, many, SSStorageColumns, all);
  add("covariance, fast, rows", basic<double>, p, SSEstimateCovariance, SSMethodFast, many, SSStorageRows, all);
  add("covariance, one pass", basic<double>, p, SSEstimateCovariance, SSMethodOnePass, many, SSStorageColumns, all);

  add("GSL, one thread", gsl);
  add("plain loop, one thread", plainLoop);
  add("4 moments, fast, one thread", basic<double>, p, toFourth, SSMethodFast, few, SSStorageColumns, oneThread());
  add("4 moments, one pass, one thread", basic<double>, p, toFourth, SSMethodOnePass, few, SSStorageColumns,
      oneThread());
  for (const std::int64_t variables : {1, 4})
    add(("4 moments of " + std::to_string(variables) + ", one pass, one thread").c_str(), basic<double>, variables,
        toFourth, SSMethodOnePass, few * p / variables, SSStorageColumns, oneThread());

  add("std::sort", onCopies<double>, standardSort<double>);
  add("Highway's sort", onCopies<double>, highwaySort<double>);
  add("sort", onCopies<double>, sortDoubles);
  add("Highway's sort, float", onCopies<float>, highwaySort<float>);
  add("sort, float", onCopies<float>, sortFloats);
  add("std::sort of indices, float", standardIndices);
  add("indices, float", indices);
  add("std::nth_element", onCopies<double>, standardMedian);
  add("GSL median", onCopies<double>, gslMedian);
  add("median", quantiles, 1);
  add("100 quantiles", quantiles, 100);
  add("GSL median deviation", gslDeviation);
  add("median deviation", deviation, SSEstimateMedianAbsDeviation);
  add("mean deviation", deviation, SSEstimateMeanAbsDeviation);
  add("extremes, one thread", extremes, SSStorageColumns);
  add("extremes, rows, one thread", extremes, SSStorageRows);
  add("GSL running quantile", gslStream);
  add("running quantile", stream);

  for (const int m : {1, 5})
    benchmark::RegisterBenchmark(("Amelia, " + std::to_string(m)).c_str(), amelia, m)
        ->Unit(benchmark::kMillisecond)
        ->UseManualTime()
        ->MinTime(1);
  add("imputation, 1 of 1 iteration", impute<double>, 1, 1);
  add("imputation, 1 of 1 iteration, float", impute<float>, 1, 1);
  add("imputations, 5 of 30 iterations", impute<double>, 5, 30);

  add("robust distances, one thread", robust, 0);
  add("robust covariance, one thread", robust, 100);
  add("outliers, one thread", outliers);
  for (const auto& [threads, services] : {std::pair{"one thread", oneThread()}, {"all threads", all}})
    for (const std::int64_t variables : {10, 100}) {
      const std::int64_t n = 20'000'000 / variables;
      const auto name = [&](const char* what) {
        return std::to_string(variables) + " variables, " + what + ", " + threads;
      };
      add(name("covariance").c_str(), pooled, variables, n, 0, false, services);
      add(name("100 groups side by side").c_str(), pooled, variables, n, 100, false, services);
      add(name("100 groups in turns").c_str(), pooled, variables, n, 100, true, services);
    }
  benchmark::RunSpecifiedBenchmarks();
}

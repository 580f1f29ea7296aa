// Summary statistics of 100 variables, beside reading the data, OpenBLAS, GSL and a plain loop.
#include <benchmark/benchmark.h>
#include <gsl/gsl_statistics_double.h>
#include <omp.h>

#include <random>
#include <vector>

#include "platform/linear_algebra.hpp"
#include "vs/ss/compute.hpp"
#include "vs/ss/matrix.hpp"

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
void basic(benchmark::State& state, std::uint64_t estimates, std::uint64_t method, std::int64_t n, SSStorage storage,
           const ThreadingServices* services) {
  const std::int64_t variables = p, word = storage, full = SSMatrixFull;
  std::vector<T> vectors(13 * p), matrix(p * p);
  auto at = [&](int i) { return RealArray{vectors.data() + i * p}; };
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
  state.SetBytesProcessed(state.iterations() * p * n * sizeof(T));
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

}  // namespace

int main(int argc, char** argv) {
  benchmark::Initialize(&argc, argv);
  auto add = [](const char* name, auto... run) {
    benchmark::RegisterBenchmark(name, run...)->Unit(benchmark::kMillisecond)->UseRealTime()->MinTime(1);
  };
  constexpr std::uint64_t variance = SSEstimateMean | SSEstimateCentralMoment2, toFourth = 0x7f;
  const ThreadingServices* const all = ozt_serv_threading_services();

  add("read memory", readMemory<double>);
  add("variance, fast", basic<double>, variance, SSMethodFast, many, SSStorageColumns, all);
  add("variance, fast, rows", basic<double>, variance, SSMethodFast, many, SSStorageRows, all);
  add("variance, one pass", basic<double>, variance, SSMethodOnePass, many, SSStorageColumns, all);
  add("variance, one pass, rows", basic<double>, variance, SSMethodOnePass, many, SSStorageRows, all);
  add("variance, one pass, float", basic<float>, variance, SSMethodOnePass, many, SSStorageColumns, all);

  add("OpenBLAS syrk", syrk<double>);
  add("covariance, fast", basic<double>, SSEstimateCovariance, SSMethodFast, many, SSStorageColumns, all);
  add("covariance, fast, rows", basic<double>, SSEstimateCovariance, SSMethodFast, many, SSStorageRows, all);
  add("covariance, one pass", basic<double>, SSEstimateCovariance, SSMethodOnePass, many, SSStorageColumns, all);

  add("GSL, one thread", gsl);
  add("plain loop, one thread", plainLoop);
  add("4 moments, fast, one thread", basic<double>, toFourth, SSMethodFast, few, SSStorageColumns, oneThread());
  add("4 moments, one pass, one thread", basic<double>, toFourth, SSMethodOnePass, few, SSStorageColumns, oneThread());
  benchmark::RunSpecifiedBenchmarks();
}

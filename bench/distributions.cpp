// Distributions beside those of the C++ library and of GSL. One request is for 1,024 numbers or for a million; all draw
// from the Mersenne twister MT19937.
#include "vs/rng/distributions.hpp"

#include <benchmark/benchmark.h>
#include <gsl/gsl_randist.h>

#include <random>
#include <string>
#include <vector>

namespace {

/// fill(n, r) writes n numbers.
template <class T, class Fill>
void measure(const std::string& name, Fill fill) {
  const auto run = [fill](benchmark::State& state) mutable {
    std::vector<T> r(state.range(0));
    for (auto _ : state) {
      fill(static_cast<int>(r.size()), r.data());
      benchmark::ClobberMemory();
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
  };
  benchmark::RegisterBenchmark(name.c_str(), run)->Arg(1024)->Arg(1000000);
}

template <class T, class... Parameters>
void own(const char* name, int (*f)(int, Stream*, int, T*, Parameters...), int method,
         std::type_identity_t<Parameters>... parameters) {
  Stream* stream = nullptr;
  const std::uint32_t seed = 1;
  __gakNewStreamEx(&stream, rng::id::MT19937, 1, &seed);
  measure<T>(name, [=](int n, T* r) { f(method, stream, n, r, parameters...); });
}

template <class T, class Distribution>
void standard(const char* name, Distribution distribution) {
  measure<T>(name, [distribution, engine = std::mt19937()](int n, T* r) mutable {
    for (int i = 0; i < n; ++i) r[i] = distribution(engine);
  });
}

template <class Next>
void gsl(const char* name, Next next) {
  measure<double>(name, [next, engine = gsl_rng_alloc(gsl_rng_mt19937)](int n, double* r) {
    for (int i = 0; i < n; ++i) r[i] = next(engine);
  });
}

}  // namespace

int main(int argc, char** argv) {
  own("UniformInteger/own", _gakiRngUniform, 0, 0, 1000);
  standard<std::int32_t>("UniformInteger/std", std::uniform_int_distribution(0, 999));

  own("Gaussian/own, Box-Muller, single", _gaksRngGaussian, GaussianBoxMuller, 0, 1);
  own("Gaussian/own, Box-Muller2, single", _gaksRngGaussian, GaussianBoxMuller2, 0, 1);
  own("Gaussian/own, inverse, single", _gaksRngGaussian, GaussianInverse, 0, 1);
  standard<float>("Gaussian/std, single", std::normal_distribution<float>());
  own("Gaussian/own, Box-Muller", _gakdRngGaussian, GaussianBoxMuller, 0, 1);
  own("Gaussian/own, Box-Muller2", _gakdRngGaussian, GaussianBoxMuller2, 0, 1);
  own("Gaussian/own, inverse", _gakdRngGaussian, GaussianInverse, 0, 1);
  standard<double>("Gaussian/std", std::normal_distribution());
  gsl("Gaussian/GSL, ziggurat", [](gsl_rng* engine) { return gsl_ran_gaussian_ziggurat(engine, 1); });

  own("Exponential/own, single", _gaksRngExponential, 0, 0, 1);
  standard<float>("Exponential/std, single", std::exponential_distribution<float>());
  own("Exponential/own", _gakdRngExponential, 0, 0, 1);
  standard<double>("Exponential/std", std::exponential_distribution());
  gsl("Exponential/GSL", [](gsl_rng* engine) { return gsl_ran_exponential(engine, 1); });

  benchmark::Initialize(&argc, argv);
  benchmark::RunSpecifiedBenchmarks();
}

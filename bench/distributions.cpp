// Distributions beside those of GSL, and some of the C++ library. One request is for 1,024 numbers or for a million;
// all draw from the Mersenne twister MT19937.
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
  // The lambda is mutable because a fill may carry an engine that changes with each draw. The
  // benchmark library keeps this one closure for both sizes and all repetitions, so the random
  // sequence goes on from run to run instead of starting again.
  const auto run = [fill](benchmark::State& state) mutable {
    // Allocated before the timed loop, so that only the filling is measured.
    std::vector<T> r(state.range(0));
    for (auto _ : state) {
      fill(static_cast<int>(r.size()), r.data());
      benchmark::ClobberMemory();
    }
    // Counting numbers rather than passes makes the rates of the two request sizes comparable.
    state.SetItemsProcessed(state.iterations() * state.range(0));
  };
  benchmark::RegisterBenchmark(name.c_str(), run)->Arg(1024)->Arg(1000000);
}

/// fill(n, r) writes n vectors.
template <class T, class Fill>
void measureVectors(const std::string& name, Fill fill) {
  const auto run = [fill](benchmark::State& state) mutable {
    // Starts empty because the fill knows how many elements a vector has. Its resize allocates in
    // the first pass and changes nothing in later ones.
    std::vector<T> r;
    for (auto _ : state) fill(state.range(0), r);
    state.SetItemsProcessed(state.iterations() * state.range(0));
  };
  benchmark::RegisterBenchmark(name.c_str(), run)->Arg(1000);
}

// Each call makes a separate stream with the same seed, so the benchmarks don't advance one
// another's sequence. The argument 1 is the number of seed words behind the pointer.
Stream* newStream() {
  Stream* stream = nullptr;
  const std::uint32_t seed = 1;
  __gakNewStreamEx(&stream, rng::id::MT19937, 1, &seed);
  return stream;
}

// T and Parameters are deduced from the entry's signature alone. std::type_identity_t keeps the
// trailing arguments out of the deduction; otherwise literals such as 0 and 1 would be deduced as
// int and contradict an entry that takes floating-point parameters.
template <class T, class... Parameters>
void own(const char* name, int (*f)(int, Stream*, int, T*, Parameters...), int method,
         std::type_identity_t<Parameters>... parameters) {
  // The stream is made once, at registration, and the closure holds its pointer. Parameters are
  // captured by value, so an array passed as a pointer must live until the benchmarks have run.
  measure<T>(name, [=, stream = newStream()](int n, T* r) { f(method, stream, n, r, parameters...); });
}

// T is named by the caller and sets the type of the buffer. The distribution is kept beside the
// engine, so whatever it stores between draws, such as the second number of a normal pair, is used
// in the next request.
template <class T, class Distribution>
void standard(const char* name, Distribution distribution) {
  measure<T>(name, [distribution, engine = std::mt19937()](int n, T* r) mutable {
    for (int i = 0; i < n; ++i) r[i] = distribution(engine);
  });
}

// Results are stored as double for each function, so for the integer distributions the time
// includes a conversion. The engine is a pointer, which is why this lambda can change its state
// without being mutable.
template <class Next>
void gsl(const char* name, Next next) {
  measure<double>(name, [next, engine = gsl_rng_alloc(gsl_rng_mt19937)](int n, double* r) {
    for (int i = 0; i < n; ++i) r[i] = next(engine);
  });
}

}  // namespace

int main(int argc, char** argv) {
  own("UniformInteger/own", _gakiRngUniform, 0, 0, 1000);
  // The standard distribution includes its upper end, hence 999 beside the 1000 above.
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

  // A name, both precisions, and GSL's function with the same parameters.
#define BESIDE_GSL(name, Name, gslFunction, ...)             \
  own(#name "/own, single", _gaksRng##Name, 0, __VA_ARGS__); \
  own(#name "/own", _gakdRng##Name, 0, __VA_ARGS__);         \
  gsl(#name "/GSL", [](gsl_rng* engine) { return gslFunction; })
  // The first argument is only turned into text, so it may contain spaces, as in Gamma 0.3; the
  // second completes the names of the two entries. What follows GSL's call goes to the entries.
  // This line registers "Rayleigh/own, single", "Rayleigh/own" and "Rayleigh/GSL".
  BESIDE_GSL(Rayleigh, Rayleigh, gsl_ran_rayleigh(engine, 1), 0, 1);
  // GSL takes the scale 1 before the exponent 1.5, while the entries get the 1.5 first.
  BESIDE_GSL(Weibull, Weibull, gsl_ran_weibull(engine, 1, 1.5), 1.5, 0, 1);
  BESIDE_GSL(Laplace, Laplace, gsl_ran_laplace(engine, 1), 0, 1);
  BESIDE_GSL(Cauchy, Cauchy, gsl_ran_cauchy(engine, 1), 0, 1);
  BESIDE_GSL(Gumbel, Gumbel, gsl_ran_gumbel1(engine, 1, 1), 0, 1);
  BESIDE_GSL(Lognormal, Lognormal, gsl_ran_lognormal(engine, 0, 1), 0, 1, 0, 1);
  // Shapes on both sides of 1 matter: below 1, GSL draws with the shape raised by 1 and multiplies
  // by a power of a uniform number, which costs more.
  BESIDE_GSL(Gamma 0.3, Gamma, gsl_ran_gamma(engine, 0.3, 1), 0.3, 0, 1);
  BESIDE_GSL(Gamma 0.8, Gamma, gsl_ran_gamma(engine, 0.8, 1), 0.8, 0, 1);
  BESIDE_GSL(Gamma 3, Gamma, gsl_ran_gamma(engine, 3, 1), 3, 0, 1);
  // The three pairs have both shapes below 1, one on each side, and both above.
  BESIDE_GSL(Beta 0.3 and 0.4, Beta, gsl_ran_beta(engine, 0.3, 0.4), 0.3, 0.4, 0, 1);
  BESIDE_GSL(Beta 0.3 and 3, Beta, gsl_ran_beta(engine, 0.3, 3), 0.3, 3, 0, 1);
  BESIDE_GSL(Beta 2 and 3, Beta, gsl_ran_beta(engine, 2, 3), 2, 3, 0, 1);
  // A chi-square number with 3 degrees of freedom is a gamma number of shape 1.5, and with 8 of
  // shape 4.
  BESIDE_GSL(ChiSquare 3, ChiSquare, gsl_ran_chisq(engine, 3), 3);
  BESIDE_GSL(ChiSquare 8, ChiSquare, gsl_ran_chisq(engine, 8), 8);

  own("Bernoulli/own", _gakiRngBernoulli, 0, 0.3);
  gsl("Bernoulli/GSL", [](gsl_rng* engine) { return gsl_ran_bernoulli(engine, 0.3); });
  own("Geometric/own", _gakiRngGeometric, 0, 0.1);
  gsl("Geometric/GSL", [](gsl_rng* engine) { return gsl_ran_geometric(engine, 0.1); });

  for (const double mean : {5., 100., 1e6}) {
    // The cast drops the decimals that std::to_string writes for a double: 1e6 becomes "Poisson
    // 1000000".
    const std::string name = "Poisson " + std::to_string(static_cast<int>(mean));
    own((name + "/own").c_str(), _gakiRngPoisson, PoissonExact, mean);
    own((name + "/own, approximate").c_str(), _gakiRngPoisson, PoissonApproximate, mean);
    gsl((name + "/GSL").c_str(), [=](gsl_rng* engine) { return gsl_ran_poisson(engine, mean); });
  }
  // With probability 0.3 the expected counts are 6, 300 and 300,000,000.
  for (const int trials : {20, 1000, 1000000000}) {
    const std::string name = "Binomial " + std::to_string(trials);
    own((name + "/own").c_str(), _gakiRngBinomial, 0, trials, 0.3);
    gsl((name + "/GSL").c_str(), [=](gsl_rng* engine) { return gsl_ran_binomial(engine, 0.3, trials); });
  }
  for (const int lot : {100, 1000000}) {
    const std::string name = "Hypergeometric " + std::to_string(lot);
    own((name + "/own").c_str(), _gakiRngHypergeometric, 0, lot, lot / 10, lot / 5);
    // GSL wants the marked items, the unmarked ones and then the sample. For a lot of 100 that is
    // 20, 80 and 10, where the entry gets 100, 10 and 20.
    gsl((name + "/GSL").c_str(),
        [=](gsl_rng* engine) { return gsl_ran_hypergeometric(engine, lot / 5, lot - lot / 5, lot / 10); });
  }
  const double negativeBinomials[][2] = {{3, 0.5}, {5, 0.01}, {1.5, 0.001}};
  for (const auto& [a, p] : negativeBinomials) {
    // The name shows the mean a(1 - p)/p: 3 for the first pair, 495 for the second and 1498.5 for
    // the third.
    const std::string name = "NegativeBinomial " + std::to_string(a * (1 - p) / p);
    own((name + "/own").c_str(), _gakiRngNegbinomial, 0, a, p);
    gsl((name + "/GSL").c_str(), [a = a, p = p](gsl_rng* engine) { return gsl_ran_negative_binomial(engine, p, a); });
  }
  // The closure keeps only the pointer, so the vector has to outlive the runs. Its length matches
  // the larger request of measure.
  static const std::vector<double> means(1000000, 50.);
  own("Poisson, varying means/own", _gakiRngPoissonV, 0, means.data());

  // One item is a vector.
  for (const auto& [trials, k] : {std::pair{10, 3}, {100000000, 3}, {100000000, 1000}}) {
    const std::string name = "Multinomial " + std::to_string(trials) + " in " + std::to_string(k);
    const std::vector<double> p(k, 1. / k);
    measureVectors<std::int32_t>(name + "/own", [=, stream = newStream()](int n, std::vector<std::int32_t>& r) {
      r.resize(n * k);
      _gakiRngMultinomial(0, stream, n, r.data(), trials, k, p.data());
    });
    measureVectors<std::int32_t>(
        name + "/GSL", [=, engine = gsl_rng_alloc(gsl_rng_mt19937)](int n, std::vector<std::int32_t>& r) {
          r.resize(n * k);
          // GSL draws one vector per call, so row i starts at i * k. The cast is allowed because
          // signed and unsigned integers of one width may alias.
          for (int i = 0; i < n; ++i)
            gsl_ran_multinomial(engine, k, trials, p.data(), reinterpret_cast<unsigned*>(&r[i * k]));
        });
  }
  for (const int d : {3, 50}) {
    const std::string name = "Gaussian vectors of " + std::to_string(d);
    gsl_vector* const mean = gsl_vector_calloc(d);
    gsl_matrix* const triangle = gsl_matrix_alloc(d, d);
    // GSL reads the lower triangle with its diagonal only, so the ones above it have no effect
    // there. A matrix from gsl_matrix_alloc has no gaps between its rows and can be passed on as a
    // plain d by d array.
    gsl_matrix_set_all(triangle, 1);
    measureVectors<double>(name + "/own", [=, stream = newStream()](int n, std::vector<double>& r) {
      r.resize(n * d);
      _gakdRngGaussianMV(GaussianInverse, stream, n, r.data(), d, TriangleFull, mean->data, triangle->data);
    });
    measureVectors<double>(name + "/GSL", [=, engine = gsl_rng_alloc(gsl_rng_mt19937)](int n, std::vector<double>& r) {
      r.resize(n * d);
      for (int i = 0; i < n; ++i) {
        // The view lets GSL write straight into the row, without a copy.
        gsl_vector_view vector = gsl_vector_view_array(&r[i * d], d);
        gsl_ran_multivariate_gaussian(engine, mean, triangle, &vector.vector);
      }
    });
  }

  benchmark::Initialize(&argc, argv);
  benchmark::RunSpecifiedBenchmarks();
}

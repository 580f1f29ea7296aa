// Random numbers of several distributions, and two workers that share a stream.
#include <algorithm>
#include <vector>

#include "examples/sections.hpp"
#include "vs/rng/distributions.hpp"

// Draws a million numbers from each of six distributions and sets their mean and variance beside
// the true values. One stream serves all six in turn, each going on where the last one stopped.
// Then the same generator is started twice from one seed, and the second start skips ahead, so the
// two printed lines are neighbouring parts of one sequence.
void showRandomNumbers(const Library& library) {
  const auto newStream = LOAD(library, __gakNewStreamEx);
  const auto skipAhead = LOAD(library, __gakSkipAheadStream);
  const auto deleteStream = LOAD(library, __gakDeleteStream);
  const auto uniform = LOAD(library, _gakdRngUniform);
  const auto gaussian = LOAD(library, _gakdRngGaussian);
  const auto gamma = LOAD(library, _gakdRngGamma);
  const auto beta = LOAD(library, _gakdRngBeta);
  const auto binomial = LOAD(library, _gakiRngBinomial);
  const auto poisson = LOAD(library, _gakiRngPoisson);

  const std::uint32_t seed = 1;
  Stream* stream;
  if (newStream(&stream, rng::id::PHILOX4X32X10, 1, &seed) != RngStatusOk) return;
  std::puts(
      "\nRandom numbers, a million of each distribution: time a number, mean and variance with their true values\n");
  std::vector<double> r(1000000);
  std::vector<std::int32_t> integers(r.size());
  // Draws `count` numbers in calls that stay in the cache; integers land in r as well.
  const auto show = [&](const char* name, double mean, double variance, auto draw) {
    // The million is a multiple of this, so the last call ends exactly at the end of the arrays.
    // The timed draws fill the first thousand places, which the loop below overwrites.
    constexpr int few = 1000;
    const std::string duration = time([&] { draw(few, 0); }, few);
    for (int i = 0; i < static_cast<int>(r.size()); i += few) draw(few, i);
    double sum = 0, squares = 0;
    // The squares are taken about the true mean, not the sample's, so the sum is divided by n and
    // not by n - 1.
    for (const double x : r) sum += x, squares += (x - mean) * (x - mean);
    const double n = static_cast<double>(r.size());
    std::printf("%-22s%10s%12.4f%9.4f%12.4f%9.4f\n", name, duration.c_str(), sum / n, mean, squares / n, variance);
  };
  const auto real = [&](auto draw) { return [=, &r](int n, int i) { draw(n, &r[i]); }; };
  const auto whole = [&](auto draw) {
    return [=, &r, &integers](int n, int i) {
      draw(n, &integers[i]);
      std::copy_n(&integers[i], n, &r[i]);
    };
  };
  // True values follow from the parameters: the beta mean is 2 / (2 + 3) = 0.4, the binomial
  // variance 100 * 0.3 * 0.7 = 21.
  show("uniform on [0, 1)", 0.5, 1. / 12, real([=](int n, double* x) { uniform(0, stream, n, x, 0, 1); }));
  show("Gaussian (5, 2)", 5, 4, real([=](int n, double* x) { gaussian(GaussianInverse, stream, n, x, 5, 2); }));
  show("gamma (2.5)", 2.5, 2.5, real([=](int n, double* x) { gamma(0, stream, n, x, 2.5, 0, 1); }));
  show("beta (2, 3)", 0.4, 0.04, real([=](int n, double* x) { beta(0, stream, n, x, 2, 3, 0, 1); }));
  show("binomial (100, 0.3)", 30, 21, whole([=](int n, std::int32_t* x) { binomial(0, stream, n, x, 100, 0.3); }));
  show("Poisson (12)", 12, 12, whole([=](int n, std::int32_t* x) { poisson(PoissonExact, stream, n, x, 12); }));
  deleteStream(&stream);

  std::puts("\nTwo workers share one stream, the second from its fifth number on:");
  // Skipping 0 prints numbers 1 to 4, skipping 4 prints numbers 5 to 8.
  for (const std::uint64_t skipped : {0, 4}) {
    newStream(&stream, rng::id::MT19937, 1, &seed);
    skipAhead(stream, skipped);
    uniform(0, stream, 4, r.data(), 0, 1);
    std::printf("  %.6f %.6f %.6f %.6f", r[0], r[1], r[2], r[3]);
    deleteStream(&stream);
  }
  std::puts("");
}

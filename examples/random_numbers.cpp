// Streams of random numbers: their speed, what the numbers come to, and parts of one stream for several workers.
#include <vector>

#include "examples/sections.hpp"
#include "vs/rng/distributions.hpp"

void showRandomNumbers(const Library& library) {
  const auto newStream = LOAD(library, __gakNewStreamEx);
  const auto skipAhead = LOAD(library, __gakSkipAheadStream);
  const auto deleteStream = LOAD(library, __gakDeleteStream);
  const auto uniform = LOAD(library, _gakdRngUniform);
  const auto gaussian = LOAD(library, _gakdRngGaussian);

  std::puts("\nRandom numbers: time a number, and a million Gaussian ones of mean 5 and standard deviation 2\n");
  std::printf("%22s%12s%9s%12s\n", "uniform", "Gaussian", "mean", "deviation");
  const struct {
    const char* name;
    int identifier;
  } generators[] = {{"Philox", rng::id::PHILOX4X32X10}, {"MT19937", rng::id::MT19937}, {"MRG32k3a", rng::id::MRG32K3A}};
  const std::uint32_t seed = 1;
  std::vector<double> r(1000000);
  const int n = static_cast<int>(r.size()), few = 1000;
  for (const auto& generator : generators) {
    Stream* stream;
    if (newStream(&stream, generator.identifier, 1, &seed) != RngStatusOk) continue;
    const std::string uniformTime = time([&] { uniform(0, stream, few, r.data(), 0, 1); }, few);
    const std::string gaussianTime = time([&] { gaussian(GaussianInverse, stream, few, r.data(), 5, 2); }, few);
    gaussian(GaussianInverse, stream, n, r.data(), 5, 2);
    double sum = 0, squares = 0;
    for (const double x : r) sum += x, squares += (x - 5) * (x - 5);
    std::printf("%-12s%10s%12s%9.4f%12.4f\n", generator.name, uniformTime.c_str(), gaussianTime.c_str(), sum / n,
                std::sqrt(squares / n));
    deleteStream(&stream);
  }

  std::puts("\nTwo workers share one stream, the second from its fifth number on:");
  for (const std::uint64_t skipped : {0, 4}) {
    Stream* stream;
    newStream(&stream, rng::id::MT19937, 1, &seed);
    skipAhead(stream, skipped);
    uniform(0, stream, 4, r.data(), 0, 1);
    std::printf("  %.6f %.6f %.6f %.6f", r[0], r[1], r[2], r[3]);
    deleteStream(&stream);
  }
  std::puts("");
}

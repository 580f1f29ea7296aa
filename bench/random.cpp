// Random streams beside the C++ library's generators, Random123's and GSL's quasi-random points. One request is for
// 1,024 numbers or for a million.
#include <Random123/ars.h>
#include <Random123/philox.h>
#include <benchmark/benchmark.h>
#include <gsl/gsl_qrng.h>

#include <Random123/uniform.hpp>
#include <random>
#include <string>
#include <vector>

#include "vs/rng/stream.hpp"

namespace {

const struct {
  const char* name;
  int identifier;
} generators[] = {
    {"MCG31M1", rng::id::MCG31M1},   {"MCG59", rng::id::MCG59},
    {"MRG32K3A", rng::id::MRG32K3A}, {"WH", rng::id::WH},
    {"R250", rng::id::R250},         {"MT19937", rng::id::MT19937},
    {"MT2203", rng::id::MT2203},     {"SFMT19937", rng::id::SFMT19937},
    {"ARS5", rng::id::ARS5},         {"PHILOX4X32X10", rng::id::PHILOX4X32X10},
};

template <class Fill>
void measureUniform(const std::string& name, Fill fill) {
  // Mutable, because a fill may own an engine, a counter or a stream pointer that it changes. That
  // state carries over from one pass to the next.
  const auto run = [fill](benchmark::State& state) mutable {
    std::vector<double> r(state.range(0));
    for (auto _ : state) {
      fill(r);
      benchmark::ClobberMemory();
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
  };
  benchmark::RegisterBenchmark(("Uniform/" + name).c_str(), run)->Arg(1024)->Arg(1000000);
}

template <class Engine>
void measureEngine(const std::string& name) {
  measureUniform(name, [engine = Engine()](std::vector<double>& r) mutable {
    // A double needs 53 random bits, so the distribution takes two words from a 32-bit engine for
    // each number.
    std::uniform_real_distribution<double> uniform(0, 1);
    for (double& x : r) x = uniform(engine);
  });
}

template <class Function>
void measureRandom123(const std::string& name) {
  measureUniform(name, [counter = typename Function::ctr_type()](std::vector<double>& r) mutable {
    // One counter value yields four words and thus four numbers, each from only 32 random bits.
    // Both request sizes are multiples of 4, so no element is left over.
    for (std::size_t i = 0; i + 4 <= r.size(); i += 4) {
      // The counter is advanced before use, which gives each block its own input; without that,
      // all blocks would be equal.
      const auto words = Function()(counter.incr(), {});
      for (int j = 0; j < 4; ++j) r[i + j] = r123::u01<double>(words[j]);
    }
  });
}

const struct {
  const char* name;
  int identifier;
  std::uint32_t dimension;
  // Null where GSL has no counterpart: its Niederreiter sequence ends at 12 dimensions.
  const gsl_qrng_type* reference;
} sequences[] = {
    {"Sobol ", rng::id::Sobol, 1, gsl_qrng_sobol},
    {"Sobol ", rng::id::Sobol, 3, gsl_qrng_sobol},
    {"Sobol ", rng::id::Sobol, 10, gsl_qrng_sobol},
    {"Sobol ", rng::id::Sobol, 40, gsl_qrng_sobol},
    {"Niederreiter ", rng::id::Niederr, 12, gsl_qrng_niederreiter_2},
    {"Niederreiter ", rng::id::Niederr, 318, nullptr},
};

void measurePoints() {
  for (const auto& sequence : sequences) {
    std::string name = std::to_string(sequence.dimension);
    name.insert(0, sequence.name);
    // For these sequences the dimension takes the place of the seed. The lambda is called again
    // whenever a sequence has run out.
    const auto start = [=] {
      Stream* stream;
      __gakNewStreamEx(&stream, sequence.identifier, 1, &sequence.dimension);
      return stream;
    };
    // Status 0 ends the pass. Any other status is taken as the end of the sequence: the stream is
    // replaced by a fresh one, and the request isn't repeated. The closure is mutable because it
    // swaps its own stream pointer.
    measureUniform(name, [=, stream = start()](std::vector<double>& r) mutable {
      if (rng::propertiesOf(*stream).output_double(stream, static_cast<int>(r.size()), r.data(), 0, 1) == 0) return;
      __gakDeleteStream(&stream);  // it came to its end
      stream = start();
    });
    if (sequence.reference != nullptr)
      measureUniform("GSL " + name,
                     [=, points = gsl_qrng_alloc(sequence.reference, sequence.dimension)](std::vector<double>& r) {
                       // GSL writes whole points only. For 3 dimensions and 1,024 numbers these
                       // are 341 points, and the last element stays untouched.
                       for (std::size_t i = 0; i + sequence.dimension <= r.size(); i += sequence.dimension)
                         gsl_qrng_get(points, &r[i]);
                     });
  }
}

}  // namespace

int main(int argc, char** argv) {
  for (const auto& generator : generators) {
    Stream* stream;
    const std::uint32_t seed = 1;
    GeneratorProperties row;
    if (__gakNewStreamEx(&stream, generator.identifier, 1, &seed) < 0 ||
        __gakGetBrngProperties(generator.identifier, &row) < 0)
      return 1;
    // The generator's function comes from the properties read once above, so no lookup is part of
    // the time.
    measureUniform(generator.name, [=](std::vector<double>& r) {
      row.output_double(stream, static_cast<int>(r.size()), r.data(), 0, 1);
    });
    // Skipping by one number serves as a probe: only generators that return 0 get a SkipAhead
    // benchmark.
    if (__gakSkipAheadStream(stream, 1) == 0)
      benchmark::RegisterBenchmark((std::string("SkipAhead/") + generator.name).c_str(), [=](benchmark::State& state) {
        // The shift needs a 64-bit one, as 60 exceeds the width of int. Each pass jumps on from
        // where the last one ended.
        for (auto _ : state) __gakSkipAheadStream(stream, std::uint64_t{1} << 60);
      });
  }
  measureEngine<std::mt19937>("std::mt19937");
  // The number of rounds is chosen to match ARS5; Philox4x32 has 10 rounds by default, like
  // PHILOX4X32X10.
  measureRandom123<r123::ARS4x32_R<5>>("Random123 ARS4x32, 5 rounds");
  measureRandom123<r123::Philox4x32>("Random123 Philox4x32");

  measurePoints();

  benchmark::Initialize(&argc, argv);
  benchmark::RunSpecifiedBenchmarks();
}

// Random streams beside the C++ library's and Random123's generators. Times are for one request of 1,024 numbers and of
// a million; "items" are numbers.
#include <Random123/philox.h>
#include <benchmark/benchmark.h>

#include <Random123/conventional/Engine.hpp>
#include <random>
#include <string>
#include <vector>

#include "vs/rng/stream.hpp"

namespace {

const struct {
  const char* name;
  int identifier;
} generators[] = {
    {"PHILOX4X32X10", 0x1000000},
};

template <class Fill>
void measure(const std::string& name, Fill fill) {
  benchmark::RegisterBenchmark(name.c_str(),
                               [fill](benchmark::State& state) mutable {
                                 std::vector<double> r(state.range(0));
                                 for (auto _ : state) {
                                   fill(r);
                                   benchmark::ClobberMemory();
                                 }
                                 state.SetItemsProcessed(state.iterations() * state.range(0));
                               })
      ->Arg(1024)
      ->Arg(1000000);
}

template <class Engine>
void measureEngine(const std::string& name) {
  measure("Uniform/" + name, [engine = Engine()](std::vector<double>& r) mutable {
    std::uniform_real_distribution<double> uniform(0, 1);
    for (double& x : r) x = uniform(engine);
  });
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
    measure(std::string("Uniform/") + generator.name,
            [=](std::vector<double>& r) { row.output_double(stream, static_cast<int>(r.size()), r.data(), 0, 1); });
  }
  measureEngine<std::mt19937>("std::mt19937");
  measureEngine<r123::Engine<r123::Philox4x32>>("Random123 Philox4x32");

  benchmark::Initialize(&argc, argv);
  benchmark::RunSpecifiedBenchmarks();
}

// Splines beside GSL's and the C++ library's, on a million points and a thousand nodes.
#include <benchmark/benchmark.h>
#include <gsl/gsl_interp.h>

#include <algorithm>
#include <cmath>
#include <random>
#include <string>
#include <type_traits>
#include <vector>

#include "df/exports.hpp"
#include "platform/threads.hpp"

namespace {

using std::int64_t;

constexpr int64_t nodeCount = 1000, pointCount = 1'000'000;
enum class Order { Random, Sorted, Crowded };

/// Uneven nodes about 1 apart from 0 on, and points inside, all over the nodes or close to the middle.
template <class T>
struct Data {
  std::vector<T> x = std::vector<T>(nodeCount), points = std::vector<T>(pointCount);

  explicit Data(Order order) {
    std::mt19937 random;
    std::uniform_real_distribution<T> shift(0, 0.9);
    for (int64_t i = 1; i < nodeCount; ++i) x[i] = i + shift(random);
    std::uniform_real_distribution<T> inside(0, x.back());
    std::normal_distribution<T> middle(x[nodeCount / 2]);
    for (T& t : points) t = order == Order::Crowded ? middle(random) : inside(random);
    if (order == Order::Sorted) std::sort(points.begin(), points.end());
  }
};

int64_t usableThreads = 1;
const ThreadingServices* threading() {
  static const ThreadingServices services = [] {
    ThreadingServices own = *ozt_serv_threading_services();
    own.maxThreads = [] { return usableThreads; };
    return own;
  }();
  return &services;
}

void countPoints(benchmark::State& state) { state.SetItemsProcessed(state.iterations() * pointCount); }

void searchUpperBound(benchmark::State& state, Order order) {
  const Data<double> data(order);
  std::vector<int64_t> cells(pointCount);
  for (auto _ : state)
    for (int64_t i = 0; i < pointCount; ++i)
      cells[i] = std::upper_bound(data.x.begin(), data.x.end(), data.points[i]) - data.x.begin();
  countPoints(state);
}
BENCHMARK_CAPTURE(searchUpperBound, random, Order::Random)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(searchUpperBound, sorted, Order::Sorted)->Unit(benchmark::kMillisecond);

void searchGsl(benchmark::State& state, Order order) {
  const Data<double> data(order);
  std::vector<int64_t> cells(pointCount);
  gsl_interp_accel accelerator = {};
  for (auto _ : state)
    for (int64_t i = 0; i < pointCount; ++i)
      cells[i] = gsl_interp_accel_find(&accelerator, data.x.data(), nodeCount, data.points[i]);
  countPoints(state);
}
BENCHMARK_CAPTURE(searchGsl, random, Order::Random)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(searchGsl, sorted, Order::Sorted)->Unit(benchmark::kMillisecond);

/// One method of the search entry; state.range(0) is the number of threads.
template <class T>
void search(benchmark::State& state, Order order, int64_t xHint, int64_t pointHint, T peak) {
  const Data<T> data(order);
  const T ends[] = {data.x.front(), data.x.back()}, hint[] = {0, 1, 0, 0, peak};
  std::vector<std::int32_t> cells(pointCount);
  constexpr bool single = std::is_same_v<T, float>;
  DFTask1D<T>* task;
  const T* const x = xHint == 4 ? ends : data.x.data();
  if constexpr (single)
    ozt_df_kernel_sNewTask1D(&task, nodeCount, x, xHint, 0, nullptr, 0, 0);
  else
    ozt_df_kernel_dNewTask1D(&task, nodeCount, x, xHint, 0, nullptr, 0, 0);
  usableThreads = state.range(0);
  for (auto _ : state) {
    const auto run = [&](auto* entry) {
      entry(task, 0, pointCount, data.points.data(), pointHint, peak < 0 ? nullptr : hint, cells.data(), nullptr,
            nullptr, threading());
    };
    if constexpr (single)
      run(ozt_df_kernel_sDFSearch1D);
    else
      run(ozt_df_kernel_dDFSearch1D);
  }
  countPoints(state);
  ozt_df_kernel_DeleteTask(&task);
}
template <class T>
void registerSearches(const std::string& precision) {
  const struct {
    const char* name;
    Order order;
    int64_t xHint, pointHint;
    T peak;
  } methods[] = {
      {"hybrid/random", Order::Random, 0, 0, -1},    {"hybrid/sorted", Order::Sorted, 0, 0, -1},
      {"sorted/sorted", Order::Sorted, 0, 0x40, -1}, {"quasiUniform/random", Order::Random, 2, 0, -1},
      {"uniform/random", Order::Random, 4, 0, -1},   {"peak/crowded", Order::Crowded, 0, 0, nodeCount / 2},
  };
  for (const auto& m : methods)
    benchmark::RegisterBenchmark(("search/" + precision + "/" + m.name).c_str(), search<T>, m.order, m.xHint,
                                 m.pointHint, m.peak)
        ->ArgName("threads")
        ->Arg(1)
        ->Arg(8)
        ->Unit(benchmark::kMillisecond)
        ->UseRealTime();
}

}  // namespace

int main(int argc, char** argv) {
  benchmark::Initialize(&argc, argv);
  registerSearches<double>("double");
  registerSearches<float>("single");
  benchmark::RunSpecifiedBenchmarks();
}

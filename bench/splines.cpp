// Splines beside GSL's and the C++ library's, on a million points and a thousand nodes.
#include "tests/support/splines.hpp"

#include <benchmark/benchmark.h>
#include <gsl/gsl_interp.h>

#include <algorithm>
#include <cmath>
#include <random>
#include <string>
#include <vector>

#include "platform/threads.hpp"

namespace {

using std::int64_t;

constexpr int64_t nodeCount = 1000, pointCount = 1'000'000;
// Crowded points lie around the middle node, for the search that is told of a peak.
enum class Order { Random, Sorted, Crowded };

/// Uneven nodes about 1 apart from 0 on, and points inside, all over the nodes or close to the middle.
template <class T>
struct Data {
  std::vector<T> x = std::vector<T>(nodeCount), points = std::vector<T>(pointCount);

  // The engine has its default seed, so equal T and order give equal data in every benchmark. The
  // node x[0] stays 0.
  explicit Data(Order order) {
    std::mt19937 random;
    std::uniform_real_distribution<T> shift(0, 0.9);
    // Node i lies between i and i + 0.9, so the nodes increase strictly: x[1] is below 1.9 or so
    // and x[2] is at least 2. The searches depend on this order.
    for (int64_t i = 1; i < nodeCount; ++i) x[i] = i + shift(random);
    std::uniform_real_distribution<T> inside(0, x.back());
    // The deviation is 1, so nearly all crowded points fall within a few cells of node 500, far
    // from both ends.
    std::normal_distribution<T> middle(x[nodeCount / 2]);
    for (T& t : points) t = order == Order::Crowded ? middle(random) : inside(random);
    // Benchmarks that pass the hint 0x40 rely on this sorting.
    if (order == Order::Sorted) std::sort(points.begin(), points.end());
  }
};

// Set by each threaded benchmark before its timed loop, and read whenever the library asks for the
// number of threads.
int64_t usableThreads = 1;
// Copies the library's own table of services once and replaces only maxThreads. The replacement
// reads usableThreads at the time of the call, so a benchmark can change the number without
// building a new table. The table is static because callers get its address.
const ThreadingServices* threading() {
  static const ThreadingServices services = [] {
    ThreadingServices own = *ozt_serv_threading_services();
    own.maxThreads = [] { return usableThreads; };
    return own;
  }();
  return &services;
}

void countPoints(benchmark::State& state) { state.SetItemsProcessed(state.iterations() * pointCount); }

// The search that a user would write, one binary search per point. The result is the number of
// nodes not above the point, so a point between x[0] and x[1] gets 1.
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

// The accelerator remembers the last cell and looks there first. Sorted points mostly hit it,
// while random ones fall back to a binary search. GSL counts cells from 0, so its results are one
// less than those of searchUpperBound.
void searchGsl(benchmark::State& state, Order order) {
  const Data<double> data(order);
  std::vector<int64_t> cells(pointCount);
  // Zeros are the state that gsl_interp_accel_alloc would set up, so a local variable does without
  // allocation.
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
  // For xHint 4 the task gets only the two ends in place of all nodes. The peak goes into the last
  // place of the hint array, which is passed only if the peak isn't negative.
  const T ends[] = {data.x.front(), data.x.back()}, hint[] = {0, 1, 0, 0, peak};
  std::vector<std::int32_t> cells(pointCount);
  DFTask1D<T>* task;
  // The task is made once, outside the timed loop, so the measurement covers the search calls
  // alone.
  Api<T>::newTask(&task, nodeCount, xHint == 4 ? ends : data.x.data(), xHint, 0, nullptr, 0, 0);
  usableThreads = state.range(0);
  for (auto _ : state)
    Api<T>::search(task, 0, pointCount, data.points.data(), pointHint, peak < 0 ? nullptr : hint, cells.data(), nullptr,
                   nullptr, threading());
  countPoints(state);
  ozt_df_kernel_DeleteTask(&task);
}
template <class T>
void registerSearches(const std::string& precision) {
  // "hybrid/sorted" and "sorted/sorted" search the same points; only the second tells the entry
  // that they are sorted. A peak of -1 means no hint, and nodeCount / 2 = 500 is where the crowded
  // points gather.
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
  // Real time is needed for a fair comparison of 1 and 8 threads, as the processor time of the
  // calling thread leaves out the work of the others.
  for (const auto& m : methods)
    benchmark::RegisterBenchmark(("search/" + precision + "/" + m.name).c_str(), search<T>, m.order, m.xHint,
                                 m.pointHint, m.peak)
        ->ArgName("threads")
        ->Arg(1)
        ->Arg(8)
        ->Unit(benchmark::kMillisecond)
        ->UseRealTime();
}

/// A cubic spline through a sine, and its pieces as a task wants them.
struct Spline {
  std::vector<double> y, coefficients;
  gsl_interp* interp = gsl_interp_alloc(gsl_interp_cspline, nodeCount);

  // GSL builds the spline, and its derivatives at the nodes are then turned into one polynomial
  // per cell. No accelerator is passed, so GSL searches for each node; this isn't timed.
  explicit Spline(const std::vector<double>& x) {
    for (const double t : x) y.push_back(std::sin(t));
    gsl_interp_init(interp, x.data(), y.data(), nodeCount);
    std::vector<double> second;
    for (const double t : x) second.push_back(gsl_interp_eval_deriv2(interp, x.data(), y.data(), t, nullptr));
    // The coefficients in powers of t - x[i], lowest first: value, slope, half the second
    // derivative, and its change over 6 times the cell's width. With second derivatives 1 and 4 on
    // a cell of width 2 the last two are 0.5 and 3 / 12 = 0.25, and at the right end 2 * 0.5 + 6 *
    // 0.25 * 2 gives 4 again. 1,000 nodes make 999 cells and 3,996 coefficients.
    for (int64_t i = 0; i + 1 < nodeCount; ++i) {
      const double slope = gsl_interp_eval_deriv(interp, x.data(), y.data(), x[i], nullptr);
      for (const double c : {y[i], slope, second[i] / 2, (second[i + 1] - second[i]) / (6 * (x[i + 1] - x[i]))})
        coefficients.push_back(c);
    }
  }
  // A copy would free the same gsl_interp twice.
  Spline(const Spline&) = delete;
  ~Spline() { gsl_interp_free(interp); }
};

/// The value and so many derivatives at all points.
void interpolateGsl(benchmark::State& state, Order order) {
  const Data<double> data(order);
  const Spline spline(data.x);
  const int64_t derivatives = state.range(0);
  // Results lie point by point: the value, then the derivatives. GSL has a function for each of
  // them, so every point takes one to three calls, each finding the cell through the accelerator.
  std::vector<double> results(pointCount * (derivatives + 1));
  gsl_interp_accel accelerator = {};
  for (auto _ : state) {
    // Each pass writes the same buffer from its start.
    double* result = results.data();
    for (const double t : data.points) {
      *result++ = gsl_interp_eval(spline.interp, data.x.data(), spline.y.data(), t, &accelerator);
      if (derivatives > 0)
        *result++ = gsl_interp_eval_deriv(spline.interp, data.x.data(), spline.y.data(), t, &accelerator);
      if (derivatives > 1)
        *result++ = gsl_interp_eval_deriv2(spline.interp, data.x.data(), spline.y.data(), t, &accelerator);
    }
  }
  countPoints(state);
}

/// The same with the interpolation entry, `perCall` points at once.
template <class T>
void interpolate(benchmark::State& state, Order order, int64_t pointHint, int64_t layout) {
  const Data<T> data(order);
  const Data<double> nodes(order);
  const Spline spline(nodes.x);
  // GSL works in double only, so values and coefficients are computed in double and then converted
  // to T.
  std::vector<T> y(spline.y.begin(), spline.y.end()),
      coefficients(spline.coefficients.begin(), spline.coefficients.end());
  // Flags for the value and the first two derivatives. width says how many of them count: 1 for
  // the value alone, 3 with both derivatives.
  const std::int32_t orders[] = {1, 1, 1};
  const int64_t width = state.range(0) + 1, perCall = state.range(2);
  usableThreads = state.range(1);
  std::vector<T> results(pointCount * width);
  DFTask1D<T>* task;
  Api<T>::newTask(&task, nodeCount, data.x.data(), 0, 1, y.data(), 0, 0);
  // The finished coefficients are handed to the task, so no construction is needed before
  // interpolating. The 4 is the number of coefficients in a cell.
  Api<T>::editSpline(task, 4, 0, 0, nullptr, 0, nullptr, coefficients.data(), 0);
  // With perCall equal to pointCount a pass is one call; with 1 it is a million calls, which shows
  // the fixed cost of the entry. std::min shortens the last block if perCall doesn't divide the
  // number of points.
  for (auto _ : state)
    for (int64_t i = 0; i < pointCount; i += perCall)
      Api<T>::interpolate(task, 0, 0, std::min(perCall, pointCount - i), &data.points[i], pointHint, width, orders,
                          nullptr, &results[i * width], layout, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                          nullptr, nullptr, nullptr, threading());
  ozt_df_kernel_DeleteTask(&task);
  countPoints(state);
}

void registerInterpolations() {
  const auto common = [](benchmark::internal::Benchmark* b) { b->Unit(benchmark::kMillisecond)->UseRealTime(); };
  for (const bool sorted : {false, true}) {
    const Order order = sorted ? Order::Sorted : Order::Random;
    const std::string points = sorted ? "sorted" : "random";
    benchmark::RegisterBenchmark(("interpolate/gsl/" + points).c_str(), interpolateGsl, order)
        ->ArgName("derivatives")
        ->Arg(0)
        ->Arg(2)
        ->Apply(common);
    for (const int64_t layout : {0, 0x20}) {
      const std::string name = points + (layout == 0 ? "/rows" : "/columns");
      // The auto* parameter takes either instance of interpolate as a function pointer. Each call
      // registers five cases: two numbers of derivatives times two numbers of threads for all
      // points at once, and one with a single point per call.
      const auto add = [&](const char* precision, auto* function) {
        benchmark::RegisterBenchmark((std::string("interpolate/") + precision + name).c_str(), function, order,
                                     sorted ? 0x40 : 0, layout)
            ->ArgNames({"derivatives", "threads", "perCall"})
            ->ArgsProduct({{0, 2}, {1, 8}, {pointCount}})
            ->Args({0, 1, 1})
            ->Apply(common);
      };
      add("double/", interpolate<double>);
      add("single/", interpolate<float>);
    }
  }
}

/// Two of the points are a pair of limits. Sorted ones are consecutive intervals.
void integrateGsl(benchmark::State& state, Order order) {
  const Data<double> data(order);
  const Spline spline(data.x);
  std::vector<double> results(pointCount);
  gsl_interp_accel accelerator = {};
  for (auto _ : state)
    for (int64_t i = 0; i + 1 < pointCount; ++i) {
      // GSL reports a domain error if the lower limit exceeds the upper, so random pairs are put
      // in order first. std::minmax returns references, which is fine here because both elements
      // live in data.points.
      const auto [from, to] = std::minmax(data.points[i], data.points[i + 1]);
      results[i] = gsl_interp_eval_integ(spline.interp, data.x.data(), spline.y.data(), from, to, &accelerator);
    }
  countPoints(state);
}

/// The same with the integration entry for any kind of functions, `perCall` pairs at once.
template <class T>
void integrate(benchmark::State& state, Order order, int64_t splineOrder, int64_t type) {
  const Data<T> data(order);
  const int64_t perCall = state.range(1);
  // Step functions have splineOrder 0 and so no coefficients; the task then gets a null pointer
  // and works from y.
  std::vector<T> y(nodeCount, 1), coefficients(nodeCount * splineOrder), results(pointCount);
  // Any finite numbers will do, since only the time matters.
  for (std::size_t i = 0; i < coefficients.size(); ++i) coefficients[i] = std::cos(static_cast<T>(i));
  usableThreads = state.range(0);
  DFTask1D<T>* task;
  Api<T>::newTask(&task, nodeCount, data.x.data(), 0, 1, y.data(), 0, 0);
  Api<T>::editSpline(task, splineOrder, type, 0, nullptr, 0, nullptr, splineOrder > 0 ? coefficients.data() : nullptr,
                     0);
  const int64_t hint = order == Order::Sorted ? 0x40 : 0;
  // The right limits are the same array shifted by one, so pair i is points[i] and points[i + 1].
  // Hence there are only 999,999 pairs, and the bound pointCount - 1 - i keeps the last right
  // limit inside the array.
  for (auto _ : state)
    for (int64_t i = 0; i + 1 < pointCount; i += perCall)
      Api<T>::integrate(task, 0, std::min(perCall, pointCount - 1 - i), &data.points[i], hint, &data.points[i + 1],
                        hint, nullptr, nullptr, &results[i], 0, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                        nullptr, nullptr, threading());
  ozt_df_kernel_DeleteTask(&task);
  countPoints(state);
}

template <class T>
void registerIntegrations(const std::string& precision) {
  // order is the number of coefficients per cell, and type tells apart kinds of equal order, such
  // as quadratic and subbotin.
  const struct {
    const char* name;
    int64_t order, type;
  } kinds[] = {{"linear", 2, 0},    {"quadratic", 3, 0}, {"subbotin", 3, 1}, {"cubic", 4, 0},
               {"arbitrary", 6, 0}, {"stepLeft", 0, 8},  {"stepRight", 0, 7}};
  // The first pair fixes the element type, a const char* and an Order; the braces after it only
  // convert to it.
  for (const auto& [points, order] : {std::pair{"random", Order::Random}, {"sorted", Order::Sorted}})
    for (const auto& kind : kinds) {
      auto* const b = benchmark::RegisterBenchmark(("integrate/" + precision + "/" + kind.name + "/" + points).c_str(),
                                                   integrate<T>, order, kind.order, kind.type);
      b->ArgNames({"threads", "perCall"})->Unit(benchmark::kMillisecond)->UseRealTime();
      b->Args({1, pointCount})->Args({8, pointCount})->Args({1, 1});
    }
}

/// As much reading and writing for a cell as a linear spline takes: construction should be as fast as the memory.
void constructScaledCopy(benchmark::State& state) {
  const int64_t cells = state.range(0);
  const std::vector<double> from(2 * cells, 1);
  std::vector<double> to(2 * cells);
  double factor = 3;
  // Hides the value 3 from the compiler, so that the multiplication isn't specialized for a known
  // constant.
  benchmark::DoNotOptimize(factor);
  for (auto _ : state) {
    // Two numbers read and two written per cell: 2,000 of each for 1,000 cells.
    for (int64_t i = 0; i < 2 * cells; ++i) to[i] = factor * from[i];
    benchmark::ClobberMemory();
  }
  state.SetItemsProcessed(state.iterations() * cells);
}
BENCHMARK(constructScaledCopy)->Arg(1000)->Arg(1'000'000);

// Allocation and release stay outside the loop, so the time is that of gsl_interp_init, which
// computes the spline anew in each pass.
void constructGsl(benchmark::State& state, const gsl_interp_type* kind) {
  const int64_t nodes = state.range(0);
  std::vector<double> x, y;
  for (int64_t i = 0; i < nodes; ++i) {
    // sin(i) changes by less than 0.96 from one integer to the next, so neighbours stay between
    // 0.68 and 1.32 apart: uneven, yet strictly increasing.
    x.push_back(i + std::sin(i) / 3);
    y.push_back(std::cos(i));
  }
  gsl_interp* const interp = gsl_interp_alloc(kind, nodes);
  for (auto _ : state) gsl_interp_init(interp, x.data(), y.data(), nodes);
  gsl_interp_free(interp);
  // An item is a cell, one fewer than the nodes, as in construct.
  state.SetItemsProcessed(state.iterations() * (nodes - 1));
}
BENCHMARK_CAPTURE(constructGsl, cubic, gsl_interp_cspline)->Arg(1000)->Arg(1'000'000);
BENCHMARK_CAPTURE(constructGsl, akima, gsl_interp_akima)->Arg(1000)->Arg(1'000'000);

/// A kind of splines and the conditions that it is built with.
template <class T>
struct Construction {
  const char* name;
  DFConstruction<T>* build;
  // Most kinds are listed without the last two members and get these defaults.
  int64_t order, type = 0, boundary = 2;
};

/// Splines of one kind on uneven nodes: state.range(0) nodes, range(1) functions, range(2) threads.
template <class T>
void construct(benchmark::State& state, Construction<T> kind, int64_t yHint) {
  const int64_t nodes = state.range(0), functions = state.range(1);
  usableThreads = state.range(2);
  // x is grown by push_back, while the others have their full size at once. The coefficients have
  // room for one cell per node, one more than there are cells.
  std::vector<T> x, y(nodes * functions), inner(nodes), coefficients(functions * nodes * kind.order);
  for (int64_t i = 0; i < nodes; ++i) x.push_back(i + std::sin(i) / 3);
  for (std::size_t i = 0; i < y.size(); ++i) y[i] = std::cos(i);
  const T ends[] = {0, 0};
  DFTask1D<T>* task;
  Api<T>::newTask(&task, nodes, x.data(), 0, functions, y.data(), yHint, 0);
  // The task gets the addresses of these vectors, so they must not be resized until it is deleted.
  Api<T>::editSpline(task, kind.order, kind.type, kind.boundary, ends, 8, inner.data(), coefficients.data(), 0);
  // Has to follow editSpline, which has just been given inner for every kind.
  if (kind.type == 1) task->ic = nullptr;  // knots halfway between the nodes
  // Each pass builds the same splines again into the same coefficients.
  for (auto _ : state) kind.build(task, 0, 0, threading());
  ozt_df_kernel_DeleteTask(&task);
  // 200 functions on 1,000 nodes count as 200 * 999 = 199,800 items.
  state.SetItemsProcessed(state.iterations() * functions * (nodes - 1));
}
template <class T>
void registerConstructions(const std::string& precision) {
  const Construction<T> kinds[] = {{"linear", Api<T>::linear, 2},         {"quadratic", Api<T>::quadratic, 3, 0, 0x80},
                                   {"subbotin", Api<T>::quadratic, 3, 1}, {"default", Api<T>::defaultCubic, 4},
                                   {"natural", Api<T>::naturalCubic, 4},  {"akima", Api<T>::akimaCubic, 4},
                                   {"bessel", Api<T>::besselCubic, 4},    {"hyman", Api<T>::hymanCubic, 4},
                                   {"hermite", Api<T>::hermiteCubic, 4}};
  for (const auto& kind : kinds)
    for (const int64_t yHint : {0, 0x20}) {
      const std::string layout = yHint == 0 ? "/rows" : "/columns";
      auto* const b = benchmark::RegisterBenchmark(("construct/" + precision + "/" + kind.name + layout).c_str(),
                                                   construct<T>, kind, yHint);
      b->ArgNames({"nodes", "functions", "threads"})->UseRealTime();
      // With a single function rows and columns are the same layout, so it is measured only once.
      if (yHint == 0) b->Args({1000, 1, 1})->Args({1'000'000, 1, 1});
      b->Args({1000, 200, 1})->Args({1000, 200, 8});
    }
}

/// One evaluator on points whose cells are known, in the blocks of an interpolation.
template <class T>
void evaluate(benchmark::State& state, DFSplineKind kind, Order order, std::vector<int64_t> orders) {
  // 1,000,000 points make exactly 15,625 blocks of 64; std::min below matters only if one of the
  // two numbers changes.
  constexpr int64_t block = 64;
  const Data<T> data(order);
  std::vector<std::int32_t> cells(pointCount);
  // The cells are found beforehand, so the evaluator is measured without the search. They count
  // from 1, as in searchUpperBound.
  for (int64_t i = 0; i < pointCount; ++i)
    cells[i] = std::upper_bound(data.x.begin(), data.x.end(), data.points[i]) - data.x.begin();
  // Room for four coefficients per node, enough for the cubic; all ones, as the values don't
  // matter for the time.
  const std::vector<T> coefficients(4 * nodeCount, 1);
  const T* const rows[] = {coefficients.data()};
  // The number of results per point equals the number of requested orders: the flags 1, 1, 0, 0
  // give 2.
  const int64_t width = std::count(orders.begin(), orders.end(), 1);
  std::vector<T> results(width * pointCount);
  // The evaluator is picked from the table once, before the timing. The kind serves as the index,
  // so the table must follow the order of DFSplineKind.
  const auto evaluator = df::Kernels<T, std::int32_t>::evaluate[static_cast<int>(kind)];
  for (auto _ : state)
    for (int64_t i = 0; i < pointCount; i += block)
      evaluator(nodeCount, data.x.data(), 0, nullptr, 0, 0, 0, block, std::min(block, pointCount - i), &data.points[i],
                rows, 1, 0, 0, 4, rows, &cells[i], 0, nullptr, &results[width * i], 0, 0, nullptr, width, orders.data(),
                nullptr, nullptr, 0);
  countPoints(state);
}
template <class T>
void registerEvaluators(const std::string& precision) {
  // Flag d asks for the derivative of order d, with the value as order 0.
  const struct {
    const char* name;
    std::vector<int64_t> orders;
  } requests[] = {{"value", {1, 0, 0, 0}}, {"valueAndSlope", {1, 1, 0, 0}}, {"all", {1, 1, 1, 1}}};
  const struct {
    const char* name;
    DFSplineKind kind;
  } kinds[] = {{"linear", DFSplineKind::Linear},      {"quadratic", DFSplineKind::Quadratic},
               {"cubic", DFSplineKind::Cubic},        {"subbotin", DFSplineKind::QuadSubb},
               {"arbitrary", DFSplineKind::Arbitr},   {"stepLeft", DFSplineKind::StepLeft},
               {"stepRight", DFSplineKind::StepRight}};
  // Seven kinds, three requests and two orders of points make 42 benchmarks per precision.
  for (const auto& [kindName, kind] : kinds)
    for (const auto& [requestName, orders] : requests)
      for (const auto& [orderName, order] : {std::pair{"random", Order::Random}, {"sorted", Order::Sorted}})
        benchmark::RegisterBenchmark(
            ("evaluate/" + precision + "/" + kindName + "/" + requestName + "/" + orderName).c_str(), evaluate<T>, kind,
            order, orders)
            ->Unit(benchmark::kMillisecond);
}

}  // namespace

int main(int argc, char** argv) {
  // Registration may follow Initialize, but it must come before RunSpecifiedBenchmarks, which sees
  // only what is registered by then. The BENCHMARK macros above have already registered theirs
  // before main starts.
  benchmark::Initialize(&argc, argv);
  registerSearches<double>("double");
  registerSearches<float>("single");
  registerInterpolations();
  for (const auto& [points, order] : {std::pair{"random", Order::Random}, {"sorted", Order::Sorted}})
    benchmark::RegisterBenchmark((std::string("integrate/gsl/") + points).c_str(), integrateGsl, order)
        ->Unit(benchmark::kMillisecond)
        ->UseRealTime();
  registerIntegrations<double>("double");
  registerIntegrations<float>("single");
  registerConstructions<double>("double");
  registerConstructions<float>("single");
  registerEvaluators<double>("double");
  registerEvaluators<float>("single");
  benchmark::RunSpecifiedBenchmarks();
}

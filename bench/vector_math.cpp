// Every vector-math operation, in all its accuracies, beside SLEEF and the loop that a user would write.
//
//     bench_vector_math --benchmark_filter=Exp
//
// Times are nanoseconds an element, data in the first-level cache. Behind each of ours stands how many times as fast it
// is as the fastest rival that is at least as accurate; less than 1 is a fault to look into.
#include <benchmark/benchmark.h>
#include <gsl/gsl_cdf.h>
#include <gsl/gsl_sf_bessel.h>
#include <gsl/gsl_sf_expint.h>
#include <sleef.h>

#include <cmath>
#include <complex>
#include <cstdio>
#include <map>
#include <memory>
#include <random>
#include <string>
#include <vector>

#include "tests/support/operations.hpp"

namespace {
/// What a user would write: r = f(x, y) in a loop, compiled for this processor. noipa keeps its arguments unknown.
using Loop = void (*)(int n, const void* a, const void* b, void* r, void* s, long increment);

template <class F, class T>
[[gnu::noipa]] void loop(int n, const void* a, const void* b, void* r, void* s, long increment) {
  using R = decltype(F()(T(), T()));
  const T *x = static_cast<const T*>(a), *y = static_cast<const T*>(b);
  if constexpr (requires(R r) { r.first; }) {
    auto *first = static_cast<T*>(r), *second = static_cast<T*>(s);
    for (int i = 0; i < n; ++i) std::tie(first[i], second[i]) = F()(x[i], y[i]);
  } else if (increment == 1) {
    for (int i = 0; i < n; ++i) static_cast<R*>(r)[i] = F()(x[i], y[i]);
  } else {
    for (int i = 0; i < n; ++i) static_cast<R*>(r)[i * increment] = F()(x[i * increment], y[i * increment]);
  }
}

/// A function with the arguments that it is measured on, and its rivals.
struct Function {
  double from = 0.05, to = 0.95;
  const char* sleef = nullptr;
  std::map<char, Loop> loops = {};  // by element type
  double everyTenth = 1;            // times as great
  double second = 0;                // where it isn't 0, all second arguments and the scalar one
  bool realOnly = false;            // complex arguments without an imaginary part
};
std::map<std::string, Function> functions;

template <class T, class F>
void addLoop(Function& function, char type) {
  if constexpr (std::is_invocable_v<F, T, T>) function.loops[type] = loop<F, T>;
}

template <class F>
void add(const char* name, Function function, F) {
  addLoop<float, F>(function, 's');
  addLoop<double, F>(function, 'd');
  addLoop<std::complex<float>, F>(function, 'c');
  addLoop<std::complex<double>, F>(function, 'z');
  functions[name] = function;
}

auto cis(std::floating_point auto x) { return std::complex(std::cos(x), std::sin(x)); }

void addFunctions() {
  using namespace std;
  constexpr double pi = M_PI, degree = M_PI / 180;
#define FUNCTION(name, from, to, sleef, ...)                                                             \
  add(                                                                                                   \
      #name, {from, to, sleef}, []([[maybe_unused]] auto x, [[maybe_unused]] auto y) requires requires { \
        __VA_ARGS__;                                                                                     \
      } { return __VA_ARGS__; });
  FUNCTION(Ceil, -1e3, 1e3, nullptr, ceil(x))
  FUNCTION(Floor, -1e3, 1e3, nullptr, floor(x))
  FUNCTION(Trunc, -1e3, 1e3, nullptr, trunc(x))
  FUNCTION(Rint, -1e3, 1e3, nullptr, rint(x))
  FUNCTION(NearbyInt, -1e3, 1e3, nullptr, nearbyint(x))
  FUNCTION(Round, -1e3, 1e3, nullptr, round(x))
  FUNCTION(Frac, -1e3, 1e3, nullptr, x - trunc(x))
  FUNCTION(Modf, -1e3, 1e3, nullptr, pair(trunc(x), x - trunc(x)))
  FUNCTION(Add, -1e3, 1e3, nullptr, x + y)
  FUNCTION(Sub, -1e3, 1e3, nullptr, x - y)
  FUNCTION(Mul, -1e3, 1e3, nullptr, x * y)
  FUNCTION(MulByConj, -1e3, 1e3, nullptr, x * conj(y))
  FUNCTION(Div, 1, 1e3, nullptr, x / y)
  FUNCTION(Sqr, -1e3, 1e3, nullptr, x * x)
  FUNCTION(Abs, -1e3, 1e3, nullptr, abs(x))
  FUNCTION(Arg, -1e3, 1e3, nullptr, arg(x))
  FUNCTION(Conj, -1e3, 1e3, nullptr, conj(x))
  FUNCTION(CopySign, -1e3, 1e3, nullptr, copysign(x, y))
  FUNCTION(LinearFrac, 1, 1e3, nullptr, (x * decltype(x)(2) + decltype(x)(3)) / (y * decltype(x)(4) + decltype(x)(5)))
  FUNCTION(Inv, 1, 1e3, nullptr, decltype(x)(1) / x)
  FUNCTION(Fmod, 1, 1e3, "fmod", fmod(x, y))
  FUNCTION(Remainder, 1, 1e3, "remainder", remainder(x, y))
  FUNCTION(Fdim, -1e3, 1e3, "fdim", fdim(x, y))
  FUNCTION(Fmax, -1e3, 1e3, "fmax", fmax(x, y))
  FUNCTION(Fmin, -1e3, 1e3, "fmin", fmin(x, y))
  FUNCTION(MaxMag, -1e3, 1e3, nullptr, abs(x) > abs(y) || y != y ? x : y)
  FUNCTION(MinMag, -1e3, 1e3, nullptr, abs(x) < abs(y) || y != y ? x : y)
  FUNCTION(NextAfter, -1e3, 1e3, "nextafter", nextafter(x, y))
  FUNCTION(Logb, 0, 1e3, nullptr, logb(x))
  FUNCTION(Sqrt, 0, 1e3, "sqrt", sqrt(x))
  FUNCTION(InvSqrt, 0, 1e3, nullptr, 1 / sqrt(x))
  FUNCTION(Cbrt, -1e3, 1e3, "cbrt", cbrt(x))
  FUNCTION(InvCbrt, 1, 1e3, nullptr, 1 / cbrt(x))
  FUNCTION(Pow2o3, -1e3, 1e3, nullptr, cbrt(x * x))
  FUNCTION(Pow3o2, 0, 1e3, nullptr, x * sqrt(x))
  FUNCTION(Pow, 0.5, 10, "pow", pow(x, y))
  FUNCTION(Powr, 0.5, 10, "pow", pow(x, y))
  FUNCTION(Powx, 0.5, 10, "pow", pow(x, y))
  FUNCTION(Hypot, -1e3, 1e3, "hypot", hypot(x, y))
  FUNCTION(Exp, -10, 10, "exp", exp(x))
  FUNCTION(Exp2, -10, 10, "exp2", exp2(x))
  FUNCTION(Exp10, -10, 10, "exp10", exp10(x))
  FUNCTION(Expm1, -10, 10, "expm1", expm1(x))
  FUNCTION(Ln, 0, 1e3, "log", log(x))
  FUNCTION(Log2, 0, 1e3, "log2", log2(x))
  FUNCTION(Log10, 0, 1e3, "log10", log10(x))
  FUNCTION(Log1p, 0, 1e3, "log1p", log1p(x))
  FUNCTION(Cos, -10, 10, "cos", cos(x))
  FUNCTION(Sin, -10, 10, "sin", sin(x))
  FUNCTION(SinCos, -10, 10, "sincos", pair(sin(x), cos(x)))
  FUNCTION(CIS, -10, 10, nullptr, cis(x))
  FUNCTION(Tan, -10, 10, "tan", tan(x))
  FUNCTION(Cospi, -10, 10, "cospi", cos(decltype(x)(pi) * x))
  FUNCTION(Sinpi, -10, 10, "sinpi", sin(decltype(x)(pi) * x))
  FUNCTION(SinCospi, -10, 10, "sincospi", pair(sin(decltype(x)(pi) * x), cos(decltype(x)(pi) * x)))
  FUNCTION(Tanpi, -10, 10, nullptr, tan(decltype(x)(pi) * x))
  FUNCTION(Cosd, -400, 400, nullptr, cos(decltype(x)(degree) * x))
  FUNCTION(Sind, -400, 400, nullptr, sin(decltype(x)(degree) * x))
  FUNCTION(Tand, -400, 400, nullptr, tan(decltype(x)(degree) * x))
  FUNCTION(Acos, -1, 1, "acos", acos(x))
  FUNCTION(Asin, -1, 1, "asin", asin(x))
  FUNCTION(Atan, -10, 10, "atan", atan(x))
  FUNCTION(Atan2, -10, 10, "atan2", atan2(x, y))
  FUNCTION(Acospi, -1, 1, nullptr, acos(x) / decltype(x)(pi))
  FUNCTION(Asinpi, -1, 1, nullptr, asin(x) / decltype(x)(pi))
  FUNCTION(Atanpi, -10, 10, nullptr, atan(x) / decltype(x)(pi))
  FUNCTION(Atan2pi, -10, 10, nullptr, atan2(x, y) / decltype(x)(pi))
  FUNCTION(Cosh, -10, 10, "cosh", cosh(x))
  FUNCTION(Sinh, -10, 10, "sinh", sinh(x))
  FUNCTION(Tanh, -5, 5, "tanh", tanh(x))
  FUNCTION(Acosh, 1, 1e3, "acosh", acosh(x))
  FUNCTION(Asinh, -1e3, 1e3, "asinh", asinh(x))
  FUNCTION(Atanh, -1, 1, "atanh", atanh(x))
  FUNCTION(Erf, -3, 3, "erf", erf(x))
  FUNCTION(Erfc, -3, 8, "erfc", erfc(x))
  FUNCTION(CdfNorm, -5, 5, nullptr, erfc(x * decltype(x)(-M_SQRT1_2)) / 2)
  FUNCTION(Erfcx, -3, 8, nullptr, exp(x * x) * erfc(x))
  FUNCTION(ErfInv, -1, 1, nullptr, decltype(x)(gsl_cdf_ugaussian_Pinv((x + 1) / 2) * M_SQRT1_2))
  FUNCTION(ErfcInv, 0, 2, nullptr, decltype(x)(gsl_cdf_ugaussian_Pinv(x / 2) * -M_SQRT1_2))
  FUNCTION(CdfNormInv, 0, 1, nullptr, decltype(x)(gsl_cdf_ugaussian_Pinv(x)))
  FUNCTION(LGamma, 0.1, 50, "lgamma", lgamma(x))
  FUNCTION(TGamma, 0.1, 30, "tgamma", tgamma(x))
  FUNCTION(ExpInt1, 0.1, 20, nullptr, decltype(x)(gsl_sf_expint_E1(x)))
  FUNCTION(I0, 0, 20, nullptr, decltype(x)(gsl_sf_bessel_I0(x)))
  FUNCTION(I1, 0, 20, nullptr, decltype(x)(gsl_sf_bessel_I1(x)))
  FUNCTION(J0, 0, 50, nullptr, j0(x))
  FUNCTION(J1, 0, 50, nullptr, j1(x))
  FUNCTION(Jn, 0, 50, nullptr, jn(3, x))
  FUNCTION(Y0, 0, 50, nullptr, y0(x))
  FUNCTION(Y1, 0, 50, nullptr, y1(x))
  FUNCTION(Yn, 0, 50, nullptr, yn(3, x))
#undef FUNCTION
  functions["Powx"].second = 1.7;
  functions["Jn"].second = functions["Yn"].second = 3;
}

/// SLEEF's function by the name of the C library's, in one of some accuracies.
void* sleefSymbol(const std::string& function, char type, std::initializer_list<const char*> accuracies) {
  static void* const library = dlopen("libsleef.so.3", RTLD_NOW);
  for (const std::string accuracy : accuracies)
    if (void* f = dlsym(library, ("Sleef_" + function + (type == 's' ? "f16" : "d8") + accuracy + "avx512f").c_str()))
      return f;
  return nullptr;
}

template <class V, class Pair, class T>
void runSleef(void* f, const Operation& operation, int n, const void* a, const void* b, void* r, void* s) {
  constexpr int lanes = sizeof(V) / sizeof(T);
  const auto load = [](const void* p, int i) {
    V v;
    std::memcpy(&v, static_cast<const T*>(p) + i, sizeof v);
    return v;
  };
  const auto store = [](void* p, int i, V v) { std::memcpy(static_cast<T*>(p) + i, &v, sizeof v); };
  for (int i = 0; i < n; i += lanes)
    if (operation.arguments() == 2 || operation.argumentClass == Class::Scalar) {
      store(r, i, reinterpret_cast<V (*)(V, V)>(f)(load(a, i), load(b, i)));
    } else if (operation.results() == 2) {
      const Pair both = reinterpret_cast<Pair (*)(V)>(f)(load(a, i));
      store(r, i, both.x), store(s, i, both.y);
    } else {
      store(r, i, reinterpret_cast<V (*)(V)>(f)(load(a, i)));
    }
}

/// Ours come first, in the order of the accuracies.
enum Column { Sleef10 = 3, Sleef35, UserLoop, columns };

/// Prints a line for each operation, when the last of its times is there.
class Table : public benchmark::BenchmarkReporter {
 public:
  bool ReportContext(const Context&) override {
    std::printf("%-22s%14s%14s%14s%12s%11s%8s\n", "", "LA", "HA", "EP", "SLEEF 1.0", "SLEEF 3.5", "loop");
    return true;
  }
  void ReportRuns(const std::vector<Run>& runs) override {
    for (const Run& run : runs) {
      if (run.run_type != Run::RT_Iteration) continue;
      const std::string name = run.run_name.function_name;
      const std::size_t slash = name.find('/');
      if (name.substr(0, slash) != row) finishRow(), row = name.substr(0, slash);
      double& time = times[std::stoi(name.substr(slash + 1))];
      const double measured = run.GetAdjustedRealTime() / run.counters.at("elements");
      if (time == 0 || measured < time) time = measured;
    }
  }
  void Finalize() override { finishRow(); }

 private:
  void finishRow() {
    if (row.empty()) return;
    std::printf("%-22s", row.c_str());
    for (const int accuracy : {LA, HA, EP}) {
      double rival = 0;
      for (const int column : {Sleef10, UserLoop, Sleef35})
        if (times[column] != 0 && (column != Sleef35 || accuracy != HA) && (rival == 0 || times[column] < rival))
          rival = times[column];
      print("%8.3f", times[accuracy]);
      print(" %4.1fx", times[accuracy] == 0 ? 0 : rival / times[accuracy]);
    }
    print("%12.3f", times[Sleef10]);
    print("%11.3f", times[Sleef35]);
    print("%8.3f", times[UserLoop]);
    std::puts("");
    std::fill_n(times, columns, 0);
  }
  static void print(const char* format, double x) {
    char text[40];
    const int length = std::snprintf(text, sizeof text, format, x);
    std::printf("%*s", length, x == 0 ? "" : text);
  }
  std::string row;
  double times[columns] = {};
};

/// Two argument and two result arrays, each on a cache line and in a quarter of its own of a page, so that no load
/// seems to wait for a store.
class Data {
 public:
  Data(int elements, const Operation& operation, const Function& function)
      : linesEach(elements * operation.argumentSize() / 4096 * 64 + 64 + 16), lines(4 * linesEach) {
    std::mt19937 random;
    std::uniform_real_distribution<double> inside(function.from, function.to);
    const int parts = operation.argumentSize() / operation.realSize();
    for (std::size_t i = 0; i < 2 * linesEach * sizeof(Line) / operation.realSize(); ++i) {
      const bool isZero = function.realOnly && i % parts != 0;
      const double x = isZero ? 0 : inside(random) * (i % 10 == 0 ? function.everyTenth : 1);
      if (operation.realSize() == 4)
        static_cast<float*>(a())[i] = static_cast<float>(x);
      else
        static_cast<double*>(a())[i] = x;
    }
    if (function.second == 0) return;
    if (operation.realSize() == 4)
      std::fill_n(static_cast<float*>(b()), elements * parts, static_cast<float>(function.second));
    else
      std::fill_n(static_cast<double*>(b()), elements * parts, function.second);
  }
  void* a() { return lines.data(); }
  void* b() { return &lines[linesEach]; }
  void* r() { return &lines[2 * linesEach]; }
  void* s() { return &lines[3 * linesEach]; }

 private:
  struct alignas(64) Line {
    std::byte bytes[64];
  };
  std::size_t linesEach;
  std::vector<Line> lines;
};

/// Registers one row: calls of n elements.
void measure(const std::string& row, const Operation& operation, const Function& function, int n, int increment) {
  const auto data = std::make_shared<Data>((n + 16) * increment, operation, function);

  const auto add = [&](int column, auto run) {
    benchmark::RegisterBenchmark((row + '/' + std::to_string(column)).c_str(),
                                 [=](benchmark::State& state) {
                                   for (auto _ : state) {
                                     run(data->a(), data->b(), data->r(), data->s());
                                     benchmark::ClobberMemory();
                                   }
                                   state.counters["elements"] = n;
                                 })
        ->MinTime(0.003)
        ->Repetitions(5);
  };
  for (const Accuracy accuracy : {LA, HA, EP}) {
    if (accuracy != HA && operation.kernels[accuracy] == operation.kernels[HA]) continue;
    const AnyKernel entry = operation.entry(accuracy, increment != 1);
    add(accuracy, [=, &operation](void* a, void* b, void* r, void* s) {
      const std::array<void*, 3> arrays = operation.arguments() == 2 ? std::array{a, b, r} : std::array{a, r, s};
      const double first = function.second != 0 ? function.second : 1.7;
      const auto single = static_cast<float>(first);
      const auto scalars = operation.type() == 'c'     ? Scalars(std::array{std::complex<float>(single, single)})
                           : operation.type() == 'z'   ? Scalars(std::array{std::complex<double>(first, first)})
                           : operation.realSize() == 4 ? Scalars(std::array{single, 3.0f, 4.0f, 5.0f})
                                                       : Scalars(std::array{first, 3.0, 4.0, 5.0});
      if (increment == 1)
        callUnitStride(entry, n, arrays, scalars);
      else
        callStrided(entry, n, {{{arrays[0], increment}, {arrays[1], increment}, {arrays[2], increment}}}, scalars);
    });
  }
  const auto addSleef = [&](int column, std::initializer_list<const char*> accuracies) {
    if (void* f = sleefSymbol(function.sleef, operation.type(), accuracies))
      add(column, [=, &operation](void* a, void* b, void* r, void* s) {
        (operation.type() == 's' ? runSleef<__m512, Sleef___m512_2, float>
                                 : runSleef<__m512d, Sleef___m512d_2, double>)(f, operation, n, a, b, r, s);
      });
  };
  if (function.sleef != nullptr && !operation.isComplex() && increment == 1) {
    addSleef(Sleef10, {"_u10", "_u05", "_u15", "_"});
    addSleef(Sleef35, {"_u35"});
  }
  const auto found = function.loops.find(
      operation.argumentClass == Class::ToComplex ? (operation.type() == 'c' ? 's' : 'd') : operation.type());
  if (found != function.loops.end())
    add(UserLoop, [=, f = found->second](void* a, void* b, void* r, void* s) { f(n, a, b, r, s, increment); });
}
}  // namespace

int main(int argc, char** argv) {
  benchmark::Initialize(&argc, argv);
  addFunctions();
  ozt_tup_kernel_SetMode(ERRMODE_IGNORE | TupModeFlushOff);
  const auto functionOf = [](const Operation& operation) { return functions[std::string(operation.name.substr(1))]; };
  for (const Operation& operation : operations)
    measure(std::string(operation.name), operation, functionOf(operation), 1024, 1);
  // Calls that aren't the common ones: strided arrays, and a few elements.
  for (const char* name : {"sCeil", "dCeil", "sAbs", "dSqr", "sCopySign", "sModf", "sExp", "dExp", "cAdd", "zMul",
                           "cSqrt", "zSqrt", "cExp", "zExp"}) {
    const Operation& operation = *findOperation(name);
    const Function function = functionOf(operation);
    measure(std::string(name) + ", increments 2", operation, function, 512, 2);
    for (const int few : {1, 4, 16})
      measure(std::string(name) + ", n = " + std::to_string(few), operation, function, few, 1);
  }
  // Complex arrays often hold real numbers.
  for (const Operation& operation : operations) {
    if (!operation.isComplex() || operation.argumentClass == Class::ToComplex) continue;
    Function function = functionOf(operation);
    function.realOnly = true;
    measure(std::string(operation.name) + ", real", operation, function, 1024, 1);
  }
  // Whole powers of numbers of both signs, and powers that are often 0.
  for (const char* name : {"sPow", "dPow", "sPowx", "dPowx"}) {
    const Operation& operation = *findOperation(name);
    Function cubes = functionOf(operation);
    cubes.from = -10, cubes.second = 3;
    measure(std::string(name) + ", x^3", operation, cubes, 1024, 1);
    Function small = functionOf(operation);
    small.from = 0, small.to = 1, small.second = operation.realSize() == 4 ? 200 : 2000;
    measure(std::string(name) + ", small", operation, small, 1024, 1);
  }
  // Arguments that take more to reduce: those that a multiple of pi in some parts is still enough for, and those that
  // need the bits of 2/pi, all or some of them.
  for (const char* name : {"sSin", "dSin", "sCos", "dCos", "sTan", "dTan", "sSinCos", "dSinCos"}) {
    const Operation& operation = *findOperation(name);
    const bool single = operation.realSize() == 4;
    Function large = functionOf(operation), huge = large, mixed = large;
    large.from = single ? 1e4 : 1e8, large.to = single ? 3.9e4 : 1e14;
    huge.from = 1e20, huge.to = 1e30;
    mixed.everyTenth = 1e20;
    measure(std::string(name) + ", large", operation, large, 1024, 1);
    measure(std::string(name) + ", huge", operation, huge, 1024, 1);
    measure(std::string(name) + ", 1 in 10 huge", operation, mixed, 1024, 1);
  }
  for (const char* name : {"sLGamma", "dLGamma", "sTGamma", "dTGamma"}) {
    const Operation& operation = *findOperation(name);
    Function negative = functionOf(operation);
    negative.from = -20, negative.to = 0;
    measure(std::string(name) + ", negative", operation, negative, 1024, 1);
  }
  Table table;
  benchmark::RunSpecifiedBenchmarks(&table);
}

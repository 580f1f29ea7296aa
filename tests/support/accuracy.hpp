#pragma once

#include <acb.h>
#include <arb.h>
#include <gtest/gtest.h>
#include <mpfr.h>

#include <bit>
#include <cmath>
#include <complex>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <iomanip>
#include <limits>
#include <vector>

#include "tests/support/operations.hpp"

/// The errors of operations, measured against Arb:
///
///     TEST(Exponential, Accuracy) {
///       expectAccuracy({
///           // operation, reference, intervals of arguments, bounds in ulps for LA, HA, EP
///           {"sExp", arb_exp, {{-104, 89}}, {0.7, 0.51, 3000}},
///           {"sPow", arb_pow, {{0x1p-126, 0x1p127}}, {{-30, 30}}, {2, 0.6, 4000}},
///           {"sSinCos", arb_sin_cos, {{-1e4, 1e4}}, {2, 0.6, 4000}},
///           // real and imaginary parts, of both arguments where there are two
///           {"zExp", acb_exp, {{-700, 700}}, {{-10, 10}}, {4, 1, 3e7}},
///       });
///     }
///
/// Each prints its worst error with the argument. An ulp is one last place of the exact result, below the normal range
/// that of the smallest normal number; infinity counts as the first power of two that is too large. The parts of a
/// complex result count each for itself. ARGUMENTS=1e8 in the environment tries so many arguments an operation, on all
/// processors.
namespace accuracy {

/// Ends included. A reference must have a value everywhere inside, but for poles.
struct Interval {
  double from, to;
};
using Intervals = std::vector<Interval>;

/// The greatest numbers below infinity, in single and double precision.
inline constexpr float greatest = std::numeric_limits<float>::max();
inline constexpr double greatestDouble = std::numeric_limits<double>::max();

struct Ulps {
  double la, ha, ep;
};

struct Row {
  using Unary = void (*)(arb_ptr, arb_srcptr, slong);
  using Binary = void (*)(arb_ptr, arb_srcptr, arb_srcptr, slong);
  using TwoResults = void (*)(arb_ptr, arb_ptr, arb_srcptr, slong);
  using Complex = void (*)(acb_ptr, acb_srcptr, slong);
  using ComplexToReal = void (*)(arb_ptr, acb_srcptr, slong);
  using ComplexBinary = void (*)(acb_ptr, acb_srcptr, acb_srcptr, slong);

  Row(const char* name, Unary f, Intervals a, Ulps bounds) : name(name), unary(f), a(a), bounds(bounds) {}
  Row(const char* name, TwoResults f, Intervals a, Ulps bounds) : name(name), twoResults(f), a(a), bounds(bounds) {}
  /// The second argument is an array or a scalar, as the operation has it.
  Row(const char* name, Binary f, Intervals a, Intervals b, Ulps bounds)
      : name(name), binary(f), a(a), b(b), bounds(bounds) {}
  Row(const char* name, Complex f, Intervals re, Intervals im, Ulps bounds)
      : name(name), complex(f), a(re), b(im), bounds(bounds) {}
  Row(const char* name, ComplexToReal f, Intervals re, Intervals im, Ulps bounds)
      : name(name), complexToReal(f), a(re), b(im), bounds(bounds) {}
  Row(const char* name, ComplexBinary f, Intervals re, Intervals im, Ulps bounds)
      : name(name), complexBinary(f), a(re), b(im), bounds(bounds) {}
  /// How many arguments to try, where the default takes too long.
  Row& tries(long n) {
    count = n;
    return *this;
  }
  /// Both parts of a complex result in ulps of the greater one.
  Row& asAWhole() {
    whole = true;
    return *this;
  }
  /// In ulps of this size at the first argument, unless the result is greater: for functions that swing around 0.
  Row& inUlpsOf(double (*size)(double)) {
    amplitude = size;
    return *this;
  }
  /// Measures with subnormal numbers flushed to zero.
  Row& flushing() {
    flush = TupModeFlushOn;
    return *this;
  }

  /// No result may be greater than this, however small its error.
  Row& within(double limit) {
    most = limit;
    return *this;
  }

  const char* name;
  Unary unary = nullptr;
  Binary binary = nullptr;
  TwoResults twoResults = nullptr;
  Complex complex = nullptr;
  ComplexToReal complexToReal = nullptr;
  ComplexBinary complexBinary = nullptr;
  Intervals a, b = {{0, 0}};
  Ulps bounds;
  long count = 1 << 17;
  bool whole = false;
  double (*amplitude)(double) = nullptr;
  std::uint32_t flush = TupModeFlushOff;
  double most = INFINITY;
};

/// Exact values, good to far more than a last place; NaN where the function has none, as at a pole.
class Reference {
 public:
  explicit Reference(const Row& row) : row(row) {
    for (acb_ptr x : {&a, &b, &r}) acb_init(x);
    mpfr_init2(rounded, 64);
  }
  ~Reference() {
    for (acb_ptr x : {&a, &b, &r}) acb_clear(x);
    mpfr_clear(rounded);
  }
  Reference(const Reference&) = delete;

  template <class T>
  void operator()(const T (&x)[2], const T (&y)[2], long double (&exact)[2]) {
    acb_set_d_d(&a, x[0], x[1]);
    acb_set_d_d(&b, y[0], y[1]);
    arb_ptr r1 = acb_realref(&r), r2 = acb_imagref(&r);
    for (slong precision = 96; precision < 10000; precision *= 2) {
      if (row.unary) row.unary(r1, acb_realref(&a), precision);
      if (row.binary) row.binary(r1, acb_realref(&a), acb_realref(&b), precision);
      if (row.twoResults) row.twoResults(r1, r2, acb_realref(&a), precision);
      if (row.complex) row.complex(&r, &a, precision);
      if (row.complexToReal) row.complexToReal(r1, &a, precision);
      if (row.complexBinary) row.complexBinary(&r, &a, &b, precision);
      if (isSharp(r1) && isSharp(r2)) break;
    }
    exact[0] = value(r1);
    exact[1] = value(r2);
  }

 private:
  static bool isSharp(arb_srcptr x) { return arb_rel_accuracy_bits(x) > 72; }
  long double value(arb_srcptr x) {
    // A zero that Arb doesn't know to be one gets smaller and smaller, but never sharp.
    if (!isSharp(x)) return arb_contains_zero(x) && mag_cmp_2exp_si(arb_radref(x), -3000) < 0 ? 0 : NAN;
    arf_get_mpfr(rounded, arb_midref(x), MPFR_RNDN);
    return mpfr_get_ld(rounded, MPFR_RNDN);
  }
  const Row& row;
  acb_struct a, b, r;
  mpfr_t rounded;
};

/// In ulps of `size`, which is the exact result itself but where only a greater one counts. At a pole an infinity of
/// either sign is right.
template <class T>
double error(T result, long double exact, long double size) {
  if (std::isnan(exact)) exact = size = std::copysign(INFINITY, result);
  using Limits = std::numeric_limits<T>;
  const long double tooLarge = std::scalbn(1.0L, Limits::max_exponent);
  const auto limited = [=](long double x) { return std::isnan(x) ? x : std::clamp(x, -tooLarge, tooLarge); };
  const int exponent = std::max(size == 0 ? INT_MIN : std::ilogb(limited(size)), Limits::min_exponent - 1);
  return std::scalbn(std::fabs(limited(result) - limited(exact)), Limits::digits - 1 - exponent);
}

/// Arguments by number: the same ones in every run. Half of them are spread over the floating-point numbers of the
/// intervals, half over their length; some are round numbers or next to one, where methods change.
template <class T>
class Arguments {
 public:
  Arguments(const Intervals& intervals, std::uint64_t seed) : intervals(intervals), seed(seed) {}

  T operator()(long i) const {
    const Interval& interval = intervals[i % intervals.size()];
    const T from = interval.from, to = interval.to;
    i /= intervals.size();
    if (i < 8) return std::clamp(step(i % 2 ? to : from, i / 2 * (i % 2 ? -1 : 1)), from, to);
    const std::uint64_t random = mix(seed + i);
    const double part = static_cast<double>(random >> 11) * 0x1p-53;
    T x = i % 2 ? static_cast<T>(from * (1 - part) + to * part) : between(from, to, random);
    if (random % 8 == 0) {
      constexpr int dropped = std::numeric_limits<T>::digits - 5;
      x = step(std::bit_cast<T>(std::bit_cast<Bits>(x) >> dropped << dropped), static_cast<int>(random / 8 % 3) - 1);
    }
    return std::clamp(x, from, to);
  }

 private:
  using Bits = std::conditional_t<sizeof(T) == 4, std::int32_t, std::int64_t>;
  /// Neighbouring numbers have neighbouring places in the order.
  static std::int64_t order(T x) {
    const auto bits = std::bit_cast<Bits>(x);
    return bits < 0 ? std::numeric_limits<Bits>::min() - static_cast<std::int64_t>(bits) : bits;
  }
  static T number(std::int64_t order) {
    return std::bit_cast<T>(static_cast<Bits>(order < 0 ? std::numeric_limits<Bits>::min() - order : order));
  }
  static T step(T x, int places) { return number(order(x) + places); }
  static T between(T from, T to, std::uint64_t random) {
    const std::uint64_t distance = static_cast<std::uint64_t>(order(to)) - order(from) + 1;
    return number(order(from) + static_cast<std::uint64_t>(static_cast<unsigned __int128>(random) * distance >> 64));
  }
  static std::uint64_t mix(std::uint64_t x) {
    x *= 0x9E3779B97F4A7C15;
    x = (x ^ x >> 30) * 0xBF58476D1CE4E5B9;
    x = (x ^ x >> 27) * 0x94D049BB133111EB;
    return x ^ x >> 31;
  }
  const Intervals& intervals;
  std::uint64_t seed;
};

template <class T>
struct Worst {
  double error = -1;
  T a[2], b[2], result;
  long double exact;

  void take(const Worst& other) {
    if (!(other.error <= error) && !std::isnan(error)) *this = other;
  }
};

/// T is the real type.
template <class T>
void measure(const Operation& operation, const Row& row) {
  constexpr int chunk = 256;
  const char* dense = std::getenv("ARGUMENTS");
  const long chunks = static_cast<long>(dense ? std::atof(dense) : row.count) / chunk + 1;
  const bool scalar = operation.argumentClass == Class::Scalar;
  const int in = operation.argumentSize() / sizeof(T), out = operation.resultSize() / sizeof(T);
  const int results = std::max(operation.results(), out);
  const Arguments<T> first(row.a, 0), second(row.b, 1ull << 40), third(row.a, 1ull << 41), fourth(row.b, 1ull << 42);

  Worst<T> worst[3][2];
#pragma omp parallel if (dense)
  {
    const auto before = static_cast<std::uint32_t>(ozt_tup_kernel_SetMode(ERRMODE_IGNORE | row.flush));
    Reference reference(row);
    Worst<T> own[3][2];
#pragma omp for schedule(dynamic, 16)
    for (long c = 0; c < chunks; ++c) {
      T a[2 * chunk], b[2 * chunk], r[2][2 * chunk], x[chunk][2] = {}, y[chunk][2] = {};
      long double exact[chunk][2];
      for (int i = 0; i < chunk; ++i) {
        const long k = c * chunk + i, scalarK = scalar ? c : k;
        x[i][0] = first(k);
        if (in == 2) {
          x[i][1] = second(k);
          y[i][0] = third(scalarK);
          y[i][1] = fourth(scalarK);
        } else {
          y[i][0] = second(scalarK);
        }
        std::copy_n(x[i], in, a + i * in);
        std::copy_n(y[i], in, b + i * in);
        reference(x[i], y[i], exact[i]);
      }
      for (const Accuracy accuracy : accuracies) {
        callUnitStride(operation, accuracy, chunk, a, b, r[0], r[1]);
        for (int j = 0; j < results; ++j)
          for (int i = 0; i < chunk; ++i) {
            const T result = out == 2 ? r[0][2 * i + j] : r[j][i];
            long double size = row.whole ? std::max(std::fabs(exact[i][0]), std::fabs(exact[i][1])) : exact[i][j];
            if (row.amplitude) size = std::max<long double>(std::fabs(size), row.amplitude(x[i][0]));
            own[accuracy][j].take({std::fabs(result) > row.most ? INFINITY : error(result, exact[i][j], size),
                                   {x[i][0], x[i][1]},
                                   {y[i][0], y[i][1]},
                                   result,
                                   exact[i][j]});
          }
      }
    }
#pragma omp critical
    for (int k = 0; k < 6; ++k) worst[k / 2][k % 2].take(own[k / 2][k % 2]);
    flint_cleanup();
    ozt_tup_kernel_SetMode(before);
  }

  for (const Accuracy accuracy : accuracies)
    for (int j = 0; j < results; ++j) {
      const Worst<T>& w = worst[accuracy][j];
      const double bound = accuracy == LA ? row.bounds.la : accuracy == HA ? row.bounds.ha : row.bounds.ep;
      char text[300];
      int length =
          std::snprintf(text, sizeof text, "%-10s %s %9.4f ulp at", row.name, accuracyNames[accuracy], w.error);
      for (const auto& argument : {w.a, w.b}) {
        if (argument == w.b && row.binary == nullptr && row.complexBinary == nullptr) break;
        length +=
            std::snprintf(text + length, sizeof text - length, in == 2 ? " %a%+ai" : " %a", argument[0], argument[1]);
      }
      std::puts(text);
      EXPECT_LE(w.error, bound) << text << ": " << w.result << " for " << std::setprecision(21) << w.exact;
    }
}

inline void expectAccuracy(std::initializer_list<Row> rows) {
  for (const Row& row : rows) {
    const Operation* operation = findOperation(row.name);
    if (operation == nullptr)
      ADD_FAILURE() << row.name << " is no operation";
    else
      operation->realSize() == 4 ? measure<float>(*operation, row) : measure<double>(*operation, row);
  }
}
}  // namespace accuracy
using accuracy::expectAccuracy;

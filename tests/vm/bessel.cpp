// Bessel functions.
#include <arb_hypgeom.h>

#include "tests/support/accuracy.hpp"
#include "tests/support/references.hpp"
#include "tests/support/worked_values.hpp"

namespace {
// Rows for these take a function of x alone, so the order is fixed as a template argument.
template <int order>
constexpr auto J = besselOfOrder<arb_hypgeom_bessel_j, order>;
template <int order>
constexpr auto Y = besselOfOrder<arb_hypgeom_bessel_y, order>;
/// How far they swing.
double amplitude(double x) { return std::sqrt(M_2_PI / x); }
// Arb wants the order before x, the operations take x first. The wrappers swap them, so that the
// rows list arguments as the operations do.
void Jn(arb_ptr r, arb_srcptr x, arb_srcptr order, slong precision) { arb_hypgeom_bessel_j(r, order, x, precision); }
void Yn(arb_ptr r, arb_srcptr x, arb_srcptr order, slong precision) { arb_hypgeom_bessel_y(r, order, x, precision); }

/// One bound for all accuracies, which share a kernel; and fewer arguments, as exact values take long.
accuracy::Row row(const char* name, accuracy::Row::Unary f, accuracy::Intervals x, double bound) {
  return accuracy::Row(name, f, x, {bound, bound, bound}).tries(10000);
}
}  // namespace

TEST(Bessel, Accuracy) {
  // Starts at 47.5, below the ends of the nearer intervals at 47.9 and 49.4, so that no stretch
  // between is left out. Errors here are measured against the swing, about 0.08 at x = 100,
  // because close to a zero the ulp of the result itself shrinks towards nothing.
  const accuracy::Intervals far = {{47.5, 100}, {47.5, 1e300}};
  // Y gets positive arguments only, since it is NaN below zero. The single precision bound of 0.51
  // ulp allows hardly more than correct rounding.
  expectAccuracy({
      row("sJ0", J<0>, {{-100, 100}, {0, 1e38}}, 0.51),
      row("sJ1", J<1>, {{-100, 100}, {0, 1e38}}, 0.51),
      row("sY0", Y<0>, {{0x1p-149, 100}, {0.5, 50}, {50, 1e38}}, 0.51),
      row("sY1", Y<1>, {{0x1p-149, 100}, {0.5, 50}, {50, 1e38}}, 0.51),
      // the last intervals are around zeros
      row("dJ0", J<0>, {{-47.9, 47.9}, {-4, 4}, {2.40482555769577, 2.40482555769578}}, 3),
      row("dJ1", J<1>, {{-49.4, 49.4}, {0x1p-1074, 4}, {47.9014608871854, 47.9014608871855}}, 3),
      row("dY0", Y<0>, {{0x1p-1074, 49.4}, {0.1, 4}, {0.893576966279167, 0.893576966279168}}, 3),
      row("dY1", Y<1>, {{0x1p-1074, 47.9}, {0.1, 4}, {2.19714132603101, 2.19714132603102}}, 3),
      row("dJ0", J<0>, far, 3.3).inUlpsOf(amplitude),
      row("dJ1", J<1>, far, 3.3).inUlpsOf(amplitude),
      row("dY0", Y<0>, far, 3.3).inUlpsOf(amplitude),
      row("dY1", Y<1>, far, 3.3).inUlpsOf(amplitude),
  });
}

TEST(Bessel, AccuracyOfAnyOrder) {
  using accuracy::Row;
  // The order is an argument of its own here, held fixed by an interval with equal ends.
  for (const double n : {2, 3, 10, 33, 127, 200}) {
    // Below the order neither function has a zero, so errors count in ulps of the result. Above it
    // both swing through zeros and are measured by their amplitude. For n = 10 the first range is
    // 0.33 to 10, for n = 200 it is 100 to 200.
    const accuracy::Intervals order = {{n, n}}, below = {{n < 128 ? n / 30 : n / 2, n}, {0.9 * n, n}},
                              above = {{n, 1.2 * n}, {n, 20 * n}, {1e3, 1e9}};
    const accuracy::Ulps single = {0.51, 0.51, 0.51}, bounds = {6, 6, 6};
    expectAccuracy({
        Row("sJn", Jn, below, order, single).tries(500),
        Row("dJn", Jn, below, order, bounds).tries(2000),
        Row("dYn", Yn, below, order, bounds).tries(500),
        Row("sYn", Yn, above, order, single).tries(500).inUlpsOf(amplitude),
        Row("dJn", Jn, above, order, bounds).tries(500).inUlpsOf(amplitude),
        Row("dYn", Yn, above, order, bounds).tries(500).inUlpsOf(amplitude),
    });
  }
  // On the long way down from a high order no low part may be lost.
  expectAccuracy({Row("dJn", Jn, {{950, 1000}}, {{1000, 1000}}, {6, 6, 6}).tries(500).flushing()});
}

// J(n + 1) Y(n) - J(n) Y(n + 1) = 2 / (pi x) holds J, which comes down from high orders, against Y, which goes up.
TEST(Bessel, KindsOfHighOrderMatch) {
  constexpr int count = 10;
  // The order goes in as one parameter for the whole array, not as an array beside x. With one
  // array of arguments and one of results the third place stays null. The cast is there because
  // the list takes pointers to mutable numbers.
  const auto call = [](const char* name, const double* x, double order, double* r) {
    callUnitStride(findOperation(name)->entry(HA), count, {const_cast<double*>(x), r, nullptr}, std::array{order});
  };
  for (const double n : {31., 128., 1000., 5150., 5151., 30000., 1e5}) {
    // Most points lie close to the order, where the functions change from steady growth or decay
    // to swinging. Much further below, J would underflow and Y overflow, and their products would
    // say nothing.
    const double x[count] = {0.97 * n, 0.99 * n, 0.999 * n, n, n + 0.5, n + 1.5, 1.001 * n, 3 * n, n * n / 4, 1e15};
    double j[2][count], y[2][count];
    for (int i = 0; i < 2; ++i) {
      // Index i holds order n + i, because the identity needs two neighbouring orders at the same
      // x.
      call("dJn", x, n + i, j[i]);
      call("dYn", x, n + i, y[i]);
    }
    for (int i = 0; i < count; ++i) {
      const double first = j[1][i] * y[0][i], second = j[0][i] * y[1][i];
      // The two products can nearly cancel, so the tolerance is relative to their sizes and not to
      // the difference; 3e-15 is about 14 times the spacing of doubles at 1. Should J wrongly be 0
      // for both orders, difference and tolerance would both be 0 and the check would fail.
      EXPECT_NEAR(first - second, M_2_PI / x[i], 3e-15 * (std::abs(first) + std::abs(second))) << n << " at " << x[i];
    }
  }
}

// Here signalling NaNs come out still signalling and without a flag, unlike in the arc functions;
// dJ0 drops their sign. Poles and negative arguments of Y leave the status ordinary.
TEST(Bessel, WorkedValues) {
  // Decimal results are rounded to the precision of the row and then have to match in all bits.
  // For tiny x, J1 is x / 2 and J2 is x * x / 8, so 1e-150 gives 1.25e-301. Orders are cut towards
  // zero: -3.9 counts as -3, and a negative odd order flips the sign, which shows in zeros and
  // infinities. A NaN as order acts like a huge one, with 0 for J and -infinity for Y.
  expectValues({
      {"J0", 0.0, 1.0},
      {"J0", -0.0, 1.0},
      {"J0", 1e-30, 1.0},
      {"J0", INFINITY, 0.0},
      {"J0", -INFINITY, 0.0},
      {"sJ0", 0xFF812345, 0xFF812345, TupStatusOk, 0},  // signalling
      {"dJ0", 0xFFF4000000012345, 0x7FF4000000012345, TupStatusOk, 0},
      {"J1", 0.0, 0.0},
      {"J1", -0.0, -0.0},
      {"J1", -0x1p-100, -0x1p-101},
      {"J1", INFINITY, 0.0},
      {"J1", -INFINITY, -0.0},
      {"sJ1", 0xFF812345, 0xFF812345, TupStatusOk, 0},
      {"dJ1", 0xFFF4000000012345, 0xFFF4000000012345, TupStatusOk, 0},
      {"dJ1", -0x1p-1073, -0x1p-1074},
      {"Y0", 0.0, -INFINITY},
      {"Y0", -0.0, -INFINITY},
      {"Y0", INFINITY, 0.0},
      {"sY0", -0x1p-149, 0x7FC00000},
      {"sY0", -INFINITY, 0x7FC00000},
      {"sY0", 0xFF812345, 0xFF812345, TupStatusOk, 0},
      {"sY0", 1.0, 0.08825696},
      {"sY0", 0x1p-149, -65.8232117},
      {"dY0", -0x1p-1074, 0x7FF8000000000000},
      {"dY0", -INFINITY, 0x7FF8000000000000},
      {"dY0", 0xFFF4000000012345, 0xFFF4000000012345, TupStatusOk, 0},
      {"Y1", 0.0, -INFINITY},
      {"Y1", -0.0, -INFINITY},
      {"Y1", INFINITY, 0.0},
      {"sY1", -1.0, 0x7FC00000},
      {"sY1", 0x1p-149, -INFINITY},
      {"sY1", 0xFF812345, 0xFF812345, TupStatusOk, 0},
      {"dY1", -1.0, 0x7FF8000000000000},
      {"dY1", 0x1p-1074, -INFINITY},
      {"dY1", 0xFFF4000000012345, 0xFFF4000000012345, TupStatusOk, 0},

      // Arguments and orders, which are cut to whole numbers.
      {"Jn", {0.0, 0.7}, 1.0},
      {"Jn", {-0.0, 3.0}, -0.0},
      {"Jn", {0.0, -3.9}, -0.0},
      {"Jn", {-0.0, -3.0}, 0.0},
      {"Jn", {-0.0, 2.9}, 0.0},
      {"Jn", {INFINITY, 3.0}, 0.0},
      {"sJn", {-INFINITY, 3.0}, 0.0},
      {"dJn", {-INFINITY, 3.0}, -0.0},
      {"Jn", {1.0, NAN}, 0.0},
      {"Jn", {1.0, 1e30}, 0.0},
      {"Jn", {1e30, 1e30}, NAN},
      {"sJn", {0xFF812345, 3.0}, 0xFF812345, TupStatusOk, 0},
      {"dJn", {0xFFF4000000012345, 0.0}, 0xFFF4000000012345, TupStatusOk, 0},
      {"sJn", {-0.49, 41.0}, -0.0},
      {"dJn", {-0.2, 129.0}, 0.0},
      {"dJn", {1e-150, 2.0}, 1.25e-301},
      {"dJn", {1e-200, 2.0}, 0.0},
      {"sJn", {-41000.0, 2000.0}, 0.00393885454},
      {"sJn", {-21000.0, -1000.0}, 0.00480956505},
      {"sJn", {11001.0, 10000.0}, -0.00920049020},
      {"sJn", {29970.0, 30000.0}, 0.00421427506},
      {"sJn", {99800.0, 1e5}, 1.07529356e-6},
      {"Yn", {0.0, 3.0}, -INFINITY},
      {"Yn", {-0.0, -3.0}, -INFINITY},
      {"sYn", {-1.0, 3.0}, 0x7FC00000},
      {"dYn", {-INFINITY, 3.0}, 0x7FF8000000000000},
      {"Yn", {INFINITY, 3.0}, 0.0},
      {"Yn", {INFINITY, -3.0}, -0.0},
      {"Yn", {1.0, NAN}, -INFINITY},
      {"sYn", {0.3, -31.0}, INFINITY},
      {"dYn", {0.2, 130.0}, -INFINITY, TupStatusOk, FE_OVERFLOW | FE_INEXACT},
      {"dYn", {0.2, -131.0}, INFINITY},
      {"dYn", {1e-300, 2.0}, -INFINITY},
      {"dYn", {1e-300, -9.0}, INFINITY},
      {"dYn", {0x1p-1074, -1.0}, INFINITY},
      {"dYn", {0xFFF4000000012345, 0.0}, 0xFFF4000000012345, TupStatusOk, 0},
      {"sYn", {10000.0, 1000.0}, 0.00514396947},
      {"sYn", {99800.0, 1e5}, -46.8752768},
  });
}

TEST(Bessel, FlushSubnormals) {
  // sY0 takes a positive subnormal number for zero and gives its pole, though without flushing
  // even 0x1p-149 has a finite result. A negative one still gives NaN and not the pole of -0.0, so
  // its sign counts before it is flushed. J1 keeps the sign on its zero.
  expectValues(
      {
          {"J0", 0x1p-1030, 1.0},
          {"J1", -0x1p-1030, -0.0},
          {"sY0", 0x1p-130, -INFINITY},
          {"sY0", -0x1p-130, 0x7FC00000},
          {"sY1", 0x1p-130, -INFINITY},
          {"dY0", 0x1p-1030, -477.970514225752},
          {"dY0", -0x1p-1030, 0x7FF8000000000000},
          {"dY1", 0x1p-1030, -INFINITY},
          {"sYn", {0x1p-130, 2.0}, -INFINITY},
          {"dYn", {0x1p-1030, -3.0}, INFINITY},
          {"dJn", {0x1p-1030, 2.0}, 0.0},
      },
      TupModeFlushOn);
}

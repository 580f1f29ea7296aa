// Bessel functions.
#include <arb_hypgeom.h>

#include "tests/support/accuracy.hpp"
#include "tests/support/worked_values.hpp"

namespace {
/// A Bessel function of the first or second kind, J or Y, of one order.
template <auto function, int order>
void ofOrder(arb_ptr r, arb_srcptr x, slong precision) {
  arb_t n;
  arb_init(n);
  arb_set_ui(n, order);
  function(r, n, x, precision);
  arb_clear(n);
}
template <int order>
constexpr auto J = ofOrder<arb_hypgeom_bessel_j, order>;
template <int order>
constexpr auto Y = ofOrder<arb_hypgeom_bessel_y, order>;
/// How far they swing.
double amplitude(double x) { return std::sqrt(M_2_PI / x); }
/// One bound for all accuracies, which share a kernel; and fewer arguments, as exact values take long.
accuracy::Row row(const char* name, accuracy::Row::Unary f, accuracy::Intervals x, double bound) {
  return accuracy::Row(name, f, x, {bound, bound, bound}).tries(10000);
}
}  // namespace

TEST(Bessel, Accuracy) {
  const accuracy::Intervals far = {{47.5, 100}, {47.5, 1e300}};
  expectAccuracy({
      row("sJ0", J<0>, {{-100, 100}, {0, 1e38}}, 0.51),
      row("sJ1", J<1>, {{-100, 100}, {0, 1e38}}, 0.51),
      row("sY0", Y<0>, {{0x1p-149, 100}, {0.5, 50}, {50, 1e38}}, 0.51),
      row("sY1", Y<1>, {{0x1p-149, 100}, {0.5, 50}, {50, 1e38}}, 0.51),
      // the last intervals are around zeros
      row("dJ0", J<0>, {{-47.9, 47.9}, {-4, 4}, {2.40482555769577, 2.40482555769578}}, 3),
      row("dJ1", J<1>, {{-49.4, 49.4}, {0x1p-1074, 4}, {47.9014608871854, 47.9014608871855}}, 3),
      row("dY0", Y<0>, {{0x1p-1074, 49.4}, {0.1, 4}, {0.893576966279167, 0.893576966279168}}, 3),
      row("dY1", Y<1>, {{0x1p-1074, 47.9}, {0.1, 4}, {2.19714132603101, 2.19714132603102}}, 3.4),
      row("dJ0", J<0>, far, 3).inUlpsOf(amplitude),
      row("dJ1", J<1>, far, 3).inUlpsOf(amplitude),
      row("dY0", Y<0>, far, 3).inUlpsOf(amplitude),
      row("dY1", Y<1>, far, 3).inUlpsOf(amplitude),
  });
}

TEST(Bessel, WorkedValues) {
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
  });
}

TEST(Bessel, FlushSubnormals) {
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
      },
      TupModeFlushOn);
}

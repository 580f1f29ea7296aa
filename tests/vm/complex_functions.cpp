// Functions of complex numbers.
#include "tests/support/accuracy.hpp"
#include "tests/support/worked_values.hpp"

namespace {
void cosineAndSine(arb_ptr re, arb_ptr im, arb_srcptr x, slong precision) { arb_sin_cos(im, re, x, precision); }
}  // namespace

TEST(ComplexFunctions, Accuracy) {
  const accuracy::Intervals angles = {{-10, 10}, {-0x1p24, 0x1p24}, {1, 0x1.fffffep127}};
  expectAccuracy({
      {"cCIS", cosineAndSine, angles, {2.5, .55, 2.5}},
      {"zCIS", cosineAndSine, angles, {2, .55, 0x1p26}},
  });
}

TEST(ComplexFunctions, WorkedValues) {
  constexpr double inf = INFINITY;
  constexpr std::uint64_t payload = 0x7FF8000000012345;
  expectValues({
      {"czCIS", 0.0, {1.0, 0.0}},
      {"czCIS", -0.0, {1.0, -0.0}},
      {"cCIS", 1.0, {0.540302277, 0.841471016, 0.540302277, 0.841470957, 0.540302277, 0.841471016}},
      {"zCIS",
       M_PI,
       {-1.0, 1.2246467991473532e-16, -1.0, 1.2246467991473532e-16, -0.9999999999999982, 1.224646799147353e-16}},
      {"zCIS", 1e22, {0.523214785395139, -0.8522008497671888}},
      {"czCIS", inf, {-NAN, -NAN}, TupStatusOk, FE_INVALID},
      {"zCIS", payload, {payload, payload}},
  });
}

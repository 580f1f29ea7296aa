// Functions of complex numbers.
#include "tests/support/accuracy.hpp"
#include "tests/support/references.hpp"
#include "tests/support/worked_values.hpp"

namespace {
// The outputs are swapped on purpose: arb_sin_cos writes the sine first, but the cosine is the
// real part of e^ix. For x = 0 this gives 1 and 0.
void cosineAndSine(arb_ptr re, arb_ptr im, arb_srcptr x, slong precision) { arb_sin_cos(im, re, x, precision); }
}  // namespace

TEST(ComplexFunctions, Accuracy) {
  // Ordinary angles, then large ones, then all sizes up to the greatest finite float. The last
  // range needs a reduction by many more digits of π than a double holds, or nothing of the sine
  // would be right.
  const accuracy::Intervals angles = {{-10, 10}, {-0x1p24, 0x1p24}, {1, 0x1.fffffep127}};
  // A bound of 2^26 places for zCIS in EP still leaves about half of the 53 bits of a double.
  expectAccuracy({
      {"cCIS", cosineAndSine, angles, {2.5, .55, 2.5}},
      {"zCIS", cosineAndSine, angles, {2, .55, 0x1p26}},
  });
  // These ends enclose the range of the exponential. In single precision e^88 is about 1.7e38 and
  // still finite, and e^-104 is less than half the smallest subnormal. For doubles 709 and -746 do
  // the same. The range from -1 to 1 adds points near zero.
  const accuracy::Intervals single = {{-104, 88}, {-1, 1}}, twice = {{-746, 709}, {-1, 1}};
  // The part that grows exponentially gets the limited range and the other gets the angles. That
  // is the real part for exp, cosh, sinh and tanh, but the imaginary part for cos, sin and tan, so
  // their ranges are in the opposite order.
  expectAccuracy({
      {"cExp", acb_exp, single, angles, {2, .76, 2}},
      {"zExp", acb_exp, twice, angles, {2, .76, 2}},
      {"cCosh", acb_cosh, single, angles, {.8, .8, .8}},
      {"cSinh", acb_sinh, single, angles, {.8, .8, .8}},
      {"cCos", acb_cos, angles, single, {.8, .8, .8}},
      {"cSin", acb_sin, angles, single, {.8, .8, .8}},
      {"zCosh", acb_cosh, twice, angles, {.8, .8, .8}},
      {"zSinh", acb_sinh, twice, angles, {.8, .8, .8}},
      {"zCos", acb_cos, angles, twice, {.8, .8, .8}},
      {"zSin", acb_sin, angles, twice, {.8, .8, .8}},
      {"cTanh", acb_tanh, single, angles, {.78, .78, .78}},
      {"cTan", acb_tan, angles, single, {.78, .78, .78}},
      {"zTanh", acb_tanh, twice, angles, {.78, .78, .78}},
      {"zTan", acb_tan, angles, twice, {.78, .78, .78}},
  });
  // Both axes, but not 0, where angles have no reference.
  const accuracy::Intervals re = {
      {-100, -0x1p-149}, {0x1p-149, 100}, {0, 0}, {-0x1p127, -0x1p-126}, {0x1p-126, 0x1p127}};
  // The entries belong to those of re by position: the first two pairs lie on the real axis, the
  // third on the negative imaginary axis. Adding or moving an entry in one list alone would change
  // the pairs and could bring in 0.
  const accuracy::Intervals im = {{0, 0}, {0, 0}, {-0x1p127, -0x1p-126}, {0x1p-126, 0x1p127}, {-100, 100}};
  // Squares of these parts would overflow or vanish, as 2^1023 squared is 2^2046, although the
  // absolute value itself is at most √2 times 2^1023 and fits.
  const accuracy::Intervals all = {{-0x1p1023, -0x1p-1074}, {0x1p-1074, 0x1p1023}};
  // Points on both sides of the unit circle: twice .7071 squared is .99998 and twice .70711
  // squared is 1.00001. The logarithm of the absolute value passes through zero there, so small
  // errors in the sum of squares become large relative ones.
  const accuracy::Intervals diagonal = {{.7071, .70711}}, axis = {{.99999, 1.00001}}, small = {{0x1p-20, 0x1p-5}};
  expectAccuracy({
      {"cAbs", acb_abs, re, im, {1.3, .76, 1030}},
      {"zAbs", acb_abs, all, all, {1.4, .93, 5.1e7}},
      {"cArg", acb_arg, re, im, {2.8, .91, 1060}},
      {"zArg", acb_arg, all, all, {3.7, .88, 3.4e7}},
      {"cLn", acb_log, re, im, {2.8, .91, 1060}},
      {"zLn", acb_log, all, all, {3.7, .88, 3.4e7}},
      {"cLog10", log10, re, im, {.91, .91, .91}},
      {"zLog10", log10, all, all, {.91, .91, .91}},
      // Next to the unit circle
      {"cLog10", log10, axis, small, {.91, .91, .91}},
      {"zLog10", log10, axis, small, {.91, .91, .91}},
      {"cLn", acb_log, diagonal, diagonal, {2.8, .91, 1060}},
      {"zLn", acb_log, diagonal, diagonal, {3.7, .88, 3.4e7}},
      {"cLn", acb_log, axis, small, {2.8, .999, 1060}},
      {"zLn", acb_log, axis, small, {3.7, .88, 3.4e7}},
  });
  // As close to it as numbers come
  const auto at = [](const char* name, accuracy::Row::Complex f, double re, double im) {
    // Both ends of each interval are equal, so there is one point to draw and a single try covers
    // it.
    return accuracy::Row(name, f, {{re, re}}, {{im, im}}, {3.5, .999, 3e7}).tries(1);
  };
  // The doubles nearest to .6 and .8 have squares that add up to about 1 + 4.4e-17. Rounded to a
  // double that sum is 1 and its logarithm 0, but the real part has to come out near 2.2e-17.
  expectAccuracy({
      at("cLn", acb_log, 0x1.ffd8f4p-1, -0x1.8fe3d4p-6),
      at("zLn", acb_log, .6, .8),
      at("zLn", acb_log, -0x1.ff8d2f09b978ep-1, 0x1.56cffa85a764cp-5),
      at("zLog10", log10, 0x1.ff0a557cb90a4p-1, 0x1.f553158b80543p-5),
      at("zLog10", log10, 0x1.ffe4d769b8332p-1, -0x1.4d82ec77a3f3cp-6),
  });
  // The double function runs on both sets: the first has the axes, which the second lacks, and the
  // second has the extreme sizes.
  expectAccuracy({
      {"cSqrt", acb_sqrt, re, im, {.65, .501, .65}},
      {"zSqrt", acb_sqrt, re, im, {3, .76, 3}},
      {"zSqrt", acb_sqrt, all, all, {3, .76, 3}},
  });
}

TEST(ComplexFunctions, WorkedValues) {
  constexpr double inf = INFINITY;
  // A quiet NaN given by its bits, as integers are in these tables. The last row expects the same
  // bits in both parts of the result.
  constexpr std::uint64_t payload = 0x7FF8000000012345;
  // Signs of zeros choose the side of a cut: the root of -4-0i is -2i. Zero parts stay zero beside
  // an overflow, so exp(1000+0i) is inf and 0, not NaN. One part may overflow alone: e^710 is
  // about 2.2e308, but times cos 1 it is 1.2e308 and fits, while times sin 1 it doesn't. In zLn of
  // 2^-500 + i the real part is 2^-1001, which would be lost if 1 + 2^-1000 were rounded first.
  expectValues({
      {"czCIS", 0.0, {1.0, 0.0}},
      {"czCIS", -0.0, {1.0, -0.0}},
      {"cCIS", 1.0, {0.540302277, 0.841470957}},
      {"zCIS",
       M_PI,
       {-1.0, 1.2246467991473532e-16, -1.0, 1.2246467991473532e-16, -0.9999999999999982, 1.224646799147353e-16}},
      {"zCIS", 1e22, {0.523214785395139, -0.8522008497671888}},
      {"czAbs", {NAN, -inf}, inf},
      {"zAbs", {0x1p-1074, 0.0}, 0x1p-1074},
      {"zArg", {-0.0, -0.0}, -M_PI},
      {"zArg", {-inf, inf}, 3 * M_PI_4},
      {"czArg", {5.0, -0.0}, -0.0},
      {"czArg", {1.0, NAN}, NAN},
      {"zLn", {-0.0, 0.0}, {-inf, M_PI}},
      {"czLn", {1.0, 0.0}, {0.0, 0.0}},
      {"czLog10", {10.0, 0.0}, {1.0, 0.0}},
      {"zLog10", {-1.0, 0.0}, {0.0, 1.3643763538418414}},
      {"zLog10", {-0.0, -0.0}, {-inf, -1.3643763538418414}},
      {"zLog10", {-inf, inf}, {inf, 1.0232822653813811}},
      {"zLn", {0x1p-500, 1.0}, {0x1p-1001, M_PI_2}},
      {"czLn", {NAN, inf}, {inf, NAN}},
      {"czLn", {NAN, 1.0}, {NAN, NAN}},
      {"czLn", {1.0, NAN}, {NAN, NAN}},
      {"zLn", {inf, -inf}, {inf, -M_PI_4}},

      {"czExp", {0.0, -0.0}, {1.0, -0.0}},
      {"czExp", {1000.0, 0.0}, {inf, 0.0}},
      {"czExp", {1000.0, -2.0}, {-inf, -inf}, TupStatusOverflow},
      {"czExp", {-1000.0, 2.0}, {-0.0, 0.0}},
      // High accuracy doesn't report every single overflow.
      {"cExp", {100.0, 1.0}, {inf, inf}, {TupStatusOverflow, TupStatusOk, TupStatusOverflow}},
      {"zExp", {710.0, 1.0}, {1.2070325234545281e308, inf}, TupStatusOverflow},
      {"czExp", {-inf, -inf}, {0.0, -0.0}},
      {"czExp", {-inf, NAN}, {0.0, 0.0}},
      {"czExp", {inf, inf}, {inf, NAN}},
      {"czExp", {inf, 2.0}, {-inf, inf}},
      {"czExp", {NAN, -0.0}, {NAN, -0.0}},
      {"czExp", {5.0, inf}, {NAN, NAN}},

      {"czCosh", {-0.0, 0.0}, {1.0, -0.0}},
      {"czCos", {0.0, 0.0}, {1.0, -0.0}},
      {"zCosh", {0.0, 6.25}, {0.9994494182244994, -0.0}},
      {"zSin", {5.986, 0.0}, {-0.29283006082688146, 0.0}},
      {"czSin", {0.0, -0.0}, {0.0, -0.0}},
      {"cSinh", {100.0, 1.0}, {inf, inf}, TupStatusOverflow},
      {"zCosh", {3000.0, 2.0}, {-inf, inf}, TupStatusOverflow},
      {"czCosh", {1000.0, 0.0}, {inf, 0.0}},
      {"zCos", {0.0, 1000.0}, {inf, -0.0}},
      {"czCosh", {inf, inf}, {inf, NAN}},
      {"czCosh", {inf, 2.0}, {-inf, inf}},
      {"czSinh", {-inf, 0.5}, {-inf, inf}},
      {"czSinh", {NAN, -0.0}, {NAN, -0.0}},

      {"czTanh", {-0.0, 0.0}, {-0.0, 0.0}},
      {"czTanh", {1000.0, -1.0}, {1.0, -0.0}},
      {"czTan", {1.0, -1000.0}, {0.0, -1.0}},
      {"czTanh", {1.0, inf}, {NAN, NAN}},

      {"czSqrt", {3.0, 4.0}, {2.0, 1.0}},
      {"czSqrt", {-3.0, -4.0}, {1.0, -2.0}},
      {"czSqrt", {-4.0, -0.0}, {0.0, -2.0}},
      {"czSqrt", {0.0, 8.0}, {2.0, 2.0}},
      {"czSqrt", {-0.0, -0.0}, {0.0, -0.0}},
      {"czSqrt", {-inf, 5.0}, {0.0, inf}},
      {"czSqrt", {inf, -5.0}, {inf, -0.0}},
      {"czSqrt", {NAN, -inf}, {inf, -inf}},
      {"czSqrt", {-inf, NAN}, {NAN, inf}},
      {"czSqrt", {1.0, NAN}, {NAN, NAN}},

      {"czCIS", inf, {-NAN, -NAN}, TupStatusOk, FE_INVALID},
      {"zCIS", payload, {payload, payload}},
  });
}

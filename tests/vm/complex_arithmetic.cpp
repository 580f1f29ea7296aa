// Sums, products and quotients of complex numbers.
#include "tests/support/accuracy.hpp"
#include "tests/support/worked_values.hpp"

namespace {
// The reference for products with the second operand conjugated. With a = 1+2i and b = 3+4i it
// gives (1+2i)(3-4i) = 11+2i, the same value as a worked row below.
void timesConjugate(acb_ptr r, acb_srcptr a, acb_srcptr b, slong precision) {
  // The conjugate is kept in r, which needs no temporary, but r must not be the same number as a:
  // it is overwritten here before a is read.
  acb_conj(r, b);
  acb_mul(r, a, r, precision);
}
}  // namespace

TEST(ComplexArithmetic, Accuracy) {
  // Bounds are in last places, one for each of the three accuracies: the second is for high
  // accuracy, the third for EP. Half a place is the error of correct rounding, which a sum can
  // meet because each part is a single addition. A part of a product takes two multiplications and
  // an addition.
  const accuracy::Ulps exact = {.5, .5, .5}, product = {.501, .501, 1.5};
  // In the second pair real or imaginary parts nearly cancel.
  const accuracy::Intervals anything = {{-100, 100}, {0x1p-40, 0x1p-20}, {0, 0}}, close = {{1, 1 + 0x1p-10}};
  // Both operands draw from the same ranges. Zero may occur in the first list, so division is left
  // to a list of its own.
  for (const accuracy::Intervals& parts : {anything, close})
    expectAccuracy({
        {"cAdd", acb_add, parts, parts, exact},
        {"zAdd", acb_add, parts, parts, exact},
        {"cSub", acb_sub, parts, parts, exact},
        {"zSub", acb_sub, parts, parts, exact},
        {"cMul", acb_mul, parts, parts, product},
        {"zMul", acb_mul, parts, parts, product},
        {"cMulByConj", timesConjugate, parts, parts, product},
        {"zMulByConj", timesConjugate, parts, parts, product},
    });
  // Zero and anything smaller than 2^-20 are left out, since these ranges serve for the divisor
  // too.
  const accuracy::Intervals divisors = {{-100, -0x1p-20}, {0x1p-20, 100}};
  for (const accuracy::Intervals& parts : {divisors, close})
    expectAccuracy({
        {"cDiv", acb_div, parts, parts, {.501, .501, 0x1p10}},
        {"zDiv", acb_div, parts, parts, {.501, .501, 4.5}},
    });
  // The whole range, with results beyond it.
  const accuracy::Intervals all = {{0x1p-1074, 0x1p1023}, {-0x1p1023, -0x1p-1074}};
  // Products here reach from 2^-2148 to 2^2046, far past both ends of a double. The infinite third
  // bound lifts the limit for EP, while the other two accuracies still have to keep .501.
  expectAccuracy({
      {"zMul", acb_mul, all, all, {.501, .501, INFINITY}},
      {"zDiv", acb_div, all, all, {.501, .501, INFINITY}},
  });
}

TEST(ComplexArithmetic, WorkedValues) {
  // Finite numbers that overflow are reported, but not in EP.
  const worked::Statuses overflow = {TupStatusOverflow, TupStatusOverflow, TupStatusOk};
  // M is the greatest finite double, so M + M overflows, just as 3e38 + 3e38 does in single
  // precision.
  constexpr double M = 0x1.fffffffffffffp1023, inf = INFINITY;
  // Arguments are listed as re, im, re, im. Two results hold for all accuracies, six give a pair
  // for each. Several quotients are ordinary although their steps are not: for 2^1000(1+i) divided
  // by itself the squares of the divisor would be 2^2000, yet the result must be 1.
  expectValues({
      {"cAdd", {3e38, 1.0, 3e38, 2.0}, {inf, 3.0}, overflow},
      {"cSub", {-3e38, 0.0, 3e38, 0.0}, {-inf, 0.0}, overflow},
      {"zAdd", {M, 1.0, M, 2.0}, {inf, 3.0}, overflow},
      {"zAdd", {M, NAN, M, 0.0}, {inf, NAN}, overflow},
      {"zAdd", {M, inf, M, 0.0}, {inf, inf}},
      {"zAdd", {inf, 0.0, -inf, 0.0}, {NAN, 0.0}, TupStatusOk, FE_INVALID},
      {"czAdd", {-0.0, 0.0, -0.0, -0.0}, {-0.0, 0.0}},

      {"czMul", {1.0, 2.0, 3.0, 4.0}, {-5.0, 10.0}},
      {"czMulByConj", {1.0, 2.0, 3.0, 4.0}, {11.0, 2.0}},
      {"czMul", {0.0, 2.0, 3.0, 4.0}, {-8.0, 6.0}},
      {"czMul", {-0.0, 0.0, 1.0, 1.0}, {-0.0, 0.0}},
      {"czMulByConj", {1.0, 1.0, 1.0, 1.0}, {2.0, 0.0}},
      {"zMul", {0x1p-530, 0x1p-530, 0x1p-530, 0x3p-530}, {-0x1p-1059, 0x1p-1058}},
      // The greater product is too small, but has a sign.
      {"zMul", {0x1p-600, 0.0, 1.0, -0x1p-600}, {0x1p-600, -0.0, 0x1p-600, -0.0, 0x1p-600, 0.0}},
      {"cMul", {3e38, 0.0, 2.0, 0.0}, {inf, 0.0}, overflow},
      {"cMul", {1e30, 1e30, 1e30, 1e30}, {0.0, inf}, overflow},
      {"zMul", {1e300, 1e300, 1e300, 1e300}, {0.0, inf}, overflow},
      {"zMulByConj", {1e300, 1e300, 1e300, 1e300}, {inf, 0.0}, overflow},
      {"zMul", {0x1p600, 0.0, 0x1p600, 0.0}, {inf, 0.0}, overflow},
      {"czMul", {inf, 0.0, 1.0, 0.0}, {inf, NAN}},
      {"czMul", {inf, 0.0, 0.0, 0.0}, {NAN, NAN}},
      {"czMul", {1.0, 1.0, inf, inf}, {NAN, inf}},
      {"czMul", {inf, NAN, 1.0, 1.0}, {inf, inf}},
      {"czMul", {inf, 1.0, NAN, 3.0}, {NAN, NAN}},
      {"czMulByConj", {1.0, 1.0, inf, inf}, {inf, NAN}},

      {"zDiv", {0x1p-1000, 0x1p-1000, 0x1p50, 0x1p50}, {0x1p-1050, 0.0}},
      {"zDiv", {0x1p-400, 0.0, 1.0, 0x1p450}, {0.0, -0x1p-850}},
      {"zDiv", {0x1p100, 0x123456789p-1000, 0x1p-900, 0.0}, {0x1p1000, 0x123456789p-100}},
      {"zDiv", {0x1p1000, 0x1p1000, 0x1p1000, 0x1p1000}, {1.0, 0.0}},
      {"cDiv", {3e38, 0.0, 0.5, 0.0}, {inf, 0.0}, overflow},
      {"zDiv", {1e300, 1e300, 1e-300, 0.0}, {inf, inf}, overflow},
      {"zDiv", {1e300, 1e300, 0.0, 1e-300}, {inf, -inf}, overflow},
  });
  // Without a finite quotient EP gives NaNs.
  const auto quotient = [](worked::Numbers arguments, double re, double im) -> worked::Row {
    // The pair is repeated for the first two accuracies, and the third gets NaNs.
    return {"czDiv", arguments, {re, im, re, im, NAN, NAN}};
  };
  // Signs of zeros count: 1 / -0 is -inf, while its zero part over zero is NaN. The last two rows
  // stand apart because cDiv expects its infinities from EP as well, and zDiv does not.
  expectValues({
      quotient({1.0, 2.0, 0.0, 0.0}, inf, inf),
      quotient({1.0, 0.0, -0.0, 0.0}, -inf, NAN),
      quotient({NAN, 1.0, 0.0, 0.0}, NAN, NAN),
      quotient({inf, NAN, 0.0, 0.0}, inf, NAN),
      quotient({-1.0, 1.0, inf, 0.0}, -0.0, 0.0),
      quotient({3e38, 3e38, inf, inf}, 0.0, 0.0),
      quotient({1.0, 1.0, inf, NAN}, 0.0, 0.0),
      quotient({inf, inf, inf, 1.0}, NAN, NAN),
      {"cDiv", {inf, 0.0, 1.0, 1.0}, {inf, -inf}},
      {"zDiv", {inf, 0.0, 1.0, 1.0}, {inf, -inf, inf, -inf, NAN, NAN}},
  });
}

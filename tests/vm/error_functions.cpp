// Error functions and their inverses.
#include <arb_hypgeom.h>

#include "tests/support/accuracy.hpp"
#include "tests/support/worked_values.hpp"

TEST(ErrorFunctions, Accuracy) {
  expectAccuracy({
      {"sErf", arb_hypgeom_erf, {{-2.59, 2.59}, {0x1p-149, 0x1p-100}}, {2.5, 0.56, 3000}},
      {"sErf", arb_hypgeom_erf, {{-5, 5}}, {4, 1, 4096}},  // ends at ±1
      {"dErf", arb_hypgeom_erf, {{-6, -0x1p-900}, {0x1p-9, 0x1p-5}}, {2.6, 0.51, 3.2e5}},
      {"dErf", arb_hypgeom_erf, {{0x1p-1074, 0x1p-1000}}, {0.7, 0.9, 0.7}},
      {"sErfInv", arb_hypgeom_erfinv, {{-0x1.fffffep-1, 0x1.fffffep-1}, {0x1p-149, 0x1p-20}}, {3.3, 0, 0}},
      {"dErfInv", arb_hypgeom_erfinv, {{-0x1.fffffffffffffp-1, 0x1.fffffffffffffp-1}}, {0, 0, 6.6e7}},
  });
}

TEST(ErrorFunctions, WorkedValues) {
  expectValues({
      {"Erf", 0.0, 0.0},
      {"Erf", -0.0, -0.0},
      {"Erf", INFINITY, 1.0},
      {"Erf", -INFINITY, -1.0},
      {"sErf", 0xFFC12345, 0xFFC12345, TupStatusOk, FE_INVALID},
      {"sErf", 0x1p-149, 0x1p-149},
      {"sErf", 0x1p-126, {1.32640327e-38, 1.32640327e-38, 1.32619615e-38}},
      {"sErf", -1.0, {-0.842700779, -0.842700779, -0.842714131}},
      // Where each accuracy goes over to 1.
      {"sErf", 2.59390044, {0x3F7FF001, 0x3F7FF000, 0x3F7FE5C5}},
      {"sErf", 2.59390068, {0x3F7FF002, 0x3F7FF000, 0x3F800000}},
      {"sErf", 3.65332246, {0.999999821, 0.99999976, 1.0}},
      {"sErf", 3.6533227, {1.0, 0.99999976, 1.0}},
      {"sErf", -3.83250666, {-1.0, -0.99999994, -1.0}},
      {"sErf", -3.8325069, -1.0},
      {"dErf", 0xFFF4000000012345, 0xFFFC000000012345, TupStatusOk, 0},
      {"dErf", -0x1p-1074, -0x1p-1074, TupStatusOk, 0},
      {"dErf", 0.5, 0.5204998778130465},
      {"dErf", -5.93, -1.0},
      {"dErf", 1e300, 1.0},
      {"ErfInv", 0.0, 0.0},
      {"ErfInv", -0.0, -0.0},
      {"ErfInv", 1.0, INFINITY, TupStatusSingularity, FE_DIVBYZERO},
      {"ErfInv", -1.0, -INFINITY, TupStatusSingularity, FE_DIVBYZERO},
      {"sErfInv", 0x1p-149, 0x1p-149},
      {"sErfInv", 0x1p-25, 2.64116196e-08},
      {"sErfInv", 0.5, 0.476936221},
      {"sErfInv", -0.25, -0.225312054},
      {"sErfInv", 0x3F7FFFFF, 3.83250666},
      {"sErfInv", 1.5, 0xFFC00000, TupStatusDomain, FE_INVALID},
      {"sErfInv", -INFINITY, 0xFFC00000, TupStatusDomain, FE_INVALID},
      {"sErfInv", 0xFFC12345, 0x7FC12345, TupStatusOk, FE_INVALID},
      {"dErfInv", 0x1p-60, 0.886226925452758 * 0x1p-60},
      {"dErfInv", 0.5, 0.47693627272854572},
      {"dErfInv", -0x1.fffffffffffffp-1, -5.8635847465911182},
      {"dErfInv", 2.0, 0x7FF8000000000000, TupStatusDomain, 0},
      {"dErfInv", INFINITY, 0x7FF8000000000000, TupStatusDomain, 0},
      {"dErfInv", 0x7FF8000012345678, 0x7FF8000012345678, TupStatusOk, FE_INVALID},
  });
}

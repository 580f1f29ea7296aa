// Error functions and their inverses.
#include <arb_hypgeom.h>

#include "tests/support/accuracy.hpp"
#include "tests/support/worked_values.hpp"

TEST(ErrorFunctions, Accuracy) {
  expectAccuracy({
      {"sErfInv", arb_hypgeom_erfinv, {{-0x1.fffffep-1, 0x1.fffffep-1}, {0x1p-149, 0x1p-20}}, {3.3, 0, 0}},
      {"dErfInv", arb_hypgeom_erfinv, {{-0x1.fffffffffffffp-1, 0x1.fffffffffffffp-1}}, {0, 0, 6.6e7}},
  });
}

TEST(ErrorFunctions, WorkedValues) {
  expectValues({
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

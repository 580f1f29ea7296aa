// Exponentials and logarithms.
#include "tests/support/accuracy.hpp"
#include "tests/support/worked_values.hpp"

TEST(Exponential, Accuracy) {
  expectAccuracy({
      {"sExp", arb_exp, {{-104, 89}}, {2.6, 0.74, 3820}},
  });
}

TEST(Exponential, WorkedValues) {
  expectValues({
      {"sExp", 1.0, {0x402DF854, 0x402DF854, 0x402DFB89}},
      {"sExp", -1.0, {0x3EBC5AB1, 0x3EBC5AB2, 0x3EBC5DE1}},
      {"sExp", 10.0, {0x46AC14EF, 0x46AC14EF, 0x46AC1A7E}},
      {"sExp", 0.5, {0x3FD3094C, 0x3FD3094C, 0x3FD315B8}},
      {"sExp", -1e-30, {0x3F800000, 0x3F800000, 0x3F7FFFAD}},
      {"sExp", -0.0, 1.0},
      {"sExp", 88.0, {0x7EF882B9, 0x7EF882B7, 0x7EF882B9}},
      {"sExp", 0x42B17217, {0x7F7FFF86, 0x7F7FFF84, 0x7F7FFF86}},
      {"sExp", 0x42B17218, INFINITY, TupStatusOverflow},
      {"sExp", 0xC2AEAC4F, {0x00800027, 0x00800026, 0x00800027}},
      {"sExp", -90.0, 0x0008EC28, TupStatusUnderflow},
      {"sExp", 0xC2CFF1B4, 0x00000001, TupStatusUnderflow},
      {"sExp", 0xC2CFF1B5, 0.0, TupStatusUnderflow},
      {"sExp", INFINITY, INFINITY},
      {"sExp", -INFINITY, 0.0},
      {"sExp", 0xFFC12345, 0xFFC12345, TupStatusOk, FE_INVALID},
  });
  expectValues(
      {
          {"sExp", 88.0, {0x7EF882B7, 0x7EF882B7, 0x7EF88F8A}},
          {"sExp", -90.0, {0x0008EC28, 0x0008EC28, 0x0008ECB0}},
          {"sExp", 100.0, INFINITY},
          {"sExp", -110.0, 0.0},
          {"sExp", -1e10, 0.0},
          {"sExp", -1e38, 0.0},
          {"sExp", 1e10, INFINITY},
          {"sExp", 1e38, INFINITY},
          {"sExp", INFINITY, INFINITY},
          {"sExp", -INFINITY, 0.0},
      },
      ERRMODE_NOERR);
  expectValues({{"sExp", -90.0, 0.0, TupStatusUnderflow}}, TupModeFlushOn);
}

// Rounding, parts, signs, squares and linear fractions.
#include <gmock/gmock.h>

#include <cmath>

#include "tests/support/worked_values.hpp"

namespace {
// The tests combine it with the FE_ flags by |, so it must be a bit of its own.
constexpr int denormalOperand = 0x02;  // the flag that <cfenv> has no name for
}

TEST(Rounding, WorkedValues) {
  const struct {
    // One row serves several functions. The last two columns differ in ties: rint takes them to
    // the even neighbour, round away from zero, so 2.5 gives 2 and 3. A negative operand that ends
    // at zero keeps its sign, as -0.3 does in trunc.
    double x, ceil, floor, trunc, rint, round;
  } cases[] = {
      {0.5, 1, 0, 0, 0, 1},
      {-0.5, -0.0, -1, -0.0, -0.0, -1},
      {1.5, 2, 1, 1, 2, 2},
      {2.5, 3, 2, 2, 2, 3},
      {-2.5, -2, -3, -2, -2, -3},
      {-3.75, -3, -4, -3, -4, -4},
      {0.3, 1, 0, 0, 0, 0},
      {-0.3, -0.0, -1, -0.0, -0.0, -0.0},
      {0x0.ffffffp-1, 1, 0, 0, 0, 0},  // right below one half
      {0x1.fffffep22, 0x1p23, 0x1.fffffcp22, 0x1.fffffcp22, 0x1p23, 0x1p23},
      {0x1.000002p23, 0x1.000002p23, 0x1.000002p23, 0x1.000002p23, 0x1.000002p23, 0x1.000002p23},
      {-0.0, -0.0, -0.0, -0.0, -0.0, -0.0},
      {INFINITY, INFINITY, INFINITY, INFINITY, INFINITY, INFINITY},
      {0x1p-149, 1, 0, 0, 0, 0},
  };
  // The last two fields are the status and the floating-point flags. Rint and NearbyInt share a
  // column and leave no flag, not even for an inexact result. Round is split by precision because
  // 0x1p-149 is subnormal as a float but normal as a double.
  for (const auto& c : cases)
    expectValues({{"Ceil", c.x, c.ceil, TupStatusOk, 0},
                  {"Floor", c.x, c.floor, TupStatusOk, 0},
                  {"Trunc", c.x, c.trunc, TupStatusOk, 0},
                  {"Rint", c.x, c.rint, TupStatusOk, 0},
                  {"NearbyInt", c.x, c.rint, TupStatusOk, 0},
                  {"sRound", c.x, c.round, TupStatusOk, c.x == 0x1p-149 ? denormalOperand : 0},
                  {"dRound", c.x, c.round, TupStatusOk, 0}});
  // These operands are signaling NaNs. The result has the quiet bit set (0xFF8... becomes
  // 0xFFC...) and keeps sign and payload, and no FE_INVALID is expected.
  for (const std::string f : {"Ceil", "Floor", "Trunc", "Rint", "NearbyInt", "Round"})
    expectValues({{"s" + f, 0xFF812345, 0xFFC12345, TupStatusOk, 0},
                  {"d" + f, 0xFFF0000000012345, 0xFFF8000000012345, TupStatusOk, 0}});
  // The operand is 2^51 + 0.5, from the last range in which doubles still have halves. The tie
  // goes down to the even 2^51 in dRint and up to 2^51 + 1 in dRound.
  expectValues({{"dRint", 0x1.0000000000001p51, 0x1p51}, {"dRound", 0x1.0000000000001p51, 0x1.0000000000002p51}});
  // With flushing on, a subnormal operand counts as a zero of its own sign before it is rounded.
  // Otherwise sCeil would give 1 here and dFloor -1.
  expectValues({{"sCeil", 0x00000001, 0.0}, {"dFloor", -0x1p-1074, -0.0}, {"Round", 0x1p-149, 0.0}}, TupModeFlushOn);
}

TEST(Parts, WorkedValues) {
  const struct {
    // The parts add up to x and both carry its sign, hence -3 and -0.0 for -3. An infinity is all
    // whole, with a zero fraction. The operand -0x1.fffffep22 is -8388607.5.
    double x, whole, fraction;
  } cases[] = {
      {2.75, 2, 0.75},         {-2.75, -2, -0.75},
      {-0.25, -0.0, -0.25},    {3, 3, 0},
      {-3, -3, -0.0},          {0, 0, 0},
      {-0.0, -0.0, -0.0},      {-0x1.fffffep22, -0x1.fffffcp22, -0.5},
      {0x1p24, 0x1p24, 0},     {-0x1p127, -0x1p127, -0.0},
      {INFINITY, INFINITY, 0}, {-INFINITY, -INFINITY, -0.0},
      {0x1p-149, 0, 0x1p-149},
  };
  for (const auto& c : cases)
    expectValues({{"Frac", c.x, c.fraction, TupStatusOk, 0}, {"Modf", c.x, {c.whole, c.fraction}, TupStatusOk, 0}});
  // A quiet NaN passes without a flag. A signaling one is made quiet and raises FE_INVALID, unlike
  // in the rounding functions, and Modf puts it in both results.
  expectValues({
      {"sFrac", 0xFFC12345, 0xFFC12345, TupStatusOk, 0},
      {"sFrac", 0xFF812345, 0xFFC12345, TupStatusOk, FE_INVALID},
      {"dFrac", 0x7FF0000000012345, 0x7FF8000000012345, TupStatusOk, FE_INVALID},
      {"sModf", 0x7F812345, {0x7FC12345, 0x7FC12345}, TupStatusOk, FE_INVALID},
      {"dModf", 0xFFF0000000012345, {0xFFF8000000012345, 0xFFF8000000012345}, TupStatusOk, FE_INVALID},
      {"dModf", 0x1.fffffffffffffp51, {0x1.ffffffffffffep51, 0.5}},
  });
  // Without flushing, a subnormal is its own fraction, as the row for 0x1p-149 shows.
  expectValues({{"sFrac", 0x80000001, -0.0}, {"dModf", -0x1p-1074, {-0.0, -0.0}}}, TupModeFlushOn);
}

TEST(Signs, WorkedValues) {
  // Abs clears the sign of a NaN and makes it quiet. CopySign changes nothing but the sign bit, so
  // a signaling NaN stays signaling, and its second operand gives a sign even when it is -0.0 or a
  // NaN.
  expectValues({
      {"Abs", -3.5, 3.5, TupStatusOk, 0},
      {"Abs", -0.0, 0.0, TupStatusOk, 0},
      {"Abs", -INFINITY, INFINITY, TupStatusOk, 0},
      {"Abs", -0x1p-149, 0x1p-149, TupStatusOk, 0},
      {"sAbs", 0xFF812345, 0x7FC12345, TupStatusOk, 0},
      {"dAbs", 0xFFF0000000012345, 0x7FF8000000012345, TupStatusOk, 0},
      {"CopySign", {1.5, -0.0}, -1.5, TupStatusOk, 0},
      {"CopySign", {-2.0, 3.0}, 2.0, TupStatusOk, 0},
      {"CopySign", {INFINITY, -1.0}, -INFINITY, TupStatusOk, 0},
      {"sCopySign", {0x7F812345, 0xFFC00000}, 0xFF812345, TupStatusOk, 0},
      {"dCopySign", {0xFFF0000000012345, 1.0}, 0x7FF0000000012345, TupStatusOk, 0},
  });
  // Flushing reaches Abs but not CopySign, which still returns the subnormal with its new sign.
  expectValues({{"sAbs", 0x80000001, 0.0, TupStatusOk, 0},
                {"dAbs", 0x8000000000000001, 0.0, TupStatusOk, 0},
                {"sCopySign", {0x00000001, -1.0}, 0x80000001, TupStatusOk, 0}},
               TupModeFlushOn);
}

// Overflow and underflow leave their flags and no status.
TEST(Square, WorkedValues) {
  // The square of 2^64 is 2^128, just past the greatest float, and that of 1e-20 is subnormal but
  // still delivered. The square of 1 + 2^-23 loses its last term, 2^-46, and is therefore inexact.
  expectValues({
      {"Sqr", -3.0, 9.0, TupStatusOk, 0},
      {"Sqr", -0.0, 0.0, TupStatusOk, 0},
      {"Sqr", -INFINITY, INFINITY, TupStatusOk, 0},
      {"sSqr", 0x1.000002p0, 0x1.000004p0, TupStatusOk, FE_INEXACT},
      {"sSqr", 0x1p64, INFINITY, TupStatusOk, FE_OVERFLOW | FE_INEXACT},
      {"sSqr", 1e-20, 1e-40, TupStatusOk, FE_UNDERFLOW | FE_INEXACT},
      {"sSqr", 0x00000001, 0.0, TupStatusOk, denormalOperand | FE_UNDERFLOW | FE_INEXACT},
      {"sSqr", 0xFF812345, 0xFFC12345, TupStatusOk, FE_INVALID},
      {"dSqr", 1e155, INFINITY, TupStatusOk, FE_OVERFLOW | FE_INEXACT},
      {"dSqr", 1e-160, 1e-320, TupStatusOk, FE_UNDERFLOW | FE_INEXACT},
      {"dSqr", 0xFFF8000000012345, 0xFFF8000000012345, TupStatusOk, 0},
  });
  // A subnormal result becomes zero but still reports underflow. A subnormal operand is zero
  // before the multiplication, so its square is exact and leaves no flag, not even
  // denormalOperand.
  expectValues({{"sSqr", 1e-20, 0.0, TupStatusOk, FE_UNDERFLOW | FE_INEXACT},
                {"sSqr", 0x00000001, 0.0, TupStatusOk, 0},
                {"dSqr", 1e-160, 0.0, TupStatusOk, FE_UNDERFLOW | FE_INEXACT}},
               TupModeFlushOn);
}

TEST(Conj, FlipsOneBit) {
  // Three complex numbers, each a real word followed by an imaginary one.
  const std::uint32_t x[] = {0x7F812345, 0x7F812345, 0x80000001, 0x80000001, 0, 0};
  std::uint32_t r[6];
  // The count is in complex numbers, not in words. The array is const, so the kernel must not
  // write to it.
  callUnitStride(findOperation("cConj")->entry(HA), 3, {const_cast<std::uint32_t*>(x), r});
  // The sign of the imaginary word flips in a signaling NaN, a subnormal and a zero alike, with no
  // other bit changed. The real words come back as they were.
  EXPECT_THAT(r, testing::ElementsAre(0x7F812345, 0xFF812345, 0x80000001, 0x00000001, 0, 0x80000000));
}

namespace {
/// (scalea a + shifta) / (scaleb b + shiftb); the strided form keeps apart what it reads and writes by an increment
/// of 2.
template <class T>
T linearFrac(T a, T b, std::array<T, 4> scalars, bool strided = false, bool readsA = true, bool readsB = true) {
  const Operation* operation = findOperation(sizeof(T) == 4 ? "sLinearFrac" : "dLinearFrac");
  T r;
  // A null pointer stands for an array that the kernel must leave alone. Pass false just where the
  // formula chosen by the scalars skips that array.
  T *x = readsA ? &a : nullptr, *y = readsB ? &b : nullptr;
  if (strided)
    callStrided(operation->entry(HA, true), 1, {{{x, 2}, {y, 2}, {&r, 2}}}, scalars);
  else
    callUnitStride(operation->entry(HA), 1, {x, y, &r}, scalars);
  return r;
}
}  // namespace

TEST(LinearFrac, ChoosesItsFormulaByTheScalars) {
  constexpr double inf = INFINITY;
  constexpr float infinite = INFINITY;
  // An array whose scale is zero isn't read. A constant denominator is inverted once.
  EXPECT_EQ(linearFrac<double>(5, inf, {2, 3, 0, 7}, false, true, false), 13 * (1 / 7.0));
  // A scale of -0.0 counts as zero too. The expected value is written as a product with the
  // reciprocal because that rounds twice and can differ from 13 / 7.
  EXPECT_EQ(linearFrac<float>(5, infinite, {2, 3, -0.0f, 7}, false, true, false), 13 * (1 / 7.0f));
  EXPECT_EQ(linearFrac<double>(inf, 5, {0, 3, 2, 3}, false, false), 3 / 13.0);
  EXPECT_NEAR(linearFrac<float>(infinite, 5, {0, 3, 2, 3}, false, false), 3 / 13.0, 0x1p-23);
  // With both scales zero the constant denominator decides: a is still read, and zero times
  // infinity gives NaN instead of 3 / 3.
  EXPECT_TRUE(std::isnan(linearFrac<double>(inf, 5, {0, 3, 0, 3}, false, true, false)));
  EXPECT_EQ(linearFrac<double>(-1, 5, {1, 0, 0, 0}, false, true, false), -inf);
  // The strided form always takes the whole formula.
  EXPECT_TRUE(std::isnan(linearFrac<double>(inf, 5, {0, 3, 2, 3}, true)));

  // The numerator is 2 * 5 + 3 = 13 and the denominator 1.5 * 4 + 1 = 7.
  EXPECT_EQ(linearFrac<double>(5, 4, {2, 3, 1.5, 1}), 13 / 7.0);
  EXPECT_EQ(linearFrac<double>(5, 4, {2, 3, 1.5, 1}, true), 13 / 7.0);
  for (const bool strided : {false, true}) {
    EXPECT_NEAR(linearFrac<float>(5, 4, {2, 3, 1.5, 1}, strided), 13 / 7.0, 0x1p-21);
    // In single precision a zero denominator gives NaN, whereas the double form below gives an
    // infinity.
    EXPECT_TRUE(std::isnan(linearFrac<float>(5, 0, {2, 3, 1, 0}, strided)));
    // The reciprocal of this denominator is subnormal in single precision although the quotient is
    // normal.
    EXPECT_FLOAT_EQ(linearFrac<float>(5, -0x1.8p126, {2, 3, 1, 0}, strided), 13 / -0x1.8p126f);
    // Both b and its shift must be -0.0 for the denominator to be -0.0, since a sum with +0.0
    // would be positive.
    EXPECT_EQ(linearFrac<double>(5, -0.0, {2, 3, 1, -0.0}, strided), -inf);
  }
  // A product and a sum, each rounded.
  EXPECT_EQ(linearFrac<double>(0x1.0000001p0, 0, {0x1.0000001p0, -0x1.0000002p0, 0, 1}), 0);

  // To a thread that flushes subnormals, a subnormal scale is zero.
  ozt_tup_kernel_SetMode(TupModeFlushOn);
  // Here b is null, so the kernel has to take the scale for zero before it touches the array.
  EXPECT_EQ(linearFrac<double>(5, inf, {2, 3, 0x1p-1074, 7}, false, true, false), 13 * (1 / 7.0));
  // The mode outlives the test, so it is put back for whatever this thread runs next.
  ozt_tup_kernel_SetMode(TupModeFlushOff);
}

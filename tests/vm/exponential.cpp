// Exponentials and logarithms.
#include "tests/support/accuracy.hpp"
#include "tests/support/worked_values.hpp"

namespace {
// The template turns a fixed base into a function with the same three parameters as arb_log, so
// that logarithm<10> can stand in the table beside it.
template <int base>
void logarithm(arb_ptr y, arb_srcptr x, slong precision) {
  // Arb finds exact powers of the base itself: log10 of 1000 comes out as exactly 3, where a
  // quotient of two rounded logarithms would only enclose 3.
  arb_log_base_ui(y, x, base, precision);
}
template <int base>
void power(arb_ptr y, arb_srcptr x, slong precision) {
  // y serves as the base first and as the result afterwards, which Arb permits. For base 10 and x
  // = 2 it holds 10, then 100. So y must not be the same number as x, or the exponent would be
  // lost here before arb_pow reads it.
  arb_set_ui(y, base);
  arb_pow(y, y, x, precision);
}
}  // namespace

// Each row pairs a kernel with an Arb function as its reference, then gives ranges of arguments
// and one bound for each of the three accuracies. The second bound is never larger than the other
// two, so a new row has to keep their order.
TEST(Exponential, Accuracy) {
  // The ranges of sExp and dExp reach past both ends of the finite results: e^89 is above the
  // largest float, and e^-104 is below half the smallest subnormal one. The Exp2 and Exp10 ranges
  // stop just short of overflow instead, as 127.99 does before 128. The second ranges dwell on
  // places where a small absolute error weighs most: around 0 for Expm1 and Log1p, and from 0.7 to
  // 1.5 for the logarithms, which pass zero at 1.
  expectAccuracy({
      {"sExp", arb_exp, {{-104, 89}}, {2.6, 0.74, 3820}},
      {"dExp", arb_exp, {{-746, 710}, {-1, 1}}, {1.2, 0.77, 1.4e6}},
      {"sExp2", power<2>, {{-150, 127.99}, {-1, 1}}, {0.55, 0.55, 0.55}},
      {"dExp2", power<2>, {{-1075, 1023.99}, {-1, 1}}, {0.69, 0.69, 0.69}},
      {"sExp10", power<10>, {{-45, 38.53}, {-1, 1}}, {0.69, 0.69, 0.69}},
      {"dExp10", power<10>, {{-323, 308.25}, {-1, 1}}, {0.79, 0.79, 0.79}},
      {"sExpm1", arb_expm1, {{-20, 88.7}, {-1, 1}}, {1.45, 0.59, 940}},
      {"dExpm1", arb_expm1, {{-40, 709.7}, {-1, 1}}, {2.8, 0.56, 1.8e5}},
      {"sLn", arb_log, {{0x1p-149, 0x1p127}, {0.7, 1.5}}, {1.84, 0.55, 60}},
      {"dLn", arb_log, {{0x1p-1074, 0x1p1023}, {0.7, 1.5}}, {3.3, 0.62, 5e6}},
      {"sLog10", logarithm<10>, {{0x1p-149, 0x1p127}, {0.7, 1.5}}, {3.5, 0.54, 31}},
      {"dLog10", logarithm<10>, {{0x1p-1074, 0x1p1023}, {0.7, 1.5}}, {2, 0.61, 3e6}},
      {"sLog2", logarithm<2>, {{0x1p-149, 0x1p127}, {0.7, 1.5}}, {2.2, 0.54, 31}},
      {"dLog2", logarithm<2>, {{0x1p-1074, 0x1p1023}, {0.7, 1.5}}, {2, 0.54, 3e6}},
      {"sLog1p", arb_log1p, {{-0x1.fffffep-1, 0x1.fffffep127}, {-0.5, 2}}, {1.84, 0.55, 60}},
      {"dLog1p", arb_log1p, {{-0x1.fffffffffffffp-1, 0x1p1023}, {-0.5, 2}}, {3.3, 0.61, 5e6}},
  });
}

// Hexadecimal integers are bit patterns, while decimal and 0x1p-126 forms are numbers. Three
// results in braces belong to the three accuracies, and a single one holds for them all.
TEST(Exponential, WorkedValues) {
  // Neighbouring patterns pin each limit from both sides. 0x42B17217 still gives a finite result,
  // and the next float, 0x42B17218, overflows. At the lower end 0xC2CFF1B4 gives the smallest
  // subnormal and 0xC2CFF1B5 gives zero. Underflow is already expected for -90, although its
  // subnormal result isn't zero.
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
  // These can't be merged with the rows above, as the results themselves depend on the mode: for
  // 88 the first accuracy gives 0x7EF882B7 here, but 0x7EF882B9 there. Arguments out of range
  // still give infinity or zero, now with no status to expect.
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
  // With flushing on, the subnormal 0x0008EC28 becomes zero, but the underflow is expected all the
  // same.
  expectValues({{"sExp", -90.0, 0.0, TupStatusUnderflow}}, TupModeFlushOn);

  // Here too the limits are neighbours. -708.3964185322641 gives a result just above the smallest
  // normal number, 2.2250738585072014e-308, and needs no status. The next double,
  // 0xC086232BDD7ABCD3, falls below it and has to report underflow.
  expectValues({
      {"dExp", 1.0, {2.718281828459045, 2.718281828459045, 2.7182818281585672}},
      {"dExp", -1.0, {0.36787944117144233, 0.36787944117144233, 0.3678794411541925}},
      {"dExp", 0.5, {1.648721270700128, 1.6487212707001282, 1.648721270545181}},
      {"dExp", -1e-20, {1.0, 1.0, 0.9999999998476575}},
      {"dExp", 0.0, 1.0},
      {"dExp", 709.782712893384, 1.7976931348622732e308},
      {"dExp", 0x40862E42FEFA39F0, INFINITY, TupStatusOverflow},
      {"dExp", -708.3964185322641, 2.2250738585072626e-308},
      {"dExp", 0xC086232BDD7ABCD3, 2.2250738585070097e-308, TupStatusUnderflow},
      {"dExp", -710.0, 4.47628622567513e-309, TupStatusUnderflow},
      {"dExp", -740.0, 4.2e-322, TupStatusUnderflow},
      {"dExp", -745.1332191019411, 5e-324, TupStatusUnderflow},
      {"dExp", 0xC0874910D52D3052, 0.0, TupStatusUnderflow},
      {"dExp", INFINITY, INFINITY},
      {"dExp", -INFINITY, 0.0},
      {"dExp", 0xFFF8000012345678, 0xFFF8000012345678, TupStatusOk, FE_INVALID},
  });
  // At 709 the first two accuracies differ by one unit in the last place, so the results can't be
  // shortened to a single value.
  expectValues(
      {
          {"dExp", 709.0, {8.218407461554971e307, 8.218407461554972e307, 8.218407461124418e307}},
          {"dExp", -720.0, {2.0322308024e-313, 2.0322308024e-313, 2.0322308021e-313}},
          {"dExp", 1000.0, INFINITY},
          {"dExp", -1000.0, 0.0},
          {"dExp", INFINITY, INFINITY},
          {"dExp", -INFINITY, 0.0},
      },
      ERRMODE_NOERR);
  expectValues({{"dExp", -710.0, 0.0, TupStatusUnderflow}}, TupModeFlushOn);
}

// Rows whose name has neither s nor d hold values that are right in both widths. Limits and bit
// patterns need a row for each width.
TEST(OtherBases, WorkedValues) {
  // 2^-150 lies halfway between zero and the smallest float and goes to the even one, zero. The
  // float just above -150, 0xC315FFFF, therefore still has to give 2^-149. An exact result doesn't
  // prevent underflow: -149 gives 2^-149 without any rounding and reports it. The signalling NaN
  // 0x7F812345 comes back with its quiet bit set, as 0x7FC12345, and its other bits kept.
  expectValues({
      {"Exp2", -1.0, 0.5, TupStatusOk, 0},
      {"sExp2", 0.5, 0x3FB504F3},
      {"sExp2", -126.0, 0x1p-126},
      {"sExp2", 0x42FFFFFF, 0x7F7FFFA7},
      {"sExp2", 128.0, INFINITY, TupStatusOverflow},
      {"sExp2", -149.0, 0x1p-149, TupStatusUnderflow},
      {"sExp2", 0xC315FFFF, 0x1p-149, TupStatusUnderflow},
      {"sExp2", -150.0, 0.0, TupStatusUnderflow},
      {"sExp2", 0x7F812345, 0x7FC12345, TupStatusOk, FE_INVALID},
      {"dExp2", 0.0625, 0x3FF0B5586CF9890F},
      {"dExp2", 1023.0, 0x1p1023},
      {"dExp2", 1024.0, INFINITY, TupStatusOverflow},
      {"dExp2", -1022.0, 0x1p-1022},
      {"dExp2", -1074.0, 0x1p-1074, TupStatusUnderflow},
      {"dExp2", -1075.0, 0.0, TupStatusUnderflow},
      {"sExp10", 10.0, 1e10},
      {"sExp10", -10.0, 1e-10},
      {"sExp10", 0x421A209A, 0x7F7FFFB3},
      {"sExp10", 0x421A209B, INFINITY, TupStatusOverflow},
      {"sExp10", 0xC2349E35, 0x1p-149, TupStatusUnderflow},
      {"sExp10", 0xC2349E36, 0.0, TupStatusUnderflow},
      {"dExp10", 22.0, 1e22},
      {"dExp10", 308.2547155599167, 1.7976931348620926e+308},
      {"dExp10", 308.25471555991675, INFINITY, TupStatusOverflow},
      {"dExp10", -307.6526555685887, 2.2250738585074786e-308},
      {"dExp10", -307.6526555685888, 2.225073858507187e-308, TupStatusUnderflow},
      {"dExp10", -323.60724533877976, 5e-324, TupStatusUnderflow},
      {"dExp10", -323.6072453387799, 0.0, TupStatusUnderflow},
  });
  for (const char* f : {"Exp2", "Exp10"})
    expectValues({{f, 0.0, 1.0, TupStatusOk, 0}, {f, INFINITY, INFINITY}, {f, -INFINITY, 0.0}});
  // 2^-130 could be stored exactly, but lies below the smallest normal float, 2^-126, and is
  // flushed. For doubles the argument is only just below -1022, which itself still has a normal
  // result.
  expectValues({{"sExp2", -130.0, 0.0, TupStatusUnderflow},
                {"dExp10", -310.0, 0.0, TupStatusUnderflow},
                {"dExp2", -1022.0000001, 0.0, TupStatusUnderflow}},
               TupModeFlushOn);
}

TEST(Expm1, WorkedValues) {
  // Taking 1 from a rounded exponential would fail here. For x = 2^-30 the result is x + x²/2 =
  // 2^-30 · (1 + 2^-31), but e^x rounds to 1 + 2^-30 and the second term is gone. At 0xC18AA123
  // e^x is about 2^-25, half the spacing of floats just below 1, so the result is -1. Overflow
  // begins at the same argument as for Exp.
  expectValues({
      {"Expm1", -0.0, -0.0, TupStatusOk, 0},
      {"Expm1", INFINITY, INFINITY},
      {"Expm1", -INFINITY, -1.0, TupStatusOk, 0},
      {"Expm1", -1e30, -1.0},
      {"sExpm1", 0x80000001, 0x80000001},
      {"sExpm1", 0xC18AA123, -1.0},
      {"sExpm1", 0x42B17217, 0x7F7FFF84},
      {"sExpm1", 0x42B17218, INFINITY, TupStatusOverflow},
      {"sExpm1", 0xFFC12345, 0xFFC12345, TupStatusOk, FE_INVALID},
      {"dExpm1", 0x3FE62E42FEFA39EF, 1.0},
      {"dExpm1", -0.6931471805599453, -0.5},
      {"dExpm1", 0x1p-30, 0x1.00000002p-30},
      {"dExpm1", -38.0, -1.0},
      {"dExpm1", 709.782712893384, 1.7976931348622732e308},
      {"dExpm1", 0x40862E42FEFA39F0, INFINITY, TupStatusOverflow},
      {"dExpm1", 0xFFF8000012345678, 0xFFF8000012345678, TupStatusOk, FE_INVALID},
  });
  expectValues({{"Expm1", -0x1p-149, -0x1p-149}});
  // Flushing takes the subnormal argument for zero but keeps its sign. Without it, the same
  // 0x80000001 comes back unchanged.
  expectValues({{"sExpm1", 0x80000001, -0.0}, {"dExpm1", 0x8000000000000001, -0.0}}, TupModeFlushOn);
}

TEST(Logarithm, WorkedValues) {
  // The logarithm of the largest float rounds up to 0x42B17218, the very argument at which sExp
  // overflows, so the way there and back doesn't end at the same number. Log2 likewise gives a
  // full 128 and 1024. Powers of ten are exact only in some accuracies: for 100 the second gives
  // 2, the others one unit more.
  expectValues({
      {"sLn", 1.0, 0.0},
      {"sLn", 0.5, 0xBF317218},
      {"sLn", 3.0, {0x3F8C9F54, 0x3F8C9F54, 0x3F8C9F55}},
      {"sLn", 10.0, {0x40135D8E, 0x40135D8E, 0x40135D8D}},
      {"sLn", 1.25, {0x3E647FBE, 0x3E647FBE, 0x3E647FB0}},
      {"sLn", 0x7F7FFFFF, 0x42B17218},
      {"sLn", 0x00000001, 0xC2CE8ED0},
      {"sLog10", 1.0, 0.0},
      {"sLog10", 0.5, 0xBE9A209B},
      {"sLog10", 10.0, {1.0, 1.0, 0x3F7FFFFF}},
      {"sLog10", 100.0, {0x40000001, 2.0, 0x40000001}},
      {"sLog10", 1000.0, {0x40400001, 3.0, 0x40400001}},
      {"sLog10", 0x7F7FFFFF, 0x421A209B},
      {"sLog10", 0x00000001, 0xC23369F4},
      {"dLn", 1.0, 0.0},
      {"dLn", 0.5, -0.6931471805599453},
      {"dLn", 0x0000000000000001, -744.4400719213812},
      {"dLog10", 1.0, 0.0},
      {"dLog10", 10.0, {1.0, 1.0, 1.0000000000010327}},
      {"dLog10", 0.1, -1.0},
      {"dLog10", 0x7FEFFFFFFFFFFFFF, 308.25471555991675},
      {"dLog10", 0x0000000000000001, -323.3062153431158},
      {"Log2", 1.0, 0.0, TupStatusOk, 0},
      {"sLog2", 0x7F7FFFFF, 128.0},
      {"sLog2", 0x00000001, -149.0},
      {"dLog2", 3.0, {1.5849625007211561, 1.5849625007211561, 1.584962500724871}},
      {"dLog2", 10.0, {3.3219280948873622, 3.3219280948873622, 3.321928094890793}},
      {"dLog2", 0x7FEFFFFFFFFFFFFF, 1024.0},
      {"dLog2", 0x0000000000000001, -1074.0},
  });
  // What happens outside the domain doesn't depend on the base, so one table serves three
  // functions. The widths have a loop each because their NaNs have different patterns.
  for (const char* single : {"sLn", "sLog10", "sLog2"}) {
    // Negative zero counts as zero, a singularity, but the smallest negative subnormal,
    // 0x80000001, is already outside the domain.
    expectValues({
        {single, 0.0, -INFINITY, TupStatusSingularity, 0},
        {single, -0.0, -INFINITY, TupStatusSingularity},
        {single, -1.0, 0x7FC00000, TupStatusDomain},
        {single, 0x80000001, 0x7FC00000, TupStatusDomain},
        {single, -INFINITY, 0x7FC00000, TupStatusDomain},
        {single, INFINITY, INFINITY},
        {single, 0xFFC12345, 0xFFC12345, TupStatusOk, 0},
    });
    // Flushed to zero, both subnormals end at the singularity: the positive one loses its finite
    // logarithm, the negative one its domain error.
    expectValues(
        {
            {single, 0x00000001, -INFINITY, TupStatusSingularity},
            {single, 0x80000001, -INFINITY, TupStatusSingularity},
        },
        TupModeFlushOn);
  }
  for (const char* wide : {"dLn", "dLog10", "dLog2"}) {
    expectValues({
        {wide, 0.0, -INFINITY, TupStatusSingularity, 0},
        {wide, -0.0, -INFINITY, TupStatusSingularity},
        {wide, -1.0, 0x7FF8000000000000, TupStatusDomain, FE_INVALID},
        {wide, 0x8000000000000001, 0x7FF8000000000000, TupStatusDomain},
        {wide, -INFINITY, 0x7FF8000000000000, TupStatusDomain},
        {wide, INFINITY, INFINITY},
        {wide, 0xFFF8000012345678, 0xFFF8000012345678, TupStatusOk, FE_INVALID},
    });
    // The same change for doubles: dLn of the smallest one was -744.44 without flushing.
    expectValues(
        {
            {wide, 0x0000000000000001, -INFINITY, TupStatusSingularity},
            {wide, 0x8000000000000001, -INFINITY, TupStatusSingularity},
        },
        TupModeFlushOn);
  }
}

TEST(Log1p, WorkedValues) {
  // 1 + 2^-100 rounds to 1, so a kernel that formed the sum first would return 0 in place of
  // 2^-100. The singularity is at -1, and the next float below, 0xBF800001, is a domain error. On
  // the other side, the double nearest to -1 leaves 2^-53, whose logarithm is -36.7368.
  expectValues({
      {"Log1p", 0x1p-100, 0x1p-100, TupStatusOk, 0},
      {"Log1p", -0x1p-149, -0x1p-149},
      {"Log1p", -0.0, -0.0},
      {"Log1p", INFINITY, INFINITY},
      {"Log1p", -1.0, -INFINITY, TupStatusSingularity, 0},
      {"sLog1p", 3.0, 0x3FB17218},
      {"sLog1p", -0.5, 0xBF317218},
      {"sLog1p", 0xBF7FFFFF, 0xC1851592},
      {"sLog1p", 0x7F7FFFFF, 0x42B17218},
      {"sLog1p", 0xBF800001, 0x7FC00000, TupStatusDomain},
      {"sLog1p", -INFINITY, 0x7FC00000, TupStatusDomain},
      {"sLog1p", 0xFFC12345, 0xFFC12345, TupStatusOk, 0},
      {"dLog1p", 1.0, 0x3FE62E42FEFA39EF},
      {"dLog1p", -0.75, -1.3862943611198906},
      {"dLog1p", -0x1.fffffffffffffp-1, -36.7368005696771},
      {"dLog1p", 0x7FEFFFFFFFFFFFFF, 0x40862E42FEFA39EF},
      {"dLog1p", -2.0, 0x7FF8000000000000, TupStatusDomain, FE_INVALID},
      {"dLog1p", -INFINITY, 0x7FF8000000000000, TupStatusDomain},
      {"dLog1p", 0xFFF8000012345678, 0xFFF8000012345678, TupStatusOk, FE_INVALID},
  });
  expectValues({{"sLog1p", 0x80000001, -0.0}, {"dLog1p", 0x8000000000000001, -0.0}}, TupModeFlushOn);
}

// Inverse hyperbolic functions.
#include "tests/support/accuracy.hpp"
#include "tests/support/worked_values.hpp"

using accuracy::greatest, accuracy::greatestDouble;

TEST(InverseHyperbolic, Accuracy) {
  // The first interval starts at the number next to 1, which is 1 + 2^-23 or 1 + 2^-52. Acosh
  // falls to 0 there like sqrt(2(x - 1)), and 1 itself is left to the worked values.
  const accuracy::Intervals above1 = {{0x1.000002p0, 1.001}, {1.001, 3}, {3, greatest}},
                            above1Double = {{0x1.0000000000001p0, 1.001}, {1.001, 3}, {3, greatestDouble}};
  const accuracy::Intervals all = {{-3, 3}, {-greatest, greatest}},
                            allDouble = {{-3, 3}, {-greatestDouble, greatestDouble}};
  // The ends are the numbers next to 1, 1 - 2^-24 and 1 - 2^-53, since atanh has its poles at 1
  // and -1.
  const accuracy::Intervals below1 = {{-0x1.fffffep-1, 0x1.fffffep-1}},
                            below1Double = {{-0x1.fffffffffffffp-1, 0x1.fffffffffffffp-1}};
  expectAccuracy({
      {"sAcosh", arb_acosh, above1, {0.7, 0.7, 80}},
      {"dAcosh", arb_acosh, above1Double, {0.6, 0.6, 6e6}},
      {"sAsinh", arb_asinh, all, {0.7, 0.7, 800}},
      {"dAsinh", arb_asinh, allDouble, {0.72, 0.72, 6e6}},
      {"sAtanh", arb_atanh, below1, {0.7, 0.7, 80}},
      {"dAtanh", arb_atanh, below1Double, {0.6, 0.6, 6e6}},
  });
}

TEST(InverseHyperbolic, WorkedValues) {
  // Outside the domain the two precisions return NaNs of opposite sign, hence two constants. The
  // expected flags differ as well: single precision raises FE_INVALID, while dAcosh raises nothing
  // and dAtanh of -2 raises FE_DIVBYZERO.
  constexpr std::uint32_t defaultNaN = 0xFFC00000;
  constexpr std::uint64_t positiveNaN = 0x7FF8000000000000;
  constexpr int valid = TupStatusOk, domain = TupStatusDomain, pole = TupStatusSingularity;
  // Large arguments reduce to ln(2x): acosh of 2^63 is 64 ln 2, about 44.36 or 0x1.62e43p5, and
  // acosh of 2^511 is 512 ln 2, about 354.89. Tiny arguments of asinh and atanh come back
  // unchanged, down to the smallest subnormal.
  expectValues({
      {"Acosh", 1.0, 0.0, valid, 0},
      {"Acosh", INFINITY, INFINITY, valid, 0},
      {"sAcosh", 0x1p63, 0x1.62e43p5},
      {"sAcosh", 0.5, defaultNaN, domain, FE_INVALID},
      {"sAcosh", -INFINITY, defaultNaN, domain, FE_INVALID},
      {"sAcosh", 0xFF800001, 0xFFC00001, valid, FE_INVALID},
      {"dAcosh", 0x1p511, 354.891356446692},
      {"dAcosh", -0.0, positiveNaN, domain, 0},
      {"dAcosh", -INFINITY, positiveNaN, domain, 0},
      {"dAcosh", 0xFFF8000000000001, 0xFFF8000000000001, valid, FE_INVALID},

      {"Asinh", 0.0, 0.0, valid, 0},
      {"Asinh", -0.0, -0.0, valid, 0},
      {"Asinh", -INFINITY, -INFINITY, valid, 0},
      {"sAsinh", 0x80000001, 0x80000001},
      {"sAsinh", -0x1p63, -0x1.62e43p5},
      {"sAsinh", 0x7F800001, 0x7FC00001, valid, FE_INVALID},
      {"dAsinh", 1e-300, 1e-300},
      {"dAsinh", 0x7FF8000000000001, 0x7FF8000000000001, valid, FE_INVALID},

      {"Atanh", -0.0, -0.0, valid, 0},
      {"Atanh", 1.0, INFINITY, pole, FE_DIVBYZERO},
      {"Atanh", -1.0, -INFINITY, pole, FE_DIVBYZERO},
      {"sAtanh", 0x00000001, 0x00000001},
      {"sAtanh", -2.0, defaultNaN, domain, FE_INVALID},
      {"sAtanh", INFINITY, defaultNaN, domain, FE_INVALID},
      {"sAtanh", 0xFFC00001, 0xFFC00001, valid, FE_INVALID},
      {"dAtanh", 5e-324, 5e-324},
      {"dAtanh", -2.0, positiveNaN, domain, FE_DIVBYZERO},
      {"dAtanh", INFINITY, positiveNaN, domain, 0},
  });
  // The same smallest negative subnormal that comes back unchanged above counts as zero here, and
  // the result keeps its sign.
  expectValues(
      {
          {"sAsinh", 0x80000001, -0.0},
          {"sAtanh", 0x80000001, -0.0},
      },
      TupModeFlushOn);
}

// Instructions that the stand-in for AVX-512 (tests/support/avx512) takes steps of its own for. On a processor that has
// them, the same rows are held against the processor.
#include <gtest/gtest.h>
#include <immintrin.h>

#include <bit>
#include <cstdint>

namespace {

constexpr double infinity = __builtin_inf(), nan = __builtin_nan("");
// These are the exception bits of the MXCSR register.
constexpr int invalid = 0x01, subnormal = 0x02, underflow = 0x10, inexact = 0x20;
// Comparing bits tells the sign of a NaN or a zero, which comparing doubles can't.
constexpr auto bits(double x) { return std::bit_cast<std::uint64_t>(x); }

struct Row {
  const char* name;
  __m512d (*step)(__m512d, __m512d);
  double a, b;
  std::uint64_t result;
  unsigned flags;
};
// Turns an expression in x and y into a function without captures, so the table can be constexpr,
// and keeps its text for messages. Steps with one operand ignore y.
#define ROW(step, a, b, result, flags)                                             \
  {                                                                                \
    #step, [](__m512d x, __m512d y) { return (void)y, step; }, a, b, result, flags \
  }
// Reinterprets integer lanes as doubles without converting them, so that one result type serves
// all rows.
#define INTEGERS(x) _mm512_castsi512_pd(x)
constexpr Row rows[] = {
    ROW(_mm512_add_round_pd(x, y, _MM_FROUND_TO_POS_INF | _MM_FROUND_NO_EXC), 1, 0x1p-60, bits(1 + 0x1p-52), 0),
    ROW(_mm512_getexp_pd(x), -0x3p-1074, 0, bits(-1073), subnormal),
    ROW(_mm512_getexp_pd(x), 0, 0, bits(-infinity), 0),
    ROW(_mm512_getmant_pd(x, _MM_MANT_NORM_1_2, _MM_MANT_SIGN_src), -0x3p-1074, 0, bits(-1.5), subnormal),
    ROW(_mm512_getmant_pd(x, _MM_MANT_NORM_p75_1p5, _MM_MANT_SIGN_zero), -12, 0, bits(0.75), 0),
    ROW(_mm512_getmant_pd(x, _MM_MANT_NORM_p5_2, _MM_MANT_SIGN_nan), -12, 0, bits(-nan), invalid),
    ROW(_mm512_scalef_pd(x, y), 3, -1.1, bits(0.75), 0),
    ROW(_mm512_scalef_pd(x, y), 1.5, -1074, bits(0x1p-1073), underflow | inexact),
    ROW(_mm512_scalef_pd(x, y), 0, infinity, bits(-nan), invalid),
    ROW(_mm512_scalef_pd(x, y), nan, -infinity, bits(0), 0),
    ROW(_mm512_roundscale_pd(x, 0x40), 0x1.23p0, 0, bits(0x1.2p0), inexact),
    ROW(_mm512_roundscale_pd(x, 0x4A), -0x1.23p0, 0, bits(-0x1.2p0), 0),
    ROW(INTEGERS(_mm512_cvtpd_epu64(x)), 0x1.8p0, 0, 2, inexact),
    ROW(INTEGERS(_mm512_cvtpd_epu64(x)), -1, 0, ~0ull, invalid),
    ROW(INTEGERS(_mm512_cvttpd_epi64(x)), 0x1p63, 0, 1ull << 63, invalid),
    ROW(_mm512_cvt_roundepu64_pd(_mm512_castpd_si512(x), _MM_FROUND_TO_NEG_INF | _MM_FROUND_NO_EXC),
        std::bit_cast<double>(~0ull), 0, bits(0x1.fffffffffffffp63), 0),
    ROW(INTEGERS(_mm512_maskz_set1_epi64(_mm512_fpclass_pd_mask(x, 0x20), -1)), 0x1p-1074, 0, ~0ull, 0),
    ROW(INTEGERS(_mm512_maskz_set1_epi64(_mm512_cmp_pd_mask(x, y, _CMP_NLT_US), -1)), 1, nan, ~0ull, invalid),
};

TEST(Instructions, GiveTheirResultsAndFlags) {
  for (const Row& row : rows) {
    const unsigned control = _mm_getcsr();
    // Flags are sticky, so they are cleared first and read right after the step; otherwise earlier
    // arithmetic would show up in them.
    _mm_setcsr(control & ~_MM_EXCEPT_MASK);
    const __m512d result = row.step(_mm512_set1_pd(row.a), _mm512_set1_pd(row.b));
    const unsigned flags = _mm_getcsr() & _MM_EXCEPT_MASK;
    _mm_setcsr(control);
    // Both operands are the same in all eight lanes, so each lane must give the same result.
    for (int i = 0; i < 8; ++i) EXPECT_EQ(bits(result[i]), row.result) << row.name << ", " << row.a << ", " << row.b;
    EXPECT_EQ(flags, row.flags) << row.name << ", " << row.a << ", " << row.b;
  }
}

}  // namespace

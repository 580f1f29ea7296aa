// The processor's own functions take arguments of a limited range. The steps here lead to them.
#include "vm/numerics/long_double.hpp"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <utility>

// Declared first, so that they can be seen from outside. Nothing in the library reads these tables and constants.
OZT_EXPORT const float ozt_tup_core_rcp_table_256[256];
OZT_EXPORT const double ozt_tup_core_double_rcp_table_256[256];
OZT_EXPORT const double ozt_tup_core_logl_table_256[256][2];
OZT_EXPORT const double ozt_tup_core_log_table_256[256][2];
OZT_EXPORT const double ozt_tup_core_expl_table_256[257][2];
OZT_EXPORT const double ozt_tup_core_atanl_table_128[513][2];
OZT_EXPORT const double ozt_tup_constant_double_zero;
OZT_EXPORT const double ozt_tup_constant_double_pos_infinity;
OZT_EXPORT const double ozt_tup_constant_double_neg_infinity;
#include "long_double.inc"
const double ozt_tup_constant_double_zero = 0;
const double ozt_tup_constant_double_pos_infinity = INFINITY;
const double ozt_tup_constant_double_neg_infinity = -INFINITY;

namespace vm::extended {
namespace {

constexpr long double pi = 3.14159265358979323846264338327950288L, ln2 = 0.693147180559945309417232121458176568L,
                      log2e = 1.44269504088896340735992468100189214L, noValue = NAN;

/// a·log2(x)
long double timesLog2(long double a, long double x) {
  // The instruction pops the stack and leaves its result in the place of a; the clobber tells the
  // compiler so.
  asm("fyl2x" : "+t"(x) : "u"(a) : "st(1)");
  return x;
}
/// x·2^n
long double scale(long double x, long double n) {
  // fscale cuts n to a whole number, so callers pass whole ones. It pops nothing and needs no
  // clobber.
  asm("fscale" : "+t"(x) : "u"(n));
  return x;
}

/// x/(pi/4) has so many whole octants, modulo 2^32. high + low is what x has more than an even number of octants next
/// to it, at most pi/4.
struct Reduced {
  std::uint32_t wholeOctants;
  long double high, low;
};

/// For x from 1/2 on; of other numbers the result means nothing. With an odd offset the number next to x is odd.
Reduced reduce(long double x, int offset = 0) {
  struct {
    std::uint64_t significand;
    std::uint16_t exponent;
  } bits;
  // Ten bytes hold the whole x87 number. The 16 upper bits are the sign and the exponent; the mask
  // below drops the sign, so x and -x give the same result.
  __builtin_memcpy(&bits, &x, 10);

  // x·4/pi as an integer of 256 bits, 224 of them behind the point. Bits of 4/pi before `first` give multiples of 2^32.
  const int first = std::max((bits.exponent & 0x7FFF) - 16383 + 33, 0);
  // The window of 4/pi moves with the exponent: x = 1 has first = 33, x = 2^31 has 64 and starts
  // one word later. product[0] is the highest word.
  std::uint64_t product[4];
  unsigned __int128 sum = 0;
  // Upward from the lowest word, for the carry. A product of two words plus a carry below 2^64
  // fits in 128 bits. What leaves product[0] is a multiple of 2^32 octants and may be lost.
  for (int i = 3; i >= 0; --i) {
    const std::uint64_t* words = fourOverPi + first / 64 + i;
    // The 64 bits wanted can straddle two words. If first % 64 is 0, the shift is by 64, which
    // needs the wider type.
    const auto two = static_cast<unsigned __int128>(words[0]) << 64 | words[1];
    sum += static_cast<unsigned __int128>(bits.significand) * static_cast<std::uint64_t>(two >> (64 - first % 64));
    product[i] = static_cast<std::uint64_t>(sum);
    sum >>= 64;
  }

  // What is behind the point, or what is missing to the next octant.
  const auto whole = static_cast<std::uint32_t>(product[0] >> 32);
  // With offset 0, 2.3 octants leave 0.3 above 2, while 3.3 are 0.7 short of 4 and end as -0.7.
  const bool up = (whole + offset) % 2 != 0;
  const auto part = [&](int i) {
    const std::uint64_t word = product[i] << 32 | product[i + 1] >> 32;
    // Inverting the bits gives 1 minus the fraction, but for one unit at the far end.
    return scale(up ? ~word : word, -64 * (i + 1));
  };
  // Near a multiple of pi/4 the first word is mostly zeros, and the later ones supply the digits.
  // Each sum is followed by its rounding error, so the order of the operations must stay.
  const long double a = part(0), b = part(1), ab = a + b, rest = a - ab + b + part(2);
  const long double fraction = ab + rest, fractionLow = ab - fraction + rest;

  // Times pi/4. The product of the upper parts is exact.
  constexpr long double quarterHigh = 0xC90FDAA2p-32L, quarterLow = 0x2168C234C4C6628Cp-96L;
  // 24 bits of a float times 32 bits of quarterHigh make 56, which fit in 64.
  const long double upper = static_cast<float>(fraction), product1 = upper * quarterHigh;
  const long double product2 = upper * quarterLow + (fraction - upper + fractionLow) * (pi / 4);
  const long double high = product1 + product2, low = product1 - high + product2;
  return up ? Reduced{whole, -high, -low} : Reduced{whole, high, low};
}

/// x = quarters·pi/2 + rest, with the sign of x taken away if it is reduced at all.
struct Angle {
  int quarters;
  long double rest;
  bool negative;
  explicit Angle(long double x) : quarters(0), rest(x), negative(false) {
    // Small numbers keep their sign in rest, -0 too. All others are above the 1/2 that reduce()
    // asks for.
    if (std::fabs(x) < pi / 4) return;
    const Reduced r = reduce(std::fabs(x));
    // Rounds to the nearest quarter turn: 2 whole octants give 1, 3 give 2. A wrap of the sum to 0
    // does no harm modulo 4.
    quarters = (r.wholeOctants + 1) / 2 % 4;
    rest = r.high;
    negative = x < 0;
  }
};

}  // namespace

SineCosine sineCosine(long double x) {
  // Answered before the instruction, which would raise a flag for an infinity.
  if (!std::isfinite(x)) return std::isnan(x) ? SineCosine{x, x} : SineCosine{noValue, noValue};
  const Angle angle(x);
  long double sine, cosine;
  asm("fsincos" : "=t"(cosine), "=u"(sine) : "0"(angle.rest));
  // A quarter turn makes sin r into cos r and cos r into -sin r. exchange() reads the old sine
  // before it is overwritten.
  if (angle.quarters % 2 != 0) sine = std::exchange(cosine, -sine);
  if (angle.quarters >= 2) sine = -sine, cosine = -cosine;
  return {angle.negative ? -sine : sine, cosine};
}

long double tangent(long double x) {
  if (!std::isfinite(x)) return std::isnan(x) ? x : noValue;
  const Angle angle(x);
  long double tangent, one;
  // fptan pushes a 1 on top of the tangent, which has to be taken off as well.
  asm("fptan" : "=t"(one), "=u"(tangent) : "0"(angle.rest));
  // Two quarters are a full period, so only odd ones matter.
  if (angle.quarters % 2 != 0) tangent = -1 / tangent;
  return angle.negative ? -tangent : tangent;
}

long double exponential(long double x, int power) {
  if (!std::isfinite(x)) return std::signbit(x) && !std::isnan(x) ? 0 : x;
  // Beyond 12000 the result is infinite or zero anyway.
  x = std::clamp(x, -12000.L, 12000.L);
  // ln2High has 48 bits and n, at most 17313, has 15, so their product is exact.
  constexpr long double ln2High = 0xB17217F7D1CFp-48L, ln2Low = 0x79ABC9E3B39803F2p-112L;
  long double n = x * log2e;
  // Rounding to nearest keeps part within about 1/2, inside the -1 to 1 that f2xm1 takes. For x =
  // 1, n is 1 and part 0.4427.
  asm("frndint" : "+t"(n));
  long double part = (x - n * ln2High - n * ln2Low) * log2e;
  asm("f2xm1" : "+t"(part));  // 2^part - 1
  // power joins the exponent here, so that e^x / 2 can be finite where e^x is not.
  return scale(1 + part, n + power);
}

SineCosine hyperbolicSineCosine(long double x) {
  // half is e^|x| / 2, and rest, e^-|x| / 2, follows without a second exponential.
  const long double size = std::fabs(x), half = exponential(size, -1), rest = 0.25L / half;
  if (std::isless(size, 0.5L)) {
    // Taylor's series, where the difference would cancel.
    const long double z = x * x;
    long double sum = 0;
    // From the innermost term outward. At 0.5 the first term left out, z^9/19!, is about 3e-23,
    // far below the last place.
    for (const int n : {16, 14, 12, 10, 8, 6, 4, 2}) sum = (1 + sum) * z / (n * (n + 1));
    return {x + x * sum, half + rest};
  }
  return {std::copysign(half - rest, x), half + rest};
}

long double hyperbolicTangent(long double x) {
  // The distance from 1 is below 2e^-80 here, and large sizes would give infinity / infinity.
  if (std::isgreater(std::fabs(x), 40.L)) return std::copysign(1.L, x);
  const auto [sine, cosine] = hyperbolicSineCosine(x);
  return sine / cosine;
}

long double ln(long double x) {
  if (std::isless(x, 0.L)) return noValue;
  // Zero is answered here because fyl2x would raise the flag for a division by zero.
  return x == 0 ? -INFINITY : timesLog2(ln2, x);
}

long double ln1p(long double x) {
  // fyl2xp1 is defined up to 1 - sqrt(1/2), about 0.2929.
  if (std::isless(std::fabs(x), 0.29L)) {
    asm("fyl2xp1" : "+t"(x) : "u"(ln2) : "st(1)");
    return x;
  }
  const long double sum = 1 + x;
  // The correction below would divide by zero or infinity.
  if (!std::isgreater(sum, 0.L) || std::isinf(sum)) return ln(sum);
  // Adds back what rounding took from 1 + x, divided by the sum as the slope of ln. The larger
  // operand comes first, so that the difference is exact.
  return ln(sum) + (std::isgreater(x, 1.L) ? x - sum + 1 : 1 - sum + x) / sum;
}

long double squareRoot(long double x) {
  if (std::isless(x, 0.L)) return noValue;
  asm("fsqrt" : "+t"(x));
  return x;
}

long double angle(long double y, long double x) {
  asm("fpatan" : "+t"(x) : "u"(y) : "st(1)");
  return x;
}

long double arcSine(long double x) {
  // The factors keep the digits that 1 - x^2 would lose near 1.
  return std::isgreater(std::fabs(x), 1.L) ? noValue : angle(x, squareRoot((1 - x) * (1 + x)));
}
long double arcCosine(long double x) {
  return std::isgreater(std::fabs(x), 1.L) ? noValue : angle(squareRoot((1 - x) * (1 + x)), x);
}

// From 2^33 on, x^2 + 1 and x^2 - 1 are x^2.
long double arcHyperbolicSine(long double x) {
  const long double size = std::fabs(x), square = size * size;
  // sqrt(1 + x^2) - 1 is written as a quotient, without cancellation for small x. For large x, ln
  // 2 is added, since doubling x could overflow.
  return std::copysign(
      std::isgreater(size, 0x1p33L) ? ln(size) + ln2 : ln1p(size + square / (1 + squareRoot(1 + square))), x);
}
long double arcHyperbolicCosine(long double x) {
  if (std::isless(x, 1.L)) return noValue;
  return std::isgreater(x, 0x1p33L) ? ln(x) + ln2 : ln1p(x - 1 + squareRoot((x - 1) * (x + 1)));
}
long double arcHyperbolicTangent(long double x) {
  const long double size = std::fabs(x);
  // (1 + x)/(1 - x) is 1 + 2x/(1 - x): 0.5 gives ln(3)/2. A size of 1 gives an infinity.
  return std::isgreater(size, 1.L) ? noValue : std::copysign(ln1p(2 * size / (1 - size)) / 2, x);
}

}  // namespace vm::extended

using namespace vm::extended;

OZT_EXPORT int ozt_tup_kernel_reduce_pi04l(long double x, int offset, double rest[2]) {
  const Reduced r = reduce(x, offset);
  rest[0] = static_cast<double>(r.high);
  // Needs rest[0] already stored: this is what the rounding to double left over.
  rest[1] = static_cast<double>(r.high - rest[0] + r.low);
  return static_cast<int>(r.wholeOctants + offset);
}
OZT_EXPORT void ozt_tup_kernel_sincosl_scalar(long double x, long double* sine, long double* cosine) {
  const SineCosine r = sineCosine(x);
  *sine = r.sine;
  *cosine = r.cosine;
}
OZT_EXPORT void ozt_tup_kernel_sinhcoshl_scalar(long double x, long double* sine, long double* cosine) {
  const SineCosine r = hyperbolicSineCosine(x);
  *sine = r.sine;
  *cosine = r.cosine;
}
OZT_EXPORT long double ozt_tup_kernel_sinl_scalar(long double x) { return sineCosine(x).sine; }
OZT_EXPORT long double ozt_tup_kernel_cosl_scalar(long double x) { return sineCosine(x).cosine; }
OZT_EXPORT long double ozt_tup_kernel_tanl_scalar(long double x) { return tangent(x); }
OZT_EXPORT long double ozt_tup_kernel_sinhl_scalar(long double x) { return hyperbolicSineCosine(x).sine; }
OZT_EXPORT long double ozt_tup_kernel_coshl_scalar(long double x) { return hyperbolicSineCosine(x).cosine; }
OZT_EXPORT long double ozt_tup_kernel_tanhl_scalar(long double x) { return hyperbolicTangent(x); }
OZT_EXPORT long double ozt_tup_kernel_expl_scalar(long double x) { return exponential(x); }
OZT_EXPORT long double ozt_tup_kernel_logl_scalar(long double x) { return ln(x); }
OZT_EXPORT long double ozt_tup_kernel_log1pl_scalar(long double x) { return ln1p(x); }
OZT_EXPORT long double ozt_tup_kernel_sqrtl_scalar(long double x) { return squareRoot(x); }
OZT_EXPORT long double ozt_tup_kernel_atan2l_scalar(long double y, long double x) { return angle(y, x); }
// The point (1, x) lies in the right half plane, so the result stays within pi/2 of 0.
OZT_EXPORT long double ozt_tup_kernel_atanl_scalar(long double x) { return angle(x, 1); }
OZT_EXPORT long double ozt_tup_kernel_asinl_scalar(long double x) { return arcSine(x); }
OZT_EXPORT long double ozt_tup_kernel_acosl_scalar(long double x) { return arcCosine(x); }
OZT_EXPORT long double ozt_tup_kernel_asinhl_scalar(long double x) { return arcHyperbolicSine(x); }
OZT_EXPORT long double ozt_tup_kernel_acoshl_scalar(long double x) { return arcHyperbolicCosine(x); }
OZT_EXPORT long double ozt_tup_kernel_atanhl_scalar(long double x) { return arcHyperbolicTangent(x); }
OZT_EXPORT long double ozt_tup_kernel_fabsl_scalar(long double x) { return std::fabs(x); }
OZT_EXPORT double ozt_tup_kernel__dabs_scalar(double x) { return std::fabs(x); }
OZT_EXPORT float ozt_tup_kernel__sabs_scalar(float x) { return std::fabs(x); }

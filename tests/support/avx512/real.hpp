#pragma once

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>

#include "tests/support/avx512/moves.hpp"

enum _MM_MANTISSA_NORM_ENUM { _MM_MANT_NORM_1_2, _MM_MANT_NORM_p5_2, _MM_MANT_NORM_p5_1, _MM_MANT_NORM_p75_1p5 };
enum _MM_MANTISSA_SIGN_ENUM { _MM_MANT_SIGN_src, _MM_MANT_SIGN_zero, _MM_MANT_SIGN_nan };

/// Arithmetic on real lanes. Every operation takes the rounding operand last.
namespace avx512 {

// Instructions that AVX2 has, on halves. They are written as such since the order of operands, which tells whose NaN
// becomes the result, must not be the compiler's.
#define BINARY(op)                                                             \
  inline constexpr auto op = [](auto a, auto b, int rounding = current) {      \
    const auto step = [](auto a, auto b) {                                     \
      if constexpr (sizeof a[0] == 4)                                          \
        asm volatile("v" #op "ps %1, %0, %0" : "+x"(a) : "x"(b));              \
      else                                                                     \
        asm volatile("v" #op "pd %1, %0, %0" : "+x"(a) : "x"(b));              \
      return a;                                                                \
    };                                                                         \
    return rounded(                                                            \
        rounding, [=](auto a, auto b) { return inHalves(step, a, b); }, a, b); \
  };
#define FUSED(op)                                                                            \
  inline constexpr auto op = [](auto a, auto b, auto c, int rounding = current) {            \
    const auto step = [](auto a, auto b, auto c) {                                           \
      if constexpr (sizeof a[0] == 4)                                                        \
        asm volatile("v" #op "213ps %2, %1, %0" : "+x"(b) : "x"(a), "x"(c));                 \
      else                                                                                   \
        asm volatile("v" #op "213pd %2, %1, %0" : "+x"(b) : "x"(a), "x"(c));                 \
      return b;                                                                              \
    };                                                                                       \
    return rounded(                                                                          \
        rounding, [=](auto a, auto b, auto c) { return inHalves(step, a, b, c); }, a, b, c); \
  };
BINARY(add)
BINARY(sub)
BINARY(mul)
BINARY(div)
BINARY(min)
BINARY(max)
FUSED(fmadd)
FUSED(fmsub)
FUSED(fnmadd)
FUSED(fnmsub)
#undef BINARY
#undef FUSED

inline constexpr auto sqrt = [](auto a, int rounding = current) {
  const auto step = [](auto a) {
    if constexpr (sizeof a[0] == 4)
      asm volatile("vsqrtps %0, %0" : "+x"(a));
    else
      asm volatile("vsqrtpd %0, %0" : "+x"(a));
    return a;
  };
  return rounded(
      rounding, [=](auto a) { return inHalves(step, a); }, a);
};

/// A mask, by one of the predicates _CMP_EQ_OQ and so on.
inline constexpr auto cmp = [](auto a, auto b, int predicate, int rounding = current) {
  return withConstant<32>(predicate, [=](auto predicate) {
    const auto step = [](auto a, auto b) {
      constexpr int p = decltype(predicate)();
      if constexpr (sizeof a[0] == 4)
        asm volatile("vcmpps %2, %1, %0, %0" : "+x"(a) : "x"(b), "i"(p));
      else
        asm volatile("vcmppd %2, %1, %0, %0" : "+x"(a) : "x"(b), "i"(p));
      return a;
    };
    return rounded(
        sae(rounding), [=](auto a, auto b) { return signs(inHalves(step, a, b)); }, a, b);
  });
};

// ---- Numbers by their parts

template <class T>
struct Format {
  using Bits = Integer<T>;
  static constexpr int fraction = std::numeric_limits<T>::digits - 1, top = std::numeric_limits<T>::max_exponent - 1;
  static constexpr Bits magnitude = std::numeric_limits<Bits>::max(), leastNormal = Bits{1} << fraction,
                        one = leastNormal * top, infinity = magnitude - leastNormal + 1, quietBit = leastNormal >> 1;
};
template <class T>
constexpr T infinity = std::numeric_limits<T>::infinity();
template <class T>
auto bits(T x) {
  return std::bit_cast<typename Format<T>::Bits>(x);
}
template <class T>
auto magnitude(T x) {
  return bits(x) & Format<T>::magnitude;
}
template <class T>
bool isNaN(T x) {  // a comparison would raise the flag of subnormal numbers
  return magnitude(x) > Format<T>::infinity;
}
template <class T>
bool isSignalling(T x) {
  return isNaN(x) && !(bits(x) & Format<T>::quietBit);
}
/// A division that is done for its flag too.
template <class T>
T divided(T a, T b) {
  volatile T x = a, y = b, quotient = x / y;
  return quotient;
}
template <class T>
T invalid() {
  return divided<T>(0, 0);
}
/// The least magnitude that isn't taken for zero.
template <class T>
typename Format<T>::Bits leastNonzero() {
  return _mm_getcsr() & _MM_DENORMALS_ZERO_MASK ? Format<T>::leastNormal : 1;
}

/// 2^n, a normal number.
template <class T>
T powerOfTwo(int n) {
  return std::bit_cast<T>((Format<T>::top + n) * Format<T>::leastNormal);
}
/// x·2^n with one rounding.
template <class T>
T timesPowerOfTwo(T x, int n) {
  constexpr int up = Format<T>::top, least = 1 - up;
  // Steps down go less far: what is rounded below the normal numbers has so far to go that nothing is left of it.
  constexpr int down = least + Format<T>::fraction + 1;
  for (int i = 0; i < 2 && n > up; ++i, n -= up) x *= powerOfTwo<T>(up);
  for (int i = 0; i < 2 && n < least; ++i, n -= down) x *= powerOfTwo<T>(down);
  return x * powerOfTwo<T>(std::clamp(n, least, up));
}
/// ⌊log2 |x|⌋ of a finite number other than 0.
template <class T>
int exponentOf(T x) {
  using F = Format<T>;
  const std::uint64_t m = magnitude(x);
  return (m < F::leastNormal ? std::bit_width(m) - F::fraction : static_cast<int>(m >> F::fraction)) - F::top;
}

inline constexpr auto getexp = [](auto a, int rounding = current) {
  const auto step = perLane([](auto x) {
    using T = decltype(x);
    if (isNaN(x)) return x + x;
    if (x == 0) return -infinity<T>;
    return std::abs(x) == infinity<T> ? infinity<T> : static_cast<T>(exponentOf(x));
  });
  return rounded(rounding, step, a);
};
/// The operands 2 and 3 are _MM_MANT_NORM_1_2 and so on, and _MM_MANT_SIGN_src and so on.
inline constexpr auto getmant = [](auto a, int interval, int sign, int rounding = current) {
  const auto least = leastNonzero<Element<decltype(a)>>();
  const auto step = perLane([=](auto x) {
    using T = decltype(x);
    if (isNaN(x)) return x + x;
    const bool zero = magnitude(x) < least, negative = std::signbit(x);
    if (!zero && negative && sign & 2) return invalid<T>();
    const T one = negative && !(sign & 1) ? -1 : 1;
    if (zero || magnitude(x) == Format<T>::infinity) return one;
    const int exponent = exponentOf(x);
    const T m = std::abs(timesPowerOfTwo(x, -exponent));  // in [1, 2)
    const bool half = interval == _MM_MANT_NORM_p5_1 || (interval == _MM_MANT_NORM_p5_2 && exponent % 2 != 0) ||
                      (interval == _MM_MANT_NORM_p75_1p5 && m >= T(1.5));
    return one * (half ? m / 2 : m);
  });
  return rounded(rounding, step, a);
};
/// a·2^⌊b⌋
inline constexpr auto scalef = [](auto a, auto b, int rounding = current) {
  const auto step = perLane([](auto x, auto y) {
    using T = decltype(x);
    if (isSignalling(x) || isNaN(y)) return x + y;
    if (std::abs(y) == infinity<T>) {
      if (isNaN(x)) return y > 0 ? y : T(0);
      return y > 0 ? x * y : std::abs(x) == infinity<T> ? invalid<T>() : std::copysign(T(0), x);
    }
    constexpr T most = 5 * Format<T>::top;
    return isNaN(x) ? x : timesPowerOfTwo(x, static_cast<int>(std::clamp(std::floor(y), -most, most)));
  });
  return rounded(rounding, step, a, b);
};

/// The lanes of some kinds: 0x01 quiet NaN, 0x02 +0, 0x04 -0, 0x08 +infinity, 0x10 -infinity, 0x20 subnormal,
/// 0x40 negative and finite, 0x80 signalling NaN.
inline constexpr auto fpclass = [](auto a, int kinds) {
  using F = Format<Element<decltype(a)>>;
  using Bits = F::Bits;
  const Bits least = leastNonzero<Element<decltype(a)>>();
  return signs(inHalves(
      [=](auto a) {
        using I = Integers<decltype(a)>;
        const I b = (I)a, m = b & F::magnitude, negative = b < 0, zero = m < least;
        const auto among = [=](int kind, I lanes) { return kinds & kind ? lanes : I{}; };
        constexpr Bits quiet = F::infinity + F::quietBit;
        return among(0x01, m >= quiet) | among(0x02, zero & ~negative) | among(0x04, zero & negative) |
               among(0x08, b == F::infinity) | among(0x10, (m == F::infinity) & negative) |
               among(0x20, (m < F::leastNormal) & ~zero) | among(0x40, (m < F::infinity) & negative & ~zero) |
               among(0x80, (m > F::infinity) & (m < quiet));
      },
      a));
};

// ---- Estimates: within 2^-15 of the value, the instructions promise 2^-14. The processor's own have other last bits,
// and so have results that begin with them.

/// Cuts fractions to 15 bits.
inline constexpr auto cut = [](auto a) {
  return inHalves(
      [](auto a) {
        using F = Format<Element<decltype(a)>>;
        using I = Integers<decltype(a)>;
        const I m = (I)a & F::magnitude, normal = (m >= F::leastNormal) & (m < F::infinity);
        return (decltype(a))((I)a & ~(normal & ((F::leastNormal >> 15) - 1)));
      },
      a);
};
inline constexpr int silentlyToNearest = _MM_FROUND_TO_NEAREST_INT | _MM_FROUND_NO_EXC;
inline constexpr auto rcp14 = [](auto a) {
  return cut(div(arrange<decltype(a)>([](int) { return 1; }), a, silentlyToNearest));
};
inline constexpr auto rsqrt14 = [](auto a) { return rcp14(sqrt(a, silentlyToNearest)); };

// ---- Rounding to multiples of powers of two, 2^-(way >> 4). The lowest four bits of `way` are those of vroundps.

template <int way>
constexpr auto toMultiple(int digits) {
  return [=](auto a) {
    using T = Element<decltype(a)>;
    using F = Format<T>;
    using I = Integers<decltype(a)>;
    const auto integral = [](auto a) {
      if constexpr (sizeof a[0] == 4)
        asm volatile("vroundps %1, %0, %0" : "+x"(a) : "i"(way));
      else
        asm volatile("vroundpd %1, %0, %0" : "+x"(a) : "i"(way));
      return a;
    };
    if (digits == 0) return integral(a);
    const T scale = 1 << digits;
    const I m = (I)a & F::magnitude,
            whole = (m >= F::one + F::fraction * F::leastNormal) & (m <= F::infinity);  // infinities too
    return select(whole, a, integral(select(whole, decltype(a){}, a) * scale) * (1 / scale));
  };
}
inline constexpr auto roundscale = [](auto a, int way, int rounding = current) {
  return withConstant<16>(way & 15, [=](auto low) {
    const auto step = [=](auto a) { return inHalves(toMultiple<low()>(way >> 4), a); };
    // Scaling raises the flag of a subnormal operand, which this instruction never does.
    return way >> 4 == 0 ? rounded(sae(rounding), step, a) : apart(sae(rounding), step, a);
  });
};

/// The halves together, then the halves of those, and so on.
template <class V>
auto sum(V v) {
  if constexpr (count<V> == 2)
    return v[0] + v[1];
  else
    return sum(half(v, 1) + half(v, 0));
}
}  // namespace avx512

// ---- Their intrinsics

#define ROUNDED(name)             \
  AVX512_REAL(name, avx512::name) \
  AVX512_REAL(name##_round, avx512::name)
ROUNDED(add)
ROUNDED(sub)
ROUNDED(mul)
ROUNDED(div)
ROUNDED(min)
ROUNDED(max)
ROUNDED(fmadd)
ROUNDED(fmsub)
ROUNDED(fnmadd)
ROUNDED(fnmsub)
ROUNDED(sqrt)
ROUNDED(getexp)
ROUNDED(getmant)
ROUNDED(scalef)
ROUNDED(roundscale)
#undef ROUNDED
AVX512_REAL(rcp14, avx512::rcp14)
AVX512_REAL(rsqrt14, avx512::rsqrt14)
AVX512_REAL(reduce_add, avx512::sum)

#define TEST(name, step)                     \
  AVX512_NAME(_mm512_##name##_ps_mask, step) \
  AVX512_NAME(_mm512_##name##_pd_mask, step)
TEST(cmp, avx512::cmp)
TEST(cmp_round, avx512::cmp)
TEST(fpclass, avx512::fpclass)
#undef TEST

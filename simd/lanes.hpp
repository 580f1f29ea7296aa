#pragma once

#include <immintrin.h>

#include <bit>
#include <cstdint>

/// Sixteen singles or eight doubles in one register, and the operations on them.
///
/// Arithmetic carries its own rounding direction and raises no flag, so a kernel's result depends neither on the
/// control register nor on what the other lanes hold. Where a flag is part of a function's contract, the kernel uses
/// the plain operations of the compiler on `.v`.
namespace simd {

/// How a comparison treats a NaN: a signalling one, as tests for special lanes are, raises the invalid flag, a quiet
/// one raises nothing.
enum class Compare { Signalling, Quiet };

inline constexpr int nearestEven = _MM_FROUND_TO_NEAREST_INT | _MM_FROUND_NO_EXC;
inline constexpr int towardZero = _MM_FROUND_TO_ZERO | _MM_FROUND_NO_EXC;
inline constexpr int down = _MM_FROUND_TO_NEG_INF | _MM_FROUND_NO_EXC;
inline constexpr int up = _MM_FROUND_TO_POS_INF | _MM_FROUND_NO_EXC;

/// Kinds of numbers as the class instruction knows them. Where subnormals are flushed, it takes them for zeros.
enum Kind {
  PositiveZero = 0x02,
  NegativeZero = 0x04,
  PositiveInfinity = 0x08,
  NegativeInfinity = 0x10,
  Subnormal = 0x20,
  NegativeFinite = 0x40,  // zero is not among them
  Zero = PositiveZero | NegativeZero,
  Infinity = PositiveInfinity | NegativeInfinity,
  SignallingNaN = 0x80,
  NotANumber = 0x01 | SignallingNaN
};

template <class T>
struct Vec;

#define LANES_INTEGER(T, W, M)                                                                                     \
  template <>                                                                                                      \
  struct Vec<T> {                                                                                                  \
    __m512i v;                                                                                                     \
    using Mask = M;                                                                                                \
    static constexpr int count = 512 / W;                                                                          \
    Vec() = default;                                                                                               \
    Vec(__m512i x) : v(x) {}                                                                                       \
    Vec(T x) : v(_mm512_set1_epi##W(x)) {}                                                                         \
    friend Vec operator+(Vec a, Vec b) { return _mm512_add_epi##W(a.v, b.v); }                                     \
    friend Vec operator-(Vec a, Vec b) { return _mm512_sub_epi##W(a.v, b.v); }                                     \
    friend Vec operator*(Vec a, Vec b) { return _mm512_mullo_epi##W(a.v, b.v); }                                   \
    friend Vec operator&(Vec a, Vec b) { return _mm512_and_si512(a.v, b.v); }                                      \
    friend Vec operator|(Vec a, Vec b) { return _mm512_or_si512(a.v, b.v); }                                       \
    friend Vec operator^(Vec a, Vec b) { return _mm512_xor_si512(a.v, b.v); }                                      \
    friend Vec operator<<(Vec a, int n) { return _mm512_slli_epi##W(a.v, n); }                                     \
    friend Vec operator>>(Vec a, int n) { return _mm512_srli_epi##W(a.v, n); }                                     \
    friend Vec shiftRightSigned(Vec a, int n) { return _mm512_srai_epi##W(a.v, n); }                               \
    friend M operator==(Vec a, Vec b) { return _mm512_cmpeq_epu##W##_mask(a.v, b.v); }                             \
    friend M operator>=(Vec a, Vec b) { return _mm512_cmpge_epu##W##_mask(a.v, b.v); }                             \
    friend M operator<(Vec a, Vec b) { return _mm512_cmplt_epu##W##_mask(a.v, b.v); }                              \
    /** The lanes in which a and b have a bit in common. */                                                        \
    friend M meet(Vec a, Vec b) { return _mm512_test_epi##W##_mask(a.v, b.v); }                                    \
    /** Those of some lanes in which they have none. */                                                            \
    friend M apart(M some, Vec a, Vec b) { return _mm512_mask_testn_epi##W##_mask(some, a.v, b.v); }               \
    friend M operator<=(Vec a, Vec b) { return _mm512_cmple_epu##W##_mask(a.v, b.v); }                             \
    friend Vec min(Vec a, Vec b) { return _mm512_min_epu##W(a.v, b.v); }                                           \
    friend Vec max(Vec a, Vec b) { return _mm512_max_epu##W(a.v, b.v); }                                           \
    friend Vec minSigned(Vec a, Vec b) { return _mm512_min_epi##W(a.v, b.v); }                                     \
    friend Vec maxSigned(Vec a, Vec b) { return _mm512_max_epi##W(a.v, b.v); }                                     \
    friend Vec select(M m, Vec yes, Vec no) { return _mm512_mask_blend_epi##W(m, no.v, yes.v); }                   \
    /** The lanes of a mask side by side, zeros behind them. */                                                    \
    friend Vec compress(M m, Vec a) { return _mm512_maskz_compress_epi##W(m, a.v); }                               \
    friend Vec lookup(Vec table, Vec index) { return _mm512_permutexvar_epi##W(index.v, table.v); }                \
    friend Vec lookup(Vec low, Vec high, Vec index) { return _mm512_permutex2var_epi##W(low.v, index.v, high.v); } \
  };

LANES_INTEGER(std::uint32_t, 32, __mmask16)
LANES_INTEGER(std::uint64_t, 64, __mmask8)
#undef LANES_INTEGER

#define LANES_REAL(T, P, R, M, U, W)                                                                              \
  template <>                                                                                                     \
  struct Vec<T> {                                                                                                 \
    R v;                                                                                                          \
    using Element = T;                                                                                            \
    using Mask = M;                                                                                               \
    using Bits = Vec<U>;                                                                                          \
    static constexpr int count = 512 / W;                                                                         \
    static constexpr U signBit = U{1} << (W - 1);                                                                 \
    static constexpr U infinityBits = std::bit_cast<U>(static_cast<T>(__builtin_inf()));                          \
    Vec() = default;                                                                                              \
    Vec(R x) : v(x) {}                                                                                            \
    Vec(T x) : v(_mm512_set1_##P(x)) {}                                                                           \
    explicit Vec(Bits x) : v(_mm512_castsi512_##P(x.v)) {}                                                        \
    /** Of integers with a sign. */                                                                               \
    static Vec fromIntegers(Bits a) { return _mm512_cvt_roundepi##W##_##P(a.v, nearestEven); }                    \
    /** The nearest integers with their sign, the least one for numbers that are too large and for NaNs. */       \
    friend Bits toIntegers(Vec a) { return _mm512_cvt_round##P##_epi##W(a.v, nearestEven); }                      \
    friend Bits bits(Vec a) { return _mm512_cast##P##_si512(a.v); }                                               \
    friend Vec operator+(Vec a, Vec b) { return _mm512_add_round_##P(a.v, b.v, nearestEven); }                    \
    friend Vec operator-(Vec a, Vec b) { return _mm512_sub_round_##P(a.v, b.v, nearestEven); }                    \
    friend Vec operator*(Vec a, Vec b) { return _mm512_mul_round_##P(a.v, b.v, nearestEven); }                    \
    friend Vec operator/(Vec a, Vec b) { return _mm512_div_round_##P(a.v, b.v, nearestEven); }                    \
    Vec operator-() const { return _mm512_xor_##P(v, _mm512_castsi512_##P(_mm512_set1_epi##W(signBit))); }        \
    /** a·b + c, c − a·b and, below, a·b − c and −a·b − c with one rounding. */                       \
    template <int Direction = nearestEven>                                                                        \
    friend Vec fma(Vec a, Vec b, Vec c) {                                                                         \
      return _mm512_fmadd_round_##P(a.v, b.v, c.v, Direction);                                                    \
    }                                                                                                             \
    template <int Direction = nearestEven>                                                                        \
    friend Vec fnma(Vec a, Vec b, Vec c) {                                                                        \
      return _mm512_fnmadd_round_##P(a.v, b.v, c.v, Direction);                                                   \
    }                                                                                                             \
    template <int Direction = nearestEven>                                                                        \
    friend Vec fms(Vec a, Vec b, Vec c) {                                                                         \
      return _mm512_fmsub_round_##P(a.v, b.v, c.v, Direction);                                                    \
    }                                                                                                             \
    friend Vec fnms(Vec a, Vec b, Vec c) { return _mm512_fnmsub_round_##P(a.v, b.v, c.v, nearestEven); }          \
    friend Vec sqrt(Vec a) { return _mm512_sqrt_round_##P(a.v, nearestEven); }                                    \
    /** b when one of them is a NaN. */                                                                           \
    friend Vec min(Vec a, Vec b) { return _mm512_min_round_##P(a.v, b.v, _MM_FROUND_NO_EXC); }                    \
    friend Vec max(Vec a, Vec b) { return _mm512_max_round_##P(a.v, b.v, _MM_FROUND_NO_EXC); }                    \
    /** The same, and a NaN raises the invalid flag. */                                                           \
    friend Vec signallingMin(Vec a, Vec b) { return _mm512_min_##P(a.v, b.v); }                                   \
    /** 1/a and 1/√a with a relative error below 2^-14, exact for powers of two (of four). */                   \
    friend Vec reciprocalEstimate(Vec a) { return _mm512_rcp14_##P(a.v); }                                        \
    friend Vec reciprocalRootEstimate(Vec a) { return _mm512_rsqrt14_##P(a.v); }                                  \
    /** a = significand · 2^exponent, the significand in [1, 2) with the sign of a. */                           \
    friend Vec significand(Vec a) {                                                                               \
      return _mm512_getmant_round_##P(a.v, _MM_MANT_NORM_1_2, _MM_MANT_SIGN_src, _MM_FROUND_NO_EXC);              \
    }                                                                                                             \
    friend Vec exponent(Vec a) { return _mm512_getexp_round_##P(a.v, _MM_FROUND_NO_EXC); }                        \
    /** The significand in another interval; a NaN for a negative a. */                                           \
    template <_MM_MANTISSA_NORM_ENUM Interval>                                                                    \
    friend Vec significandOfPositive(Vec a) {                                                                     \
      return _mm512_getmant_round_##P(a.v, Interval, _MM_MANT_SIGN_nan, _MM_FROUND_NO_EXC);                       \
    }                                                                                                             \
    /** a·2^⌊b⌋ */                                                                                           \
    friend Vec scale(Vec a, Vec b) { return _mm512_scalef_round_##P(a.v, b.v, nearestEven); }                     \
    /** Rounds to an integral value, or to a multiple of 2^-Bits. */                                              \
    template <int Direction, int Bits = 0>                                                                        \
    friend Vec integral(Vec a) {                                                                                  \
      return _mm512_roundscale_round_##P(a.v, Bits << 4 | Direction, _MM_FROUND_NO_EXC);                          \
    }                                                                                                             \
    friend Vec abs(Vec a) { return _mm512_andnot_##P(Vec(Bits(signBit)).v, a.v); }                                \
    friend Vec signOf(Vec a) { return _mm512_and_##P(Vec(Bits(signBit)).v, a.v); }                                \
    friend Vec operator&(Vec a, Vec b) { return _mm512_and_##P(a.v, b.v); }                                       \
    friend Vec operator|(Vec a, Vec b) { return _mm512_or_##P(a.v, b.v); }                                        \
    friend Vec operator^(Vec a, Vec b) { return _mm512_xor_##P(a.v, b.v); }                                       \
    friend Vec select(M m, Vec yes, Vec no) { return _mm512_mask_blend_##P(m, no.v, yes.v); }                     \
    /** The lanes of a mask side by side, zeros behind them; and such lanes back in their places among others. */ \
    friend Vec compress(M m, Vec a) { return _mm512_maskz_compress_##P(m, a.v); }                                 \
    friend Vec expand(M m, Vec packed, Vec others) { return _mm512_mask_expand_##P(others.v, m, packed.v); }      \
    /** Ordered comparisons: false for a NaN. */                                                                  \
    template <Compare C = Compare::Signalling>                                                                    \
    friend M less(Vec a, Vec b) {                                                                                 \
      if constexpr (C == Compare::Signalling) return _mm512_cmp_##P##_mask(a.v, b.v, _CMP_LT_OS);                 \
      return _mm512_cmp_round_##P##_mask(a.v, b.v, _CMP_LT_OQ, _MM_FROUND_NO_EXC);                                \
    }                                                                                                             \
    template <Compare C = Compare::Signalling>                                                                    \
    friend M lessEqual(Vec a, Vec b) {                                                                            \
      if constexpr (C == Compare::Signalling) return _mm512_cmp_##P##_mask(a.v, b.v, _CMP_LE_OS);                 \
      return _mm512_cmp_round_##P##_mask(a.v, b.v, _CMP_LE_OQ, _MM_FROUND_NO_EXC);                                \
    }                                                                                                             \
    /** True for a NaN. */                                                                                        \
    template <Compare C = Compare::Signalling>                                                                    \
    friend M notLess(Vec a, Vec b) {                                                                              \
      if constexpr (C == Compare::Signalling) return _mm512_cmp_##P##_mask(a.v, b.v, _CMP_NLT_US);                \
      return _mm512_cmp_round_##P##_mask(a.v, b.v, _CMP_NLT_UQ, _MM_FROUND_NO_EXC);                               \
    }                                                                                                             \
    /** The lanes where a or b is a NaN. */                                                                       \
    friend M unordered(Vec a, Vec b) {                                                                            \
      return _mm512_cmp_round_##P##_mask(a.v, b.v, _CMP_UNORD_Q, _MM_FROUND_NO_EXC);                              \
    }                                                                                                             \
    template <Compare C = Compare::Signalling>                                                                    \
    friend M notLessEqual(Vec a, Vec b) {                                                                         \
      if constexpr (C == Compare::Signalling) return _mm512_cmp_##P##_mask(a.v, b.v, _CMP_NLE_US);                \
      return _mm512_cmp_round_##P##_mask(a.v, b.v, _CMP_NLE_UQ, _MM_FROUND_NO_EXC);                               \
    }                                                                                                             \
    friend M equal(Vec a, Vec b) { return _mm512_cmp_round_##P##_mask(a.v, b.v, _CMP_EQ_OQ, _MM_FROUND_NO_EXC); } \
    /** Compares for nothing but the flags: subnormal lanes raise theirs, signalling NaNs the invalid flag (with  \
        _CMP_EQ_OS all NaNs do). */                                                                               \
    template <int Predicate = _CMP_EQ_OQ>                                                                         \
    friend void raiseFlags(Vec a) {                                                                               \
      const M mask = _mm512_cmp_##P##_mask(a.v, a.v, Predicate);                                                  \
      asm volatile("" : : "kr"(mask));                                                                            \
    }                                                                                                             \
    /** The lanes that are any of some kinds, such as Zero | Infinity. */                                         \
    template <int Kinds>                                                                                          \
    friend M isAny(Vec a) {                                                                                       \
      return _mm512_fpclass_##P##_mask(a.v, Kinds);                                                               \
    }                                                                                                             \
    /** The entry of a table of `count` values that the low bits of each lane's index name. */                    \
    friend Vec lookup(Vec table, Bits index) { return _mm512_permutexvar_##P(index.v, table.v); }                 \
    /** The same for twice as many values. */                                                                     \
    friend Vec lookup(Vec low, Vec high, Bits i) { return _mm512_permutex2var_##P(low.v, i.v, high.v); }          \
  };

LANES_REAL(float, ps, __m512, __mmask16, std::uint32_t, 32)
LANES_REAL(double, pd, __m512d, __mmask8, std::uint64_t, 64)
#undef LANES_REAL

/// A register of its halves or quarters, the lowest first.
inline __m512 join(__m256 a, __m256 b) { return _mm512_insertf32x8(_mm512_castps256_ps512(a), b, 1); }
inline __m512d join(__m256d a, __m256d b) { return _mm512_insertf64x4(_mm512_castpd256_pd512(a), b, 1); }
inline __m512 join(__m128 a, __m128 b, __m128 c, __m128 d) {
  return _mm512_insertf32x4(_mm512_insertf32x4(_mm512_insertf32x4(_mm512_castps128_ps512(a), b, 1), c, 2), d, 3);
}

/// Sixteen doubles in two registers, for singles that need more digits on their way. Each step is taken in both halves
/// before the next one, which keeps the processor busier than one half after the other.
struct Doubles {
  using Element = double;
  using Half = Vec<double>;
  Half first, second;
  Doubles(Half first, Half second) : first(first), second(second) {}
  Doubles(double x) : Doubles(Half(x), Half(x)) {}
  explicit Doubles(Vec<float> x)
      : Doubles(_mm512_cvt_roundps_pd(_mm512_castps512_ps256(x.v), _MM_FROUND_NO_EXC),
                _mm512_cvt_roundps_pd(_mm512_extractf32x8_ps(x.v, 1), _MM_FROUND_NO_EXC)) {}
  friend Vec<float> toSingle(Doubles a) {
    return join(_mm512_cvt_roundpd_ps(a.first.v, nearestEven), _mm512_cvt_roundpd_ps(a.second.v, nearestEven));
  }
  friend Doubles operator+(Doubles a, Doubles b) { return {a.first + b.first, a.second + b.second}; }
  friend Doubles operator-(Doubles a, Doubles b) { return {a.first - b.first, a.second - b.second}; }
  friend Doubles operator*(Doubles a, Doubles b) { return {a.first * b.first, a.second * b.second}; }
  friend Doubles operator/(Doubles a, Doubles b) { return {a.first / b.first, a.second / b.second}; }
  friend Doubles fma(Doubles a, Doubles b, Doubles c) {
    return {fma(a.first, b.first, c.first), fma(a.second, b.second, c.second)};
  }
  friend Doubles fnma(Doubles a, Doubles b, Doubles c) {
    return {fnma(a.first, b.first, c.first), fnma(a.second, b.second, c.second)};
  }
  friend Doubles fms(Doubles a, Doubles b, Doubles c) {
    return {fms(a.first, b.first, c.first), fms(a.second, b.second, c.second)};
  }
};
}  // namespace simd

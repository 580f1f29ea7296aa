#pragma once

// GCC's own declarations but for those of AVX-512: where <immintrin.h> is included from here on, it adds nothing.
#define _IMMINTRIN_H_INCLUDED
// clang-format off
#include <x86gprintrin.h>
#include <smmintrin.h>
#include <wmmintrin.h>
#include <avxintrin.h>
#include <avx2intrin.h>
#include <fmaintrin.h>
#include <f16cintrin.h>
// clang-format on

#include <cstdint>
#include <cstring>
#include <type_traits>
#include <utility>

#pragma GCC diagnostic ignored "-Wignored-attributes"  // of vector types as template arguments

typedef float __m512 __attribute__((vector_size(64), may_alias));
typedef double __m512d __attribute__((vector_size(64), may_alias));
typedef long long __m512i __attribute__((vector_size(64), may_alias));
typedef unsigned char __mmask8;
typedef unsigned short __mmask16;
typedef unsigned int __mmask32;
typedef unsigned long long __mmask64;
enum _MM_MANTISSA_NORM_ENUM { _MM_MANT_NORM_1_2, _MM_MANT_NORM_p5_2, _MM_MANT_NORM_p5_1, _MM_MANT_NORM_p75_1p5 };
enum _MM_MANTISSA_SIGN_ENUM { _MM_MANT_SIGN_src, _MM_MANT_SIGN_zero, _MM_MANT_SIGN_nan };

/// What all instructions share: lanes, masks, rounding.
namespace avx512 {

template <class E, int bytes>
struct Lanes {
  typedef E Type __attribute__((vector_size(bytes), may_alias));
};
/// A vector with lanes of type E.
template <class E, int bytes>
using Vector = typename Lanes<E, bytes>::Type;
/// The type that the intrinsics have for it.
template <class E, int bytes>
using Register = Vector<std::conditional_t<std::is_floating_point_v<E>, E, long long>, bytes>;
/// The smallest one for so many lanes; it has 128 bits at least.
template <class E, int lanes>
using RegisterFor = Register<E, (lanes * sizeof(E) > 16 ? lanes * sizeof(E) : 16)>;

template <class V>
using Element = std::remove_cvref_t<decltype(std::declval<V&>()[0])>;
template <class V>
constexpr int count = sizeof(V) / sizeof(Element<V>);
template <class X>
concept isVector = !std::is_pointer_v<X> && requires(X x) {
  x[0];
};

template <int bytes, class Eight = std::int64_t, class Four = std::int32_t, class Two = std::int16_t,
          class One = std::int8_t>
using OfSize = std::conditional_t<bytes == 8, Eight,
                                  std::conditional_t<bytes == 4, Four, std::conditional_t<bytes == 2, Two, One>>>;
/// Integers as wide as the lanes of V.
template <class V>
using Signed = Vector<OfSize<sizeof(Element<V>)>, sizeof(V)>;
template <class V>
using Unsigned = Vector<std::make_unsigned_t<OfSize<sizeof(Element<V>)>>, sizeof(V)>;

template <class E, int bytes>
using Mask = OfSize<(bytes / sizeof(E) > 8 ? bytes / sizeof(E) / 8 : 1), __mmask64, __mmask32, __mmask16, __mmask8>;

/// The same bits as lanes of type E. Whatever isn't a vector stays as it is.
template <class E, class X>
auto as(X x) {
  if constexpr (isVector<X>)
    return (Vector<E, sizeof(X)>)x;
  else
    return x;
}

/// Lane i is f(i).
template <class V, class F>
V arrange(F f) {
  V r;
#pragma GCC unroll 64
  for (int i = 0; i < count<V>; ++i) r[i] = f(i);
  return r;
}

/// f on one lane after the other.
template <class F>
constexpr auto perLane(F f) {
  return [f](auto a, auto... b) {
    using R = Vector<decltype(f(a[0], b[0]...)), sizeof a>;
    return arrange<R>([&](int i) { return f(a[i], b[i]...); });
  };
}

// ---- Halves: what AVX2 has is done on 256 bits at a time.

template <class V>
auto half(V v, int i) {
  Vector<Element<V>, sizeof(V) / 2> h;
  std::memcpy(&h, reinterpret_cast<const char*>(&v) + i * sizeof h, sizeof h);
  return h;
}
template <class H>
auto join(H low, H high) {
  Vector<Element<H>, 2 * sizeof(H)> v;
  std::memcpy(&v, &low, sizeof low);
  std::memcpy(reinterpret_cast<char*>(&v) + sizeof low, &high, sizeof high);
  return v;
}
template <class F, class V, class... X>
auto inHalves(F f, V a, X... b) {
  if constexpr (sizeof(V) == 64)
    return join(f(half(a, 0), half(b, 0)...), f(half(a, 1), half(b, 1)...));
  else
    return f(a, b...);
}

// ---- Masks

/// All bits of a lane are its bit of the mask.
template <class V>
auto spread(std::uint64_t mask) {
  using I = Signed<V>;
  if constexpr (sizeof(Element<V>) >= 4) {
    const I all = I{} + static_cast<Element<I>>(mask), place = arrange<I>([](int i) { return i; });
    return I{} - ((all >> place) & 1);
  } else {
    return arrange<I>([=](int i) { return -(mask >> i & 1); });
  }
}

template <class V>
V select(Signed<V> mask, V yes, V no) {
  return (V)((mask & (Signed<V>)yes) | (~mask & (Signed<V>)no));
}
template <class V>
V select(std::uint64_t mask, V yes, V no) {
  return select(spread<V>(mask), yes, no);
}

/// The uppermost bits of the lanes.
template <class V>
std::uint64_t signs(V v) {
  constexpr int size = sizeof(Element<V>);
  if constexpr (sizeof(V) == 64)
    return signs(half(v, 0)) | signs(half(v, 1)) << count<V> / 2;
  else if constexpr (sizeof(V) == 16)
    return signs(join(v, V{}));
  else if constexpr (size == 8)
    return _mm256_movemask_pd((__m256d)v);
  else if constexpr (size == 4)
    return _mm256_movemask_ps((__m256)v);
  else
    return _pext_u32(_mm256_movemask_epi8((__m256i)v), size == 2 ? 0xAAAAAAAA : ~0u);
}

// ---- Rounding

inline constexpr int current = _MM_FROUND_CUR_DIRECTION;

/// The control register as an instruction with a rounding of its own sees it: that direction and, with
/// _MM_FROUND_NO_EXC, all exceptions masked and the flags as they were. Without it new flags stay, but not that of a
/// subnormal operand.
class OwnRounding {
 public:
  explicit OwnRounding(int rounding) : silent(rounding & _MM_FROUND_NO_EXC) {
    unsigned own = saved;
    if (!(rounding & current)) own = (own & ~_MM_ROUND_MASK) | (rounding & 3) << 13;
    if (silent) own |= _MM_MASK_MASK;
    if (own != saved) _mm_setcsr(own);
  }
  ~OwnRounding() { _mm_setcsr(silent ? saved : saved | (_mm_getcsr() & _MM_EXCEPT_MASK & ~_MM_EXCEPT_DENORM)); }
  OwnRounding(const OwnRounding&) = delete;

 private:
  const unsigned saved = _mm_getcsr();
  const bool silent;
};

/// A function of its own, so that no other arithmetic moves between the writes of the control register.
template <class F, class... X>
[[gnu::noinline]] auto apart(int rounding, F f, X... x) {
  const OwnRounding own(rounding);
  const auto pin = [](auto& x) { asm volatile("" : "+m"(x)); };
  (pin(x), ...);
  auto r = f(x...);
  pin(r);
  return r;
}
template <class F, class... X>
auto rounded(int rounding, F f, X... x) {
  return rounding == current ? f(x...) : apart(rounding, f, x...);
}
/// For instructions that only suppress exceptions: where they do round, the caller's direction holds.
constexpr int sae(int rounding) { return rounding | current; }

/// f(std::integral_constant) of a number below N that is no constant for the compiler.
template <int N, class F>
auto withConstant(int n, F f) {
  decltype(f(std::integral_constant<int, 0>())) r;
  const auto tryEach = [&]<int... I>(std::integer_sequence<int, I...>) {
    (void)((n == I && (r = f(std::integral_constant<int, I>()), true)) || ...);
  };
  tryEach(std::make_integer_sequence<int, N>());
  return r;
}

// ---- Forms of an instruction whose result has lanes of type E: step(x...) gets vectors with such lanes.

template <class E, int bytes, bool raisesFlags = false>
struct Forms {
  using R = Register<E, bytes>;
  using V = Vector<E, bytes>;
  using M = Mask<E, bytes>;

  template <class S, class... X>
  static R plain(S step, X... x) {
    return (R)step(as<E>(x)...);
  }
  /// Lanes outside the mask are those of `others`, zeros, or those of an operand.
  template <class S, class... X>
  static R mask(S step, R others, M mask, X... x) {
    return (R)select(mask, (V)step(operand(mask, as<E>(x))...), (V)others);
  }
  template <class S, class... X>
  static R maskz(S step, M mask, X... x) {
    return Forms::mask(step, R{}, mask, x...);
  }
  template <class S, class... X>
  static R maskFirst(S step, R a, M mask, X... x) {
    return Forms::mask(step, a, mask, a, x...);
  }
  template <class S, class I, class B>
  static R maskSecond(S step, R a, I b, M mask, B c) {
    return Forms::mask(step, (R)b, mask, a, b, c);
  }
  template <class S, class A, class B, class... X>
  static R maskLast(S step, A a, B b, R c, M mask, X... x) {
    return Forms::mask(step, c, mask, a, b, c, x...);
  }

  /// The same for the lowest lane alone. The upper ones are those of a.
  template <class S, class... X>
  static R lowest(S step, R a, X... x) {
    return maskzLowest(step, 1, a, x...);
  }
  template <class S, class... X>
  static R maskLowest(S step, R others, M mask, R a, X... x) {
    a[0] = Forms::mask(step, others, mask & 1, a, x...)[0];
    return a;
  }
  template <class S, class... X>
  static R maskzLowest(S step, M mask, R a, X... x) {
    return maskLowest(step, R{}, mask, a, x...);
  }
  template <class S, class... X>
  static R maskFirstLowest(S step, R a, M mask, X... x) {
    return maskLowest(step, a, mask, a, x...);
  }
  template <class S, class... X>
  static R maskLastLowest(S step, R a, R b, R c, M mask, X... x) {
    c[0] = maskLast(step, a, b, c, mask & 1, x...)[0];
    return c;
  }

  /// Steps with a mask as result.
  template <class S, class... X>
  static M test(S step, X... x) {
    return step(as<E>(x)...);
  }
  template <class S, class... X>
  static M maskTest(S step, M mask, X... x) {
    return mask & step(operand(mask, as<E>(x))...);
  }
  template <class S, class... X>
  static M testLowest(S step, X... x) {
    return maskTest(step, 1, x...);
  }
  template <class S, class... X>
  static M maskTestLowest(S step, M mask, X... x) {
    return maskTest(step, mask & 1, x...);
  }

 private:
  /// Lanes outside the mask hold 4 for arithmetic, for which no step raises a flag.
  template <class X>
  static X operand(M mask, X x) {
    if constexpr (raisesFlags && isVector<X>)
      return select(mask, x, arrange<X>([](int) { return 4; }));
    else
      return x;
  }
};
template <class E, int bytes>
using Arithmetic = Forms<E, bytes, true>;
}  // namespace avx512

// ---- Intrinsics are templates: where AVX2 has one of the same name, that is the one called.

/// name(...) is function(..., ...), which may begin with operands of its own.
#define AVX512_NAME(name, function, ...)              \
  template <class... X>                               \
  auto name(X... x) {                                 \
    return function(__VA_ARGS__ __VA_OPT__(, ) x...); \
  }
/// `Kind` is Forms or Arithmetic.
#define AVX512_FORMS(w, bytes, P, E, name, Kind, ...)                             \
  AVX512_NAME(w##_##name##_##P, (avx512::Kind<E, bytes>::plain), __VA_ARGS__)     \
  AVX512_NAME(w##_mask_##name##_##P, (avx512::Kind<E, bytes>::mask), __VA_ARGS__) \
  AVX512_NAME(w##_maskz_##name##_##P, (avx512::Kind<E, bytes>::maskz), __VA_ARGS__)
#define AVX512_FORMS_ONTO_FIRST(w, bytes, P, E, name, Kind, ...)                       \
  AVX512_NAME(w##_##name##_##P, (avx512::Kind<E, bytes>::plain), __VA_ARGS__)          \
  AVX512_NAME(w##_mask_##name##_##P, (avx512::Kind<E, bytes>::maskFirst), __VA_ARGS__) \
  AVX512_NAME(w##_maskz_##name##_##P, (avx512::Kind<E, bytes>::maskz), __VA_ARGS__)
#define AVX512_TESTS(w, bytes, P, E, name, Kind, ...)                               \
  AVX512_NAME(w##_##name##_##P##_mask, (avx512::Kind<E, bytes>::test), __VA_ARGS__) \
  AVX512_NAME(w##_mask_##name##_##P##_mask, (avx512::Kind<E, bytes>::maskTest), __VA_ARGS__)

// Rows of types: FORMS(prefix, bytes, suffix, lanes, ...)
#define AVX512_WIDTHS(FORMS, P, E, ...) \
  FORMS(_mm, 16, P, E, __VA_ARGS__)     \
  FORMS(_mm256, 32, P, E, __VA_ARGS__)  \
  FORMS(_mm512, 64, P, E, __VA_ARGS__)
#define AVX512_REAL(FORMS, ...)                \
  AVX512_WIDTHS(FORMS, ps, float, __VA_ARGS__) \
  AVX512_WIDTHS(FORMS, pd, double, __VA_ARGS__)
/// `S` is epi or epu, `I` int or uint.
#define AVX512_WORDS(FORMS, S, I, ...)                   \
  AVX512_WIDTHS(FORMS, S##32, std::I##32_t, __VA_ARGS__) \
  AVX512_WIDTHS(FORMS, S##64, std::I##64_t, __VA_ARGS__)
#define AVX512_FROM_16(FORMS, S, I, ...)                 \
  AVX512_WIDTHS(FORMS, S##16, std::I##16_t, __VA_ARGS__) \
  AVX512_WORDS(FORMS, S, I, __VA_ARGS__)
#define AVX512_INTEGERS(FORMS, S, I, ...)              \
  AVX512_WIDTHS(FORMS, S##8, std::I##8_t, __VA_ARGS__) \
  AVX512_FROM_16(FORMS, S, I, __VA_ARGS__)

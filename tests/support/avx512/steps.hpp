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

/// What all instructions share: lanes, masks, rounding.
namespace avx512 {

template <class E, int bytes>
struct Lanes {
  typedef E Type __attribute__((vector_size(bytes), may_alias));
};
/// A vector with lanes of type E.
template <class E, int bytes = 64>
using Vector = typename Lanes<E, bytes>::Type;
/// The type that the intrinsics have for it.
template <class E, int bytes = 64>
using Register = Vector<std::conditional_t<std::is_floating_point_v<E>, E, long long>, bytes>;

template <class V>
using Element = std::remove_cvref_t<decltype(std::declval<V&>()[0])>;
template <class V>
constexpr int count = sizeof(V) / sizeof(Element<V>);
template <class V>
using Mask = std::conditional_t<count<V> == 16, __mmask16, __mmask8>;

/// Integers as wide as a number, and as the lanes of V.
template <class T>
using Integer = std::conditional_t<sizeof(T) == 8, std::int64_t, std::int32_t>;
template <class V>
using Integers = Vector<Integer<Element<V>>, sizeof(V)>;

/// Lane i is f(i).
template <class V, class F>
V arrange(F f) {
  V r;
#pragma GCC unroll 16
  for (int i = 0; i < count<V>; ++i) r[i] = f(i);
  return r;
}

/// f on one lane after the other.
template <class F>
constexpr auto perLane(F f) {
  return [f](auto a, auto... b) { return arrange<decltype(a)>([&](int i) { return f(a[i], b[i]...); }); };
}

// ---- Halves: what AVX2 has is done on 256 bits at a time.

template <class V>
auto half(V v, int i) {
  Vector<Element<V>, sizeof(V) / 2> h;
  std::memcpy(&h, reinterpret_cast<const char*>(&v) + i * sizeof h, sizeof h);
  return h;
}
template <class F, class V, class... X>
auto inHalves(F f, V a, X... b) {
  const auto low = f(half(a, 0), half(b, 0)...), high = f(half(a, 1), half(b, 1)...);
  Vector<Element<decltype(low)>> v;
  std::memcpy(&v, &low, sizeof low);
  std::memcpy(reinterpret_cast<char*>(&v) + sizeof low, &high, sizeof high);
  return v;
}

// ---- Masks

/// All bits of a lane are its bit of the mask.
template <class V>
auto spread(Mask<V> mask) {
  using I = Integers<V>;
  const I all = I{} + static_cast<Element<I>>(mask), place = arrange<I>([](int i) { return i; });
  return I{} - ((all >> place) & 1);
}

template <class V>
V select(Integers<V> mask, V yes, V no) {
  return (V)((mask & (Integers<V>)yes) | (~mask & (Integers<V>)no));
}

/// The uppermost bits of the lanes.
template <class V>
Mask<V> signs(V v) {
  const auto ofHalf = [&](int i) {
    if constexpr (count<V> == 8)
      return _mm256_movemask_pd((__m256d)half(v, i));
    else
      return _mm256_movemask_ps((__m256)half(v, i));
  };
  return ofHalf(0) | ofHalf(1) << count<V> / 2;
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

/// step(x...) on registers, or parts of them, whose lanes it is to see as type E. The result is a register or a mask.
template <class E, class S, class... X>
auto onLanes(S step, X... x) {
  const auto as = [](auto x) {
    if constexpr (std::is_scalar_v<decltype(x)>)
      return x;
    else
      return (Vector<E, sizeof x>)x;
  };
  const auto r = step(as(x)...);
  if constexpr (std::is_scalar_v<decltype(r)>)
    return r;
  else
    return (Register<E, sizeof r>)r;
}
}  // namespace avx512

/// name(...) is function(..., ...), which may begin with operands of its own.
#define AVX512_NAME(name, function, ...)              \
  template <class... X>                               \
  auto name(X... x) {                                 \
    return function(__VA_ARGS__ __VA_OPT__(, ) x...); \
  }
#define AVX512_REAL(name, step)         \
  AVX512_NAME(_mm512_##name##_ps, step) \
  AVX512_NAME(_mm512_##name##_pd, step)
/// `S` is epi or epu, `I` int or uint. Those of comparisons end in _mask.
#define AVX512_WORDS(name, S, I, step, ...)                                              \
  AVX512_NAME(_mm512_##name##_##S##32##__VA_ARGS__, avx512::onLanes<std::I##32_t>, step) \
  AVX512_NAME(_mm512_##name##_##S##64##__VA_ARGS__, avx512::onLanes<std::I##64_t>, step)

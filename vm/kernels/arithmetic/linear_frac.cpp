// LinearFrac: (scalea a + shifta) / (scaleb b + shiftb), every product and sum rounded on its own. The unit-stride
// kernels leave out a vector whose scale is zero; the strided ones always take the whole formula. Single precision, and
// the strided form in double, multiply by a reciprocal good to 22 and 34 bits instead of dividing. Arithmetic leaves
// its flags for the caller; no element is special.
#include "vm/frame/exports.hpp"

namespace vm {
namespace {
/// The processor's 11-bit estimate; zeros and subnormals give infinities, and what lies above 2^126 zeros.
Vec<float> estimate(Vec<float> d) {
  const __m256 low = _mm256_rcp_ps(_mm512_castps512_ps256(d.v)), high = _mm256_rcp_ps(_mm512_extractf32x8_ps(d.v, 1));
  return _mm512_insertf32x8(_mm512_castps256_ps512(low), high, 1);
}

/// One Newton step behind the estimate.
Vec<float> reciprocal(Vec<float> d) {
  const auto y = estimate(d).v;
  return (y + y) - (d.v * y) * y;
}

/// From the estimate for the top 20 bits of the fraction, moved to the exponent of 1/d, by the factor 1 + e + e^2.
Vec<double> reciprocal(Vec<double> d) {
  const __m256i high = _mm512_cvtepi64_epi32((bits(d) >> 32).v);
  const __m256i fraction = _mm256_and_si256(_mm256_slli_epi32(high, 3), _mm256_set1_epi32(0x007FFFFF));
  const __m256 f = _mm256_castsi256_ps(_mm256_or_si256(fraction, _mm256_set1_epi32(0x3F800000)));
  const __m256i estimate = _mm256_srli_epi32(_mm256_castps_si256(_mm256_rcp_ps(f)), 3);
  // From the bias of a single to twice that of a double, less the exponent and the sign of d.
  const __m256i exponent = _mm256_sub_epi32(_mm256_set1_epi32((2 * 1023 - 127) << 20),
                                            _mm256_and_si256(high, _mm256_set1_epi32(0xFFF00000)));
  const Vec<double> y0(Vec<std::uint64_t>(_mm512_cvtepu32_epi64(_mm256_add_epi32(estimate, exponent))) << 32);
  const auto e = 1.0 - d.v * y0.v;
  return (e * e + e) * y0.v + y0.v;
}

template <class T>
struct Line {
  T scale, shift;
  Vec<T> operator()(Vec<T> x) const { return Vec<T>(scale).v * x.v + Vec<T>(shift).v; }
};

// The three unit-stride formulas run in the environment of the call that chooses among them.
template <class T>
struct Quotient : Binary<T, ""> {
  using V = Vec<T>;
  using Environment = AnyEnvironment;
  static constexpr int vectors = 1;
  Line<T> numerator, denominator;
  V apply(V a, V b) const {
    const V d = denominator(b);
    if constexpr (sizeof(T) == 4)
      return numerator(a).v * reciprocal(d).v;
    else
      return numerator(a).v / d.v;
  }
};

template <class T>
struct StridedQuotient : Quotient<T> {
  using V = Vec<T>;
  using Environment = vm::Environment;
  V apply(V a, V b) const { return this->numerator(a).v * reciprocal(this->denominator(b)).v; }
};

template <class T>
struct ConstantDenominator : Unary<T, ""> {
  using V = Vec<T>;
  using Environment = AnyEnvironment;
  Line<T> numerator;
  T factor;
  V apply(V a) const { return numerator(a).v * V(factor).v; }
};

template <class T>
struct ConstantNumerator : Unary<T, ""> {
  using V = Vec<T>;
  using Environment = AnyEnvironment;
  T numerator;
  Line<T> denominator;
  V apply(V b) const {
    const V d = denominator(b);
    if constexpr (sizeof(T) == 4)
      return reciprocal(d).v * V(numerator).v;
    else
      return V(numerator).v / d.v;
  }
};

/// In a function of its own: the comparisons and the division have to run under the control of the call.
template <class T>
[[gnu::noinline]] void quotients(int n, const T* a, const T* b, Line<T> numerator, Line<T> denominator, T* r) {
  if (denominator.scale == 0)
    Kernel<ConstantDenominator<T>>::contiguous({{}, numerator, 1 / denominator.shift}, {n, {{a}}, {{r}}});
  else if (numerator.scale == 0)
    Kernel<ConstantNumerator<T>>::contiguous({{}, numerator.shift, denominator}, {n, {{b}}, {{r}}});
  else
    Kernel<Quotient<T>>::contiguous({{}, numerator, denominator}, {n, {{a}, {b}}, {{r}}});
}
}  // namespace
}  // namespace vm

#define EXPORT(t, T)                                                                                                   \
  OZT_EXPORT void ozt_tup_kernel_##t##LinearFrac_EXHAynn(int n, const T* a, const T* b, T scalea, T shifta, T scaleb,  \
                                                         T shiftb, T* r) {                                             \
    const vm::Environment environment;                                                                                 \
    vm::quotients<T>(n, a, b, {scalea, shifta}, {scaleb, shiftb}, r);                                                  \
  }                                                                                                                    \
  OZT_EXPORT void ozt_tup_kernel_##t##LinearFracI_EXHAynn(int n, const T* a, int inca, const T* b, int incb, T scalea, \
                                                          T shifta, T scaleb, T shiftb, T* r, int incr) {              \
    if (inca == 1 && incb == 1 && incr == 1)                                                                           \
      return vm::twin<decltype(ozt_tup_kernel_##t##LinearFrac_EXHAynn)>(ozt_tup_kernel_##t##LinearFrac_ttab, vm::HA)(  \
          n, a, b, scalea, shifta, scaleb, shiftb, r);                                                                 \
    vm::Kernel<vm::StridedQuotient<T>>::strided({{{}, {scalea, shifta}, {scaleb, shiftb}}},                            \
                                                {n, {{a, inca}, {b, incb}}, {{r, incr}}});                             \
  }
EXPORT(s, float)
EXPORT(d, double)

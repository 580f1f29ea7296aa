// LinearFrac: (scalea a + shifta) / (scaleb b + shiftb), every product and sum rounded on its own. The unit-stride
// kernels leave out a vector whose scale is zero; the strided ones always take the whole formula. Single precision
// multiplies by a reciprocal instead of dividing, within 1.5 ulp of the quotient, and so has NaNs where the denominator
// is zero or infinite. Arithmetic leaves its flags for the caller; no element is special.
#include "vm/frame/exports.hpp"

namespace vm {
namespace {
Vec<float> quotient(Vec<float> n, Vec<float> d) {
  const Vec<float> estimate = reciprocalEstimate(d), reciprocal = fma(fnma(d, estimate, 1.0f), estimate, estimate);
  return n.v * reciprocal.v;
}
Vec<double> quotient(Vec<double> n, Vec<double> d) { return n.v / d.v; }

template <class T>
struct Line {
  T scale, shift;
  Vec<T> operator()(Vec<T> x) const { return Vec<T>(scale).v * x.v + Vec<T>(shift).v; }
};

// The three unit-stride formulas run in the environment of the call that chooses among them.
template <class T>
struct Quotient : Binary<T> {
  using V = Vec<T>;
  using Environment = AnyEnvironment;
  static constexpr int vectors = 1;
  Line<T> numerator, denominator;
  V apply(V a, V b) const { return quotient(numerator(a), denominator(b)); }
};

template <class T>
struct StridedQuotient : Quotient<T> {
  using Environment = vm::Environment;
};

template <class T>
struct ConstantDenominator : Unary<T> {
  using V = Vec<T>;
  using Environment = AnyEnvironment;
  Line<T> numerator;
  T factor;
  V apply(V a) const { return numerator(a).v * V(factor).v; }
};

template <class T>
struct ConstantNumerator : Unary<T> {
  using V = Vec<T>;
  using Environment = AnyEnvironment;
  T numerator;
  Line<T> denominator;
  V apply(V b) const { return quotient(V(numerator), denominator(b)); }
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
  DISPATCH_TABLE(t##LinearFrac);                                                                                       \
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

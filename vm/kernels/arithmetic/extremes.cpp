// Fmax, Fmin, MaxMag, MinMag and Fdim. The four that choose take a NaN for a missing argument; Fdim hands it on.
#include "vm/frame/exports.hpp"

namespace vm {
namespace {
/// By its bits: the C library's test raises the invalid flag for a signalling NaN.
template <class T>
bool isNaN(T x) {
  using V = Vec<T>;
  return (std::bit_cast<decltype(V::infinityBits)>(x) & ~V::signBit) > V::infinityBits;
}

template <class T>
struct Choice : Binary<T> {
  /// The argument that is no NaN; of two NaNs b. The difference with 0 flushes subnormals where the thread asks for it.
  void special(T a, T b, T& y) const { y = isNaN(a) && isNaN(b) ? b - a : (isNaN(a) ? b : a) - T(0); }
};

/// Of equal numbers b.
template <class T, bool Greater>
struct Extreme : Choice<T> {
  using V = Vec<T>;
  static constexpr int vectors = 4;

  typename V::Mask core(V a, V b, V& y) const {
    y = Greater ? max(a, b) : min(a, b);
    return unordered(a, b);
  }
};

/// Of x and -x the greater or the smaller one, of two zeros a.
template <class T, bool Greater>
struct ExtremeMagnitude : Choice<T> {
  using V = Vec<T>;
  static constexpr int vectors = 2;

  typename V::Mask core(V a, V b, V& y) const {
    const V x = Greater ? a : b, limit = abs(Greater ? b : a);
    const typename V::Mask above = notLess(x, limit), below = notLessEqual(-limit, x);
    y = select(above, a, select(below, a, b));
    return above & below;  // as a NaN is
  }
};

/// a - b where it is positive, else 0.
template <class T>
struct Fdim : Binary<T> {
  using V = Vec<T>;
  static constexpr int vectors = 2;

  typename V::Mask core(V a, V b, V& y) const {
    y = select(less(b, a), a - b, V(T(0)));
    return unordered(a, b);
  }
  void special(T a, T b, T& y) const { y = isNaN(b) ? b - a : a - b; }
};

template <class T>
using Fmax = Extreme<T, true>;
template <class T>
using Fmin = Extreme<T, false>;
template <class T>
using MaxMag = ExtremeMagnitude<T, true>;
template <class T>
using MinMag = ExtremeMagnitude<T, false>;
}  // namespace
}  // namespace vm

EXPORT_BINARY(s, Fmax, Z0HAynn, vm::Fmax<float>)
EXPORT_BINARY(d, Fmax, Z0HAynn, vm::Fmax<double>)
EXPORT_BINARY(s, Fmin, Z0HAynn, vm::Fmin<float>)
EXPORT_BINARY(d, Fmin, Z0HAynn, vm::Fmin<double>)
EXPORT_BINARY(s, MaxMag, Z0HAynn, vm::MaxMag<float>)
EXPORT_BINARY(d, MaxMag, Z0HAynn, vm::MaxMag<double>)
EXPORT_BINARY(s, MinMag, Z0HAynn, vm::MinMag<float>)
EXPORT_BINARY(d, MinMag, Z0HAynn, vm::MinMag<double>)
EXPORT_BINARY(s, Fdim, Z0HAynn, vm::Fdim<float>)
EXPORT_BINARY(d, Fdim, Z0HAynn, vm::Fdim<double>)

// a^b with one b for the whole array. Some exponents are products, roots and the like and have the accuracy of those;
// for the others see vm/numerics/power.hpp.
#include <cstring>

#include "vm/frame/exports.hpp"
#include "vm/numerics/power.hpp"
#include "vm/numerics/quotient.hpp"

namespace vm {
namespace {
/// Whole exponents take the size of a, and odd ones its sign.
template <class T, Accuracy A, bool isWhole>
struct Powx : Unary<T> {
  using V = Vec<T>;
  using Mask = typename V::Mask;
  static constexpr const char* name = V::count == 16 ? "vsPowx" : "vdPowx";
  static constexpr int vectors = 4;
  T b, sign;  // -0 if odd, else 0

  Powx(T b, bool isOdd) : b(b), sign(isOdd ? T(-0.0) : T(0)) {}

  Mask core(V a, V& y) const {
    const Mask special = power<A, Compare::Quiet>(isWhole ? abs(a) : a, V(b), y);
    if constexpr (isWhole) y = y | (a & V(sign));
    return special;
  }
  Mask settle(V a, V& y, Mask special) const { return settlePower<A>(a, V(b), y, special); }
  int special(T a, T& y) const { return power(a, b, y) == TupStatusDomain ? TupStatusDomain : TupStatusOk; }
};

/// x·(x·(…·x)) with so many factors: ordinary products, which leave their flags, one after the other.
template <class T>
struct Product : Unary<T> {
  using V = Vec<T>;
  static constexpr int vectors = 4;
  int factors;

  explicit Product(int factors) : factors(factors) {}
  V apply(V x) const {
    V y = factors == 0 ? V(T(1)) : x;
    for (int i = 1; i < factors; ++i) y = x.v * y.v;
    return y;
  }
};

/// The reciprocal of such a product, which reports its poles as Inv does. Where the product leaves the ordinary range
/// its reciprocal may not, and the general way finds it.
template <class T, Accuracy A>
struct ReciprocalOfProduct : Unary<T> {
  using V = Vec<T>;
  using Mask = typename V::Mask;
  static constexpr const char* name = V::count == 16 ? "vsInv" : "vdInv";
  static constexpr int vectors = 4;
  Product<T> product;

  explicit ReciprocalOfProduct(int factors) : product(factors) {}

  Mask core(V x, V& y) const {
    constexpr T least = std::numeric_limits<T>::min(), most = T(0.5) / least;  // estimates stay ordinary as well
    const V p = product.apply(x), size = abs(p);
    y = reciprocal(p);
    if constexpr (A != EP) y = fma(fnma(p, y, T(1)), y, y);
    return ~(lessEqual<Compare::Quiet>(V(least), size) & lessEqual<Compare::Quiet>(size, V(most)));
  }
  Mask settle(V x, V& y, Mask special) const { return settlePower<A>(x, V(T(-product.factors)), y, special); }
  int special(T x, T& y) const {
    power(x, T(-product.factors), y);
    return std::isinf(y) ? TupStatusSingularity : TupStatusOk;
  }
};

/// The arguments of a call but for the exponent. Those of a unit-stride one have increments of 1.
template <class T>
struct Arrays {
  int n;
  const T* a;
  int inca;
  T* r;
  int incr;
  bool areStrided() const { return inca != 1 || incr != 1; }
};

template <class F, class T>
void run(const F& f, const Arrays<T>& x) {
  const typename Kernel<F>::Call call{x.n, {{x.a, x.inca}}, {{x.r, x.incr}}};
  x.areStrided() ? Kernel<F>::strided(f, call) : Kernel<F>::contiguous(f, call);
}

#define TABLES(Func)          \
  DISPATCH_TABLE(s##Func);    \
  DISPATCH_TABLE(s##Func##I); \
  DISPATCH_TABLE(d##Func);    \
  DISPATCH_TABLE(d##Func##I);
TABLES(Inv)
TABLES(Sqrt)
TABLES(InvSqrt)
TABLES(Pow3o2)
TABLES(Cbrt)
TABLES(InvCbrt)
TABLES(Pow2o3)
#undef TABLES

/// An exponent that is an operation of its own, which then reports under its own name.
template <class T>
struct Shortcut {
  T exponent;
  const AnyKernel *unitStride, *strided;

  void run(Accuracy slot, const Arrays<T>& x) const {
    if (x.areStrided())
      reinterpret_cast<void (*)(int, const T*, int, T*, int)>(strided[slot])(x.n, x.a, x.inca, x.r, x.incr);
    else
      reinterpret_cast<void (*)(int, const T*, T*)>(unitStride[slot])(x.n, x.a, x.r);
  }
};
// The first four are for every accuracy, the last three for EP.
#define SHORTCUT(t, Func, ...) \
  { __VA_ARGS__, ozt_tup_kernel_##t##Func##_ttab, ozt_tup_kernel_##t##Func##I_ttab }
#define SHORTCUTS(t, T)                                                                                   \
  template <>                                                                                             \
  constexpr Shortcut<T> shortcuts<T>[] = {SHORTCUT(t, Inv, -1),          SHORTCUT(t, Sqrt, T(0.5)),       \
                                          SHORTCUT(t, InvSqrt, T(-0.5)), SHORTCUT(t, Pow3o2, T(1.5)),     \
                                          SHORTCUT(t, Cbrt, T(1) / 3),   SHORTCUT(t, InvCbrt, T(-1) / 3), \
                                          SHORTCUT(t, Pow2o3, T(2) / 3)};
template <class T>
constexpr Shortcut<T> shortcuts[] = {};
SHORTCUTS(s, float)
SHORTCUTS(d, double)

template <Accuracy A, class T>
void powx(T b, const Arrays<T>& x) {
  // By bits: a comparison may raise a flag, and takes small numbers for zero where the caller flushes them.
  const auto isExponent = [&](T exponent) { return std::memcmp(&b, &exponent, sizeof b) == 0; };
  if (isExponent(T(-0.0))) return run(Product<T>(0), x);
  for (int i = 0; i <= (A == HA ? 2 : 9); ++i)
    if (isExponent(i)) return run(Product<T>(i), x);
  for (int i = 0; i < (A == EP ? 7 : 4); ++i)
    if (isExponent(shortcuts<T>[i].exponent)) return shortcuts<T>[i].run(A, x);
  for (int i = 2; i <= (A == HA ? 0 : 4); ++i)
    if (isExponent(-i)) return run(ReciprocalOfProduct<T, A>(i), x);
  typename Vec<T>::Mask whole;
  const bool isOdd = oddNumbers(Vec<T>(b), whole) != 0;
  // Where the caller flushes them, small numbers look whole.
  whole != 0 && std::fabs(b) >= 1 ? run(Powx<T, A, true>(b, isOdd), x) : run(Powx<T, A, false>(b, false), x);
}
}  // namespace
}  // namespace vm

#define EXPORT_POWX(t, T, kernel, A)                                                                                 \
  EXPORT_KERNEL(t, Powx, kernel, (int n, const T* a, T b, T* r), (n, a, b, r), (vm::powx<A, T>(b, {n, a, 1, r, 1})), \
                (int n, const T* a, int inca, T b, T* r, int incr), inca == 1 && incr == 1,                          \
                (vm::powx<A, T>(b, {n, a, inca, r, incr})))
EXPORT_POWX(s, float, Z0HAynn, vm::HA)
EXPORT_POWX(s, float, Z0EPnnn, vm::EP)
EXPORT_POWX(d, double, Z0LAynn, vm::LA)
EXPORT_POWX(d, double, Z0HAynn, vm::HA)
EXPORT_POWX(d, double, Z0EPnnn, vm::EP)

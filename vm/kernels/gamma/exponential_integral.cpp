// The exponential integral E1(x), from x to infinity, of exp(-t) / t. From 1/8 on it is exp(-x) times a function that
// changes slowly; below, a power series less ln x. Singles are computed in doubles, but for EP.
// Worst errors found: LA and HA 0.503 ulp in single and 0.66 in double precision, EP 4 ulp and 2^-32.5.
#include "exponential_integral.inc"

#include "vm/frame/exports.hpp"
#include "vm/numerics/expansion.hpp"
#include "vm/numerics/exponential.hpp"
#include "vm/numerics/logarithm.hpp"
#include "vm/numerics/long_double.hpp"

namespace vm {
namespace {
using V = Vec<double>;
constexpr double smallestNormal = 0x1p-1022;

/// What the function is for zero, negative numbers and NaNs; subnormals are zeros where the thread flushes them.
template <class T>
int outsideDomain(T x, T& y) {
  if (x == 0) {
    y = INFINITY;
    return TupStatusSingularity;
  }
  if (std::isless(x, T(0))) {
    y = NAN;
    return TupStatusDomain;
  }
  y = x + x;
  return TupStatusOk;
}

constexpr int firstBinade = -3;
constexpr double tableFrom = 0x1p-3, eulersConstant = 0x1.2788cfc6fb619p-1;

/// E1(x) + ln x + Euler's constant below 1/8: the sum of -(-x)^k / (k k!).
[[gnu::always_inline]] inline V series(V x) {
  static constexpr double terms[] = {1,          -1. / 4,    1. / 18,      -1. / 96,     1. / 600,
                                     -1. / 4320, 1. / 35280, -1. / 322560, 1. / 3265920, -1. / 36288000};
  return x * polynomial(x, terms);
}

/// Good to some 30 bits.
[[gnu::always_inline]] inline V shortE1(V x) {
  V y = exponential<EP>(-x) * expansion<Nothing, firstBinade>(scaledE1, x).high;
  if (const auto small = less<Compare::Quiet>(x, tableFrom); small != 0)
    y = select(small, series(x) - eulersConstant - ln<EP>(x), y);
  return y;
}

struct SingleExpInt1 : Unary<float> {
  Mask core(V x, V& y) const {
    const Doubles wide(min(x, 150.0f));  // 0 from 104 on
    y = toSingle(Doubles(shortE1(wide.first), shortE1(wide.second)));
    return notLess(0.0f, x);
  }
  int special(float x, float& y) const { return outsideDomain(x, y); }
};

/// In singles throughout, good to four last places.
struct ShortExpInt1 : SingleExpInt1 {
  Mask core(V x, V& y) const {
    const V size = min(x, 150.0f);
    y = exponential<LA>(-size) * expansion<firstBinade>(scaledE1Single, size);
    if (const Mask small = less<Compare::Quiet>(x, float{tableFrom}); small != 0) {
      static constexpr float terms[] = {-eulersConstant, 1, -1. / 4, 1. / 18, -1. / 96};
      y = select(small, polynomial(x, terms) - ln<LA>(x), y);
    }
    return notLess(0.0f, x);
  }
};

template <Accuracy A>
struct DoubleExpInt1 : Unary<double> {
  static constexpr double normal = 0x1.5eebb2f18d37bp9;  // greater x have subnormal results

  Mask core(V x, V& y) const {
    if constexpr (A == EP) {
      y = shortE1(x);
    } else {
      const auto [value, k] = large(x);
      y = scale(value.high + value.low, k);
      if (const Mask small = less<Compare::Quiet>(x, tableFrom); small != 0) {
        const auto logarithm = lnInParts(x).value;
        const auto sum = twoSum(logarithm.high, V(eulersConstant));
        y = select(small, (series(x) - (sum.low + logarithm.low)) - sum.high, y);
      }
    }
    return notLessEqual(smallestNormal, x) | less(normal, x);
  }

  /// Subnormal results are counted in their last places: rounded but once, and not lost where the thread flushes them.
  Mask settle(V x, V& y, Mask special) const {
    const Mask tiny = less<Compare::Quiet>(normal, x);
    if (tiny == 0) return special;
    const auto [value, k] = large(min(x, 750.0));
    const V places = k + 1074.0, high = scale(value.high, places), whole = integral<nearestEven>(high);
    const auto count = toIntegers(whole) + toIntegers(high - whole + scale(value.low, places));
    y = select(tiny, V(count), y);
    return special & ~tiny;
  }

  int special(double x, double& y) const {
    if (!(x > 0)) return outsideDomain(x, y);
    y = static_cast<double>(-extended::ln(x) - eulersConstant);  // subnormal
    return TupStatusOk;
  }

 private:
  /// For x from 1/8 on.
  static ExponentialInParts<double> large(V x) {
    const auto e = exponentialInParts(-x);
    return {e.value * expansion<V, firstBinade>(scaledE1, x), e.k};
  }
};
}  // namespace
}  // namespace vm

EXPORT_UNARY(s, ExpInt1, L9HAynn, vm::SingleExpInt1)
EXPORT_UNARY(s, ExpInt1, Z0EPnnn, vm::ShortExpInt1)
EXPORT_UNARY(d, ExpInt1, L9HAynn, vm::DoubleExpInt1<vm::HA>)
EXPORT_UNARY(d, ExpInt1, Z0EPnnn, vm::DoubleExpInt1<vm::EP>)

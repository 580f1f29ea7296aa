// e^x, single precision. x = k ln 2 + r with k a multiple of 1/16 and 0 <= r < ln2 / 16. 2^k comes from a table of
// sixteen values in a register and the scale instruction, e^r - 1 from r + r^2 (c0 + c1 r), for EP from a line.
// Worst errors over all floats: HA 0.731 ulp at -0x1.0bed02p-13, LA 2.60 at 0x1.61b5c2p+6, EP 2^-12.1.
#include "vm/frame/exports.hpp"
#include "vm/numerics/exponential.hpp"

namespace vm {
namespace {
constexpr float ordinary = 0x1.5d589ep6f;  // 126 ln 2: smaller |x| give normal results without further care
constexpr ExponentialRange<float> range = {.largest = 0x1.62e42ep6f, .normal = -ordinary, .smallest = -0x1.9fe368p6f};

/// e^x in single-precision steps, for LA and EP. The last factor of a tiny result is applied on its own, so that it is
/// rounded into the subnormal range only once.
float expByPolynomial(float x) {
  constexpr float log2e = 0x1.715476p0f, ln2High = 0x1.62e4p-1f, ln2Low = 0x1.7f7d1cp-20f, integers = 0x1.8p23f;
  constexpr float c0 = 0x1.000002p0f, c2 = 0x1.fffd0ap-2f, c3 = 0x1.55538cp-3f, c4 = 0x1.57636cp-5f,
                  c5 = 0x1.12a1dep-7f;
  const float n = x * log2e + integers - integers;
  const float r = (x - n * ln2High) - n * ln2Low;
  const float p = c0 + r * (c0 + r * (c2 + r * (c3 + r * (c4 + r * c5))));
  const auto power = [](float n) { return std::bit_cast<float>((static_cast<int>(n) + 127) << 23); };
  if (x < -ordinary) return p * power(n + 60) * 0x1p-60f;
  return n < 128 ? p * power(n) : p * power(127) * 2;
}

float expByTable(float x) { return static_cast<float>(exponential(x).value()); }

template <Accuracy A>
struct Exp : Unary<float, "vsExp"> {
  static constexpr int vectors = 4, stridedVectors = A == EP ? 1 : 2;
  static constexpr bool silentSpecials = true;

  template <Compare C>
  Mask core(V x, V& y) const {
    y = exponential<A>(x);
    return lessEqual<C>(V(ordinary), abs(x));
  }

  Mask settle(V x, V& y, Mask special) const {
    y = range.bound(x, y);
    return special;
  }
  int special(float x, float& y) const { return range.finish(x, y, A == HA ? expByTable : expByPolynomial); }
};
}  // namespace
}  // namespace vm

EXPORT_UNARY(s, Exp, Z0LAynn, vm::Exp<vm::LA>)
EXPORT_UNARY(s, Exp, Z0HAynn, vm::Exp<vm::HA>)
EXPORT_UNARY(s, Exp, Z0EPnnn, vm::Exp<vm::EP>)

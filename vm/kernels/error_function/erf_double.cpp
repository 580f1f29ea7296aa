// erf x, double precision, from the nearest of 768 values at multiples of 1/128. For HA, arguments near 0 go on from 0
// itself, where what the slope lacks counts too.
// Worst errors found: HA 0.504 ulp, next to the subnormal numbers 0.872; LA 2.49 at 0x1.00f3b4eaee60ep-8, EP 2^-34.7.
#include "error_function.inc"
#include "vm/frame/exports.hpp"
#include "vm/kernels/error_function/integral.hpp"

namespace vm {
namespace {
template <Accuracy A>
struct Erf : Unary<double> {
  static constexpr int vectors = 2;

  V apply(V x) const {
    constexpr double shifter = 0x1p45;    // a sum with this is a multiple of 1/128
    constexpr double last = 767 / 128.0;  // erf is 1 there
    constexpr double near0 = 3.5 / 128;
    constexpr double noSquare = 0x1p-256;  // smaller squares don't count, and would be slow where they are subnormal

    const V size = abs(x), y = min(size, last);
    V node = y + shifter;
    if constexpr (A == HA) node = select(less<Compare::Quiet>(y, near0), shifter, node);
    const V from = node - shifter, d = y - from, p = from * d;
    const V root = select(less<Compare::Quiet>(y, noSquare), 0.0, d);
    auto [value, rest, slope, slopeRest] = rows(erfRows, bits(node) - bits(V(shifter)));
    if constexpr (A == HA) rest = fnma(slopeRest, d, rest);
    return integralFromNode<A>(value, rest, slope, min(d, size), fMinus1(p, root * root)) | signOf(x);
  }

 private:
  static V fMinus1(V p, V q) {
    if constexpr (A == EP)
      return fma(q, polynomial(p, -0x1.5555c88892f64p-2, 0x1.0000400005666p-1),
                 p * polynomial(p, -0x1.0000180001429p0, 0x1.55557bbbbdca6p-1));
    const V ofP =
        polynomial(p, 0x1.5555555554b0cp-1, -0x1.55555555547f6p-2, 0x1.1111235a363b1p-3, -0x1.6c16db05bdea5p-5);
    const V ofQ =
        polynomial(p, -0x1.5555555555555p-2, 0x1.fffffffffd4cdp-2, -0x1.9999c2be2dda8p-2, 0x1.c71ca1c71eb57p-3);
    const V ofQ2 = A == HA ? polynomial(p, 0x1.999999999999ap-4, -0x1.5555555555555p-3, 0x1.2492492492492p-3) +
                                 q * polynomial(q, -0x1.8618618618618p-6, 0x1.2f684bda12f68p-8)
                           : polynomial(p, 0x1.9999e2be2f122p-4, -0x1.5555800001b4fp-3);
    return fma(q, fma(q, ofQ2, ofQ), fms(p * p, ofP, p));
  }
};
}  // namespace
}  // namespace vm

EXPORT_UNARY(d, Erf, Z0LAynn, vm::Erf<vm::LA>)
EXPORT_UNARY(d, Erf, Z0HAynn, vm::Erf<vm::HA>)
EXPORT_UNARY(d, Erf, Z0EPnnn, vm::Erf<vm::EP>)

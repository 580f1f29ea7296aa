// ln x, ln(1 + x), log10 x and log2 x, single precision.
//
// LA and EP: x = 2^k m with m in [3/4, 3/2). Each of sixteen intervals of m has a polynomial of its own in m - 1, which
// comes from registers.
// HA: x = 2^e m with m in [1/2, 1). c is close to 1/m and has few bits, so that r = mc - 1 is exact and small;
// log x = e log 2 + log (2/c) + log(1 + r), the first two in two parts whose upper ones add up without rounding.
// What 1 + x loses in rounding goes into r.
//
// Worst errors over all floats (EP: of the result):
//   ln        HA 0.541 ulp at 0x1.f09a42p-1,  LA 1.84 at 0x1.9013fap-1,   EP 2^-18.1
//   ln(1+x)   HA 0.548 ulp at -0x1.f10dfp-6,  LA 1.84 at -0x1.bfb018p-3,  EP 2^-18.1
//   log10     HA 0.533 ulp at 0x1.f8201ap-1,  LA 3.50 at 0x1.7ff874p-1,   EP 2^-19.1
//   log2      HA 0.534 ulp at 0x1.faaf4ep-1,  LA 2.12 at 0x1.7e2fccp-1,   EP 2^-19.0
#include "logarithm.inc"
#include "simd/polynomial.hpp"
#include "vm/frame/exports.hpp"
#include "vm/numerics/logarithm.hpp"

namespace vm {
namespace {
// As for ln.
alignas(64) constexpr float log10Cubic[3][16] = {
    {0x1.bcb77ep-2f, 0x1.bca66cp-2f, 0x1.bc6d9ap-2f, 0x1.bc01f4p-2f, 0x1.bb5f86p-2f, 0x1.ba8684p-2f, 0x1.b97982p-2f,
     0x1.b83c54p-2f, 0x1.bf69aap-2f, 0x1.be4fecp-2f, 0x1.bd991ap-2f, 0x1.bd286cp-2f, 0x1.bce82p-2f, 0x1.bcc7b6p-2f,
     0x1.bcbab8p-2f, 0x1.bcb7b8p-2f},
    {-0x1.bc4462p-3f, -0x1.b80682p-3f, -0x1.b0e91ep-3f, -0x1.a7ebc4p-3f, -0x1.9dcp-3f, -0x1.92e1f2p-3f, -0x1.87a8b4p-3f,
     -0x1.7c5168p-3f, -0x1.7c0144p-3f, -0x1.9017b4p-3f, -0x1.9f4b78p-3f, -0x1.aa883cp-3f, -0x1.b28a9cp-3f,
     -0x1.b7ea6ap-3f, -0x1.bb229p-3f, -0x1.bc9714p-3f},
    {0x1.14d27cp-3f, 0x1.e4c2f8p-4f, 0x1.ab718p-4f, 0x1.7b493ap-4f, 0x1.52793cp-4f, 0x1.2f9d34p-4f, 0x1.11a088p-4f,
     0x1.ef53e8p-5f, 0x1.0d5dfcp-2f, 0x1.ece276p-3f, 0x1.c468eep-3f, 0x1.a0843p-3f, 0x1.808ce6p-3f, 0x1.63f83cp-3f,
     0x1.4a524ep-3f, 0x1.3339ccp-3f},
};
alignas(64) constexpr float log10Quartic[4][16] = {
    {0x1.bcb7bp-2f, 0x1.bcb68ap-2f, 0x1.bcafbp-2f, 0x1.bc9d62p-2f, 0x1.bc7a6ep-2f, 0x1.bc42ccp-2f, 0x1.bbf3b2p-2f,
     0x1.bb8b76p-2f, 0x1.bc11dap-2f, 0x1.bc65cep-2f, 0x1.bc92cep-2f, 0x1.bca92p-2f, 0x1.bcb2fep-2f, 0x1.bcb6ap-2f,
     0x1.bcb794p-2f, 0x1.bcb7b2p-2f},
    {-0x1.bcb536p-3f, -0x1.bc4ceep-3f, -0x1.bb07eap-3f, -0x1.b8c02cp-3f, -0x1.b57a16p-3f, -0x1.b14dfap-3f,
     -0x1.ac5c04p-3f, -0x1.a6c5fp-3f, -0x1.d1c4f8p-3f, -0x1.c8ce8ep-3f, -0x1.c334e6p-3f, -0x1.bfe0b4p-3f,
     -0x1.be0aep-3f, -0x1.bd25ap-3f, -0x1.bccc56p-3f, -0x1.bcb81p-3f},
    {0x1.27b11p-3f, 0x1.2150f8p-3f, 0x1.172b86p-3f, 0x1.0afe16p-3f, 0x1.fbc07p-4f, 0x1.e101b2p-4f, 0x1.c6983cp-4f,
     0x1.ad0666p-4f, 0x1.58dd1cp-4f, 0x1.aa94a2p-4f, 0x1.e61e8p-4f, 0x1.0846bap-3f, 0x1.16e066p-3f, 0x1.20592p-3f,
     0x1.25d75ap-3f, 0x1.283ffp-3f},
    {-0x1.935d36p-4f, -0x1.4df9e8p-4f, -0x1.1758ecp-4f, -0x1.d7946p-5f, -0x1.915336p-5f, -0x1.58153ep-5f,
     -0x1.2901b6p-5f, -0x1.01f5e4p-5f, -0x1.047552p-2f, -0x1.cac69p-3f, -0x1.95f772p-3f, -0x1.68d12ap-3f,
     -0x1.41fffep-3f, -0x1.207416p-3f, -0x1.035238p-3f, -0x1.d3d09cp-4f},
};
alignas(64) constexpr float log2Cubic[3][16] = {
    {0x1.71544cp+0f, 0x1.71461ep+0f, 0x1.7116eep+0f, 0x1.70bd88p+0f, 0x1.7036a2p+0f, 0x1.6f826ap+0f, 0x1.6ea302p+0f,
     0x1.6d9b98p+0f, 0x1.739178p+0f, 0x1.72a77cp+0f, 0x1.720fa8p+0f, 0x1.71b216p+0f, 0x1.717cbp+0f, 0x1.7161c4p+0f,
     0x1.7156f8p+0f, 0x1.71547cp+0f},
    {-0x1.70f4b2p-1f, -0x1.6d6ee6p-1f, -0x1.678644p-1f, -0x1.600f0ap-1f, -0x1.579ca8p-1f, -0x1.4e9636p-1f,
     -0x1.45440ap-1f, -0x1.3bd8e6p-1f, -0x1.3b9658p-1f, -0x1.4c450cp-1f, -0x1.58e516p-1f, -0x1.623a3p-1f,
     -0x1.68e0fcp-1f, -0x1.6d5792p-1f, -0x1.700402p-1f, -0x1.71396p-1f},
    {0x1.cbcaaep-2f, 0x1.9295f8p-2f, 0x1.62fbeap-2f, 0x1.3afd8p-2f, 0x1.1918a2p-2f, 0x1.f84ac6p-3f, 0x1.c67c18p-3f,
     0x1.9b5c5ep-3f, 0x1.bf68bcp-1f, 0x1.9954f2p-1f, 0x1.77b7ep-1f, 0x1.59e8ccp-1f, 0x1.3f5cb8p-1f, 0x1.27a05cp-1f,
     0x1.12537ap-1f, 0x1.fe4a7cp-2f},
};
alignas(64) constexpr float log2Quartic[4][16] = {
    {0x1.715476p+0f, 0x1.71538p+0f, 0x1.714ddp+0f, 0x1.713e9cp+0f, 0x1.712196p+0f, 0x1.70f362p+0f, 0x1.70b1bp+0f,
     0x1.705b2p+0f, 0x1.70cabcp+0f, 0x1.711074p+0f, 0x1.7135d4p+0f, 0x1.71485ep+0f, 0x1.71509p+0f, 0x1.715392p+0f,
     0x1.71545ep+0f, 0x1.715476p+0f},
    {-0x1.715268p-1f, -0x1.70fbccp-1f, -0x1.6fedep-1f, -0x1.6e0916p-1f, -0x1.6b5114p-1f, -0x1.67da08p-1f,
     -0x1.63beacp-1f, -0x1.5f1b04p-1f, -0x1.82d028p-1f, -0x1.7b5ebp-1f, -0x1.76b81p-1f, -0x1.73f454p-1f,
     -0x1.726e26p-1f, -0x1.71afc2p-1f, -0x1.71659ap-1f, -0x1.7154c4p-1f},
    {0x1.eb2218p-2f, 0x1.e08b42p-2f, 0x1.cfb0fcp-2f, 0x1.bb7708p-2f, 0x1.a5adbep-2f, 0x1.8f77a4p-2f, 0x1.79885ep-2f,
     0x1.644c2cp-2f, 0x1.1e6732p-2f, 0x1.62447cp-2f, 0x1.93b694p-2f, 0x1.b6f412p-2f, 0x1.cf3434p-2f, 0x1.deef96p-2f,
     0x1.e80f48p-2f, 0x1.ec0f68p-2f},
    {-0x1.4efc94p-2f, -0x1.155c7ap-2f, -0x1.cffc64p-3f, -0x1.87a36cp-3f, -0x1.4d4b12p-3f, -0x1.1dc136p-3f,
     -0x1.ed5142p-4f, -0x1.ac7692p-4f, -0x1.b09ca2p-1f, -0x1.7d0142p-1f, -0x1.5125ep-1f, -0x1.2ba6eep-1f,
     -0x1.0b6a4ap-1f, -0x1.df1c6p-2f, -0x1.aeb91ep-2f, -0x1.848308p-2f},
};

template <Accuracy A>
struct Ln : Unary<float> {
  static constexpr int vectors = 4;

  Mask core(V x, V& y) const {
    y = ln<A>(x);
    return isAny<withoutLogarithm | (A == HA ? NotANumber : 0)>(x);
  }
  int special(float x, float& y) const { return logarithmOfSpecial(x, y); }
};

template <Accuracy A>
struct Log1p : Unary<float> {
  static constexpr int vectors = 4;

  Mask core(V x, V& y) const {
    const auto [whole, lost] = onePlus(x);
    y = ln<A>(whole, lost) | signOf(x);
    return isAny<withoutLogarithm | NotANumber>(whole);
  }
  int special(float x, float& y) const { return logarithmOfSpecial(x + 1, y); }
};

/// What the steps of log10 and log2 take from their bases: logarithms of 2 and e, and the other coefficients of
/// log(1 + r) / r.
struct Decimal {
  static constexpr float two = 0x1.344136p-2f, twoHigh = 0x1.344p-2f, twoLow = 0x1.3509f8p-18f;
  static constexpr float e = 0x1.bcb7b2p-2f, eLow = -0x1.71ba8p-27f;
  static constexpr float c1 = -0x1.bcb7b2p-3f, c2 = 0x1.2885acp-3f, c3 = -0x1.bcd3b6p-4f;
  static constexpr auto &high = log10High<float, 32>, &low = log10Low<float, 32>;
  static constexpr auto& cubic = log10Cubic;
  static constexpr auto& quartic = log10Quartic;
};
struct Dual {
  static constexpr float two = 1, twoHigh = 1, twoLow = 0;
  static constexpr float e = 0x1.715476p0f, eLow = 0x1.255b2ep-26f;
  static constexpr float c1 = -0x1.715476p-1f, c2 = 0x1.ec833ap-2f, c3 = -0x1.716bbcp-2f;
  static constexpr auto &high = log2High<float, 32>, &low = log2Low<float, 32>;
  static constexpr auto& cubic = log2Cubic;
  static constexpr auto& quartic = log2Quartic;
};

template <class Base, Accuracy A>
struct Log : Unary<float> {
  static constexpr int vectors = 4;

  Mask core(V x, V& y) const {
    if constexpr (A == HA) {
      const auto [k, r, rest, index] = reduced<5>(x);
      const V high = fma(k, Base::twoHigh, lookup(Base::high, index));
      V low = lookup(Base::low, index);
      if constexpr (Base::twoLow != 0) low = fma(k, Base::twoLow, low);
      const V p = fma(polynomial(r, Base::c2, Base::c3), r * r, polynomial(r, Base::eLow, Base::c1));
      const V sum = fma(r, Base::e, high), lost = fms(r, Base::e, sum - high);
      y = sum + (fma(p, r, low) + lost);
    } else {
      const auto [k, r, p] = A == LA ? byIntervals(x, Base::quartic) : byIntervals(x, Base::cubic);
      y = fma(p, r, Base::two == 1 ? k : k * V(Base::two));
    }
    return isAny<withoutLogarithm>(x);
  }
  int special(float x, float& y) const { return logarithmOfSpecial(x, y); }
};
template <Accuracy A>
using Log10 = Log<Decimal, A>;
template <Accuracy A>
using Log2 = Log<Dual, A>;
}  // namespace
}  // namespace vm

EXPORT_UNARY(s, Ln, Z0LAynn, vm::Ln<vm::LA>)
EXPORT_UNARY(s, Ln, Z0HAynn, vm::Ln<vm::HA>)
EXPORT_UNARY(s, Ln, Z0EPnnn, vm::Ln<vm::EP>)
EXPORT_UNARY(s, Log1p, Z0LAynn, vm::Log1p<vm::LA>)
EXPORT_UNARY(s, Log1p, Z0HAynn, vm::Log1p<vm::HA>)
EXPORT_UNARY(s, Log1p, Z0EPnnn, vm::Log1p<vm::EP>)
EXPORT_UNARY(s, Log10, Z0LAynn, vm::Log10<vm::LA>)
EXPORT_UNARY(s, Log10, Z0HAynn, vm::Log10<vm::HA>)
EXPORT_UNARY(s, Log10, Z0EPnnn, vm::Log10<vm::EP>)
EXPORT_UNARY(s, Log2, Z0LAynn, vm::Log2<vm::LA>)
EXPORT_UNARY(s, Log2, Z0HAynn, vm::Log2<vm::HA>)
EXPORT_UNARY(s, Log2, Z0EPnnn, vm::Log2<vm::EP>)

// ln x and log10 x, single precision.
//
// LA and EP: x = 2^k m with m in [3/4, 3/2). Each of sixteen intervals of m has a polynomial of its own in m - 1, which
// comes from registers.
// HA: x = 2^e m with m in [1/2, 1). c is close to 1/m and has few bits, so that r = mc - 1 is exact and small;
// log x = e log 2 + log (2/c) + log(1 + r), the first two in two parts whose upper ones add up without rounding.
//
// Worst errors over all floats (EP: of the result):
//   ln      HA 0.671 ulp at 0x1.f810ap-1,  LA 1.84 at 0x1.9013fap-1, EP 2^-18.1
//   log10   HA 0.533 ulp at 0x1.f8201ap-1, LA 3.50 at 0x1.7ff874p-1, EP 2^-19.1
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

template <Accuracy A>
struct Ln : Unary<float, "vsLn"> {
  static constexpr int vectors = 4;

  template <Compare>
  Mask core(V x, V& y) const {
    y = ln<A>(x);
    return isAny<withoutLogarithm | (A == HA ? NotANumber : 0)>(x);
  }
  int special(float x, float& y) const { return logarithmOfSpecial(x, y); }
};

template <Accuracy A>
struct Log10 : Unary<float, "vsLog10"> {
  static constexpr int vectors = 4;

  template <Compare>
  Mask core(V x, V& y) const {
    if constexpr (A == HA) {
      constexpr float log2High = 0x1.344p-2f, log2Low = 0x1.3509f8p-18f;
      constexpr float logEHigh = 0x1.bcb7b2p-2f, logELow = -0x1.71ba8p-27f;
      const auto [k, r, rest, index] = reduced<5>(x);
      const V high = fma(k, log2High, lookup(log10High<float, 32>, index)),
              low = fma(k, log2Low, lookup(log10Low<float, 32>, index));
      const V p = fma(polynomial(r, 0x1.2885acp-3f, -0x1.bcd3b6p-4f), r * r, polynomial(r, logELow, -0x1.bcb7b2p-3f));
      const V sum = fma(r, logEHigh, high), lost = fms(r, logEHigh, sum - high);
      y = sum + (fma(p, r, low) + lost);
    } else if constexpr (A == LA) {
      y = byIntervals(x, log10Quartic, 0x1.344136p-2f);
    } else {
      y = byIntervals(x, log10Cubic, 0x1.344136p-2f);
    }
    return isAny<withoutLogarithm>(x);
  }
  int special(float x, float& y) const { return logarithmOfSpecial(x, y); }
};
}  // namespace
}  // namespace vm

EXPORT_UNARY(s, Ln, Z0LAynn, vm::Ln<vm::LA>)
EXPORT_UNARY(s, Ln, Z0HAynn, vm::Ln<vm::HA>)
EXPORT_UNARY(s, Ln, Z0EPnnn, vm::Ln<vm::EP>)
EXPORT_UNARY(s, Log10, Z0LAynn, vm::Log10<vm::LA>)
EXPORT_UNARY(s, Log10, Z0HAynn, vm::Log10<vm::HA>)
EXPORT_UNARY(s, Log10, Z0EPnnn, vm::Log10<vm::EP>)

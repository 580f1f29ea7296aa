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
#include "vm/frame/exports.hpp"
#include "vm/numerics/logarithm.hpp"
#include "simd/polynomial.hpp"

namespace vm {
namespace {
// log(1 + r) = r (row 0 + row 1 r + …). Column j is for 1 + r from 1 + j/16 on, columns 8 to 15 for half of that.
alignas(64) constexpr float lnCubic[3][16] = {
    {0x1p+0f, 0x1.ffec1ep-1f, 0x1.ffaab4p-1f, 0x1.ff2ec4p-1f, 0x1.fe73c2p-1f, 0x1.fd79ecp-1f, 0x1.fc4438p-1f,
     0x1.fad70cp-1f, 0x1.018d2ep+0f, 0x1.00eafep+0f, 0x1.0081cp+0f, 0x1.0040e4p+0f, 0x1.001be2p+0f, 0x1.000938p+0f,
     0x1.0001bep+0f, 0x1p+0f},
    {-0x1.ff7b3ep-2f, -0x1.fa9916p-2f, -0x1.f26822p-2f, -0x1.e80e9cp-2f, -0x1.dc58e8p-2f, -0x1.cfd5f2p-2f,
     -0x1.c2ea02p-2f, -0x1.b5db76p-2f, -0x1.b57f32p-2f, -0x1.cc9fa6p-2f, -0x1.de2034p-2f, -0x1.eb1036p-2f,
     -0x1.f448c8p-2f, -0x1.fa78bep-2f, -0x1.fe2d94p-2f, -0x1.ffda72p-2f},
    {0x1.3eb40ep-2f, 0x1.170d1cp-2f, 0x1.ec1cc4p-3f, 0x1.b4ab5p-3f, 0x1.85ae9ep-3f, 0x1.5d8c74p-3f, 0x1.3b065ap-3f,
     0x1.1d2232p-3f, 0x1.361edp-1f, 0x1.1bba2ap-1f, 0x1.046d96p-1f, 0x1.df883ep-2f, 0x1.babaep-2f, 0x1.99d34p-2f,
     0x1.7c4bf4p-2f, 0x1.61b4ecp-2f},
};
alignas(64) constexpr float lnQuartic[4][16] = {
    {0x1p+0f, 0x1.fffeaap-1f, 0x1.fff6c8p-1f, 0x1.ffe1b6p-1f, 0x1.ffb978p-1f, 0x1.ff796ap-1f, 0x1.ff1e58p-1f,
     0x1.fea658p-1f, 0x1.ff4112p-1f, 0x1.ffa1b8p-1f, 0x1.ffd588p-1f, 0x1.ffef3ap-1f, 0x1.fffa98p-1f, 0x1.fffec4p-1f,
     0x1.ffffdep-1f, 0x1p+0f},
    {-0x1.fffd26p-2f, -0x1.ff8516p-2f, -0x1.fe0ee6p-2f, -0x1.fb6ed6p-2f, -0x1.f7a9f6p-2f, -0x1.f2dc4p-2f,
     -0x1.ed2ac2p-2f, -0x1.e6bc52p-2f, -0x1.0c1e5p-1f, -0x1.06f58cp-1f, -0x1.03bc44p-1f, -0x1.01d1b4p-1f,
     -0x1.00c34p-1f, -0x1.003f48p-1f, -0x1.000be2p-1f, -0x1.000036p-1f},
    {0x1.546d76p-2f, 0x1.4d1672p-2f, 0x1.416806p-2f, 0x1.3362f2p-2f, 0x1.24490ep-2f, 0x1.14e3cp-2f, 0x1.05af8cp-2f,
     0x1.edeeecp-3f, 0x1.8d09fcp-3f, 0x1.eb1e7ap-3f, 0x1.17d52ap-2f, 0x1.304262p-2f, 0x1.411188p-2f, 0x1.4bf91ap-2f,
     0x1.524c16p-2f, 0x1.5511f4p-2f},
    {-0x1.d063dep-3f, -0x1.80811cp-3f, -0x1.419c4ap-3f, -0x1.0f768ap-3f, -0x1.ce0ae2p-4f, -0x1.8c23e2p-4f,
     -0x1.55f10cp-4f, -0x1.28fcfp-4f, -0x1.2bdd1ap-1f, -0x1.0817aep-1f, -0x1.d362e4p-2f, -0x1.9f67eep-2f,
     -0x1.72b756p-2f, -0x1.4c1826p-2f, -0x1.2a8df6p-2f, -0x1.0d4bcp-2f},
};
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

template <int Degree>
Vec<float> byIntervals(Vec<float> x, const float (&coefficients)[Degree][16], float log2) {
  using V = Vec<float>;
  const V m = significandOfPositive<_MM_MANT_NORM_p75_1p5>(x), k = exponent(x) - exponent(m), r = m - V(1);
  const auto c = [&](int i) { return lookup(load(coefficients[i]), bits(m) >> 19); };
  V p = c(Degree - 1);
#pragma GCC unroll 4
  for (int i = Degree - 2; i >= 0; --i) p = fma(p, r, c(i));
  return fma(p, r, k * V(log2));
}

/// c, in [1, 2], has `Bits` bits behind the point, and `index` is c - 1 in units of the last one. k is e; where c = 2,
/// whose index is 0 as for 1, it is e - 1.
template <int Bits>
struct Reduced {
  Vec<float> k, r;
  Vec<std::uint32_t> index;

  explicit Reduced(Vec<float> x) {
    const Vec<float> m = significandOfPositive<_MM_MANT_NORM_p5_1>(x);
    const Vec<float> c = integral<nearestEven, Bits>(reciprocalEstimate(m));
    k = exponent(x) - exponent(c);
    r = fms(m, c, 1.0f);
    index = bits(c) >> (23 - Bits);
  }
};

template <Accuracy A>
struct Ln : Unary<float, "vsLn"> {
  static constexpr int vectors = 4;

  template <Compare>
  Mask core(V x, V& y) const {
    if constexpr (A == HA) {
      constexpr float ln2High = 0x1.62e4p-1f, ln2Low = 0x1.7f7d1cp-20f;
      const auto [k, r, index] = Reduced<4>(x);
      const V high = fma(k, ln2High, lookup(load(lnHigh16), index)), low = fma(k, ln2Low, lookup(load(lnLow16), index));
      const V p = polynomial(r, -0x1.ffffcap-2f, 0x1.555508p-2f, -0x1.00d6d4p-2f, 0x1.9b4774p-3f);
      const V sum = high + r;
      y = sum + (fma(p, r * r, low) + (r - (sum - high)));
      return isAny<withoutLogarithm | NotANumber>(x);
    } else {
      if constexpr (A == LA)
        y = byIntervals(x, lnQuartic, 0x1.62e43p-1f);
      else
        y = byIntervals(x, lnCubic, 0x1.62e43p-1f);
      return isAny<withoutLogarithm>(x);
    }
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
      const auto [k, r, index] = Reduced<5>(x);
      const auto table = [&](const float(&t)[32]) { return lookup(load(t), load(t + 16), index); };
      const V high = fma(k, log2High, table(logHigh32)), low = fma(k, log2Low, table(logLow32));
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

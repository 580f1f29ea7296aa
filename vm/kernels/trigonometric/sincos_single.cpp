// sin x and cos x together, single precision: |x| = k pi/2 + r; the two polynomials in r change places and signs with
// k. HA takes these steps in double precision. Greater arguments are multiplied by two doubles of 2/pi without those
// leading bits that give whole turns. Worst errors over all floats: LA and EP, which are one kernel, 2.2 ulp; HA 0.56
// ulp.
#include "two_over_pi.inc"
#include "vm/frame/exports.hpp"
#include "vm/numerics/periodic.hpp"
#include "vm/numerics/polynomial.hpp"

namespace vm {
namespace {
template <Accuracy A>
struct SinCos : TwoResults<float, "vsSinCos"> {
  static constexpr int vectors = 2;

  template <Compare C>
  Mask core(V x, V& sine, V& cosine) const {
    const V a = abs(x);
    if constexpr (A == HA) {
      constexpr double perQuarter = 0x1.45f306dc9c883p-1;
      constexpr double quarter1 = 0x1.921fb54442d18p0, quarter2 = 0x1.1a62633145c07p-54;
      const Doubles w(a), t = fma(w, perQuarter, integers), k = t - integers;
      finish(x, fnma(k, quarter2, fnma(k, quarter1, w)), lowWords(t), sine, cosine);
    } else {
      constexpr float perQuarter = 0x1.45f306p-1f, integers = 0x1.8p23f;
      constexpr float quarter1 = 0x1.921fb6p0f, quarter2 = -0x1.777a5cp-25f, quarter3 = -0x1.ee59dap-50f;
      const V t = fma(a, perQuarter, integers), k = t - integers;
      finish(x, fnma(k, quarter3, fnma(k, quarter2, fnma(k, quarter1, a))), bits(t), sine, cosine);
    }
    return notLess<C>(a, 0x1p19f);
  }

  Mask settle(V x, V& sine, V& cosine, Mask special) const {
    constexpr double quarter = 0x1.921fb54442d18p0;
    const Doubles a(abs(x)), high = twoOverPi(a, twoOverPiRestHigh), low = twoOverPi(a, twoOverPiRestLow);
    const Doubles product = a * high, tail = fma(a, low, fms(a, high, product));
    const Doubles t = product + integers, r = (product - (t - integers) + tail) * quarter;
    V s, c;
    if constexpr (A == HA)
      finish(x, r, lowWords(t), s, c);
    else
      finish(x, toSingle(r), lowWords(t), s, c);
    sine = select(special, s, sine);
    cosine = select(special, c, cosine);
    return special & isAny<Infinity | NotANumber>(x);
  }

  int special(float x, float& sine, float& cosine) const {
    const int status = withoutLimit(x, sine);
    cosine = sine;
    return status;
  }

 private:
  static constexpr double integers = 0x1.8p52;  // a sum with this has its integer in the low bits
  static V::Bits lowWords(Doubles a) {
    const auto words = [](Vec<double> a) { return V(V::Bits(bits(a).v)); };
    return bits(detail::everySecond(words(a.first), words(a.second), 0));
  }

  /// The entries of a table whose rows serve eight exponents each.
  static Doubles twoOverPi(Doubles a, const double* table) {
    const auto entry = [table](Vec<double> a) {
      return lookup(load(table), load(table + 8), (bits(a) - std::bit_cast<std::uint64_t>(0x1p15)) >> 55);
    };
    return {entry(a.first), entry(a.second)};
  }

  static void finish(V x, Doubles r, V::Bits quarters, V& sine, V& cosine) {
    const Doubles z = r * r;
    const Doubles c = polynomial(z, 0x1.ffffffff97c47p-1, -0x1.ffffffbdee95ep-2, 0x1.55553a875b0c5p-5,
                                 -0x1.6c078624df59ap-10, 0x1.9906ffd58bf6dp-16);
    const Doubles s =
        fma(polynomial(z, -0x1.bd0e1aa962554p-29, -0x1.55553f43c228bp-3, 0x1.110605167be08p-7, -0x1.98fb9c157ff94p-13),
            r, r);
    place(x, quarters, toSingle(s), toSingle(c), sine, cosine);
  }
  static void finish(V x, V r, V::Bits quarters, V& sine, V& cosine) {
    const V z = r * r;
    const V s = fma(polynomial(z, -0x1.bd0e1ap-29f, -0x1.55554p-3f, 0x1.110606p-7f, -0x1.98fb9cp-13f), r, r);
    const V c = polynomial(z, 1.0f, -0x1.ffff96p-2f, 0x1.553ba6p-5f, -0x1.63f9d6p-10f);
    place(x, quarters, s, c, sine, cosine);
  }
  static void place(V x, V::Bits quarters, V s, V c, V& sine, V& cosine) {
    const Mask odd = (quarters & 1) == 1;
    sine = select(odd, c, s) ^ signOf(x ^ V(quarters << 30));
    cosine = select(odd, s, c) ^ signOf(V((quarters + 1) << 30));
  }
};
}  // namespace
}  // namespace vm

EXPORT_TWO_RESULTS(s, SinCos, Z0LAynn, vm::SinCos<vm::LA>)
EXPORT_TWO_RESULTS(s, SinCos, Z0HAynn, vm::SinCos<vm::HA>)
EXPORT_TWO_RESULTS(s, SinCos, Z0EPnnn, vm::SinCos<vm::LA>)

// erf x, single precision: x p(x^2), beyond a limit ±1. For HA p has degree 16, and all steps are taken in doubles. The
// others square their polynomial: of degree 12 in doubles for LA, of degree 5 in singles for EP.
// Worst errors found: HA 0.550 ulp at 0x1.c56ebap-66, LA 2.46 at 0x1.f1573cp+0, EP 2^-12.6; next to the limits, where
// ±1 comes early, HA 1.0, LA 4.0, EP 2^-12.
#include "simd/polynomial.hpp"
#include "vm/frame/exports.hpp"

namespace vm {
namespace {
template <Accuracy A>
struct Erf : Unary<float, "vsErf"> {
  static constexpr int vectors = 2, stridedVectors = 2;

  template <Compare C>
  V apply(V x) const {
    constexpr float one = A == HA ? 0x1.d604fep3f : A == LA ? 0x1.ab18b4p3f : 0x1.ae9cccp2f;  // squares with ±1
    const V square = x * x;
    return select(lessEqual<C>(V(one), square), signOf(x) | V(1.0f), inside(x, square));
  }

 private:
  static V inside(V x, V square) {
    if constexpr (A == EP) {
      const V root = polynomial(square, 0x1.0fea4ep0f, -0x1.68e31ap-3f, 0x1.2ebffep-5f, -0x1.5f1abap-8f,
                                0x1.e00e04p-12f, -0x1.1e31fp-16f);
      return root * root * x;
    }
    const Doubles wide(x), z = wide * wide;
    if constexpr (A == HA)
      return toSingle(wide * polynomial(z, 0x1.20dd74f5bc259p0, -0x1.81273ea9280efp-2, 0x1.ce2e5d8c9e959p-4,
                                        -0x1.b8254cec9607ap-6, 0x1.5633728782213p-8, -0x1.bf24742ac5608p-11,
                                        0x1.f51077325b817p-14, -0x1.e683ac21ba632p-17, 0x1.98f32f5cc465ap-20,
                                        -0x1.26046742b0352p-23, 0x1.61e396f7c7e2bp-27, -0x1.5a63b2335f935p-31,
                                        0x1.09fc73009abb4p-35, -0x1.31e5d8f72439cp-40, 0x1.ec4f20cd1a8a2p-46,
                                        -0x1.ec22b47d823a1p-52, 0x1.ca6f11938c219p-59));
    const Doubles root =
        polynomial(z, 0x1.0fefbd933b903p0, -0x1.6a948101e6367p-3, 0x1.3a334ce602c6bp-5, -0x1.99309ea0c81dcp-8,
                   0x1.76df64a40e392p-11, -0x1.a5216b9508edep-15, 0x1.5794b95c8e8ap-21, 0x1.4b6c0b485f30fp-22,
                   -0x1.5806ce17f0523p-25, 0x1.715640470db47p-29, -0x1.dcb2653d80f03p-34, 0x1.5eadfc762d3ebp-39,
                   -0x1.c668a2871f0f1p-46);
    return toSingle(root * root) * x;
  }
};
}  // namespace
}  // namespace vm

EXPORT_UNARY(s, Erf, Z0LAynn, vm::Erf<vm::LA>)
EXPORT_UNARY(s, Erf, Z0HAynn, vm::Erf<vm::HA>)
EXPORT_UNARY(s, Erf, Z0EPnnn, vm::Erf<vm::EP>)

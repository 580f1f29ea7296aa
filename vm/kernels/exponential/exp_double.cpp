// e^x, double precision. x = k ln 2 + r with k a multiple of 1/8 and 0 <= r < ln2 / 8. 2^k comes from a table of eight
// values in a register and the scale instruction, e^r - 1 from a polynomial of degree 7, for EP of degree 4.
// Worst errors found: HA 0.757 ulp at -0x1.4900c6c2223f5p-22, LA 1.119 at -0x1.e8f2158a72d6ap-1, EP 2^-32.6.
#include "vm/frame/exports.hpp"
#include "vm/numerics/exponential.hpp"

namespace vm {
namespace {
constexpr double ordinary = 0x1.61da04cbafe44p9;  // 1021 ln 2: smaller |x| give normal results without further care
constexpr ExponentialRange<double> range = {
    .largest = 0x1.62e42fefa39efp9, .normal = -0x1.6232bdd7abcd2p9, .smallest = -0x1.74910d52d3051p9};

template <Accuracy A>
struct Exp : Unary<double, "vdExp"> {
  static constexpr int vectors = 4, stridedVectors = A == HA ? 4 : 2;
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
  int special(double x, double& y) const {
    return range.finish(x, y, [](double x) { return exponential(x).value(); });
  }
};
}  // namespace
}  // namespace vm

EXPORT_UNARY(d, Exp, Z0LAynn, vm::Exp<vm::LA>)
EXPORT_UNARY(d, Exp, Z0HAynn, vm::Exp<vm::HA>)
EXPORT_UNARY(d, Exp, Z0EPnnn, vm::Exp<vm::EP>)

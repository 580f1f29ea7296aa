// The inverse error function, double precision. EP: with y = 1 - |x|, erfinv(x) = x g(y), where g is one cubic for each
// sixteenth of a binade of y. Its relative error is at most 7.3e-9.
#include <limits>

#include "inverse_error.inc"
#include "simd/polynomial.hpp"
#include "simd/rows.hpp"
#include "vm/frame/exports.hpp"

namespace vm {
namespace {
struct ErfInv : Unary<double, "vdErfInv"> {
  static constexpr int vectors = 2, stridedVectors = 4;

  template <Compare C>
  Mask core(V x, V& r) const {
    constexpr double belowOne = 0x1.fffffffffffffp-1;
    constexpr int dropped = 48;  // bits of y that don't choose the cubic
    constexpr std::uint64_t first = std::bit_cast<std::uint64_t>(0x1p-53) >> dropped, half = 1ull << (dropped - 1);

    const V size = abs(x), y = 1.0 - min(size, belowOne);
    const auto interval = bits(y) >> dropped;
    const V middle(interval << dropped | half);
    const auto [c0, c1, c2, c3] = rows(inverseErrorRows, interval - first);
    r = polynomial(y - middle, c0, c1, c2, c3) * x;
    return lessEqual<C>(V(1.0), size);
  }

  int special(double x, double& r) const {
    if (std::abs(x) == 1) {
      r = x / 0.0;
      return TupStatusSingularity;
    }
    r = std::numeric_limits<double>::quiet_NaN();
    return TupStatusDomain;
  }
};
}  // namespace
}  // namespace vm

EXPORT_UNARY(d, ErfInv, Z0EPnnn, vm::ErfInv)

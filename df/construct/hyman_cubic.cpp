// Hyman cubics: the slopes of Bessel's, flattened until they keep the data's monotony. They are 0 at extrema and at
// most three times the slope of either cell beside them.
#include "df/construct/local_cubic.hpp"
#include "df/construct/parabola.hpp"

namespace {

struct Hyman {
  static constexpr df::CubicRules rules = {.nodes = 4};
  static constexpr std::int64_t edge = 1;

  template <class T>
  simd::Vec<T> slopes(df::CellRun<T> run, std::int64_t i, int k) const {
    using Vec = simd::Vec<T>;
    const Vec left = run.slope(i - 1), right = run.slope(i), zero = T{0};
    const Vec slope = select(lessEqual<simd::Compare::Quiet>(left * right, zero), zero, df::parabolaSlopes(run, i, k));
    // In this order a NaN stays one.
    return min(Vec(T{3}) * min(abs(left), abs(right)), abs(slope)) | signOf(slope);
  }
  template <class T>
  T joint(const df::EndCells<T>& end, const df::EndCells<T>& other, const T*) const {
    return df::parabolaSlope(end, other);
  }
};

template <class T>
int construct(const DFTask1D<T>& task, std::int64_t, const ThreadingServices* threading) {
  return df::buildLocalCubics(task, threading, Hyman());
}

}  // namespace

DF_CONSTRUCTION(HymanCubic, construct)

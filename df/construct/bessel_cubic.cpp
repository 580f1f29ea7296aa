// Bessel cubics: at each node the slope of the parabola through it and its neighbours.
#include "df/construct/local_cubic.hpp"
#include "df/construct/parabola.hpp"

namespace {

struct Bessel {
  static constexpr df::CubicRules rules = {.nodes = 4};
  static constexpr std::int64_t edge = 1;

  template <class T>
  simd::Vec<T> slopes(df::CellRun<T> run, std::int64_t i, int k) const {
    return df::parabolaSlopes(run, i, k);
  }
  template <class T>
  T joint(const df::EndCells<T>& end, const df::EndCells<T>& other, const T*) const {
    return df::parabolaSlope(end, other);
  }
};

template <class T>
int construct(const DFTask1D<T>& task, std::int64_t, const ThreadingServices* threading) {
  return df::buildLocalCubics(task, threading, Bessel());
}

}  // namespace

DF_CONSTRUCTION(BesselCubic, construct)

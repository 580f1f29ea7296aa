#pragma once

#include "df/construct/cell_run.hpp"
#include "df/construct/cubic.hpp"

/// The slope at a node of the parabola through it and its two neighbours.
namespace df {

template <class T>
simd::Vec<T> parabolaSlopes(CellRun<T> run, std::int64_t i, int k) {
  using Vec = simd::Vec<T>;
  if (run.even) return (run.value(i + 1, k) - run.value(i - 1, k)) * (run.inverseWidth(i) * Vec(T{0.5}));
  return fma(run.width(i - 1), run.slope(i), run.width(i) * run.slope(i - 1)) /
         (run.node(i + 1, k) - run.node(i - 1, k));
}

/// The same where the two ends of a periodic function meet.
template <class T>
T parabolaSlope(const EndCells<T>& end, const EndCells<T>& other) {
  if (end.uniform) {
    const T inward = end.value[1] + other.value[0] - (end.value[0] + other.value[1]);
    return end.inverseStep * T{0.5} * (inward * -end.outward);
  }
  const T rise = (other.value[0] - other.value[1]) * other.outward;
  return std::fma(other.width[0], end.slope[0], end.width[0] * rise / other.width[0]) / (end.width[0] + other.width[0]);
}

}  // namespace df

#pragma once

#include <cmath>
#include <cstdint>

#include "df/construct/cells.hpp"

/// What constructions of cubic splines share: their conditions, and what these say about the slopes at the ends.
namespace df {

/// What holds at an end of a cubic spline besides the function's value. An open end continues what its neighbours do.
enum class End { NotAKnot, Free, FirstDerivative, SecondDerivative, Periodic, Open };
struct Ends {
  End left, right;
};

/// The ends that a boundary condition stands for; false when it stands for none.
inline bool readEnds(std::int64_t conditionType, Ends& ends) {
  switch (conditionType) {
    case 0:
      ends = {End::Open, End::Open};
      return true;
    case DfBoundaryNotAKnot:
      ends = {End::NotAKnot, End::NotAKnot};
      return true;
    case DfBoundaryFree:
      ends = {End::Free, End::Free};
      return true;
    case DfBoundaryLeftFirstDerivative + DfBoundaryRightFirstDerivative:
      ends = {End::FirstDerivative, End::FirstDerivative};
      return true;
    case DfBoundaryLeftFirstDerivative + DfBoundaryRightSecondDerivative:
      ends = {End::FirstDerivative, End::SecondDerivative};
      return true;
    case DfBoundaryLeftSecondDerivative + DfBoundaryRightFirstDerivative:
      ends = {End::SecondDerivative, End::FirstDerivative};
      return true;
    case DfBoundaryLeftSecondDerivative + DfBoundaryRightSecondDerivative:
      ends = {End::SecondDerivative, End::SecondDerivative};
      return true;
    case DfBoundaryPeriodic:
      ends = {End::Periodic, End::Periodic};
      return true;
    default:
      return false;
  }
}

/// What a kind of cubic splines wants of a task.
struct CubicRules {
  std::int64_t nodes;              // at least
  bool openEnds = false;           // are allowed
  bool derivatives = false;        // at the inner nodes, from the caller
  bool periodicValue = false;      // a periodic end reads the first boundary condition
  std::int64_t nodesThatMeet = 0;  // from so many on, a periodic function must end with the value that it begins with
};

/// Whether a spline of this kind can be built from a task, and its ends.
template <class T>
DfStatus checkCubic(const DFTask1D<T>& task, const CubicRules& rules, Ends& ends) {
  if (task.nx < rules.nodes) return DfStatusBadNodeCount;
  if (!isLayoutHint(task.yHint)) return DfStatusBadValueHint;
  if (!readEnds(task.bcType, ends) || (ends.left == End::Open && !rules.openEnds)) return DfStatusBadBoundaryCondType;
  const bool periodic = ends.left == End::Periodic;
  const bool derivatives = ends.left == End::FirstDerivative || ends.left == End::SecondDerivative;
  // Tasks of two spline types name a value for periodic ends even where no one reads it.
  const bool named = task.splineType == 0 || task.splineType == 3;
  const bool needsValues = derivatives || (periodic && (rules.periodicValue || named));
  if (needsValues && task.bc == nullptr) return DfStatusNullBoundaryCond;
  if (rules.derivatives && task.ic == nullptr) return DfStatusBadInternalCond;
  if (const DfStatus status = task.checkArrays(); status != DfStatusOk) return status;
  return periodic && task.nx >= rules.nodesThatMeet && !endsMeet(task) ? DfStatusPeriodicMismatch : DfStatusOk;
}

/// The cells at one end as a function sees them, up to three, counted from the end.
template <class T>
struct EndCells {
  T outward;  // -1 at the left end, 1 at the right one
  bool uniform;
  T inverseStep;     // of an even partition
  T width[3], both;  // of the first two cells
  T value[3], slope[3];

  EndCells(const Grid<T>& grid, Values<T> y, bool right)
      : outward(right ? 1 : -1), uniform(grid.uniform), inverseStep(uniform ? 1 / grid.h : 0) {
    const std::int64_t cells = grid.nx - 1;
    for (std::int64_t i = 0; i < std::min<std::int64_t>(cells, 3); ++i) {
      const std::int64_t cell = right ? cells - 1 - i : i;
      const T rise = y[cell + 1] - y[cell];
      width[i] = uniform ? grid.h : grid.x[cell + 1] - grid.x[cell];
      slope[i] = uniform ? rise * inverseStep : rise / width[i];
    }
    for (std::int64_t i = 0; i < std::min<std::int64_t>(grid.nx, 3); ++i) value[i] = y[right ? cells - i : i];
    if (cells < 2) return;
    const std::int64_t first = right ? cells - 2 : 0;
    both = uniform ? 2 * grid.h : grid.x[first + 2] - grid.x[first];
  }

  /// The slope at the end node that a condition asks for when the one at the next node is `inner`. Callers rely on the
  /// last bits, so each operation has its place.
  T endSlope(End end, const T* conditions, T inner) const {
    const T half = inner * T{-0.5}, quarter = outward * T{0.25};
    switch (end) {
      case End::NotAKnot: {  // the third derivative doesn't jump at the next node
        if (uniform) {
          const T rise = std::fma(value[0], T{-5}, std::fma(value[1], T{4}, value[2]));
          return std::fma(rise, -outward * (inverseStep * T{0.5}), -(inner + inner));
        }
        const T weight = std::fma(both, T{2}, width[0]) * width[1];
        const T sum = std::fma(weight, slope[0], width[0] * width[0] * slope[1]);
        return std::fma(-both, inner, sum / both) / width[1];
      }
      case End::Free:
        return std::fma(slope[0], T{1.5}, half);
      case End::SecondDerivative: {
        const T second = conditions[outward > 0];
        const T bend = uniform ? second * quarter / inverseStep : width[0] * quarter * second;
        return uniform && outward < 0 ? std::fma(slope[0], T{1.5}, half) + bend
                                      : std::fma(slope[0], T{1.5}, bend) + half;
      }
      case End::Open:
        return std::fma(-slope[0], T{3}, slope[1]) * T{-0.5};
      default:
        return conditions[outward > 0];
    }
  }

  /// How much of the next node's slope endSlope takes off.
  T innerWeight(End end) const {
    if (end == End::NotAKnot) return uniform ? 2 : both / width[1];
    return end == End::FirstDerivative ? 0 : T{0.5};
  }
};

}  // namespace df

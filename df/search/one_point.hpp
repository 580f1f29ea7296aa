#pragma once

#include <algorithm>
#include <cstdint>

#include "df/search/rules.hpp"

namespace df {

/// The cell of a single point, as every rule has it. No branch depends on where in the partition the point is:
/// Nodes::notAbove, which starts from a guess, takes twice as long for random points.
template <class T>
[[gnu::always_inline]] inline std::int64_t cellOfPoint(const DFTask1D<T>& task, const Grid<T>& grid, T t) {
  if (grid.uniform) return UniformSearch<T>(task.nx, task.x, 1 / grid.h)(t);
  const Nodes<T> nodes(task.nx, task.x);
  if (t >= nodes.last) return task.nx - (t == nodes.last);
  if (t < task.x[0]) return 0;
  std::int64_t lo = 0, length = task.nx;
  if (task.binTable != nullptr) {
    const std::int64_t* const pair = task.binTable + 2 * binOf(t, task.x[0], task.binScale, task.binCount);
    lo = pair[0];
    length = pair[1] - pair[0];
  }
  // x[lo] isn't above t, so that a window behind it settles the rest.
  while (length > nodes.window + 1) {
    const std::int64_t half = length / 2;
    lo += task.x[lo + half] <= t ? half : 0;
    length -= half;
  }
  const std::int64_t start = std::min(lo + 1, nodes.lastWindow);
  return start + nodes.countInWindow(start, t);
}

/// The same for a point that may share its cell with another one.
template <class T>
std::int64_t cellOfPoint(const DFTask1D<T>& task, const Grid<T>& grid, T t, std::int64_t likely) {
  const bool given = !grid.uniform && likely > 0 && likely < task.nx;
  return given && task.x[likely - 1] <= t && t < task.x[likely] ? likely : cellOfPoint(task, grid, t);
}

}  // namespace df

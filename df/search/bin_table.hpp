#pragma once

#include <cstdint>

#include "df/task.hpp"

namespace df {

/// The bins of a task's nodes. The partition is cut into B equal bins; pair p of the table holds two nodes lo and hi
/// such that x[lo] <= t < x[hi] for every point t of bin p, so that only the nodes between them need comparing. Pair B
/// is for points that rounding lifts out of the last bin.

/// The bin of a value, truncated, and kept inside 0 ... bins whatever the value and the scale are.
template <class T>
std::int64_t binOf(T value, T first, T scale, std::int64_t bins) {
  const T position = (value - first) * scale, last = static_cast<T>(bins);
  const T reached = position > 0 ? position : 0;
  return static_cast<std::int64_t>(reached < last ? reached : last);
}

/// Replaces the task's table by one for its present nodes; without memory it is left with none.
template <class T>
DfStatus buildBinTable(DFTask1D<T>& task);

/// Without a table every point is looked for among all nodes.
template <class T>
void dropBinTable(DFTask1D<T>& task);

}  // namespace df

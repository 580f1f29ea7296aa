#pragma once

#include <cstdint>

#include "df/exports.hpp"
#include "df/points.hpp"

namespace df {

/// How a call's cells are found. The search hint is looked at only when nothing else decides: element 1 is 1 when most
/// points lie in the cell that element 4 names, else 0.
template <class T>
DfStatus chooseSearch(const DFTask1D<T>& task, std::int64_t pointHint, const T* searchHint, bool userSearch,
                      DFSearchMethod& method) {
  using enum DFSearchMethod;
  const bool uniform = task.xHint == uniformBit;
  if (userSearch) {
    method = uniform ? UniUserDef : UserDef;
  } else if (task.xHint == 2) {
    method = QuasiUniform;
  } else if (uniform) {
    method = Uniform;
  } else if (pointHint == sortedPoints) {
    method = Sorted;
  } else if (searchHint == nullptr || searchHint[1] == 0) {
    method = Hybrid;
  } else {
    const bool valid = searchHint[1] == 1 && searchHint[4] >= 0 && searchHint[4] <= static_cast<T>(task.nx);
    if (!valid) return DfStatusBadSearchHint;
    method = Peak;
  }
  return DfStatusOk;
}

/// The last argument of the search kernels.
template <class T>
T searchParameter(const DFTask1D<T>& task, DFSearchMethod method, const T* searchHint) {
  using enum DFSearchMethod;
  switch (method) {
    case Uniform:
    case UniUserDef:
      return 1 / task.grid().h;
    case QuasiUniform:
      return static_cast<T>(task.nx - 1) / (task.x[task.nx - 1] - task.x[0]);
    case Peak:
      return searchHint[4];
    default:
      return task.binScale;
  }
}

}  // namespace df

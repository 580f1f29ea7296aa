#pragma once

#include <algorithm>

#include "platform/memory.hpp"
#include "vs/ss/task.hpp"

/// How every estimate reads the data of a task. What a task must have is each entry's own matter.
namespace ss {

inline bool isStorage(std::int64_t word) { return (word & (SSStorageRows | SSStorageColumns)) != 0; }

/// What every estimate needs.
inline int missingData(const SSTask& task) {
  return !task.dimension          ? SSStatusBadDimension
         : !task.observationCount ? SSStatusBadObservationCount
         : !task.observations     ? SSStatusNoObservations
                                  : 0;
}

/// p variables, n observations. By rows, variable j of observation i is x[j * n + i]; by columns, x[i * p + j].
template <class T>
struct Observations {
  const T* x;
  const T* weights;  // null: all 1
  std::int64_t n, p;
  bool rows;

  static Observations of(const SSTask& task) {
    const std::int64_t p = task.integer(task.dimension);
    return {.x = task.observations,
            .weights = task.weights,
            .n = task.integer(task.observationCount),
            .p = p,
            .rows = p == 1 || (task.integer(task.observationStorage) & SSStorageRows) != 0};
  }

  /// Copies a variable.
  void copy(std::int64_t variable, T* to) const { copy(&variable, 1, to); }
  /// Copies some variables, one behind the other. By columns several take hardly longer than one.
  void copy(const std::int64_t* variables, int count, T* to) const {
    if (rows)
      for (int v = 0; v < count; ++v) std::copy_n(x + variables[v] * n, n, to + v * n);
    else
      for (std::int64_t i = 0; i < n; ++i)
        for (int v = 0; v < count; ++v) to[v * n + i] = x[i * p + variables[v]];
  }
};

/// The numbers of the variables that the caller wants estimates of, ascending. `variables` is null where memory ended.
struct Selection {
  core::Block<std::int64_t> variables;
  std::int64_t count = 0;

  static Selection of(const SSTask& task) {
    const std::int64_t p = task.integer(task.dimension);
    Selection selection{core::allocate<std::int64_t>(p)};
    for (std::int64_t j = 0; j < p && selection.variables; ++j)
      if (task.selects(j)) selection.variables[selection.count++] = j;
    return selection;
  }
};

}  // namespace ss

#pragma once

#include <algorithm>

#include "df/integrate/integration.hpp"
#include "df/points.hpp"

namespace df {

/// Integrates all functions; DFIntegratorWithCallBacks says more. Each interval is cut at the ends of the partition,
/// and a part that has a call-back is the caller's. The cuts of an even partition are the caller's ends, too.
template <class T, class Integrator>
int integrateWithCallBacks(const Integration<T>& task, const Integrator& own, const UserIntegral<T> (&byRegion)[3],
                           std::int64_t functions, T* rows) {
  const std::int64_t nx = task.nodes.nx;
  const T first = task.nodes.first(), last = task.nodes.last();
  std::fill_n(rows, functions, T{0});
  int status = DfStatusOk;
  const auto& [count, lower, lowerCells, upper, upperCells] = task.pairs;
  for (std::int64_t i = 0; i < count; ++i) {
    const bool ascending = lower[i] <= upper[i];
    const T a = ascending ? lower[i] : upper[i], b = ascending ? upper[i] : lower[i];
    const std::int64_t aCell = ascending ? lowerCells[i] : upperCells[i],
                       bCell = ascending ? upperCells[i] : lowerCells[i];
    T* const sums = rows + (i + 1) * functions;
    std::fill_n(sums, functions, T{0});

    /// Adds a part of the interval to the sums. False: the call-back wants to end the work.
    const auto add = [&](Region region, std::int64_t fromCell, T from, std::int64_t toCell, T to, const auto& part) {
      const UserIntegral<T>& user = byRegion[region];
      if (user.call == nullptr) {
        for (std::int64_t j = 0; j < functions; ++j) sums[j] = static_cast<T>(sums[j] + part(j, from, to));
        return true;
      }
      std::int64_t intervals = 1;
      status = user.call(&intervals, &fromCell, &from, &toCell, &to, rows, user.params, nullptr);
      if (status < 0) return false;
      for (std::int64_t j = 0; j < functions; ++j) sums[j] += rows[j];
      return true;
    };
    const auto left = [&](std::int64_t j, T from, T to) { return own.left(j, from, to); };
    const auto right = [&](std::int64_t j, T from, T to) { return own.right(j, from, to); };
    const auto inside = [&](std::int64_t j, T from, T to) { return own.inside(j, aCell, from, bCell, to); };
    // The search among even nodes may count a limit next to the end as beyond it: the limits themselves decide.
    if (a < first && !add(Left, 0, a, 0, std::min(b, first), left)) return status;
    if (b > last && !add(Right, nx, std::max(a, last), nx, b, right)) return status;
    // An interval with a NaN for a limit reaches inside, so that its integral is a NaN, too.
    const bool outside = a <= b && (b < first || a > last);
    if (!outside && !add(Inside, aCell, std::max(a, first), bCell, std::min(b, last), inside)) return status;
    for (std::int64_t j = 0; j < functions; ++j) sums[j] *= ascending ? 1 : -1;
  }
  return status;
}

}  // namespace df

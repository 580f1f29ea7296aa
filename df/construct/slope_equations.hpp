#pragma once

#include <atomic>

#include "df/construct/cells.hpp"
#include "df/construct/tridiagonal.hpp"
#include "platform/memory.hpp"

namespace df {

/// Tridiagonal equations for the slopes of splines at their nodes. All functions share the matrix, which is factored
/// once, and bring right-hand sides of their own.
template <class T>
class SlopeEquations {
 public:
  /// At least so much room stands behind the last slope of a function.
  static constexpr std::int64_t spare = simd::Vec<T>::count;

  /// For `count` slopes; without memory it converts to false.
  explicit SlopeEquations(std::int64_t count) : memory_(core::allocate<T>(3 * count)), count_(count) {}
  explicit operator bool() const { return memory_ != nullptr; }

  T* lower() const { return memory_.get(); }  // its first element belongs to the second row
  T* diagonal() const { return lower() + count_; }
  T* upper() const { return diagonal() + count_; }

  DfStatus factor(std::int64_t rows) {
    rows_ = rows;
    return Tridiagonal<T>::factor(rows, lower(), diagonal(), upper());
  }
  DfStatus solve(T* right, std::int64_t functions, std::int64_t distance) const {
    return Tridiagonal<T>::solve(rows_, functions, lower(), diagonal(), upper(), right, distance);
  }

  /// One array for each function of a group, `distance` apart.
  struct Arrays {
    T* first;
    std::int64_t firstFunction, distance;
    T* operator[](std::int64_t j) const { return first + (j - firstFunction) * distance; }
  };

  /// For all cells and some functions at a time: state(block, right) writes the right-hand side of each, and
  /// build(block, slopes) gets the solutions. Without thread services, this thread does all.
  template <class State, class Build>
  DfStatus solveAll(std::int64_t functions, const ThreadingServices* threading, const State& state,
                    const Build& build) const {
    // The solver takes eight functions together in little more time than one; but threads shouldn't go without any.
    constexpr std::int64_t together = 8, worthThreads = 10'000;
    const bool share = threading != nullptr && functions > 1 && functions * rows_ > worthThreads;
    const std::int64_t usable = share ? threading->maxThreads() : 1;
    const std::int64_t size = functions <= usable ? 1 : std::min(together, functions);
    const std::int64_t groups = (functions + size - 1) / size, threads = std::min(usable, groups);
    // Right-hand sides whole pages apart would push each other out of the cache.
    constexpr std::int64_t line = 64 / sizeof(T);
    const std::int64_t distance = ((rows_ + 1 + spare + line - 1) / line | 1) * line;
    const core::Block<T> rightSides = core::allocate<T>(threads * size * distance);
    if (!rightSides) return DfStatusNoMemory;

    std::atomic<DfStatus> status = DfStatusOk;
    core::runTasks(threading, groups, threads, [&](std::int64_t group, std::int64_t thread) {
      const std::int64_t first = group * size, last = std::min(first + size, functions);
      const Arrays arrays = {rightSides.get() + thread * size * distance, first, distance};
      const Block block = {0, count_ - 1, first, last};
      state(block, arrays);
      if (solve(arrays.first, last - first, distance) == DfStatusOk)
        build(block, arrays);
      else
        status = DfStatusSolverFailed;
    });
    return status;
  }

 private:
  core::Block<T> memory_;
  std::int64_t count_, rows_ = 0;
};

}  // namespace df

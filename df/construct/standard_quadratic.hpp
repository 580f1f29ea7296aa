#pragma once

#include "df/construct/cell_run.hpp"

namespace df {

/// Quadratic splines with a piece for each cell. The caller gives their value in the middle of the first cell; from
/// there on, the slope at each node leads to the middle of the next cell. Nothing on the way dampens an error.
template <class T>
class StandardQuadraticSpline {
 public:
  explicit StandardQuadraticSpline(const DFTask1D<T>& task)
      : grid_(task.grid()), y_(task.values()), pieces_(task.coeffPtrs), firstMiddle_(task.bc[0]) {}

  void build() const {
    for (std::int64_t first = 0; first < y_.functions; first += taskFunctions) {
      T middles[taskFunctions];  // of the last cells so far
      std::fill_n(middles, taskFunctions, firstMiddle_);
      const Block block = {0, grid_.nx - 1, first, std::min(first + taskFunctions, y_.functions)};
      inRuns(block, grid_, y_, true,
             [&](Run run, std::int64_t j) { buildRun(run, middles[j - first], pieces_[j] + 3 * run.cell); });
    }
  }

 private:
  using Run = CellRun<T>;
  using Vec = simd::Vec<T>;

  void buildRun(Run run, T& middle, T* pieces) const {
    // The middle of a cell is mean - ratio * the one before.
    alignas(64) T mean[Run::longest + Vec::count], ratio[Run::longest + Vec::count];
    const std::int64_t from = run.cell == 0 ? 1 : 0, count = run.count;
    inVectors<T>(count - from, [&](std::int64_t done, int k) {
      const std::int64_t i = from + done;
      const Vec growth = run.even ? Vec(T{1}) : run.width(i) / run.width(i - 1),
                threefold = run.value(i, k) * Vec(T{3});
      simd::store(ratio + i, growth);
      simd::store(mean + i,
                  fma(run.value(i - 1, k) + threefold, growth, threefold + run.value(i + 1, k)) * Vec(T{0.25}));
    });
    if (from == 1) mean[0] = middle;
    for (std::int64_t i = from; i < count; ++i) mean[i] = middle = std::fma(-ratio[i], middle, mean[i]);

    const T halfStep = (grid_.x[1] - grid_.x[0]) * T{0.5} * (1 / static_cast<T>(grid_.nx - 1));  // of an even partition
    const Vec inverse = 1 / halfStep, inverseSquare = 1 / (halfStep * halfStep);
    inVectors<T>(count, [&](std::int64_t i, int k) {
      const Vec left = run.value(i, k), m = simd::load(mean + i);
      const Vec half = run.even ? Vec(halfStep) : run.width(i) * Vec(T{0.5}), square = half * half;
      const Vec bend = (left - (m + m) + run.value(i + 1, k)) * Vec(T{0.5});
      const Vec c2 = run.even ? bend * inverseSquare : bend / square, rise = m + fnms(c2, square, left);
      storePieces(pieces + 3 * i, k, left, run.even ? rise * inverse : (rise + rise) / run.width(i), c2);
    });
  }

  Grid<T> grid_;
  ValueView<T> y_;
  T* const* pieces_;
  T firstMiddle_;
};

}  // namespace df

#pragma once

#include "df/construct/cells.hpp"

namespace df {

/// A run of neighbouring cells and what a function does there. It also knows up to two cells on each side. Cells and
/// nodes are counted from its start. Runs are small and go by value: what is written can't change a copy, so that loops
/// keep it in registers.
template <class T>
struct CellRun {
  using Vec = simd::Vec<T>;
  static constexpr std::int64_t longest = 256;  // what is kept of the cells stays in the first cache

  std::int64_t cell, count;
  bool even;
  const T *widths, *inverseWidths, *slopes;
  const T *nodes, *values;  // the caller's, if there are nodes; nothing behind the last one is read

  // Neighbouring cells and nodes, from the i-th on.
  Vec width(std::int64_t i) const { return simd::load(widths + i); }
  Vec inverseWidth(std::int64_t i) const { return simd::load(inverseWidths + i); }
  Vec slope(std::int64_t i) const { return simd::load(slopes + i); }
  Vec node(std::int64_t i, int k) const { return loadCells(nodes + i, k); }
  Vec value(std::int64_t i, int k) const { return loadCells(values + i, k); }

  /// Writes the cubics of the cells from `from` to before `to`, whose nodes have the slopes d. The second coefficient
  /// is a quotient if `divide`, else a product with one over the width.
  void writeCubics(T* pieces, const T* d, std::int64_t from, std::int64_t to, bool divide) const {
    inVectors<T>(to - from, [=, run = *this](std::int64_t done, int k) {
      const std::int64_t i = from + done;
      const Vec left = simd::load(d + i), right = simd::load(d + i + 1), slope = run.slope(i);
      const Vec inverse = run.inverseWidth(i), bend = fms(Vec(T{3}), slope, right) - (left + left);
      storePieces(pieces + 4 * (run.cell + i), k, run.value(i, k), left, divide ? bend / run.width(i) : bend * inverse,
                  (right + left - (slope + slope)) * (inverse * inverse));
    });
  }
};

/// Calls build(run, j) for each function of a block in each run of its cells. Slopes are quotients if `divide`, else
/// products with one over the width.
template <class T, class Build>
void inRuns(const Block& block, Grid<T> grid, const ValueView<T>& y, bool divide, const Build& build) {
  using Run = CellRun<T>;
  using Vec = simd::Vec<T>;
  constexpr std::int64_t margin = Vec::count, room = margin + Run::longest + 2 * Vec::count;
  alignas(64) T widths[room], inverseWidths[room], slopes[room];
  const T inverseStep = grid.uniform ? 1 / grid.h : 0;
  for (std::int64_t cell = block.cell; cell < block.endCell; cell += Run::longest) {
    const std::int64_t count = std::min(Run::longest, block.endCell - cell);
    const std::int64_t before = std::min<std::int64_t>(cell, 2), end = std::min(count + 2, grid.nx - 1 - cell);
    const auto inKnownCells = [=](const auto& f) {
      if (before > 0) f(-before, static_cast<int>(before));
      inVectors<T>(end, f);
    };
    Run run = {cell,          count,  grid.uniform, widths + margin, inverseWidths + margin, slopes + margin,
               grid.x + cell, nullptr};
    inKnownCells([&, run](std::int64_t i, int k) {
      const Vec width = grid.uniform ? Vec(grid.h) : run.node(i + 1, k) - run.node(i, k);
      simd::store(widths + margin + i, width);
      simd::store(inverseWidths + margin + i, grid.uniform ? Vec(inverseStep) : Vec(T{1}) / width);
    });
    forFunctions<Run::longest>(
        y, block.function, block.endFunction, cell - before, before + end + 1, [&](std::int64_t j, const T* values) {
          run.values = values + before;
          inKnownCells([&slopes, run, divide](std::int64_t i, int k) {
            const Vec rise = run.value(i + 1, k) - run.value(i, k);
            simd::store(slopes + margin + i, divide ? rise / run.width(i) : rise * run.inverseWidth(i));
          });
          build(run, j);
        });
  }
}

}  // namespace df

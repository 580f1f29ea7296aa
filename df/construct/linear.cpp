// Linear splines: each piece is the value at its left node and the slope across the cell.
#include "df/construct/cells.hpp"

namespace {

using std::int64_t;

template <class T>
struct LinearSpline {
  static constexpr int64_t shortValues = 127;  // up to here a plain loop with divisions is fastest

  const T* x;
  int64_t cells;
  df::ValueView<T> y;
  T* const* pieces;
  bool uniform;
  T inverseStep;  // of a uniform partition

  // Of an even partition x gives just the two ends, so x[1] - x[0] is the whole width: 4 cells
  // from 0 to 2 give 4 / 2 = 2. It uses cells and uniform, which must stay declared before it.
  explicit LinearSpline(const DFTask1D<T>& task)
      : x(task.x),
        cells(task.nx - 1),
        y(task.values()),
        pieces(task.coeffPtrs),
        uniform(task.grid().uniform),
        inverseStep(uniform ? static_cast<T>(cells) / (x[1] - x[0]) : 0) {}

  void buildAll(const ThreadingServices* threading) const {
    // The limit counts the nodes of all functions: 4 functions at 31 nodes are 124 values and take
    // the plain loop, at 32 nodes they are 128 and go in blocks.
    if (y.functions * (cells + 1) <= shortValues) return buildShort();
    df::inTasks(cells, y.functions, threading, [this](const df::Block& block) { build(block); });
  }

  void buildShort() const {
    for (int64_t j = 0; j < y.functions; ++j)
      for (int64_t i = 0; i < cells; ++i) {
        const T left = y[j][i], rise = y[j][i + 1] - left;
        pieces[j][2 * i] = left;
        pieces[j][2 * i + 1] = uniform ? rise * inverseStep : rise / (x[i + 1] - x[i]);
      }
  }

  void build(const df::Block& block) const {
    const auto [cell, endCell, first, last] = block;
    const int64_t count = endCell - cell;
    T inverseWidths[df::taskCells];  // the first function's turn finds them
    df::forFunctions<df::taskCells>(y, first, last, cell, count + 1, [&](int64_t j, const T* values) {
      const auto inverseWidth = [&](int64_t i, int k) {
        if (uniform) return simd::Vec<T>(inverseStep);
        // This relies on forFunctions taking the functions in ascending order. Even for the last
        // few cells a whole vector is loaded, which stays inside the array because taskCells is a
        // multiple of the lanes.
        if (j > first) return simd::load(inverseWidths + i);
        const T* const left = x + cell + i;
        const simd::Vec<T> inverse = df::reciprocal(df::loadCells(left + 1, k) - df::loadCells(left, k));
        simd::store(inverseWidths + i, inverse);
        return inverse;
      };
      // With two coefficients a piece, the block from cell 1024 on writes from element 2048 on.
      // Blocks share no element, so tasks need no lock.
      T* const to = pieces[j] + 2 * cell;
      df::inVectors<T>(count, [&](int64_t i, int k) {
        const simd::Vec<T> left = df::loadCells(values + i, k), rise = df::loadCells(values + i + 1, k) - left;
        df::storePieces(to + 2 * i, k, left, rise * inverseWidth(i, k));
      });
    });
  }
};

template <class T>
int construct(const DFTask1D<T>& task, int64_t mode, const ThreadingServices* threading) {
  if (mode != 0) return DfStatusUnsupportedMode;
  if (task.nx < 2) return DfStatusBadNodeCount;
  if (!isLayoutHint(task.yHint)) return DfStatusBadValueHint;
  if (const DfStatus status = task.checkArrays(); status != DfStatusOk) return status;
  // endsMeet reads the values, so it has to come after checkArrays.
  if (task.bcType == DfBoundaryPeriodic && !df::endsMeet(task)) return DfStatusPeriodicMismatch;
  LinearSpline<T>(task).buildAll(threading);
  return DfStatusOk;
}

}  // namespace

DF_CONSTRUCTION(Linear, construct)

#pragma once

#include "df/construct/cell_run.hpp"
#include "df/construct/cubic.hpp"

namespace df {

/// Cubic splines whose slope at a node follows from the values close by, or from the caller. A kind says how:
///   rules                             what it wants of a task
///   edge                              outer cells at each end that aren't built like those inside
///   slopes(run, i, k)                 at k nodes inside, from the i-th node of the run on
///   nextToEnd(end)                    at the last node before an end, where `edge` is 2
///   joint(end, otherEnd, conditions)  at an end of a periodic function
template <class T, class Kind>
class LocalCubicSpline {
 public:
  LocalCubicSpline(const DFTask1D<T>& task, Ends ends, Kind kind)
      : kind_(kind),
        grid_(task.grid()),
        y_(task.values()),
        pieces_(task.coeffPtrs),
        conditions_(task.bc),
        ends_(ends) {}

  void build(const ThreadingServices* threading) const {
    const auto build = [this](const Block& block) {
      inRuns(block, grid_, y_, divide_, [this](Run run, std::int64_t j) { buildRun(run, j); });
    };
    if (small_)
      build({0, cells_, 0, y_.functions});
    else
      inTasks(cells_, y_.functions, threading, build);
  }

 private:
  using Run = CellRun<T>;

  void buildRun(Run run, std::int64_t j) const {
    const std::int64_t count = run.count, end = cells_ - run.cell;
    // The nodes from `from` to `to` and the cells between them are inside.
    const std::int64_t from = std::clamp<std::int64_t>(Kind::edge - run.cell, 0, count);
    const std::int64_t to = std::min(end - Kind::edge, count);
    alignas(64) T d[Run::longest + 2 * simd::Vec<T>::count];
    inVectors<T>(to - from + 1,
                 [&](std::int64_t i, int k) { simd::store(d + from + i, kind_.slopes(run, from + i, k)); });
    if (from > 0) setEnd(j, false, d);
    if (to < count) setEnd(j, true, d + end);

    if (!divide_) return run.writeCubics(pieces_[j], d, 0, count, false);
    run.writeCubics(pieces_[j], d, 0, from, true);
    run.writeCubics(pieces_[j], d, from, to, y_.columns);
    run.writeCubics(pieces_[j], d, std::max(from, to), count, true);
  }

  /// Sets the slope at an end of the partition, and the one before that the kind leaves out.
  void setEnd(std::int64_t j, bool right, T* slope) const {
    const EndCells<T> cells(grid_, y_[j], right);
    T& inner = slope[right ? -1 : 1];
    if constexpr (Kind::edge == 2) inner = kind_.nextToEnd(cells);
    const End end = right ? ends_.right : ends_.left;
    *slope = end == End::Periodic ? kind_.joint(cells, EndCells<T>(grid_, y_[j], !right), conditions_)
                                  : cells.endSlope(end, conditions_, inner);
  }

  Kind kind_;
  Grid<T> grid_;
  ValueView<T> y_;
  T* const* pieces_;
  const T* conditions_;
  Ends ends_;
  std::int64_t cells_ = grid_.nx - 1;
  bool small_ = y_.functions * grid_.nx <= 511;  // not worth threads, and with the same bits everywhere
  bool divide_ = small_ && !grid_.uniform;
};

template <class T, class Kind>
int buildLocalCubics(const DFTask1D<T>& task, const ThreadingServices* threading, Kind kind) {
  Ends ends;
  const DfStatus status = checkCubic(task, Kind::rules, ends);
  if (status == DfStatusOk) LocalCubicSpline<T, Kind>(task, ends, kind).build(threading);
  return status;
}

}  // namespace df

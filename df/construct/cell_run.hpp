#pragma once

#include "df/construct/cells.hpp"

namespace df {

/// A run of neighbouring cells, and what one function after the other does there. It also knows up to two cells on each
/// side. Cells and nodes are counted from its start.
template <class T>
class CellRun {
 public:
  using Vec = simd::Vec<T>;
  static constexpr std::int64_t longest = 512;  // what is kept of the cells stays in the first cache

  /// Slopes across cells are quotients if `divide`, else products with one over the width.
  CellRun(const Grid<T>& grid, std::int64_t cell, std::int64_t count, bool divide)
      : grid_(grid),
        cell_(cell),
        divide_(divide),
        before_(std::min<std::int64_t>(cell, 2)),
        end_(std::min(count + 2, grid.nx - 1 - cell)) {
    const T inverseStep = grid.uniform ? 1 / grid.h : 0;
    inKnownCells([&](std::int64_t i, int k) {
      const T* const node = grid.x + cell + i;
      const Vec width = grid.uniform ? Vec(grid.h) : loadCells(node + 1, k) - loadCells(node, k);
      simd::store(widths_ + margin + i, width);
      simd::store(inverses_ + margin + i, grid.uniform ? Vec(inverseStep) : Vec(T{1}) / width);
    });
  }

  /// Calls build(j) for the functions from `first` to before `last`, whose values and slopes are then at hand.
  template <class Build>
  void forFunctions(const ValueView<T>& y, std::int64_t first, std::int64_t last, const Build& build) {
    const std::int64_t nodes = before_ + end_ + 1;
    df::forFunctions<longest>(y, first, last, cell_ - before_, nodes, [&](std::int64_t j, const T* values) {
      values_ = values + before_;
      inKnownCells([&](std::int64_t i, int k) {
        const Vec rise = value(i + 1, k) - value(i, k);
        simd::store(slopes_ + margin + i, divide_ ? rise / width(i) : rise * inverseWidth(i));
      });
      build(j);
    });
  }

  // Neighbouring cells and nodes, from the i-th on.
  Vec width(std::int64_t i) const { return simd::load(widths_ + margin + i); }
  Vec inverseWidth(std::int64_t i) const { return simd::load(inverses_ + margin + i); }
  Vec slope(std::int64_t i) const { return simd::load(slopes_ + margin + i); }
  Vec value(std::int64_t i, int k) const { return loadCells(values_ + i, k); }
  Vec node(std::int64_t i, int k) const { return loadCells(grid_.x + cell_ + i, k); }
  bool even() const { return grid_.uniform; }
  std::int64_t cell() const { return cell_; }

  /// Writes the cubics of the cells from `from` to before `to`, whose nodes have the slopes d. The second coefficient
  /// is a quotient or a product, like the slopes.
  void writeCubics(T* pieces, const T* d, std::int64_t from, std::int64_t to, bool divide) const {
    inVectors<T>(to - from, [&](std::int64_t done, int k) {
      const std::int64_t i = from + done;
      const Vec left = simd::load(d + i), right = simd::load(d + i + 1), across = slope(i), inverse = inverseWidth(i);
      const Vec bend = fms(Vec(T{3}), across, right) - (left + left);
      storePieces(pieces + 4 * (cell_ + i), k, value(i, k), left, divide ? bend / width(i) : bend * inverse,
                  (right + left - (across + across)) * (inverse * inverse));
    });
  }

 private:
  static constexpr std::int64_t margin = Vec::count, room = margin + longest + 2 * Vec::count;

  template <class F>
  void inKnownCells(const F& f) const {
    if (before_ > 0) f(-before_, static_cast<int>(before_));
    inVectors<T>(end_, f);
  }

  const Grid<T>& grid_;
  std::int64_t cell_;
  bool divide_;
  std::int64_t before_, end_;  // of the cells that it knows
  const T* values_;
  alignas(64) T widths_[room];
  alignas(64) T inverses_[room];
  alignas(64) T slopes_[room];
};

}  // namespace df

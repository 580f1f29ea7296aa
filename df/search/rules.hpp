#pragma once

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdint>
#include <limits>

#include "df/exports.hpp"
#include "df/search/bin_table.hpp"
#include "simd/elements.hpp"

/// The ways to find the cell of a point: the number of nodes that aren't above it, but nx - 1 on the last node. A rule
/// is made once for a partition and then serves any number of points; rule(points, count, cells) writes a cell a point.
namespace df {

/// A floating-point value as an index from 0 to `last`; a NaN is 0.
template <class T>
std::int64_t toIndex(T value, std::int64_t last) {
  return !(value > 0) ? 0 : value < static_cast<T>(last) ? static_cast<std::int64_t>(value) : last;
}

/// An array of ascending nodes.
template <class T>
class Nodes {
 public:
  using Lanes = simd::Vec<T>;
  static constexpr std::int64_t window = Lanes::count;  // neighbouring nodes that are compared at once

  Nodes(std::int64_t nx, const T* x)
      : x(x), nx(nx), last(x[nx - 1]), lastWindow(std::max<std::int64_t>(nx - window, 0)) {}

  /// How many of the window's nodes aren't above t.
  std::int64_t countInWindow(std::int64_t start, T t) const {
    if (nx >= window) return std::popcount(lessEqual<quiet>(simd::load(x + start), t));
    const unsigned all = lessEqual<quiet>(simd::load(x, static_cast<int>(nx)), t);
    return std::popcount(all & simd::firstLanes<Lanes>(static_cast<int>(nx)));
  }

  /// How many points at the start lie in a cell, as far as whole vectors of points tell.
  std::int64_t runInCell(const T* points, std::int64_t count, std::int64_t cell) const {
    if (cell < 1 || cell >= nx) return 0;
    const Lanes left = x[cell - 1], right = x[cell];
    constexpr auto all = static_cast<typename Lanes::Mask>(-1);
    std::int64_t run = 0;
    for (; run + window <= count; run += window) {
      const Lanes t = simd::load(points + run);
      if ((lessEqual<quiet>(left, t) & less<quiet>(t, right)) != all) break;
    }
    return run;
  }

  /// How many nodes aren't above t. The cost grows with the logarithm of the distance from the guess, which may be any
  /// number; a NaN is below all nodes.
  std::int64_t notAbove(T t, std::int64_t guess) const {
    guess = std::clamp<std::int64_t>(guess, 0, nx);
    const std::int64_t start = std::clamp<std::int64_t>(guess - window / 2, 0, lastWindow);
    const std::int64_t count = countInWindow(start, t);
    if (count == 0 && start > 0) return below(t, start);
    if (count == window && start < lastWindow) return above(t, start + count);
    return start + count;
  }

  /// The cell of t, looked for from a guess on.
  std::int64_t cell(T t, std::int64_t guess) const { return t == last ? nx - 1 : notAbove(t, guess); }

  const T* const x;
  const std::int64_t nx;
  const T last;
  const std::int64_t lastWindow;  // where the last window starts

 private:
  static constexpr auto quiet = simd::Compare::Quiet;

  std::int64_t between(T t, std::int64_t from, std::int64_t to) const {
    return std::partition_point(x + from, x + to, [t](T node) { return node <= t; }) - x;
  }
  [[gnu::noinline]] std::int64_t below(T t, std::int64_t to) const {
    for (std::int64_t step = window; to > step; to -= step, step *= 2)
      if (x[to - step] <= t) return between(t, to - step, to);
    return between(t, 0, to);
  }
  [[gnu::noinline]] std::int64_t above(T t, std::int64_t from) const {
    for (std::int64_t step = window; nx - from > step; from += step, step *= 2)
      if (!(x[from + step] <= t)) return between(t, from, from + step);
    return between(t, from, nx);
  }
};

/// Evenly spaced nodes between a and b: arithmetic alone. Where rounding leaves the quotient just below a whole number,
/// the node itself decides whether a point has reached it.
template <class T>
class UniformSearch {
 public:
  UniformSearch(std::int64_t nx, const T* ends, T scale)
      : nx_(nx), a_(ends[0]), b_(ends[1]), step_((b_ - a_) / static_cast<T>(nx - 1)), scale_(scale) {}

  std::int64_t operator()(T t) const {
    if (!(a_ <= t)) return 0;
    if (t >= b_) return nx_ - (t == b_);
    const std::int64_t cell = toIndex((t - a_) * scale_, nx_ - 2) + 1;
    if (std::fma(static_cast<T>(cell), step_, a_) <= t) [[unlikely]]
      return std::min(cell + (cell <= countable), nx_ - 1);
    return cell;
  }

  template <class Cell>
  void operator()(const T* points, std::int64_t count, Cell* cells) const {
    constexpr std::int64_t lanes = Lanes::count;
    std::int64_t i = 0;
    const bool oneByOne = count == 1 || nx_ > countable;
    for (; oneByOne && i < count; ++i) cells[i] = static_cast<Cell>((*this)(points[i]));
    const auto round = [&](int n) __attribute__((always_inline)) {
      T found[lanes];
      simd::store(found, cellsOf(simd::load(points + i, n)));
      std::copy_n(found, n, cells + i);
    };
    for (; i + lanes <= count; i += lanes) round(lanes);
    if (i < count) round(static_cast<int>(count - i));
  }

 private:
  using Lanes = simd::Vec<T>;
  static constexpr std::int64_t countable = std::int64_t{1} << std::numeric_limits<T>::digits;  // in T

  /// The same for a vector of points, which GCC doesn't make of a loop with a fused step. The cells are real numbers.
  Lanes cellsOf(Lanes t) const {
    constexpr auto quiet = simd::Compare::Quiet;
    Lanes cell = integral<simd::towardZero>(max((t - a_) * scale_, T{0})) + T{1};
    cell = select(lessEqual<quiet>(fma(cell, step_, a_), t), cell + T{1}, cell);
    cell = min(cell, static_cast<T>(nx_ - 1));
    cell = select(lessEqual<quiet>(a_, t), cell, T{0});
    return select(less<quiet>(b_, t), static_cast<T>(nx_), cell);
  }

  std::int64_t nx_;
  T a_, b_, step_, scale_;
};

/// Nearly even nodes: the cell is close to where it would be among even ones.
template <class T>
class QuasiUniformSearch {
 public:
  QuasiUniformSearch(std::int64_t nx, const T* x, T scale) : nodes_(nx, x), scale_(scale) {}

  template <class Cell>
  void operator()(const T* points, std::int64_t count, Cell* cells) const {
    for (std::int64_t i = 0; i < count; ++i) {
      const T t = points[i];
      const std::int64_t guess = toIndex((t - nodes_.x[0]) * scale_, nodes_.nx) + 1;
      cells[i] = static_cast<Cell>(nodes_.cell(t, guess));
    }
  }

 private:
  Nodes<T> nodes_;
  T scale_;
};

/// Ascending points: the walk through the nodes only goes forward. A point below the one before stays in its cell, and
/// a NaN is right of the partition.
template <class T>
class SortedSearch {
 public:
  SortedSearch(std::int64_t nx, const T* x, std::int64_t start = 0)
      : nodes_(nx, x), cell_(std::clamp<std::int64_t>(start, 0, nx)) {}

  template <class Cell>
  void operator()(const T* points, std::int64_t count, Cell* cells) {
    for (std::int64_t i = 0; i < count;) {
      const std::int64_t run = nodes_.runInCell(points + i, count - i, cell_);
      std::fill_n(cells + i, run, static_cast<Cell>(cell_));
      i += run;
      for (const std::int64_t end = std::min(i + nodes_.window, count); i < end; ++i)
        cells[i] = static_cast<Cell>(next(points[i]));
    }
  }

  std::int64_t cell() const { return cell_; }

 private:
  std::int64_t next(T t) {
    if (t == nodes_.last) return nodes_.nx - 1;
    if (cell_ < nodes_.nx && !(t < nodes_.x[cell_])) {
      if (t != t) return nodes_.nx;
      cell_ = std::max(cell_, nodes_.notAbove(t, cell_));
    }
    return cell_;
  }

  Nodes<T> nodes_;
  std::int64_t cell_;
};

/// Points that crowd around one cell, which a NaN gets, too.
template <class T>
class PeakSearch {
 public:
  PeakSearch(std::int64_t nx, const T* x, T peak) : nodes_(nx, x), peak_(toIndex(peak, nx)) {}

  template <class Cell>
  void operator()(const T* points, std::int64_t count, Cell* cells) const {
    for (std::int64_t i = 0; i < count; ++i) {
      const T t = points[i];
      cells[i] = static_cast<Cell>(t != t ? peak_ : nodes_.cell(t, peak_));
    }
  }

 private:
  Nodes<T> nodes_;
  std::int64_t peak_;
};

/// Any nodes and points: the bin of a point leaves few nodes to look at, mostly one window.
template <class T>
class HybridSearch {
 public:
  HybridSearch(std::int64_t nx, const T* x, std::int64_t bins, const std::int64_t* table, T scale)
      : nodes_(nx, x), bins_(bins), table_(bins > 0 ? table : nullptr), scale_(scale) {
    // A NaN is looked for in the first bin, whose nodes end at hi, by halving down to 40 nodes.
    const std::int64_t hi = table_ != nullptr ? table_[1] : nx - 1;
    while (hi - nanCell_ > 40) nanCell_ = (nanCell_ + hi) / 2;
    if (hi == 1) nanCell_ = 1;
  }
  void setNanCell(std::int64_t cell) { nanCell_ = cell; }

  template <class Cell>
  void operator()(const T* points, std::int64_t count, Cell* cells) const {
    while (count > 0) {
      const std::int64_t size = std::min(count, block), run = findRun(points, size, cells);
      if (run < size) searchBlock(points + run, size - run, cells + run);
      points += size;
      cells += size;
      count -= size;
    }
  }

 private:
  static constexpr std::int64_t block = 64;

  std::int64_t bin(T t) const { return binOf(t, nodes_.x[0], scale_, bins_); }

  /// Neighbouring points often lie in one cell. Serves those at the start, and answers how many they were.
  template <class Cell>
  std::int64_t findRun(const T* points, std::int64_t count, Cell* cells) const {
    const std::int64_t first = bin(points[0]);
    if (first != bin(points[count - 1])) return 0;
    const std::int64_t cell = nodes_.notAbove(points[0], table_ != nullptr ? table_[2 * first] : 0);
    const std::int64_t run = nodes_.runInCell(points, count, cell);
    std::fill_n(cells, run, static_cast<Cell>(cell));
    return run;
  }

  /// All points of a block halve their brackets together, so that no branch depends on a point.
  template <class Cell>
  void searchBlock(const T* points, std::int64_t count, Cell* cells) const {
    const T* const x = nodes_.x;
    std::int64_t lo[block] = {};  // a point isn't below its first lo nodes, and is below all from lo + length on
    std::int64_t length = nodes_.nx;
    if (table_ != nullptr) {
      length = Nodes<T>::window;
      for (std::int64_t i = 0; i < count; ++i) lo[i] = bin(points[i]);
      for (std::int64_t i = 0; i < count; ++i) {
        const std::int64_t* const pair = table_ + 2 * lo[i];
        lo[i] = pair[0];
        length = std::max(length, pair[1] - pair[0]);
      }
    }
    const std::int64_t lastStart = std::max<std::int64_t>(nodes_.nx - length, 0);
    for (std::int64_t i = 0; i < count; ++i) lo[i] = std::min(lo[i], lastStart);
    while (length > Nodes<T>::window) {
      const std::int64_t half = length / 2;
      for (std::int64_t i = 0; i < count; ++i) lo[i] += x[lo[i] + half] <= points[i] ? half : 0;
      length -= half;
    }
    for (std::int64_t i = 0; i < count; ++i) {
      const T t = points[i];
      const std::int64_t start = std::min(lo[i], nodes_.lastWindow);
      std::int64_t cell = start + nodes_.countInWindow(start, t);
      if (t >= nodes_.last) cell = nodes_.nx - (t == nodes_.last);
      cells[i] = static_cast<Cell>(t != t ? nanCell_ : cell);
    }
  }

  Nodes<T> nodes_;
  std::int64_t bins_;
  const std::int64_t* table_;
  T scale_;
  std::int64_t nanCell_ = 0;
};

/// A caller's own search, with `complete(point, guess)` for the cells that it leaves open.
template <class T, class Complete>
struct UserSearch {
  DFSearchCallBack<T> callBack;
  void* params;
  int* side;
  Complete complete;

  /// One call for all points. Answers what the call-back does, with DfStatusCellsFinal read as 0.
  int operator()(const T* points, std::int64_t count, std::int64_t* cells, std::int32_t* flags) const {
    std::int64_t passed = count;
    std::fill_n(flags, count, 0);
    const int status = callBack(&passed, points, cells, flags, params, side);
    if (status == DfStatusCellsFinal) return DfStatusOk;
    if (status >= 0)
      for (std::int64_t i = 0; i < count; ++i)
        if (flags[i] == 0) cells[i] = complete(points[i], cells[i]);
    return status;
  }

  /// `blocks` calls for `length` points each and a last one for `rest` points, which may be none; its answer counts.
  /// `found` and `flags` have room for a block.
  template <class Cell>
  int inBlocks(const T* points, std::int64_t blocks, std::int64_t length, std::int64_t rest, Cell* cells,
               std::int64_t* found, std::int32_t* flags) const {
    for (;; --blocks, points += length, cells += length) {
      const std::int64_t count = blocks > 0 ? length : rest;
      const int status = (*this)(points, count, found, flags);
      if (status < 0) return status;
      for (std::int64_t i = 0; i < count; ++i) cells[i] = static_cast<Cell>(found[i]);
      if (blocks <= 0) return status;
    }
  }
};
template <class T, class Complete>
UserSearch(DFSearchCallBack<T>, void*, int*, Complete) -> UserSearch<T, Complete>;

/// Completes a guess among given nodes. A guess stands when the point lies on either end of its cell.
template <class T>
struct CompleteGuess {
  Nodes<T> nodes;

  std::int64_t operator()(T t, std::int64_t guess) const {
    if (t != t) return std::clamp<std::int64_t>(guess, 0, nodes.nx);
    if (t == nodes.last) return nodes.nx - 1;
    if (guess <= 0 && t == nodes.x[0]) return 0;
    if (guess > 0 && guess < nodes.nx && nodes.x[guess - 1] <= t && t <= nodes.x[guess]) return guess;
    return nodes.notAbove(t, guess);
  }
};

/// Among even nodes the guess isn't needed.
template <class T>
struct CompleteUniform {
  UniformSearch<T> search;
  std::int64_t operator()(T t, std::int64_t) const { return search(t); }
};

}  // namespace df

#pragma once

#include "df/construct/cell_run.hpp"
#include "df/construct/cubic.hpp"
#include "df/construct/slope_equations.hpp"

namespace df {

/// Quadratic splines whose pieces meet at knots between the nodes. Their second derivative is the same on both sides of
/// a node, which makes an equation for its slope and those of its neighbours.
template <class T>
class SubbotinSpline {
 public:
  SubbotinSpline(const DFTask1D<T>& task, Ends ends)
      : knots_(task.subbotinKnots()),
        nodes_(knots_.nodes()),
        y_(task.values()),
        pieces_(task.coeffPtrs),
        conditions_(task.bc),
        ends_(ends),
        given_(task.ic),
        evenKnots_((task.icType & 4) != 0) {}

  DfStatus build() {
    SlopeEquations<T> equations(nodes_.nx);
    const core::Block<T> memory = core::allocate<T>(3 * (nodes_.nx + Vec::count));
    if (!equations || !memory) return DfStatusNoMemory;
    if (given_ != nullptr && !knotsFit()) return DfStatusBadInternalCond;
    toKnot_ = memory.get();
    before_ = toKnot_ + nodes_.nx + Vec::count;
    after_ = before_ + nodes_.nx + Vec::count;
    stateMatrix(equations);
    if (const DfStatus status = equations.factor(nodes_.nx); status != DfStatusOk) return status;
    const auto state = [this](std::int64_t first, std::int64_t last, T* right, std::int64_t distance) {
      inRuns(first, last, [&](const Run& run, std::int64_t j, std::int64_t count) {
        stateRun(run, count, right + (j - first) * distance);
      });
      for (std::int64_t j = first; j < last; ++j) stateEnds(j, right + (j - first) * distance);
    };
    const auto build = [this](std::int64_t first, std::int64_t last, const T* slopes, std::int64_t distance) {
      inRuns(first, last, [&](const Run& run, std::int64_t j, std::int64_t count) {
        buildRun(run, count, slopes + (j - first) * distance, pieces_[j]);
      });
      for (std::int64_t j = first; j < last; ++j) buildLast(j, slopes + (j - first) * distance);
    };
    return equations.solveAll(y_.functions, nullptr, state, build);
  }

 private:
  using Run = CellRun<T>;
  using Vec = simd::Vec<T>;

  T width(std::int64_t cell) const { return nodes_.uniform ? nodes_.h : nodes_.x[cell + 1] - nodes_.x[cell]; }
  T fromKnot(std::int64_t cell) const { return nodes_[cell + 1] - knots_[cell + 1]; }

  /// Whether there is one of the caller's knots in each cell. Knots that aren't numbers leave no solution.
  bool knotsFit() const {
    const std::int64_t last = nodes_.nx - 1;
    if (evenKnots_) {
      if (given_[1] >= nodes_[last]) return false;
    } else if (nodes_.uniform) {
      // The last node is computed and may miss the end that the caller gave: both will do.
      constexpr T tolerance = sizeof(T) == 4 ? T{0x1p-12} : T{0x1p-40};
      const auto differ = [](T a, T b) { return std::abs(a - b) > tolerance; };
      const T end = given_[last + 1];
      if (differ(given_[0], nodes_.first()) || (differ(end, nodes_[last]) && end != nodes_.last())) return false;
    } else if (!(given_[0] == nodes_.first() && given_[last + 1] == nodes_.last())) {
      return false;
    }
    for (std::int64_t k = 1; k <= last; ++k)
      if (nodes_[k - 1] >= knots_[k] || knots_[k] >= nodes_[k]) return false;
    return true;
  }

  /// Row k, with the weights of the rises before and after node k, and the parts p and q of a cell up to its knot and
  /// behind: before p[k-1] d[k-1] + (2 + before p[k-1] + after q[k]) d[k] + after q[k] d[k+1] = 2 (before rise[k-1] +
  /// after rise[k]).
  void stateMatrix(const SlopeEquations<T>& equations) const {
    const std::int64_t last = nodes_.nx - 1;
    T *const lower = equations.lower(), *const diagonal = equations.diagonal(), *const upper = equations.upper();
    for (std::int64_t k = 0; k < last; ++k) toKnot_[k] = knots_[k + 1] - nodes_[k];
    for (std::int64_t k = 1; k < last; ++k) {
      const T both = nodes_.uniform ? 2 * nodes_.h : nodes_.x[k + 1] - nodes_.x[k - 1];
      before_[k] = width(k) / (both * fromKnot(k - 1));
      after_[k] = width(k - 1) / (both * toKnot_[k]);
      lower[k - 1] = before_[k] * toKnot_[k - 1];
      upper[k] = after_[k] * fromKnot(k);
      diagonal[k] = 2 + upper[k] + lower[k - 1];
    }
    const bool leftGiven = ends_.left == End::FirstDerivative, rightGiven = ends_.right == End::FirstDerivative;
    const T first = fromKnot(0) / width(0), end = fromKnot(last - 1) / width(last - 1);
    diagonal[0] = leftGiven ? 1 : 2 - first;
    upper[0] = leftGiven ? 0 : first;
    diagonal[last] = rightGiven ? 1 : 1 + end;
    lower[last - 1] = rightGiven ? 0 : 1 - end;
  }

  template <class F>
  void inRuns(std::int64_t first, std::int64_t last, const F& f) const {
    for (std::int64_t cell = 0; cell < nodes_.nx - 1; cell += Run::longest) {
      const std::int64_t count = std::min(Run::longest, nodes_.nx - 1 - cell);
      Run run(nodes_, cell, count, false);
      run.forFunctions(y_, first, last, [&](std::int64_t j) { f(run, j, count); });
    }
  }

  void stateRun(const Run& run, std::int64_t count, T* right) const {
    const std::int64_t from = run.cell() == 0 ? 1 : 0;
    inVectors<T>(count - from, [&](std::int64_t done, int k) {
      const std::int64_t i = from + done, node = run.cell() + i;
      const Vec value = run.value(i, k), rise = run.value(i + 1, k) - value, riseBefore = value - run.value(i - 1, k);
      simd::store(right + node,
                  Vec(T{2}) * fma(rise, simd::load(after_ + node), riseBefore * simd::load(before_ + node)));
    });
  }

  void stateEnds(std::int64_t j, T* right) const {
    const std::int64_t last = nodes_.nx - 1;
    const auto twiceSlope = [&](std::int64_t cell) { return 2 * (y_[j][cell + 1] - y_[j][cell]) / width(cell); };
    right[0] = ends_.left == End::FirstDerivative ? conditions_[0] : twiceSlope(0);
    right[last] = ends_.right == End::FirstDerivative ? conditions_[1] : twiceSlope(last - 1);
    if (ends_.left == End::SecondDerivative) right[0] -= toKnot_[0] * conditions_[0];
    if (ends_.right == End::SecondDerivative) right[last] += fromKnot(last - 1) * conditions_[1];
  }

  /// Half the second derivative of the piece around a node, from the cell beside it and the part of that to the knot.
  template <class V>
  static V bend(V rise, V width, V part, V slope, V next) {
    const V twice = width + width;
    return (rise + rise - (slope + next) * width) / (twice * part) + (next - slope) / twice;
  }

  void buildRun(const Run& run, std::int64_t count, const T* slopes, T* pieces) const {
    inVectors<T>(count, [&](std::int64_t i, int k) {
      const std::int64_t node = run.cell() + i;
      const Vec value = run.value(i, k), slope = simd::load(slopes + node), next = simd::load(slopes + node + 1);
      const Vec c2 = bend(run.value(i + 1, k) - value, run.width(i), simd::load(toKnot_ + node), slope, next);
      storePieces(pieces + 3 * node, k, value, slope, c2);
    });
  }

  /// The piece of the last node has no cell on its right: it looks to the left, where everything has the other sign.
  void buildLast(std::int64_t j, const T* slopes) const {
    const std::int64_t last = nodes_.nx - 1;
    const T value = y_[j][last], rise = y_[j][last - 1] - value;
    T* const c = pieces_[j] + 3 * last;
    c[0] = value;
    c[1] = slopes[last];
    c[2] = bend(rise, width(last - 1), fromKnot(last - 1), -slopes[last], -slopes[last - 1]);
  }

  SubbotinKnots<T> knots_;
  Grid<T> nodes_;
  ValueView<T> y_;
  T* const* pieces_;
  const T* conditions_;
  Ends ends_;
  const T* given_;
  bool evenKnots_;
  T *toKnot_, *before_, *after_;
};

}  // namespace df

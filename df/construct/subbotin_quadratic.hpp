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
        nodes_(knots_.nodes),
        y_(task.values()),
        pieces_(task.coeffPtrs),
        conditions_(task.bc),
        ends_(ends) {}

  DfStatus build() {
    SlopeEquations<T> equations(nodes_.nx);
    const core::Block<T> memory = core::allocate<T>(3 * (nodes_.nx + Vec::count));
    if (!equations || !memory) return DfStatusNoMemory;
    if (knots_.given != nullptr && !knotsFit()) return DfStatusBadInternalCond;
    toKnot_ = memory.get();
    before_ = toKnot_ + nodes_.nx + Vec::count;
    after_ = before_ + nodes_.nx + Vec::count;
    stateMatrix(equations);
    if (const DfStatus status = equations.factor(nodes_.nx); status != DfStatusOk) return status;
    return equations.solveAll(
        y_.functions, nullptr, [this](const Block& block, const Arrays& right) { state(block, right); },
        [this](const Block& block, const Arrays& slopes) { build(block, slopes); });
  }

 private:
  using Run = CellRun<T>;
  using Vec = simd::Vec<T>;
  using Arrays = typename SlopeEquations<T>::Arrays;

  T width(std::int64_t cell) const { return nodes_.uniform ? nodes_.h : nodes_.x[cell + 1] - nodes_.x[cell]; }
  T fromKnot(std::int64_t cell) const { return nodes_[cell + 1] - knots_[cell + 1]; }

  /// Whether there is one of the caller's knots in each cell. Knots that aren't numbers leave no solution.
  bool knotsFit() const {
    const std::int64_t last = nodes_.nx - 1;
    const T* const given = knots_.given;
    if (knots_.even) {
      if (given[1] >= nodes_[last]) return false;
    } else if (nodes_.uniform) {
      // The last node is computed and may miss the end that the caller gave: both will do.
      constexpr T tolerance = sizeof(T) == 4 ? T{0x1p-12} : T{0x1p-40};
      const auto differ = [](T a, T b) { return std::abs(a - b) > tolerance; };
      const T end = given[last + 1];
      if (differ(given[0], nodes_.first()) || (differ(end, nodes_[last]) && end != nodes_.last())) return false;
    } else if (!(given[0] == nodes_.first() && given[last + 1] == nodes_.last())) {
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

  void state(const Block& block, const Arrays& right) const {
    inRuns(block, nodes_, y_, false, [&](Run run, std::int64_t j) {
      const std::int64_t from = run.cell == 0 ? 1 : 0;
      inVectors<T>(run.count - from, [&](std::int64_t done, int k) {
        const std::int64_t i = from + done, node = run.cell + i;
        const Vec value = run.value(i, k), before = value - run.value(i - 1, k), after = run.value(i + 1, k) - value;
        const Vec sum = fma(after, simd::load(after_ + node), before * simd::load(before_ + node));
        simd::store(right[j] + node, Vec(T{2}) * sum);
      });
    });
    const std::int64_t last = nodes_.nx - 1;
    for (std::int64_t j = block.function; j < block.endFunction; ++j) {
      const auto twiceSlope = [&](std::int64_t cell) { return 2 * (y_[j][cell + 1] - y_[j][cell]) / width(cell); };
      T &first = right[j][0], &end = right[j][last];
      first = ends_.left == End::FirstDerivative ? conditions_[0] : twiceSlope(0);
      end = ends_.right == End::FirstDerivative ? conditions_[1] : twiceSlope(last - 1);
      if (ends_.left == End::SecondDerivative) first -= toKnot_[0] * conditions_[0];
      if (ends_.right == End::SecondDerivative) end += fromKnot(last - 1) * conditions_[1];
    }
  }

  /// Half the second derivative of the piece around a node, from the cell beside it and the part of that to the knot.
  template <class V>
  static V bend(V rise, V width, V part, V slope, V next) {
    const V twice = width + width;
    return (rise + rise - (slope + next) * width) / (twice * part) + (next - slope) / twice;
  }

  void build(const Block& block, const Arrays& slopes) const {
    inRuns(block, nodes_, y_, false, [&](Run run, std::int64_t j) {
      inVectors<T>(run.count, [&](std::int64_t i, int k) {
        const std::int64_t node = run.cell + i;
        const Vec value = run.value(i, k), slope = simd::load(slopes[j] + node),
                  next = simd::load(slopes[j] + node + 1);
        const Vec c2 = bend(run.value(i + 1, k) - value, run.width(i), simd::load(toKnot_ + node), slope, next);
        storePieces(pieces_[j] + 3 * node, k, value, slope, c2);
      });
    });
    // The last node has no cell on its right. To the left everything has the other sign.
    const std::int64_t last = nodes_.nx - 1;
    for (std::int64_t j = block.function; j < block.endFunction; ++j) {
      T* const c = pieces_[j] + 3 * last;
      c[0] = y_[j][last];
      c[1] = slopes[j][last];
      c[2] = bend(y_[j][last - 1] - c[0], width(last - 1), fromKnot(last - 1), -c[1], -slopes[j][last - 1]);
    }
  }

  SubbotinKnots<T> knots_;
  Grid<T> nodes_;
  ValueView<T> y_;
  T* const* pieces_;
  const T* conditions_;
  Ends ends_;
  T *toKnot_, *before_, *after_;
};

}  // namespace df

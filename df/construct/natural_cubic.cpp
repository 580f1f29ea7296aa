// Natural cubics: curves without a break in their second derivative. That makes an equation for the slopes at each
// inner node and its neighbours; the ends add theirs.
#include "df/construct/cell_run.hpp"
#include "df/construct/cubic.hpp"
#include "df/construct/slope_equations.hpp"

namespace {

using std::int64_t;

template <class T>
class NaturalCubicSpline {
 public:
  NaturalCubicSpline(const DFTask1D<T>& task, df::Ends ends)
      : grid_(task.grid()),
        y_(task.values()),
        pieces_(task.coeffPtrs),
        conditions_(task.bc),
        ends_(ends),
        periodic_(ends.left == df::End::Periodic) {}

  DfStatus build(const ThreadingServices* threading) const {
    if (cells_ < 3) return buildShort();
    df::SlopeEquations<T> equations(grid_.nx);
    if (!equations) return DfStatusNoMemory;
    stateMatrix(equations);
    // A periodic function has the same slope at both ends.
    if (const DfStatus status = equations.factor(periodic_ ? cells_ : grid_.nx); status != DfStatusOk) return status;
    core::Block<T> correction;
    if (periodic_) {
      if (!(correction = core::allocate<T>(cells_))) return DfStatusNoMemory;
      if (const DfStatus status = solveCorrection(equations, correction.get()); status != DfStatusOk) return status;
    }
    return equations.solveAll(
        y_.functions, threading, [this](const df::Block& block, const Arrays& right) { state(block, right); },
        [&](const df::Block& block, const Arrays& slopes) {
          for (int64_t j = block.function; j < block.endFunction && periodic_; ++j)
            correct(slopes[j], correction.get());
          inRuns(block,
                 [&](Run run, int64_t j) { run.writeCubics(pieces_[j], slopes[j] + run.cell, 0, run.count, false); });
        });
  }

 private:
  using Run = df::CellRun<T>;
  using Vec = simd::Vec<T>;
  using Arrays = typename df::SlopeEquations<T>::Arrays;

  /// The width of a cell in the equations; those of an even partition don't depend on its step.
  T width(int64_t cell) const { return grid_.uniform ? 1 : grid_.x[cell + 1] - grid_.x[cell]; }

  template <class F>
  void inRuns(const df::Block& block, const F& f) const {
    // Short splines have the slopes of EndCells to the last bit, so that lines are straight.
    df::inRuns(block, grid_, y_, cells_ < 3, f);
  }

  /// Row k: h[k] d[k-1] + 2 (h[k-1] + h[k]) d[k] + h[k-1] d[k+1] = 3 (h[k] m[k-1] + h[k-1] m[k]), with the widths h and
  /// slopes m of the cells.
  void stateMatrix(const df::SlopeEquations<T>& equations) const {
    T *const lower = equations.lower(), *const diagonal = equations.diagonal(), *const upper = equations.upper();
    for (int64_t k = 1; k < cells_; ++k) {
      lower[k - 1] = width(k);
      diagonal[k] = 2 * (grid_.uniform ? 2 : grid_.x[k + 1] - grid_.x[k - 1]);
      upper[k] = width(k - 1);
    }
    if (periodic_) {
      // The first and the last row also hold each other's slope. Taken off the diagonal, this is what `correct` adds.
      diagonal[0] = width(0) + 2 * width(cells_ - 1);
      upper[0] = width(cells_ - 1);
      diagonal[cells_ - 1] = width(cells_ - 2) + 2 * width(cells_ - 1);
    } else {
      diagonal[0] = diagonal[cells_] = 1;
      upper[0] = df::EndCells<T>(grid_, y_[0], false).innerWeight(ends_.left);
      lower[cells_ - 1] = df::EndCells<T>(grid_, y_[0], true).innerWeight(ends_.right);
    }
  }

  void state(const df::Block& block, const Arrays& right) const {
    inRuns(block, [&](Run run, int64_t j) {
      const int64_t from = run.cell == 0 ? 1 : 0;
      df::inVectors<T>(run.count - from, [&](int64_t done, int) {
        const int64_t i = from + done;
        const Vec left = run.slope(i - 1), slope = run.slope(i);
        const Vec sum = run.even ? left + slope : fma(left, run.width(i), slope * run.width(i - 1));
        simd::store(right[j] + run.cell + i, Vec(T{3}) * sum);
      });
    });
    for (int64_t j = block.function; j < block.endFunction; ++j) {
      const df::EndCells<T> start(grid_, y_[j], false), end(grid_, y_[j], true);
      if (periodic_) {
        right[j][0] = 3 * std::fma(end.slope[0], width(0), start.slope[0] * width(cells_ - 1));
      } else {
        right[j][0] = start.endSlope(ends_.left, conditions_, 0);
        right[j][cells_] = end.endSlope(ends_.right, conditions_, 0);
      }
    }
  }

  /// What one unit in the corners of the periodic matrix does to the slopes, by the formula of Sherman and Morrison.
  DfStatus solveCorrection(const df::SlopeEquations<T>& equations, T* z) const {
    const int64_t last = cells_ - 1;
    std::fill_n(z, cells_, T{0});
    z[0] = width(0);
    z[last] = width(last - 1);
    const DfStatus status = equations.solve(z, 1, cells_);
    const T factor = 1 / (1 + z[0] + z[last]);
    for (int64_t i = 0; i < cells_; ++i) z[i] *= factor;
    return status;
  }
  void correct(T* d, const T* z) const {
    const T corners = d[0] + d[cells_ - 1];
    for (int64_t i = 0; i < cells_; ++i) d[i] -= corners * z[i];
    d[cells_] = d[0];
  }

  /// Two or three nodes: the ends leave one unknown at most.
  DfStatus buildShort() const {
    inRuns({0, cells_, 0, y_.functions}, [&](Run run, int64_t j) {
      const df::EndCells<T> start(grid_, y_[j], false), end(grid_, y_[j], true);
      const T m = start.slope[0], mNext = end.slope[0], h = start.width[0], hNext = end.width[0];
      T d[3 + df::SlopeEquations<T>::spare] = {};
      T& inner = d[1];
      if (periodic_) {
        if (cells_ == 2) d[0] = d[1] = d[2] = std::fma(hNext, m, h * mNext) / (hNext + h);
      } else {
        const T first = start.innerWeight(ends_.left), last = end.innerWeight(ends_.right);
        if (cells_ == 1) {
          // Slopes beside that of the cell, so that a straight line stays one.
          const T left = start.endSlope(ends_.left, conditions_, m) - m,
                  right = end.endSlope(ends_.right, conditions_, m) - m;
          inner = m + (right - last * left) / (1 - first * last);
        } else if (ends_.left != df::End::NotAKnot) {
          const T left = start.endSlope(ends_.left, conditions_, 0), right = end.endSlope(ends_.right, conditions_, 0);
          inner = (3 * std::fma(hNext, m, h * mNext) - hNext * left - h * right) /
                  (2 * start.both - hNext * first - h * last);
        }  // else any slope makes one cubic of both cells, and 0 will do
        d[0] = start.endSlope(ends_.left, conditions_, inner);
        d[cells_] = end.endSlope(ends_.right, conditions_, d[cells_ - 1]);
      }
      run.writeCubics(pieces_[j], d, 0, cells_, false);
    });
    return DfStatusOk;
  }

  df::Grid<T> grid_;
  df::ValueView<T> y_;
  T* const* pieces_;
  const T* conditions_;
  df::Ends ends_;
  bool periodic_;
  int64_t cells_ = grid_.nx - 1;
};

template <class T>
int construct(const DFTask1D<T>& task, int64_t mode, const ThreadingServices* threading) {
  if (mode != 0) return DfStatusUnsupportedMode;
  df::Ends ends;
  const int64_t nodes = task.bcType == DfBoundaryNotAKnot ? 3 : 2;  // such an end looks at two cells
  const DfStatus status = df::checkCubic(task, {.nodes = nodes, .nodesThatMeet = 4}, ends);
  return status == DfStatusOk ? NaturalCubicSpline<T>(task, ends).build(threading) : status;
}

}  // namespace

DF_CONSTRUCTION(NaturalCubic, construct)

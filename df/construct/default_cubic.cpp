// Cubic splines with given second derivatives at the inner nodes. Each cell follows from its own two nodes, the first
// and the last one also from what holds at the end.
#include "df/construct/cubic.hpp"

namespace {

using std::int64_t;

template <class T>
struct DefaultCubicSpline {
  using Vec = simd::Vec<T>;
  static constexpr T half = T{1} / 2, third = T{1} / 3, sixth = T{1} / 6;
  static constexpr int64_t runCells = 256;  // what is kept of them for all functions stays in the first cache

  /// An end cell: its width, one over it, and the second derivative at its inner node.
  struct EndCell {
    T h, r, second;
  };

  df::Grid<T> grid;
  df::ValueView<T> y;
  T* const* pieces;
  const T* second;  // derivatives, from the second node on
  const T* bc;
  df::Ends ends;
  EndCell first, last;

  DefaultCubicSpline(const DFTask1D<T>& task, df::Ends ends)
      : grid(task.grid()),
        y(task.values()),
        pieces(task.coeffPtrs),
        second(task.ic),
        bc(task.bc),
        ends(ends),
        first(endCell(0, second[0])),
        last(endCell(task.nx - 2, second[task.nx - 3])) {}

  EndCell endCell(int64_t cell, T inner) const {
    const T h = grid.uniform ? grid.h : grid.x[cell + 1] - grid.x[cell];
    return {h, 1 / h, inner};
  }

  void build() const {
    const int64_t lastCell = grid.nx - 2;
    for (int64_t cell = 1; cell < lastCell; cell += runCells) buildInner(cell, std::min(runCells, lastCell - cell));
    for (int64_t j = 0; j < y.functions; ++j) {
      buildFirst(pieces[j], y[j][0], y[j][1]);
      buildLast(pieces[j] + 4 * lastCell, y[j][lastCell], y[j][lastCell + 1]);
    }
  }

  void buildInner(int64_t cell, int64_t count) const {
    // Only the value and the slope differ from function to function.
    T width[runCells], inverse[runCells], bend[runCells], c2[runCells], c3[runCells];
    df::inVectors<T>(count, [&](int64_t i, int k) {
      const T *const node = grid.x + cell + i, *const derivative = second + cell - 1 + i;
      const Vec h = grid.uniform ? Vec(grid.h) : df::loadCells(node + 1, k) - df::loadCells(node, k), r = Vec(1) / h;
      const Vec left = df::loadCells(derivative, k), right = df::loadCells(derivative + 1, k);
      simd::store(width + i, h);
      simd::store(inverse + i, r);
      simd::store(bend + i, Vec(-third) * left - Vec(sixth) * right);
      simd::store(c2 + i, Vec(half) * left);
      simd::store(c3 + i, (right - left) * Vec(sixth) * r);
    });
    df::forFunctions<runCells>(y, 0, y.functions, cell, count + 1, [&](int64_t j, const T* values) {
      T* const to = pieces[j] + 4 * cell;
      df::inVectors<T>(count, [&](int64_t i, int k) {
        const Vec left = df::loadCells(values + i, k), rise = df::loadCells(values + i + 1, k) - left;
        const Vec slope = rise * simd::load(inverse + i);
        df::storePieces(to + 4 * i, k, left, fma(simd::load(width + i), simd::load(bend + i), slope),
                        simd::load(c2 + i), simd::load(c3 + i));
      });
    });
  }

  /// The cubic coefficient that an end cell takes over from its neighbour. Of three nodes none is inside, and the two
  /// cells become parabolas.
  T cubicOf(const T* neighbour) const { return grid.nx > 3 ? neighbour[3] : 0; }

  void buildFirst(T* c, T left, T right) const {
    const auto [h, r, inner] = first;
    const T slope = (right - left) * r;
    c[0] = left;
    switch (ends.left) {
      case df::End::Open:  // isn't accepted
      case df::End::NotAKnot:
        c[3] = cubicOf(c + 4);
        c[2] = half * inner + -3 * c[3] * h;
        break;
      case df::End::Free:
        c[3] = inner * sixth * r;
        c[2] = 0;
        c[1] = slope - c[3] * (h * h);
        return;
      case df::End::FirstDerivative:
        c[3] = ((bc[0] - slope) * (half * r) + half / 2 * inner) * r;
        c[2] = half * inner - 3 * h * c[3];
        c[1] = bc[0];
        return;
      case df::End::SecondDerivative:
        c[2] = half * bc[0];
        c[3] = (half * inner - c[2]) * third * r;
        break;
      case df::End::Periodic:
        c[1] = slopeAtStart(h, slope, bc[0], inner);
        c[2] = half * bc[0];
        c[3] = (inner - bc[0]) * sixth * r;
        return;
    }
    c[1] = slope - h * (c[2] + h * c[3]);
  }

  void buildLast(T* c, T left, T right) const {
    const auto [h, r, inner] = last;
    const T slope = (right - left) * r;
    c[0] = left;
    c[2] = half * inner;
    switch (ends.right) {
      case df::End::Open:  // isn't accepted
      case df::End::NotAKnot:
        c[3] = cubicOf(c - 4);
        break;
      case df::End::Free:
        c[3] = -inner * sixth * r;
        break;
      case df::End::FirstDerivative:
        c[3] = half * r * ((bc[1] - slope) * r - c[2]);
        break;
      case df::End::SecondDerivative:
        c[3] = (bc[1] - inner) * sixth * r;
        break;
      case df::End::Periodic:
        c[3] = (bc[0] - inner) * sixth * r;
        c[1] = slopeAtStart(h, slope, inner, bc[0]);
        return;
    }
    c[1] = slope - h * (c[2] + h * c[3]);
  }

  /// The first derivative at the start of a cell whose second derivatives at both nodes are given; singles are summed
  /// up in double precision.
  static T slopeAtStart(T h, T slope, double atStart, double atEnd) {
    const T weight = h * sixth;
    return static_cast<T>(slope - weight * (2 * atStart + atEnd));
  }
};

template <class T>
int construct(const DFTask1D<T>& task, int64_t, const ThreadingServices*) {
  df::Ends ends;
  const DfStatus status = df::checkCubic(task, {.nodes = 3, .derivatives = true, .periodicValue = true}, ends);
  if (status == DfStatusOk) DefaultCubicSpline<T>(task, ends).build();
  return status;
}

}  // namespace

DF_CONSTRUCTION(DefaultCubic, construct)

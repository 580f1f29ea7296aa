#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

#include "df/exports.hpp"
#include "df/grid.hpp"
#include "df/memory.hpp"

/// Values and derivatives of all spline kinds at points whose cells are known. A kind is a small type that says which
/// piece or node a point belongs to, and what that makes of it; evaluate() does the rest for all of them.
namespace df {

/// The arguments of an evaluator (DFEvaluator says more).
template <class T, class Cell>
struct Evaluation {
  std::int64_t pointCount;
  const T* points;
  const Cell* cells;  // or pieces, when `leftEnds` isn't null
  const T* leftEnds;  // of the pieces
  Grid<T> grid;
  const T* ic;
  std::int64_t icType;

  std::int64_t firstFunction, endFunction;
  ValueView<T> values;
  const T* const* coefficients;
  std::int64_t order;

  const std::int64_t* orderFlags;
  std::int64_t derivOrderCount;
  const void* derivOrderFlags;
  bool wideFlags;

  T* results;
  std::int64_t resultsPerPoint, rowsPerFunction;
  const std::int64_t* rowOfPoint;

  DFInterpolationCallBack<T> callBack;
  void* callBackParams;

  std::int64_t functions() const { return std::max<std::int64_t>(endFunction - firstFunction, 0); }

  /// The results of a point for the j-th of the functions.
  T* row(std::int64_t j, std::int64_t point) const {
    return results + (j * rowsPerFunction + (rowOfPoint != nullptr ? rowOfPoint[point] : point)) * resultsPerPoint;
  }

  bool requested(std::int64_t derivative) const {
    if (derivative < 4) return orderFlags[derivative] != 0;
    if (derivative >= derivOrderCount) return false;
    return wideFlags ? static_cast<const std::int64_t*>(derivOrderFlags)[derivative] != 0
                     : static_cast<const std::int32_t*>(derivOrderFlags)[derivative] != 0;
  }
};

/// A polynomial in powers of the distance from `leftEnd`.
template <class T>
struct Place {
  std::int64_t piece;
  T leftEnd;
};

/// A piece between neighbouring nodes, about the left one. Points outside the partition belong to the end pieces.
struct BetweenNodes {
  template <class T, class Cell>
  static Place<T> place(const Evaluation<T, Cell>& e, std::int64_t point) {
    const std::int64_t piece = pieceOfCell(e.cells[point], e.grid.nx);
    return {piece, e.grid[piece]};
  }
};

struct Linear : BetweenNodes {
  static constexpr std::int64_t size = 2;  // coefficients of a piece, and derivatives that aren't always 0
  template <class V>
  static V derivative(std::int64_t order, V d, const V* c) {
    return order == 0 ? std::fma(c[1], d, c[0]) : c[1];
  }
};

struct Quadratic : BetweenNodes {
  static constexpr std::int64_t size = 3;
  template <class V>
  static V derivative(std::int64_t order, V d, const V* c) {
    const V second = c[2] + c[2];
    return order == 0 ? std::fma(std::fma(d, c[2], c[1]), d, c[0]) : order == 1 ? std::fma(second, d, c[1]) : second;
  }
};

/// The pieces meet between the nodes; each is about the node inside it.
struct QuadSubb : Quadratic {
  template <class T, class Cell>
  static Place<T> place(const Evaluation<T, Cell>& e, std::int64_t point) {
    const SubbotinKnots<T> knots(e.grid.nx, e.grid.x, e.grid.uniform ? uniformBit : 0, e.ic, e.icType);
    const std::int64_t piece = knots.piece(e.cells[point], e.points[point]);
    return {piece, e.grid[piece]};
  }
};

/// All derivatives share one product.
struct Cubic : BetweenNodes {
  static constexpr std::int64_t size = 4;
  template <class V>
  static V derivative(std::int64_t order, V d, const V* c) {
    const V cubic = d * c[3], twice = c[2] + c[2];
    switch (order) {
      case 0:
        return std::fma(std::fma(cubic + c[2], d, c[1]), d, c[0]);
      case 1:
        return std::fma(std::fma(cubic, V{3}, twice), d, c[1]);
      case 2:
        return std::fma(cubic, V{6}, twice);
      default:
        return c[3] * V{6};
    }
  }
};

/// A cubic whose steps are all fused.
struct FusedCubic : BetweenNodes {
  static constexpr std::int64_t size = 4;
  template <class V>
  static V derivative(std::int64_t order, V d, const V* c) {
    return order == 0 ? std::fma(std::fma(std::fma(d, c[3], c[2]), d, c[1]), d, c[0])
                      : std::fma(std::fma(d, V{3} * c[3], c[2] + c[2]), d, c[1]);
  }
};

/// A polynomial of any degree.
struct Arbitr : BetweenNodes {
  /// The factors that differentiation brings to a coefficient are multiplied one after the other, each product rounded.
  template <class V>
  static V derivative(std::int64_t order, V d, const V* c, std::int64_t size) {
    const auto coefficient = [=](std::int64_t power) {
      V result = c[power];
      for (std::int64_t i = 0; i < order; ++i) result *= static_cast<V>(power - i);
      return result;
    };
    V result = coefficient(size - 1);
    for (std::int64_t power = size - 2; power >= order; --power) result = std::fma(result, d, coefficient(power));
    return result;
  }
};

/// On (x[k-1], x[k]] the value of node k.
struct StepLeft {
  template <class T, class Cell>
  static std::int64_t node(const Evaluation<T, Cell>& e, std::int64_t point) {
    const T t = e.points[point];
    const std::int64_t last = e.grid.nx - 1;
    if (e.leftEnds != nullptr) return e.cells[point] + (e.cells[point] < last && !(t <= e.leftEnds[point]));
    const std::int64_t cell = std::clamp<std::int64_t>(e.cells[point], 0, last + 1);
    if (cell == 0 || cell > last) return std::min(cell, last);
    // Callers compute the nodes of an even grid in the way that fits their integers, and a point is on one or isn't.
    const bool twoRoundings = e.grid.uniform && sizeof(Cell) == sizeof(std::int64_t);
    const T left = twoRoundings ? static_cast<T>(cell - 1) * e.grid.h + e.grid.x[0] : e.grid[cell - 1];
    return cell - (t == left);
  }
};

/// On [x[k], x[k+1]) the value of node k.
struct StepRight {
  template <class T, class Cell>
  static std::int64_t node(const Evaluation<T, Cell>& e, std::int64_t point) {
    if (e.leftEnds != nullptr) return e.cells[point];
    const std::int64_t last = e.grid.nx - 1;
    return e.points[point] == e.grid.last() ? last : std::clamp<std::int64_t>(e.cells[point] - 1, 0, last);
  }
};

/// Points must be nodes.
struct LookUp {
  /// How far from a computed node of an even grid a point may lie.
  template <class T>
  static constexpr T tolerance = sizeof(T) == sizeof(float) ? 0x1p-12 : 0x1p-40;

  /// The node, or -1.
  template <class T, class Cell>
  static std::int64_t node(const Evaluation<T, Cell>& e, std::int64_t point) {
    const T t = e.points[point];
    const Grid<T>& grid = e.grid;
    const std::int64_t cell = std::min<std::int64_t>(e.cells[point], grid.nx);
    if (cell < 1) return -1;
    if (t == grid.last()) return grid.nx - 1;
    if (!grid.uniform) return t == grid.x[cell - 1] ? cell - 1 : cell < grid.nx && t == grid.x[cell] ? cell : -1;
    const T left = -static_cast<T>(cell - 1);
    const auto distance = [&](T minusNode) { return std::abs(t + std::fma(minusNode, grid.h, -grid.x[0])); };
    if (!(distance(left) > tolerance<T>)) return cell - 1;
    return cell < grid.nx && distance(left - 1) < tolerance<T> ? cell : -1;
  }
};

/// Lets the caller's own function compute all results.
template <class T, class Cell>
int askCallBack(const Evaluation<T, Cell>& e) {
  constexpr std::int64_t localResults = 1024, localPieces = 1024;
  T local[localResults];
  std::int64_t wide[localPieces];
  Block<T> allocated;
  Block<std::int64_t> allocatedPieces;

  const std::int64_t width = e.resultsPerPoint, count = e.functions() * e.pointCount * width;
  if (count > localResults && !(allocated = allocate<T>(count))) return DfStatusNoMemory;
  T* const computed = allocated ? allocated.get() : local;
  std::fill_n(computed, count, T{0});

  const std::int64_t* pieces;
  if constexpr (sizeof(Cell) == sizeof(std::int64_t)) {
    pieces = e.cells;
  } else {
    if (e.pointCount > localPieces && !(allocatedPieces = allocate<std::int64_t>(e.pointCount)))
      return DfStatusNoMemory;
    std::int64_t* const copy = allocatedPieces ? allocatedPieces.get() : wide;
    std::copy_n(e.cells, e.pointCount, copy);
    pieces = copy;
  }

  std::int64_t pointCount = e.pointCount;
  const int status = e.callBack(&pointCount, pieces, e.points, computed, e.callBackParams, nullptr);
  for (std::int64_t j = 0; j < e.functions(); ++j)
    for (std::int64_t k = 0; k < e.pointCount; ++k)
      std::copy_n(computed + (j * e.pointCount + k) * width, width, e.row(j, k));
  return status;
}

template <class Kind, class T, class Cell>
void evaluatePolynomial(const Evaluation<T, Cell>& e, std::int64_t first, std::int64_t end) {
  for (std::int64_t k = first; k < end; ++k) {
    const Place<T> place = e.leftEnds != nullptr ? Place<T>{e.cells[k], e.leftEnds[k]} : Kind::place(e, k);
    const T d = e.points[k] - place.leftEnd;
    for (std::int64_t j = 0; j < e.functions(); ++j) {
      const T* const coefficients = e.coefficients[e.firstFunction + j];
      T* result = e.row(j, k);
      if constexpr (std::is_same_v<Kind, Arbitr>) {
        for (std::int64_t order = 0; order < e.order; ++order)
          if (e.requested(order)) *result++ = Kind::derivative(order, d, coefficients + place.piece * e.order, e.order);
      } else {
        for (std::int64_t order = 0; order < Kind::size; ++order)
          if (e.orderFlags[order] != 0) *result++ = Kind::derivative(order, d, coefficients + place.piece * Kind::size);
      }
    }
  }
}

template <class Kind, class T, class Cell>
void evaluateNodes(const Evaluation<T, Cell>& e) {
  for (std::int64_t k = 0; k < e.pointCount; ++k) {
    const std::int64_t node = Kind::node(e, k);
    for (std::int64_t j = 0; j < e.functions(); ++j) *e.row(j, k) = e.values[e.firstFunction + j][node];
  }
}

template <class Kind, class T, class Cell>
int evaluate(const Evaluation<T, Cell>& e) {
  constexpr bool lookUp = std::is_same_v<Kind, LookUp>;
  if constexpr (lookUp)
    for (std::int64_t k = 0; k < e.pointCount; ++k)
      if (LookUp::node(e, k) < 0) return DfStatusLookupNotANode;
  if (e.callBack != nullptr) return askCallBack(e);
  if (e.functions() == 0) return DfStatusOk;

  if constexpr (lookUp || std::is_same_v<Kind, StepLeft> || std::is_same_v<Kind, StepRight>) {
    if (lookUp && e.resultsPerPoint != 1) return DfStatusLookupBadResultCount;
    if (e.orderFlags[0] == 0) return lookUp ? DfStatusLookupValueNotRequested : DfStatusOk;
    evaluateNodes<Kind>(e);
  } else if constexpr (std::is_same_v<Kind, Cubic>) {
    const bool reachable = e.grid.nx <= 0x7ffffffe;
    const bool value = reachable && e.resultsPerPoint == 1 && e.orderFlags[0] != 0;
    const bool slope = reachable && e.resultsPerPoint == 2 && e.orderFlags[0] != 0 && e.orderFlags[1] != 0;
    const std::int64_t fused = value ? e.pointCount : slope ? e.pointCount / 16 * 16 : 0;
    evaluatePolynomial<FusedCubic>(e, 0, fused);
    evaluatePolynomial<Cubic>(e, fused, e.pointCount);
  } else {
    evaluatePolynomial<Kind>(e, 0, e.pointCount);
  }
  return DfStatusOk;
}

}  // namespace df

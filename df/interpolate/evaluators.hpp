#pragma once

#include <algorithm>
#include <cmath>
#include <complex>
#include <cstdint>
#include <type_traits>

#include "df/interpolate/evaluation.hpp"
#include "platform/memory.hpp"

/// Values and derivatives of all spline kinds at points whose cells are known. A kind is a small type that says which
/// piece or node a point belongs to, and what that makes of it; evaluate() does the rest for all of them.
namespace df {

// Kinds with polynomials in powers of the distance from the left end of a piece. They have as many derivatives that
// aren't always 0, the value among them, as coefficients.

/// The pieces lie between neighbouring nodes. Points outside the partition belong to the end pieces.
template <std::int64_t coefficients>
struct BetweenNodes {
  template <class T>
  static std::int64_t size(const Evaluation<T>&) {
    return coefficients;
  }
  /// Finds the pieces of points in some cells.
  template <class T>
  static auto finder(const Evaluation<T>& e) {
    return [nx = e.grid.nx](Reals<T>, Indices<T> cells) { return cells.clamped(1, nx - 1).plus(-1); };
  }
  template <class V>
  using Row = FourCoefficients<V>;
  template <class V>
  static Row<V> read(const Coefficients<V>& all) {
    return all.read(0, coefficients);
  }
};

struct Linear : BetweenNodes<2> {
  template <class V>
  static V derivative(std::int64_t order, V d, const FourCoefficients<V>& c) {
    return order == 0 ? fma(c[1], d, c[0]) : c[1];
  }
};

struct Quadratic : BetweenNodes<3> {
  template <class V>
  static V derivative(std::int64_t order, V d, const FourCoefficients<V>& c) {
    return order == 0 ? fma(fma(d, c[2], c[1]), d, c[0]) : order == 1 ? fma(c[2] + c[2], d, c[1]) : c[2] + c[2];
  }
};

/// The pieces meet between the nodes; each is about the node inside it.
struct QuadSubb : Quadratic {
  template <class T>
  static auto finder(const Evaluation<T>& e) {
    const SubbotinKnots<T> knots(e.grid.nx, e.grid.x, e.grid.uniform ? uniformBit : 0, e.ic, e.icType);
    return [knots, left = Quadratic::finder(e)](Reals<T> t, Indices<T> cells) {
      const Indices<T> pieces = left(t, cells);
      return pieces.plus(1, lessEqual<simd::Compare::Quiet>(pieces.plus(1).of(knots), t));
    };
  }
};

/// All derivatives share one product.
struct Cubic : BetweenNodes<4> {
  template <class V>
  static V derivative(std::int64_t order, V d, const FourCoefficients<V>& c) {
    using T = typename V::Element;
    return order == 0   ? fma(fma(d * c[3] + c[2], d, c[1]), d, c[0])
           : order == 1 ? fma(fma(d * c[3], V(T{3}), c[2] + c[2]), d, c[1])
           : order == 2 ? fma(d * c[3], V(T{6}), c[2] + c[2])
                        : c[3] * V(T{6});
  }
};

/// All steps are fused, and no product is shared: fastest for the value, alone or with the slope.
struct FusedCubic : BetweenNodes<4> {
  template <class V>
  static V derivative(std::int64_t order, V d, const FourCoefficients<V>& c) {
    using T = typename V::Element;
    return order == 0 ? fma(fma(fma(d, c[3], c[2]), d, c[1]), d, c[0])
                      : fma(fma(d, V(T{3}) * c[3], c[2] + c[2]), d, c[1]);
  }
};

/// A polynomial of any degree, which the task knows.
struct Arbitr : BetweenNodes<0> {
  template <class T>
  static std::int64_t size(const Evaluation<T>& e) {
    return e.order;
  }
  template <class V>
  using Row = Coefficients<V>;
  template <class V>
  static const Row<V>& read(const Coefficients<V>& all) {
    return all;
  }
  /// The factors that differentiation brings to a coefficient are multiplied one after the other, each product rounded.
  template <class V>
  static V derivative(std::int64_t order, V d, const Coefficients<V>& all) {
    using T = typename V::Element;
    const std::int64_t last = all.size() - 1;
    V result;
    FourCoefficients<V> c;
    for (std::int64_t power = last; power >= order; --power) {
      if (power == last || power % 4 == 3) c = all.read(power / 4 * 4, static_cast<int>(power % 4 + 1));
      V x = c[power % 4];
      for (std::int64_t i = 0; i < order; ++i) x = x * V(static_cast<T>(power - i));
      result = power == last ? x : fma(result, d, x);
    }
    return result;
  }
};

// Kinds that take the value of a node. They have no derivatives.

/// On (x[k-1], x[k]] the value of node k.
struct StepLeft {
  template <class T>
  static Indices<T> node(const Evaluation<T>& e, Reals<T> t, Indices<T> cells, Reals<T> leftEnds) {
    const std::int64_t last = e.grid.nx - 1;
    if (e.leftEnds != nullptr) {
      const auto right = static_cast<typename Indices<T>::Mask>(~lessEqual<simd::Compare::Quiet>(t, leftEnds));
      return cells.plus(1, right).clamped(0, last);
    }
    // Callers compute the nodes of an even grid in the way that fits their integers, and a point is on one or isn't.
    const bool twoRoundings = e.grid.uniform && e.cells.wide;
    const Indices<T> left = cells.clamped(1, last + 1).plus(-1);
    const Reals<T> node = twoRoundings ? left.real() * Reals<T>(e.grid.h) + Reals<T>(e.grid.x[0]) : left.of(e.grid);
    return cells.clamped(0, last + 1).plus(-1, lessEqual<simd::Compare::Quiet>(t, node)).clamped(0, last);
  }
};

/// On [x[k], x[k+1]) the value of node k.
struct StepRight {
  template <class T>
  static Indices<T> node(const Evaluation<T>& e, Reals<T> t, Indices<T> cells, Reals<T>) {
    if (e.leftEnds != nullptr) return cells;
    const std::int64_t last = e.grid.nx - 1;
    // A point on the last node is in the cell before it.
    return cells.plus(-1).clamped(0, last).plus(last, equal(t, Reals<T>(e.grid.last()))).clamped(0, last);
  }
};

/// Points must be nodes.
struct LookUp {
  /// How far from a computed node of an even grid a point may lie: never as far as another one.
  template <class T>
  static T tolerance(const Grid<T>& grid) {
    return std::min<T>(sizeof(T) == sizeof(float) ? 0x1p-12 : 0x1p-40, grid.h / 8);
  }

  /// The node on which a point is, or -1.
  template <class T>
  static std::int64_t nodeAt(const Grid<T>& grid, T t, std::int64_t cell) {
    cell = std::min(cell, grid.nx);
    if (cell < 1) return -1;
    if (t == grid.last()) return grid.nx - 1;
    if (!grid.uniform) return t == grid.x[cell - 1] ? cell - 1 : cell < grid.nx && t == grid.x[cell] ? cell : -1;
    const T left = -static_cast<T>(cell - 1), most = tolerance(grid);
    const auto distance = [&](T minusNode) { return std::abs(t + std::fma(minusNode, grid.h, -grid.x[0])); };
    if (!(distance(left) > most)) return cell - 1;
    return cell < grid.nx && distance(left - 1) < most ? cell : -1;
  }

  template <class T>
  static Indices<T> node(const Evaluation<T>& e, Reals<T> t, Indices<T> cells, Reals<T>) {
    constexpr int lanes = Indices<T>::count;
    std::int64_t nodes[lanes];
    T points[lanes];
    cells.store(nodes);
    simd::store(points, t);
    for (int i = 0; i < lanes; ++i) nodes[i] = nodeAt(e.grid, points[i], nodes[i]);
    return {{nodes, true}, 0, lanes};
  }
};

/// Lets the caller's own function compute all results.
template <class T>
int askCallBack(const Evaluation<T>& e) {
  constexpr std::int64_t localResults = 1024, localPieces = 1024;
  T resultsHere[localResults];
  std::int64_t piecesHere[localPieces];
  core::Block<T> allocatedResults;
  core::Block<std::int64_t> allocatedPieces;

  const std::int64_t width = e.resultsPerPoint, count = e.functions * e.pointCount * width;
  if (count > localResults && !(allocatedResults = core::allocate<T>(count))) return DfStatusNoMemory;
  T* const results = allocatedResults ? allocatedResults.get() : resultsHere;
  std::fill_n(results, count, T{0});

  const auto* pieces = static_cast<const std::int64_t*>(e.cells.first);
  if (!e.cells.wide) {
    if (e.pointCount > localPieces && !(allocatedPieces = core::allocate<std::int64_t>(e.pointCount)))
      return DfStatusNoMemory;
    std::int64_t* const copy = allocatedPieces ? allocatedPieces.get() : piecesHere;
    std::copy_n(static_cast<const std::int32_t*>(e.cells.first), e.pointCount, copy);
    pieces = copy;
  }

  std::int64_t pointCount = e.pointCount;
  const int status = e.callBack(&pointCount, pieces, e.points, results, e.callBackParams, nullptr);
  for (std::int64_t j = 0; j < e.functions; ++j)
    for (std::int64_t k = 0; k < e.pointCount; ++k)
      std::copy_n(results + (j * e.pointCount + k) * width, width, e.resultsOf(j) + e.row(k) * width);
  return status;
}

/// The requests of most calls have loops of their own.
enum class Request { Value, ValueAndSlope, Any };

/// The polynomials of one function, a vector of points at a time.
template <class Kind, class V, Request request, class T>
[[gnu::flatten, gnu::noinline]] void evaluateFunction(const Evaluation<T>& given, std::int64_t j, std::int64_t first,
                                                      std::int64_t end) {
  constexpr int lanes = V::count;
  const Evaluation<T> e = given;  // a copy that no write to the results can change
  const std::int64_t size = Kind::size(e);
  const T* const coefficients = e.coefficients[e.firstFunction + j];
  T* const results = e.resultsOf(j);
  const auto finder = Kind::finder(e);

  // Neighbouring points often share a piece, whose coefficients then stay in the registers.
  std::int64_t sharedPiece = -1;
  V leftEnds;
  typename Kind::template Row<V> c;
  auto round = [=](std::int64_t k, int n) mutable __attribute__((always_inline)) {
    const Reals<T> t = n == lanes ? simd::load(e.points + k) : simd::load(e.points + k, n);
    const Indices<T> cells(e.cells, k, n), pieces = e.leftEnds != nullptr ? cells : finder(t, cells);
    if (!pieces.allAre(sharedPiece)) {
      leftEnds = e.leftEnds != nullptr ? Reals<T>(simd::load(e.leftEnds + k, n)) : pieces.of(e.grid);
      c = Kind::read(Coefficients<V>(coefficients, size, pieces));
      sharedPiece = e.leftEnds == nullptr && pieces.allAre(pieces.first()) ? pieces.first() : -1;
    }
    const V d = V(t) - leftEnds;
    if constexpr (request == Request::Value) {
      simd::store(results + k, n, Kind::derivative(0, d, c));
    } else if constexpr (request == Request::ValueAndSlope) {
      simd::store(reinterpret_cast<std::complex<T>*>(results) + k, n,
                  {Kind::derivative(0, d, c), Kind::derivative(1, d, c)});
    } else {
      V x[4];
      std::int64_t written = 0, ready = 0;
      const auto write = [&] {
        e.write({x[0], x[1], x[2], x[3]}, ready, n, results + written, k);
        written += ready;
        ready = 0;
      };
      for (std::int64_t order = 0; order < size; ++order) {
        if (e.requested(order)) x[ready++] = Kind::derivative(order, d, c);
        if (ready == 4) write();
      }
      if (ready > 0) write();
    }
  };
  if constexpr (request != Request::Any)
    for (; first + lanes <= end; first += lanes) round(first, lanes);
  for (; first < end; first += lanes) round(first, static_cast<int>(std::min<std::int64_t>(end - first, lanes)));
}

template <class Kind, class V, class T>
void evaluatePieces(const Evaluation<T>& e, std::int64_t first, std::int64_t end) {
  if (first == end) return;
  const bool value = e.rowOfPoint == nullptr && e.orderFlags[0] != 0;
  for (std::int64_t j = 0; j < e.functions; ++j)
    if (value && e.resultsPerPoint == 1)
      evaluateFunction<Kind, V, Request::Value>(e, j, first, end);
    else if (value && e.resultsPerPoint == 2 && e.orderFlags[1] != 0)
      evaluateFunction<Kind, V, Request::ValueAndSlope>(e, j, first, end);
    else
      evaluateFunction<Kind, V, Request::Any>(e, j, first, end);
}

template <class Kind, class T>
[[gnu::flatten]] void evaluateNodes(const Evaluation<T>& e) {
  constexpr int lanes = Indices<T>::count;
  const auto round = [&](std::int64_t k, int n) __attribute__((always_inline)) {
    const Reals<T> leftEnds = e.leftEnds != nullptr ? simd::load(e.leftEnds + k, n) : simd::Vec<T>(T{0});
    const Indices<T> node = Kind::node(e, Reals<T>(simd::load(e.points + k, n)), Indices<T>(e.cells, k, n), leftEnds);
    for (std::int64_t j = 0; j < e.functions; ++j) {
      const Values<T> values = e.values[e.firstFunction + j];
      const Reals<T> x = (values.stride == 1 ? node : node.times(values.stride)).of(values.first);
      e.write({x, x, x, x}, 1, n, e.resultsOf(j), k);
    }
  };
  std::int64_t k = 0;
  for (; k + lanes <= e.pointCount; k += lanes) round(k, lanes);
  if (k < e.pointCount) round(k, static_cast<int>(e.pointCount - k));
}

template <class Kind, class T>
int evaluate(const Evaluation<T>& e) {
  constexpr bool lookUp = std::is_same_v<Kind, LookUp>;
  if constexpr (lookUp)
    for (std::int64_t k = 0; k < e.pointCount; ++k)
      if (LookUp::nodeAt(e.grid, e.points[k], e.cells[k]) < 0) return DfStatusLookupNotANode;
  if (e.callBack != nullptr) return askCallBack(e);
  if (e.functions < 1) return DfStatusOk;

  if constexpr (lookUp || std::is_same_v<Kind, StepLeft> || std::is_same_v<Kind, StepRight>) {
    if (lookUp && e.resultsPerPoint != 1) return DfStatusLookupBadResultCount;
    if (e.orderFlags[0] == 0) return lookUp ? DfStatusLookupValueNotRequested : DfStatusOk;
    evaluateNodes<Kind>(e);
  } else if constexpr (std::is_same_v<Kind, Cubic>) {
    // Callers rely on the last bits, which differ between the two ways.
    const bool common = e.grid.nx <= 0x7ffffffe && e.orderFlags[0] != 0;
    const bool value = common && e.resultsPerPoint == 1;
    const bool valueAndSlope = common && e.resultsPerPoint == 2 && e.orderFlags[1] != 0;
    const std::int64_t end = value || valueAndSlope ? e.pointCount / 16 * 16 : 0;
    evaluatePieces<FusedCubic, simd::Vec<T>>(e, 0, end);
    if (value)
      evaluatePieces<FusedCubic, Reals<T>>(e, end, e.pointCount);
    else
      evaluatePieces<Cubic, Reals<T>>(e, end, e.pointCount);
  } else {
    evaluatePieces<Kind, Reals<T>>(e, 0, e.pointCount);
  }
  return DfStatusOk;
}

}  // namespace df

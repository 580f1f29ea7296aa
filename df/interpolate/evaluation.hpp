#pragma once

#include <cstdint>

#include "df/exports.hpp"
#include "df/grid.hpp"
#include "df/interpolate/request.hpp"
#include "df/pieces.hpp"

/// What the evaluators of all spline kinds share: their arguments.
namespace df {

/// The arguments of an evaluator; DFEvaluator says more. Function j is the j-th one of this call.
template <class T>
struct Evaluation {
  std::int64_t pointCount;
  const T* points;
  Integers cells;     // or pieces, when their left ends are given
  const T* leftEnds;  // null, or an end for each point
  Grid<T> grid;
  const T* ic;
  std::int64_t icType;

  std::int64_t firstFunction, functions;
  ValueView<T> values;
  const T* const* coefficients;
  std::int64_t order;

  const std::int64_t* orderFlags;  // of the derivatives 0 to 3
  std::int64_t flagCount;
  Integers flags;  // of all derivatives

  T* results;
  std::int64_t resultsPerPoint, rowsPerFunction;
  const std::int64_t* rowOfPoint;

  DFInterpolationCallBack<T> callBack;
  void* callBackParams;

  bool requested(std::int64_t derivative) const {
    return derivative < 4 ? orderFlags[derivative] != 0 : derivative < flagCount && flags[derivative] != 0;
  }
  T* resultsOf(std::int64_t j) const { return results + j * rowsPerFunction * resultsPerPoint; }
  std::int64_t row(std::int64_t point) const { return rowOfPoint != nullptr ? rowOfPoint[point] : point; }

  /// Writes `some` neighbouring results, at most four, of n points from `point` on. The first result of row 0 is at
  /// `to`.
  [[gnu::always_inline]] void write(const simd::Columns<T>& x, std::int64_t some, int n, T* to,
                                    std::int64_t point) const {
    if (rowOfPoint == nullptr && resultsPerPoint == 1) return simd::store(to + point, n, x.a);
    simd::storeRows(
        x, n, [&](int lane) { return to + row(point + lane) * resultsPerPoint; }, static_cast<int>(some));
  }
};

}  // namespace df

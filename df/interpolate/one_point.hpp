#pragma once

#include <cmath>
#include <cstdint>

#include "df/interpolate/request.hpp"
#include "df/search/one_point.hpp"

/// One point of one polynomial spline of degree 1 to 3. Programs ask for such points in their inner loops, so there is
/// no set-up, no memory and no kernel on the way.
namespace df {

/// A derivative at the distance d from where the piece with the coefficients c starts. The evaluators take other steps,
/// and callers rely on the last bits of both.
template <class T>
[[gnu::always_inline]] inline T derivativeOfPiece(std::int64_t derivative, std::int64_t order, const T* c, T d) {
  const bool linear = order == 2, quadratic = order == 3;
  switch (derivative) {
    case 0: {
      T value = c[order - 1];
      for (std::int64_t p = order - 2; p >= 0; --p) value = std::fma(value, d, c[p]);
      return value;
    }
    case 1:
      return linear      ? c[1]
             : quadratic ? std::fma(d + d, c[2], c[1])
                         : std::fma(std::fma(c[3], 3 * d, c[2] + c[2]), d, c[1]);
    case 2:
      return linear ? 0 : quadratic ? c[2] + c[2] : std::fma(c[3], 6 * d, c[2] + c[2]);
    default:
      return linear || quadratic ? 0 : 6 * c[3];
  }
}

template <class T>
[[gnu::always_inline]] inline int interpolatePoint(const DFTask1D<T>& task, const Call<T>& call, bool cellGiven) {
  const Grid<T> nodes = task.grid();
  const T t = *call.points;
  const bool wide = task.head.wideIntegers();
  const Region region = regionOf(nodes, t);
  const auto cell = [&] { return cellGiven ? Integers{call.cells, wide}[0] : cellOfPoint(task, nodes, t); };
  const std::int64_t piece = region == Left ? 0 : region == Right ? task.nx - 2 : pieceOfCell(cell(), task.nx);

  const UserFunction<T> userFunction = region == Left ? call.left : region == Right ? call.right : call.inside;
  if (userFunction.call != nullptr) {
    std::int64_t count = 1;
    return userFunction.call(&count, &piece, &t, call.results, userFunction.params, nullptr);
  }
  if (task.checkCoefficients() != DfStatusOk) return DfStatusNullCoefficients;
  const T* const coefficients = task.coeffPtrs[0] + piece * task.order;
  const T d = t - nodes[piece];
  T* result = call.results;
  for (std::int64_t order = 0; order < call.orderCount; ++order)
    if (Integers{call.orderFlags, wide}[order] != 0) *result++ = derivativeOfPiece(order, task.order, coefficients, d);
  if (result == call.results && call.orderCount >= 0) *result = derivativeOfPiece(0, task.order, coefficients, d);
  return DfStatusOk;
}

}  // namespace df

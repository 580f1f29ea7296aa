#pragma once

#include <cstdint>

#include "df/exports.hpp"
#include "df/points.hpp"

/// What a call of the interpolation entry wants, and where.
namespace df {

/// The derivatives that are wanted: the value alone when the caller names none.
struct Orders {
  std::int64_t count;          // of the caller's flags
  const void* flags;           // one an order
  std::int64_t first[4] = {};  // flags of orders 0 to 3
  std::int64_t wanted = 0;
  std::int64_t highest = 0;  // of the wanted ones

  Orders(std::int64_t count, const void* flags, bool wide) : count(count), flags(flags) {
    for (std::int64_t order = 0; order < count; ++order) {
      if (Integers{flags, wide}[order] == 0) continue;
      if (order < 4) first[order] = 1;
      ++wanted;
      highest = order;
    }
    if (wanted == 0) wanted = first[0] = 1;
  }
};

/// How far apart the results of neighbouring functions, points and orders stand.
struct Layout {
  std::int64_t function, point, order;
  bool asEvaluated = false;  // evaluators can write the caller's array themselves

  static DfStatus choose(std::int64_t hint, std::int64_t functions, std::int64_t points, std::int64_t orders,
                         Layout& layout) {
    // No array has room for results whose size overflows. With all others, any part of it can be multiplied out.
    std::int64_t size = sizeof(double);
    for (const std::int64_t count : {points, functions, orders})
      if (__builtin_mul_overflow(size, count, &size)) return DfStatusNoMemory;

    const Layout rows = {points * orders, orders, 1};
    switch (hint) {
      case 0:
      case DfHintRows:
      case DfHintSeparate:
        layout = rows;
        break;
      case DfHintColumns:
        layout = {orders * points, 1, points};
        break;
      case 0x100:
        layout = {orders, functions * orders, 1};
        break;
      case 0x200:
        layout = {1, orders * functions, functions};
        break;
      default:
        return DfStatusBadInterpLayout;
    }
    // With one function, or one order, other layouts are the same as rows.
    layout.asEvaluated = layout.point == rows.point && (layout.order == rows.order || orders == 1) &&
                         (layout.function == rows.function || functions == 1);
    return DfStatusOk;
  }
};

/// A call-back that takes the place of the task's functions in a region.
template <class T>
struct UserFunction {
  DFInterpolationCallBack<T> call;
  void* params;
};

/// What a caller passes beside the task, in the order of DFInterpolation.
template <class T>
struct Call {
  std::int64_t type, pointCount;
  const T* points;
  std::int64_t pointHint, orderCount;
  const void* orderFlags;
  const T* searchHint;
  T* results;
  std::int64_t resultHint;
  void* cells;
  UserFunction<T> left, right, inside;
  DFSearchCallBack<T> searchCb;
  void* searchCbParams;
  const ThreadingServices* threading;
};

}  // namespace df

#pragma once

#include <cstdint>

#include "df/exports.hpp"
#include "df/grid.hpp"
#include "simd/pairs.hpp"

/// What the integration entry and the integrators tell each other.
namespace df {

/// Pairs of limits, and their cells.
template <class T>
struct Pairs {
  std::int64_t count = 0;
  const T* lower = nullptr;
  const std::int64_t* lowerCells = nullptr;
  const T* upper = nullptr;
  const std::int64_t* upperCells = nullptr;
};

/// Functions, and the pairs to integrate them between.
template <class T>
struct Integration {
  Pairs<T> pairs;
  Grid<T> nodes;
  const T* const* coefficients;
  std::int64_t order;
  ValueView<T> values;
  const T* ic;
  std::int64_t icType;

  static Integration of(const DFTask1D<T>& task, const Pairs<T>& pairs = {}) {
    return {pairs, task.grid(), task.coeffPtrs, task.order, task.values(), task.ic, task.icType};
  }
  SubbotinKnots<T> knots() const { return {nodes.nx, nodes.x, nodes.uniform ? uniformBit : 0, ic, icType}; }
};

/// Sums of the pieces before each one, of every function, which a call computes once for all of its pairs. They make
/// the time for a pair independent of its length.
struct Known {
  const simd::Pair<double>* sums = nullptr;
  std::int64_t length = 0;  // for each function; the last one is the sum of all

  /// Null where there are none, or where a piece isn't finite.
  const simd::Pair<double>* of(std::int64_t j) const {
    if (sums == nullptr) return nullptr;
    const simd::Pair<double>* const own = sums + j * length;
    return __builtin_isfinite(own[length - 1].low) ? own : nullptr;
  }
};

/// A call-back that takes the place of the task's functions in a region.
template <class T>
struct UserIntegral {
  DFIntegrationCallBack<T> call;
  void* params;
};

/// What the integration entry asks of a kind of functions.
template <class T>
struct IntegratorsOfKind {
  void (*integrate)(const Integration<T>&, const Known&, std::int64_t function, T* results);
  int (*withCallBacks)(const Integration<T>&, const Known&, const UserIntegral<T> (&byRegion)[3],
                       std::int64_t functions, T* rows);
  /// The integral of the task's first function over one interval, whose cells aren't known.
  void (*pair)(const DFTask1D<T>&, T lower, T upper, T* result);
  /// sums[k] becomes the integral of a function over the pieces before piece k, up to k = nx.
  void (*sumUp)(const Integration<T>&, std::int64_t function, simd::Pair<double>* sums);
};
template <class T>
const IntegratorsOfKind<T>& integratorsOf(DFSplineKind kind);

}  // namespace df

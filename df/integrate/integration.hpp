#pragma once

#include <array>
#include <cstdint>

#include "df/exports.hpp"
#include "df/grid.hpp"
#include "simd/pairs.hpp"

/// What integrators of all kinds and both precisions share.
///
/// An integrator is made for an Integration and what is Known, and has
///   integrate(j, results): the integrals of function j over all pairs;
///   inPiece(j, piece, from, to): the same for one pair inside a piece, where pieces are cells (byCells);
///   left(j, from, to, sum), right(...): what the end pieces add to a sum beyond the partition;
///   inside(j, fromCell, from, toCell, to, sum): the same between two points of the partition, with the cells of the
///     limits that they come from.
namespace df {

/// Pairs of limits, their cells, and the functions to integrate.
template <class T>
struct Integration {
  Grid<T> nodes;
  std::int64_t pairCount;
  const T* lower;
  const std::int64_t* lowerCells;
  const T* upper;
  const std::int64_t* upperCells;
  const T* const* coefficients;
  std::int64_t order;
  ValueView<T> values;
  const T* ic;
  std::int64_t icType;

  SubbotinKnots<T> knots() const { return {nodes.nx, nodes.x, nodes.uniform ? uniformBit : 0, ic, icType}; }
};

/// Integrals that a call computes once for all of its pairs.
template <class T>
struct Known;

/// Sums of the pieces before each one, of every function. They make the time for a pair independent of its length.
template <>
struct Known<double> {
  const simd::Pair<double>* sums = nullptr;
  std::int64_t length = 0;  // for each function; the last one is the sum of all

  /// Null where there are none, or where a piece isn't finite.
  const simd::Pair<double>* of(std::int64_t j) const {
    if (sums == nullptr) return nullptr;
    const simd::Pair<double>* const own = sums + j * length;
    return __builtin_isfinite(own[length - 1].low) ? own : nullptr;
  }
};

/// Integrals between two pairs of neighbouring cells around which most limits lie.
template <>
struct Known<float> {
  bool any = false;
  std::array<std::int64_t, 4> cells = {};
  const float* integrals = nullptr;  // of each function: from the left end of cell 2 to that of 3, and from 1 to 4
};

/// A call-back that takes the place of the task's functions in a region.
template <class T>
struct UserIntegral {
  DFIntegrationCallBack<T> call;
  void* params;
};

/// The integrators of a kind of functions, for the integration entry.
template <class T>
struct IntegratorsOfKind {
  void (*integrate)(const Integration<T>&, const Known<T>&, std::int64_t function, T* results);
  int (*withCallBacks)(const Integration<T>&, const Known<T>&, const UserIntegral<T> (&byRegion)[3],
                       std::int64_t functions, T* rows);
  /// The integral of the task's first function over one interval, whose cells aren't known.
  void (*pair)(const DFTask1D<T>&, T lower, T upper, T* result);
};
template <class T>
const IntegratorsOfKind<T>& integratorsOf(DFSplineKind kind);

/// sums[k] becomes the integral of function j over the pieces before piece k, up to k = nx.
void sumUpPieces(DFSplineKind kind, const Integration<double>& task, std::int64_t j, simd::Pair<double>* sums);

}  // namespace df

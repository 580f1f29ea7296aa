#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "df/grid.hpp"

/// What a data-fitting operation answers. A negative answer of a user's call-back is passed on as it is.
enum DfStatus : int {
  DfStatusOk = 0,
  DfStatusNullTask = -1000,
  DfStatusNoMemory = -1001,
  DfStatusUnsupportedMode = -1002,
  DfStatusBadNodeCount = -1004,
  DfStatusNullNodes = -1005,
  DfStatusBadNodeHint = -1006,
  DfStatusBadFunctionCount = -1007,
  DfStatusNullValues = -1008,
  DfStatusBadValueHint = -1009,
  DfStatusBadOrder = -1010,
  DfStatusUnsupportedSpline = -1011,
  DfStatusBadInternalCondType = -1012,
  DfStatusBadInternalCond = -1013,
  DfStatusBadBoundaryCondType = -1014,
  DfStatusNullBoundaryCond = -1015,
  DfStatusNullCoefficients = -1016,
  DfStatusBadCoefficientHint = -1017,
  DfStatusPeriodicMismatch = -1018,
  DfStatusBadParameterId = -1019,
  DfStatusBadFunctionIndex = -1020,
  DfStatusLookupNotANode = -1022,
  DfStatusLookupBadResultCount = -1024,
  DfStatusLookupValueNotRequested = -1025,
  DfStatusBadSearchHint = -1026,
  DfStatusBadInterpLayout = -1028,
  DfStatusBadIntegrLayout = -1034,
  DfStatusBadFlagValue = -1036,
  DfStatusNullOutput = -1037,
  DfStatusSolverFailed = -1500,
  DfStatusCellsFinal = 1000,  // answered by a user's search call-back: its cells need no completion
};

/// Layout hints of function values, coefficients and results.
enum : std::int64_t {
  DfHintRows = 0x10,      // also 0: function after function
  DfHintColumns = 0x20,   // node after node
  DfHintSeparate = 0x80,  // one array a function
};
inline bool isLayoutHint(std::int64_t hint) {
  return hint == 0 || hint == DfHintRows || hint == DfHintColumns || hint == DfHintSeparate;
}

/// Boundary conditions of splines. Those of a left and a right end are added up.
enum : std::int64_t {
  DfBoundaryNotAKnot = 1,
  DfBoundaryFree = 2,
  DfBoundaryLeftFirstDerivative = 4,
  DfBoundaryRightFirstDerivative = 8,
  DfBoundaryLeftSecondDerivative = 0x10,
  DfBoundaryRightSecondDerivative = 0x20,
  DfBoundaryPeriodic = 0x40,
  DfBoundaryMiddleValue = 0x80,  // a quadratic spline's value in the middle of its first cell
};

struct DFTaskHeader {
  std::uint32_t intWidthFlag;  // 0: the caller's integers are 32-bit, anything else: 64-bit
  std::uint8_t kind;           // 4: data fitting
  std::uint32_t precision;     // 0 single, 1 double
  std::uint32_t live;          // 1 once the header is filled

  bool wideIntegers() const { return intWidthFlag != 0; }
};

/// A data-fitting task. Callers keep the nodes, values, conditions and coefficients; the task owns only the two arrays
/// of pointers to them and the bin table. Front ends were compiled against this layout, up to binScale.
///
/// The coefficients of function j start at coeffPtrs[j]: piece after piece, `order` values each, in ascending powers of
/// (t - left node of the piece). A Subbotin spline has nx pieces, each about the node inside it; others have nx - 1.
template <class T>
struct DFTask1D {
  DFTaskHeader head;
  std::int64_t nx;
  const T* x;          // nx ascending nodes, or the two ends when xHint is 4
  std::int64_t xHint;  // 0 or 1 general, 2 quasi-uniform, 4 uniform
  std::int64_t ny;     // functions
  const T** yPtrs;     // null, or an entry a function (by columns: one entry); an entry not given yet is null
  std::int64_t yHint;
  std::int64_t order;       // coefficients a piece
  std::int64_t splineType;  // tells with the order what the functions are: see chooseKind
  std::int64_t icType;      // what ic holds; only Subbotin splines look at it: see SubbotinKnots
  const T* ic;
  std::int64_t bcType;
  const T* bc;
  T** coeffPtrs;  // null, or an entry a function; an entry not given yet is null
  std::int64_t coeffHint;
  std::uint32_t flag23;
  std::int64_t binCount;
  std::int64_t* binTable;  // null: no table fits the nodes, search all of them
  T binScale;
  std::int64_t yRoom, coeffRoom;  // lengths of the arrays of pointers
  bool onlyEnds;                  // x may hold no more than the two ends, whatever the hint says by now

  std::int64_t functions() const { return ny < 1 ? 1 : ny; }
  df::Grid<T> grid() const { return {nx, x, xHint}; }
  df::ValueView<T> values() const { return {yPtrs, yHint, ny}; }
  df::SubbotinKnots<T> subbotinKnots() const { return {nx, x, xHint, ic, icType}; }

  /// Whether the functions have values and coefficients: every array that the layout names.
  DfStatus checkValues() const {
    return complete(yPtrs, yHint == DfHintColumns ? 1 : functions()) ? DfStatusOk : DfStatusNullValues;
  }
  DfStatus checkCoefficients() const {
    return complete(coeffPtrs, functions()) ? DfStatusOk : DfStatusNullCoefficients;
  }

  /// A spline can be constructed only from values that are there, into coefficients that are there.
  DfStatus checkArrays() const {
    const DfStatus status = checkValues();
    return status == DfStatusOk ? checkCoefficients() : status;
  }

 private:
  template <class P>
  static bool complete(P* pointers, std::int64_t count) {
    return pointers != nullptr && std::find(pointers, pointers + count, nullptr) == pointers + count;
  }
};
static_assert(offsetof(DFTask1D<double>, nx) == 16 && offsetof(DFTask1D<double>, flag23) == 128 &&
              offsetof(DFTask1D<double>, binCount) == 136 && offsetof(DFTask1D<double>, binScale) == 152 &&
              offsetof(DFTask1D<float>, binScale) == 152);

/// Names of a task's fields for the editors and queries: 1 to 5 are pointers, 14 to 23 integers.
enum : std::int64_t {
  DfIdNodes = 1,
  DfIdValues = 2,
  DfIdInternalConds = 3,
  DfIdBoundaryConds = 4,
  DfIdCoefficients = 5,
  DfIdNodeCount = 14,
  DfIdNodeHint = 15,
  DfIdFunctionCount = 16,
  DfIdValueHint = 17,
  DfIdOrder = 18,
  DfIdSplineType = 19,
  DfIdInternalCondType = 20,
  DfIdBoundaryCondType = 21,
  DfIdCoefficientHint = 22,
  DfIdFlag = 23,
};

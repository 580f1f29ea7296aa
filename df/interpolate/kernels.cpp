// The evaluators: a block of points on the calling thread, for interpolation.
#include "df/interpolate/evaluators.hpp"

using std::int64_t;

// Defines one exported evaluator, which computes nothing itself but packs its flat arguments into
// the request of df::evaluate and returns what that answers. With withCallBack the request covers
// the functions from 0 to ny - 1 and callBack is passed on; without it, functionIndex alone is
// covered and callBack becomes null. For call-back kernels other than LookUp, nodes also serve as
// the left ends of the pieces, ic is null and the grid's hint is 0. The designators must keep the
// order in which the request declares its members.
#define DF_KERNEL(Kind, name, T, Cell, withCallBack)                                                                \
  OZT_EXPORT int name(int64_t nx, const T* nodes, int64_t xHint, const T* ic, int64_t icType, int64_t,              \
                      int64_t rowsPerFunction, int64_t, int64_t pointCount, const T* points, const T* const* yPtrs, \
                      int64_t ny, int64_t functionIndex, int64_t yHint, int64_t order, const T* const* coeffPtrs,   \
                      const Cell* cells, int64_t cellMode, const int64_t* rowOfPoint, T* results, int64_t,          \
                      int64_t derivOrderCount, const void* derivOrderFlags, int64_t resultsPerPoint,                \
                      const int64_t* orderFlags, DFInterpolationCallBack<T> callBack, void* callBackParams, T h) {  \
    const bool piecesGiven = withCallBack && DFSplineKind::Kind != DFSplineKind::LookUp;                            \
    return df::evaluate<df::Kind, T>({                                                                              \
        .pointCount = pointCount,                                                                                   \
        .points = points,                                                                                           \
        .cells = {cells, sizeof(Cell) == sizeof(int64_t)},                                                          \
        .leftEnds = piecesGiven ? nodes : nullptr,                                                                  \
        .grid = {nx, nodes, piecesGiven ? 0 : xHint, h},                                                            \
        .ic = piecesGiven ? nullptr : ic,                                                                           \
        .icType = icType,                                                                                           \
        .firstFunction = withCallBack ? 0 : functionIndex,                                                          \
        .functions = withCallBack ? ny : 1,                                                                         \
        .values = {yPtrs, yHint, ny},                                                                               \
        .coefficients = coeffPtrs,                                                                                  \
        .order = order,                                                                                             \
        .orderFlags = orderFlags,                                                                                   \
        .flagCount = derivOrderCount,                                                                               \
        .flags = {derivOrderFlags, (cellMode & DFCellModeWide) != 0},                                               \
        .results = results,                                                                                         \
        .resultsPerPoint = resultsPerPoint,                                                                         \
        .rowsPerFunction = rowsPerFunction,                                                                         \
        .rowOfPoint = rowOfPoint,                                                                                   \
        .callBack = withCallBack ? callBack : nullptr,                                                              \
        .callBackParams = callBackParams,                                                                           \
    });                                                                                                             \
  }
// Makes four kernels for one kind and element type: cells of 32 or 64 bits, each without and with
// the call-back. Cell fixes the width of the cells alone; that of the derivative flags follows
// from DFCellModeWide at run time, so the two may differ. Names are pasted together: Kind = LookUp
// and t = s would give ozt_df_kernel_s_LookUpSplineEval32. Kind must be known both in DFSplineKind
// and in df, since DF_KERNEL looks it up in both.
#define DF_KERNELS(Kind, Name, t, T)                                                 \
  DF_KERNEL(Kind, ozt_df_kernel_##t##_##Kind##SplineEval32, T, std::int32_t, false)  \
  DF_KERNEL(Kind, ozt_df_kernel_##t##_##Kind##SplineEval64, T, int64_t, false)       \
  DF_KERNEL(Kind, ozt_df_kernel_##t##_##Kind##SplineEval32CB, T, std::int32_t, true) \
  DF_KERNEL(Kind, ozt_df_kernel_##t##_##Kind##SplineEval64CB, T, int64_t, true)
// The letter only enters the symbol, while the type decides the code, so s has to stay with float
// and d with double. A kind added to DF_SPLINE_KINDS gets exported kernels for both types from
// these two lines.
DF_SPLINE_KINDS(DF_KERNELS, s, float)
DF_SPLINE_KINDS(DF_KERNELS, d, double)

#pragma once

#include <cstdint>

#include "df/task.hpp"
#include "platform/export.hpp"

/// Everything of data fitting that others call or that calls them back. T is the task's precision, Cell the integer
/// type of a cell array. A point t has the cell k when x[k-1] <= t < x[k], 0 left of the partition, nx right of it, and
/// nx - 1 on the last node.

struct ThreadingServices;

// clang-format off
/// How cells are found; also the slot in the kernel tables below.
#define DF_SEARCH_METHODS(X, ...) \
  X(Uniform, __VA_ARGS__)         \
  X(QuasiUniform, __VA_ARGS__)    \
  X(Sorted, __VA_ARGS__)          \
  X(Peak, __VA_ARGS__)            \
  X(Hybrid, __VA_ARGS__)          \
  X(UserDef, __VA_ARGS__)         \
  X(UniUserDef, __VA_ARGS__)

/// Kinds of functions that have integrals, and what their integrators are called.
#define DF_INTEGRABLE_KINDS(X, ...) \
  X(Linear, Linear, __VA_ARGS__)    \
  X(Quadratic, Quad, __VA_ARGS__)   \
  X(Cubic, Cub, __VA_ARGS__)        \
  X(QuadSubb, Subb, __VA_ARGS__)    \
  X(Arbitr, Arb, __VA_ARGS__)       \
  X(StepLeft, PwL, __VA_ARGS__)     \
  X(StepRight, PwR, __VA_ARGS__)

/// What kind of function is evaluated; also the slot in the tables below.
#define DF_SPLINE_KINDS(X, ...)       \
  DF_INTEGRABLE_KINDS(X, __VA_ARGS__) \
  X(LookUp, , __VA_ARGS__)

/// Constructions of splines.
#define DF_CONSTRUCTIONS(X, ...) \
  X(Linear, __VA_ARGS__)         \
  X(DefaultCubic, __VA_ARGS__)   \
  X(NaturalCubic, __VA_ARGS__)   \
  X(AkimaCubic, __VA_ARGS__)     \
  X(BesselCubic, __VA_ARGS__)    \
  X(HymanCubic, __VA_ARGS__)     \
  X(HermiteCubic, __VA_ARGS__)   \
  X(Quadratic, __VA_ARGS__)
// clang-format on

#define DF_NAME(Name, ...) Name,
enum class DFSearchMethod : std::int64_t { DF_SEARCH_METHODS(DF_NAME) CellsGiven };
enum class DFSplineKind : std::int64_t { DF_SPLINE_KINDS(DF_NAME) };
#undef DF_NAME

/// A caller's own search. It gets the number of points, the points, and room for a cell and a flag of each point; a
/// cell with a non-zero flag is final, another one is a guess. `side` is 0 or 1 while the lower or upper limits of
/// integrals are searched, else null. It answers DfStatusCellsFinal when no flag needs reading, or a negative status.
template <class T>
using DFSearchCallBack = int (*)(std::int64_t* count, const T* points, std::int64_t* cells, std::int32_t* flags,
                                 void* params, int* side);

/// A caller's own interpolation or extrapolation. It gets the number of points, their pieces and the points, and writes
/// result d of function j at point k to results[(j * count + k) * resultsPerPoint + d].
template <class T>
using DFInterpolationCallBack = int (*)(std::int64_t* count, const std::int64_t* pieces, const T* points, T* results,
                                        void* params, void* unused);

/// A caller's own integrals. It gets the number of intervals, which is 1, the cell of the left end, the left end, the
/// cell of the right end and the right end, and writes the integral of function j to results[j].
template <class T>
using DFIntegrationCallBack = int (*)(std::int64_t* count, const std::int64_t* leftCell, const T* left,
                                      const std::int64_t* rightCell, const T* right, T* results, void* params,
                                      void* unused);

/// The cell mode tells the search kernels of any width, and the evaluators, what the caller's arrays hold.
inline constexpr std::int64_t DFCellModeWide = 1;     // the caller's integers are 64-bit
inline constexpr std::int64_t DFCellModeCallers = 2;  // the cells are the caller's array, not a 64-bit work array

/// Finds the cells of `pointCount` points on the calling thread. `startCell` is where a sorted search starts and, on
/// return, has got to. `methodParam` is the scale 1/h (Uniform, UniUserDef), (nx - 1)/(x[nx-1] - x[0]) (QuasiUniform),
/// the task's binScale (Hybrid) or the most likely cell (Peak). `cbFlags` has room for a flag a point. Only the
/// user-defined searches answer anything but 0.
/// `Cells` is the type behind `cells`: void where `cellMode` decides.
template <class T, class Start, class Cells>
using DFSearchKernel = int(std::int64_t nx, const T* nodes, std::int64_t pointCount, const T* points, Start* startCell,
                           const T* searchHint, std::int64_t binCount, const std::int64_t* binTable, Cells* cells,
                           std::int64_t cellMode, DFSearchCallBack<T> searchCb, void* searchCbParams, int* cbSide,
                           std::int32_t* cbFlags, T methodParam);

/// Evaluates a block of points whose cells are known.
///
/// Plain forms: function `functionIndex` only. `nodes` is the partition, `cells` holds cells; result d of point k goes
/// to results[k * resultsPerPoint + d]. Call-back forms: every function. `nodes` and `cells` hold the left end and the
/// piece of each point (LookUp: partition and cells, as in the plain forms); result d of function j at point k goes to
/// results[(j * rowsPerFunction + (rowOfPoint ? rowOfPoint[k] : k)) * resultsPerPoint + d]. With a `callBack` that one
/// computes the results.
/// The results are the requested derivatives in ascending order (orderFlags[0..3], further ones in derivOrderFlags);
/// those that the kind doesn't have keep what stands there.
template <class T, class Cell>
using DFEvaluator = int(std::int64_t nx, const T* nodes, std::int64_t xHint, const T* ic, std::int64_t icType,
                        std::int64_t searchMethod, std::int64_t rowsPerFunction, std::int64_t blockLength,
                        std::int64_t pointCount, const T* points, const T* const* yPtrs, std::int64_t ny,
                        std::int64_t functionIndex, std::int64_t yHint, std::int64_t order, const T* const* coeffPtrs,
                        const Cell* cells, std::int64_t cellMode, const std::int64_t* rowOfPoint, T* results,
                        std::int64_t reserved, std::int64_t derivOrderCount, const void* derivOrderFlags,
                        std::int64_t resultsPerPoint, const std::int64_t* orderFlags,
                        DFInterpolationCallBack<T> callBack, void* callBackParams, T h);

/// Integrates function `functionIndex` between pairs of limits whose cells are known; the integral of pair i goes to
/// results[i]. Outside the partition the end pieces go on. Search data, call-backs and what is known about a peak
/// aren't read.
template <class T>
using DFIntegrator = int(std::int64_t nx, const T* nodes, std::int64_t xHint, const T* const* coeffPtrs,
                         std::int64_t pairCount, const T* lower, const std::int64_t* lowerCells, const T* upper,
                         const std::int64_t* upperCells, const T* ic, std::int64_t icType, const T* const* yPtrs,
                         std::int64_t ny, std::int64_t functionIndex, std::int64_t yHint, std::int64_t order,
                         std::int64_t lowerHint, std::int64_t upperHint, const T* lowerSearchHint,
                         const T* upperSearchHint, T* results, DFIntegrationCallBack<T> leftCb, void* leftCbParams,
                         DFIntegrationCallBack<T> rightCb, void* rightCbParams, DFIntegrationCallBack<T> interpCb,
                         void* interpCbParams, std::int64_t hasPeakIntegrals, std::int64_t peakCell1,
                         std::int64_t peakCell2, std::int64_t peakCell3, std::int64_t peakCell4, const T* peakIntegrals,
                         T h);

/// Integrates all functions. `rows` has a row of ny numbers for the answers of call-backs and one for each pair. The
/// parts of an interval left of the partition, right of it and inside are left to the call-backs that there are.
template <class T>
using DFIntegratorWithCallBacks = int(std::int64_t nx, const T* nodes, std::int64_t xHint, const T* const* coeffPtrs,
                                      std::int64_t pairCount, const T* lower, const std::int64_t* lowerCells,
                                      const T* upper, const std::int64_t* upperCells, const T* ic, std::int64_t icType,
                                      const T* const* yPtrs, std::int64_t ny, std::int64_t yHint, std::int64_t order,
                                      const T* lowerSearchHint, const T* upperSearchHint, T* rows,
                                      DFIntegrationCallBack<T> leftCb, void* leftCbParams,
                                      DFIntegrationCallBack<T> rightCb, void* rightCbParams,
                                      DFIntegrationCallBack<T> interpCb, void* interpCbParams,
                                      std::int64_t intWidthFlag, T h);

/// Builds the coefficients of a task's functions. The second argument isn't read.
template <class T>
using DFConstruction = int(DFTask1D<T>* task, std::int64_t unused, std::int64_t mode,
                           const ThreadingServices* threading);

/// Values and derivatives at `pointCount` points. interpType 4: `cells` is input; bit 2: it is output; else it isn't
/// used. `derivOrders` and `cells` have the width of the task's integers. Results stand by function, point and
/// derivative (resultHint 0, 0x10, 0x80), by function, derivative and point (0x20), by point, function and derivative
/// (0x100), or by point, derivative and function (0x200).
template <class T>
using DFInterpolation = int(DFTask1D<T>* task, std::int64_t interpType, std::int64_t unused, std::int64_t pointCount,
                            const T* points, std::int64_t pointHint, std::int64_t derivOrderCount,
                            const void* derivOrders, const T* searchHint, T* results, std::int64_t resultHint,
                            void* cells, DFInterpolationCallBack<T> leftCb, void* leftCbParams,
                            DFInterpolationCallBack<T> rightCb, void* rightCbParams,
                            DFInterpolationCallBack<T> interpCb, void* interpCbParams, DFSearchCallBack<T> searchCb,
                            void* searchCbParams, const ThreadingServices* threading);

/// Integrals of all functions between `pairCount` pairs of limits. Hints of limits and search hints are those of a
/// search. The integral of function j over pair i goes to results[i * ny + j] (resultHint 0, 0x20) or
/// results[j * pairCount + i] (0x10, 0x80).
template <class T>
using DFIntegration = int(const DFTask1D<T>* task, std::int64_t unused, std::int64_t pairCount, const T* lower,
                          std::int64_t lowerHint, const T* upper, std::int64_t upperHint, const T* lowerSearchHint,
                          const T* upperSearchHint, T* results, std::int64_t resultHint,
                          DFIntegrationCallBack<T> leftCb, void* leftCbParams, DFIntegrationCallBack<T> rightCb,
                          void* rightCbParams, DFIntegrationCallBack<T> interpCb, void* interpCbParams,
                          DFSearchCallBack<T> searchCb, void* searchCbParams, const ThreadingServices* threading);

#define DF_SEARCH_KERNELS(Method, t, T)                                                               \
  OZT_EXPORT DFSearchKernel<T, std::int64_t, void> ozt_df_kernel_##t##DF##Method##Search1D;           \
  OZT_EXPORT DFSearchKernel<T, std::int32_t, std::int32_t> ozt_df_kernel_##t##DF##Method##Search1D32; \
  OZT_EXPORT DFSearchKernel<T, std::int64_t, std::int64_t> ozt_df_kernel_##t##DF##Method##Search1D64; \
  OZT_EXPORT DFSearchKernel<T, std::int64_t, std::int64_t> ozt_df_kernel_##t##DF##Method##Search1D64Pack;

#define DF_EVALUATORS(Kind, Name, t, T)                                               \
  OZT_EXPORT DFEvaluator<T, std::int32_t> ozt_df_kernel_##t##_##Kind##SplineEval32;   \
  OZT_EXPORT DFEvaluator<T, std::int64_t> ozt_df_kernel_##t##_##Kind##SplineEval64;   \
  OZT_EXPORT DFEvaluator<T, std::int32_t> ozt_df_kernel_##t##_##Kind##SplineEval32CB; \
  OZT_EXPORT DFEvaluator<T, std::int64_t> ozt_df_kernel_##t##_##Kind##SplineEval64CB;

#define DF_INTEGRATORS(Kind, Name, t, T)                                  \
  OZT_EXPORT DFIntegrator<T> ozt_df_kernel_##t##_Integrate##Name##Spline; \
  OZT_EXPORT DFIntegratorWithCallBacks<T> ozt_df_kernel_##t##_Integrate##Name##SplineCB;

#define DF_CONSTRUCTION_ENTRY(Kind, t, T) OZT_EXPORT DFConstruction<T> ozt_df_kernel_##t##DF##Kind##Spline1D;

#define DF_OPERATIONS(t, T)                                                                                            \
  /* Creates a task. When memory runs out, *handle holds what there is of it; it must still be deleted. */             \
  OZT_EXPORT int ozt_df_kernel_##t##NewTask1D(DFTask1D<T>** handle, std::int64_t nx, const T* x, std::int64_t xHint,   \
                                              std::int64_t ny, const T* y, std::int64_t yHint,                         \
                                              std::uint32_t intWidthFlag);                                             \
  OZT_EXPORT int ozt_df_kernel_##t##EditPtr(DFTask1D<T>* task, std::int64_t id, const T* p);                           \
  OZT_EXPORT int ozt_df_kernel_##t##EditIdxPtr(DFTask1D<T>* task, std::int64_t id, std::int64_t index, const T* p);    \
  OZT_EXPORT int ozt_df_kernel_##t##EditPPSpline1D(DFTask1D<T>* task, std::int64_t order, std::int64_t type,           \
                                                   std::int64_t bcType, const T* bc, std::int64_t icType, const T* ic, \
                                                   T* coefficients, std::int64_t coeffHint);                           \
  OZT_EXPORT int ozt_df_kernel_##t##QueryPtr(const DFTask1D<T>* task, std::int64_t id, const T** out);                 \
  OZT_EXPORT int ozt_df_kernel_##t##QueryIdxPtr(const DFTask1D<T>* task, std::int64_t id, std::int64_t index,          \
                                                const T** out);                                                        \
  /* Finds the cell of every point. pointHint 4: `points` holds the ends of evenly spaced points; 0x40: ascending.     \
     searchHint[1] is 1 when most points lie in cell searchHint[4]. `cells` has the width of the task's integers. */   \
  OZT_EXPORT int ozt_df_kernel_##t##DFSearch1D(const DFTask1D<T>* task, std::int64_t unused, std::int64_t pointCount,  \
                                               const T* points, std::int64_t pointHint, const T* searchHint,           \
                                               void* cells, DFSearchCallBack<T> searchCb, void* searchCbParams,        \
                                               const ThreadingServices* threading);                                    \
  DF_CONSTRUCTIONS(DF_CONSTRUCTION_ENTRY, t, T)                                                                        \
  OZT_EXPORT DFInterpolation<T> ozt_df_kernel_##t##DFInterpolate1D;                                                    \
  OZT_EXPORT DFIntegration<T> ozt_df_kernel_##t##DFIntegrate1D;                                                        \
  DF_SEARCH_METHODS(DF_SEARCH_KERNELS, t, T)                                                                           \
  DF_SPLINE_KINDS(DF_EVALUATORS, t, T)                                                                                 \
  DF_INTEGRABLE_KINDS(DF_INTEGRATORS, t, T)

DF_OPERATIONS(s, float)
DF_OPERATIONS(d, double)

/// These serve tasks of both precisions. Integer answers have the width of the task's integers.
/// DeleteTask takes the address of the task's pointer and sets that to null.
OZT_EXPORT int ozt_df_kernel_iEditVal(DFTaskHeader* task, std::int64_t id, std::int64_t value);
OZT_EXPORT int ozt_df_kernel_iQueryVal(const DFTaskHeader* task, std::int64_t id, void* out);
OZT_EXPORT int ozt_df_kernel_DeleteTask(void* handle);

namespace df {

/// The kernels that serve a block inside an interpolation, by DFSearchMethod and by DFSplineKind.
template <class T, class Cell>
struct Kernels;

#define DF_SEARCH_ENTRY(Method, t, bits) ozt_df_kernel_##t##DF##Method##Search1D##bits,
#define DF_EVALUATOR_ENTRY(Kind, Name, t, form) ozt_df_kernel_##t##_##Kind##SplineEval##form,
#define DF_KERNELS(t, T, bits)                                                                                        \
  template <>                                                                                                         \
  struct Kernels<T, std::int##bits##_t> {                                                                             \
    static constexpr DFSearchKernel<T, std::int##bits##_t, std::int##bits##_t>* search[] = {                          \
        DF_SEARCH_METHODS(DF_SEARCH_ENTRY, t, bits)};                                                                 \
    static constexpr DFEvaluator<T, std::int##bits##_t>* evaluate[] = {DF_SPLINE_KINDS(DF_EVALUATOR_ENTRY, t, bits)}; \
    static constexpr DFEvaluator<T, std::int##bits##_t>* evaluateWithCallBack[] = {                                   \
        DF_SPLINE_KINDS(DF_EVALUATOR_ENTRY, t, bits##CB)};                                                            \
  };
DF_KERNELS(s, float, 32)
DF_KERNELS(s, float, 64)
DF_KERNELS(d, double, 32)
DF_KERNELS(d, double, 64)
#undef DF_KERNELS

/// The search kernels whose cell mode decides the width of the cells.
#define DF_KERNELS(t, T)                                                                                          \
  template <>                                                                                                     \
  struct Kernels<T, void> {                                                                                       \
    static constexpr DFSearchKernel<T, std::int64_t, void>* search[] = {DF_SEARCH_METHODS(DF_SEARCH_ENTRY, t, )}; \
  };
DF_KERNELS(s, float)
DF_KERNELS(d, double)
#undef DF_SEARCH_ENTRY
#undef DF_EVALUATOR_ENTRY
#undef DF_KERNELS

}  // namespace df

#undef DF_SEARCH_KERNELS
#undef DF_EVALUATORS
#undef DF_INTEGRATORS
#undef DF_CONSTRUCTION_ENTRY
#undef DF_OPERATIONS

// The integrators: a block of pairs of limits whose cells are known.
#include <tuple>

#include "df/integrate/call_backs.hpp"
#include "df/integrate/integrator.hpp"
#include "df/search/one_point.hpp"

namespace {

using std::int64_t;

/// In the order of DFSplineKind.
template <class T>
using Pieces =
    std::tuple<df::PolynomialPieces<T, 2>, df::PolynomialPieces<T, 3>, df::PolynomialPieces<T, 4>,
               df::SubbotinPieces<T>, df::PolynomialPieces<T, 0>, df::StepPieces<T, 0>, df::StepPieces<T, 1>>;
template <class T, DFSplineKind kind>
using Integrator = df::Integrator<T, std::tuple_element_t<static_cast<std::size_t>(kind), Pieces<T>>>;

template <class T, DFSplineKind kind>
[[gnu::flatten]] void integrate(const df::Integration<T>& task, const df::Known& known, int64_t j, T* results) {
  Integrator<T, kind>(task, known).integrate(j, results);
}

template <class T, DFSplineKind kind>
[[gnu::flatten]] void sumUp(const df::Integration<T>& task, int64_t j, simd::Pair<double>* sums) {
  Integrator<T, kind>(task, {}).sumUp(j, sums);
}

template <class T, DFSplineKind kind>
[[gnu::flatten]] int withCallBacks(const df::Integration<T>& task, const df::Known& known,
                                   const df::UserIntegral<T> (&byRegion)[3], int64_t functions, T* rows) {
  return df::integrateWithCallBacks(task, Integrator<T, kind>(task, known), byRegion, functions, rows);
}

template <class T, DFSplineKind kind>
[[gnu::noinline, gnu::flatten]] void integratePieces(const DFTask1D<T>& task, T lower, int64_t lowerCell, T upper,
                                                     int64_t upperCell, T* result) {
  const auto functions = df::Integration<T>::of(task);
  *result = static_cast<T>(Integrator<T, kind>(functions, {}).between(0, lowerCell, lower, upperCell, upper));
}

/// The limits are mostly in one piece. All is inlined for these, so that nothing is written down on the way.
template <class T, DFSplineKind kind>
[[gnu::flatten]] void integratePair(const DFTask1D<T>& task, T lower, T upper, T* result) {
  const auto functions = df::Integration<T>::of(task);
  const int64_t lowerCell = df::cellOfPoint(task, functions.nodes, lower),
                upperCell = df::cellOfPoint(task, functions.nodes, upper, lowerCell);
  const Integrator<T, kind> own(functions, {});
  const int64_t piece = own.pieceOf(lowerCell, lower);
  if (piece == own.pieceOf(upperCell, upper))
    *result = static_cast<T>(own.inPiece(0, piece, lower, upper));
  else
    integratePieces<T, kind>(task, lower, lowerCell, upper, upperCell, result);
}

}  // namespace

namespace df {

template <class T>
const IntegratorsOfKind<T>& integratorsOf(DFSplineKind kind) {
#define DF_ENTRY(Kind, ...)                                                                                          \
  {::integrate<T, DFSplineKind::Kind>, ::withCallBacks<T, DFSplineKind::Kind>, integratePair<T, DFSplineKind::Kind>, \
   sumUp<T, DFSplineKind::Kind>},
  static constexpr IntegratorsOfKind<T> all[] = {DF_INTEGRABLE_KINDS(DF_ENTRY)};
  return all[static_cast<int64_t>(kind)];
}
template const IntegratorsOfKind<float>& integratorsOf(DFSplineKind);
template const IntegratorsOfKind<double>& integratorsOf(DFSplineKind);

}  // namespace df

// What the caller knows about a peak isn't needed: it would save no time, and cost last bits.
#define DF_KERNELS(Kind, Name, t, T)                                                                                  \
  OZT_EXPORT int ozt_df_kernel_##t##_Integrate##Name##Spline(                                                         \
      int64_t nx, const T* nodes, int64_t xHint, const T* const* coeffPtrs, int64_t pairCount, const T* lower,        \
      const int64_t* lowerCells, const T* upper, const int64_t* upperCells, const T* ic, int64_t icType,              \
      const T* const* yPtrs, int64_t ny, int64_t functionIndex, int64_t yHint, int64_t order, int64_t, int64_t,       \
      const T*, const T*, T* results, DFIntegrationCallBack<T>, void*, DFIntegrationCallBack<T>, void*,               \
      DFIntegrationCallBack<T>, void*, int64_t, int64_t, int64_t, int64_t, int64_t, const T*, T h) {                  \
    const df::Pairs<T> pairs = {pairCount, lower, lowerCells, upper, upperCells};                                     \
    const df::Integration<T> task = {pairs, {nx, nodes, xHint, h}, coeffPtrs, order, {yPtrs, yHint, ny}, ic, icType}; \
    integrate<T, DFSplineKind::Kind>(task, {}, functionIndex, results);                                               \
    return DfStatusOk;                                                                                                \
  }                                                                                                                   \
  OZT_EXPORT int ozt_df_kernel_##t##_Integrate##Name##SplineCB(                                                       \
      int64_t nx, const T* nodes, int64_t xHint, const T* const* coeffPtrs, int64_t pairCount, const T* lower,        \
      const int64_t* lowerCells, const T* upper, const int64_t* upperCells, const T* ic, int64_t icType,              \
      const T* const* yPtrs, int64_t ny, int64_t yHint, int64_t order, const T*, const T*, T* rows,                   \
      DFIntegrationCallBack<T> leftCb, void* leftCbParams, DFIntegrationCallBack<T> rightCb, void* rightCbParams,     \
      DFIntegrationCallBack<T> interpCb, void* interpCbParams, int64_t, T h) {                                        \
    const df::Pairs<T> pairs = {pairCount, lower, lowerCells, upper, upperCells};                                     \
    const df::Integration<T> task = {pairs, {nx, nodes, xHint, h}, coeffPtrs, order, {yPtrs, yHint, ny}, ic, icType}; \
    return withCallBacks<T, DFSplineKind::Kind>(                                                                      \
        task, {}, {{leftCb, leftCbParams}, {interpCb, interpCbParams}, {rightCb, rightCbParams}}, ny, rows);          \
  }
DF_INTEGRABLE_KINDS(DF_KERNELS, s, float)
DF_INTEGRABLE_KINDS(DF_KERNELS, d, double)

// The integrators: a block of pairs of limits whose cells are known.
#include <array>
#include <cstdlib>

#include "df/integrate/call_backs.hpp"
#include "df/integrate/double_precision.hpp"
#include "df/integrate/single/arbitrary.hpp"
#include "df/integrate/single/linear_and_cubic.hpp"
#include "df/integrate/single/quadratic.hpp"
#include "df/integrate/single/steps.hpp"
#include "df/integrate/single/subbotin.hpp"
#include "df/search/one_point.hpp"

namespace {

using std::int64_t;

template <class T, DFSplineKind kind>
struct IntegratorOf;
#define DF_INTEGRATOR(kind, Double, Single)          \
  template <>                                        \
  struct IntegratorOf<double, DFSplineKind::kind> {  \
    using Type = df::AccurateIntegrator<df::Double>; \
  };                                                 \
  template <>                                        \
  struct IntegratorOf<float, DFSplineKind::kind> {   \
    using Type = df::RoundedIntegrator<df::Single>;  \
  };
DF_INTEGRATOR(Linear, PolynomialPieces<2>, HornerPieces<2>)
DF_INTEGRATOR(Quadratic, PolynomialPieces<3>, QuadraticPieces)
DF_INTEGRATOR(Cubic, PolynomialPieces<4>, HornerPieces<4>)
DF_INTEGRATOR(QuadSubb, SubbotinPieces, RoundedSubbotinPieces)
DF_INTEGRATOR(Arbitr, PolynomialPieces<0>, ArbitraryPieces)
DF_INTEGRATOR(StepLeft, StepPieces<0>, RoundedSteps<true>)
DF_INTEGRATOR(StepRight, StepPieces<1>, RoundedSteps<false>)

template <class T, DFSplineKind kind>
void integrate(const df::Integration<T>& task, const df::Known<T>& known, int64_t j, T* results) {
  typename IntegratorOf<T, kind>::Type(task, known).integrate(j, results);
}

/// Double precision doesn't need what its callers know: it has no rounding to keep.
template <class T>
df::Known<T> aboutPeak(bool any, std::array<int64_t, 4> cells, const T* integrals) {
  if constexpr (std::is_same_v<T, float>)
    return {any, cells, integrals};
  else
    return {};
}

template <class T, DFSplineKind kind>
int withCallBacks(const df::Integration<T>& task, const df::Known<T>& known, const df::UserIntegral<T> (&byRegion)[3],
                  int64_t functions, T* rows) {
  return df::integrateWithCallBacks(task, typename IntegratorOf<T, kind>::Type(task, known), byRegion, functions, rows);
}

template <class T>
df::Integration<T> onePair(const DFTask1D<T>& task, const T* lower, const int64_t* lowerCell, const T* upper,
                           const int64_t* upperCell) {
  return {task.grid(),    1,          lower,         lowerCell, upper,      upperCell,
          task.coeffPtrs, task.order, task.values(), task.ic,   task.icType};
}

template <class T, DFSplineKind kind>
[[gnu::noinline]] void integratePair(const DFTask1D<T>& task, T lower, int64_t lowerCell, T upper, int64_t upperCell,
                                     T* result) {
  const df::Integration<T> pair = onePair(task, &lower, &lowerCell, &upper, &upperCell);
  using Integrator = typename IntegratorOf<T, kind>::Type;
  if constexpr (std::is_same_v<T, double> && Integrator::byCells) {
    constexpr int64_t few = 8;  // only long runs of pieces are worth vectors from end to end
    const int64_t first = df::pieceOfCell(lowerCell, task.nx), last = df::pieceOfCell(upperCell, task.nx);
    if (std::abs(last - first) <= few) {
      *result = Integrator(pair, {}).overPieces(0, first, lower, last, upper);
      return;
    }
  }
  integrate<T, kind>(pair, {}, 0, result);
}

/// The limits are mostly in one piece. All is inlined for these, so that nothing is written down on the way.
template <class T, DFSplineKind kind>
[[gnu::flatten]] void findAndIntegratePair(const DFTask1D<T>& task, T lower, T upper, T* result) {
  using Integrator = typename IntegratorOf<T, kind>::Type;
  const df::Grid<T> nodes = task.grid();
  const int64_t lowerCell = df::cellOfPoint(task, nodes, lower),
                upperCell = df::cellOfPoint(task, nodes, upper, lowerCell);
  if constexpr (Integrator::byCells) {
    const int64_t piece = df::pieceOfCell(lowerCell, task.nx);
    if (piece == df::pieceOfCell(upperCell, task.nx)) {
      *result = Integrator(onePair<T>(task, {}, {}, {}, {}), {}).inPiece(0, piece, lower, upper);
      return;
    }
  }
  integratePair<T, kind>(task, lower, lowerCell, upper, upperCell, result);
}

}  // namespace

namespace df {

#define DF_ENTRY(Kind, Name, T) \
  {integrate<T, DFSplineKind::Kind>, withCallBacks<T, DFSplineKind::Kind>, findAndIntegratePair<T, DFSplineKind::Kind>},
template <>
const IntegratorsOfKind<double>& integratorsOf(DFSplineKind kind) {
  static constexpr IntegratorsOfKind<double> all[] = {DF_INTEGRABLE_KINDS(DF_ENTRY, double)};
  return all[static_cast<int64_t>(kind)];
}
template <>
const IntegratorsOfKind<float>& integratorsOf(DFSplineKind kind) {
  static constexpr IntegratorsOfKind<float> all[] = {DF_INTEGRABLE_KINDS(DF_ENTRY, float)};
  return all[static_cast<int64_t>(kind)];
}

void sumUpPieces(DFSplineKind kind, const Integration<double>& task, int64_t j, simd::Pair<double>* sums) {
  switch (kind) {
#define DF_CASE(Kind, Name, T) \
  case DFSplineKind::Kind:     \
    return IntegratorOf<T, DFSplineKind::Kind>::Type(task, {}).sumUp(j, sums);
    DF_INTEGRABLE_KINDS(DF_CASE, double)
    case DFSplineKind::LookUp:
      return;
  }
}

}  // namespace df

#define DF_KERNELS(Kind, Name, t, T)                                                                                  \
  OZT_EXPORT int ozt_df_kernel_##t##_Integrate##Name##Spline(                                                         \
      int64_t nx, const T* nodes, int64_t xHint, const T* const* coeffPtrs, int64_t pairCount, const T* lower,        \
      const int64_t* lowerCells, const T* upper, const int64_t* upperCells, const T* ic, int64_t icType,              \
      const T* const* yPtrs, int64_t ny, int64_t functionIndex, int64_t yHint, int64_t order, int64_t, int64_t,       \
      const T*, const T*, T* results, DFIntegrationCallBack<T>, void*, DFIntegrationCallBack<T>, void*,               \
      DFIntegrationCallBack<T>, void*, int64_t hasPeakIntegrals, int64_t peakCell1, int64_t peakCell2,                \
      int64_t peakCell3, int64_t peakCell4, const T* peakIntegrals, T h) {                                            \
    const df::Integration<T> task = {                                                                                 \
        {nx, nodes, xHint, h}, pairCount, lower, lowerCells, upper, upperCells, coeffPtrs, order,                     \
        {yPtrs, yHint, ny},    ic,        icType};                                                                    \
    const std::array peakCells = {peakCell1, peakCell2, peakCell3, peakCell4};                                        \
    integrate<T, DFSplineKind::Kind>(task, aboutPeak(hasPeakIntegrals != 0, peakCells, peakIntegrals), functionIndex, \
                                     results);                                                                        \
    return DfStatusOk;                                                                                                \
  }                                                                                                                   \
  OZT_EXPORT int ozt_df_kernel_##t##_Integrate##Name##SplineCB(                                                       \
      int64_t nx, const T* nodes, int64_t xHint, const T* const* coeffPtrs, int64_t pairCount, const T* lower,        \
      const int64_t* lowerCells, const T* upper, const int64_t* upperCells, const T* ic, int64_t icType,              \
      const T* const* yPtrs, int64_t ny, int64_t yHint, int64_t order, const T*, const T*, T* rows,                   \
      DFIntegrationCallBack<T> leftCb, void* leftCbParams, DFIntegrationCallBack<T> rightCb, void* rightCbParams,     \
      DFIntegrationCallBack<T> interpCb, void* interpCbParams, int64_t, T h) {                                        \
    const df::Integration<T> task = {                                                                                 \
        {nx, nodes, xHint, h}, pairCount, lower, lowerCells, upper, upperCells, coeffPtrs, order,                     \
        {yPtrs, yHint, ny},    ic,        icType};                                                                    \
    return withCallBacks<T, DFSplineKind::Kind>(                                                                      \
        task, {}, {{leftCb, leftCbParams}, {interpCb, interpCbParams}, {rightCb, rightCbParams}}, ny, rows);          \
  }
DF_INTEGRABLE_KINDS(DF_KERNELS, s, float)
DF_INTEGRABLE_KINDS(DF_KERNELS, d, double)

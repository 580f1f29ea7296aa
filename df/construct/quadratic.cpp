// Quadratic splines of both types.
#include "df/construct/standard_quadratic.hpp"
#include "df/construct/subbotin_quadratic.hpp"

namespace {

constexpr std::int64_t standard = 0, subbotin = 1;  // spline types
constexpr std::int64_t knots = 8;                   // internal condition, also where the caller names none

// The arguments are checked before a spline object exists, because the constructors and builds
// read the task's pointers without testing them. The first check that fails decides the status.
template <class T>
int construct(const DFTask1D<T>& task, std::int64_t, const ThreadingServices*) {
  if (!isLayoutHint(task.yHint)) return DfStatusBadValueHint;
  if (task.splineType == standard) {
    if (task.bcType != DfBoundaryMiddleValue) return DfStatusBadBoundaryCondType;
    // The constructor reads bc[0], the value in the middle of the first cell.
    if (task.bc == nullptr) return DfStatusNullBoundaryCond;
    const DfStatus status = task.checkArrays();
    // This build allocates nothing and returns nothing, so the status stays that of the array
    // check.
    if (status == DfStatusOk) df::StandardQuadraticSpline<T>(task).build();
    return status;
  }
  if (task.splineType != subbotin) return DfStatusUnsupportedMode;
  // A bit test: 8 and 9 pass, 7 doesn't.
  if ((task.icType & knots) == 0) return DfStatusBadInternalCondType;
  df::Ends ends;
  if (!df::readEnds(task.bcType, ends)) return DfStatusBadBoundaryCondType;
  const bool derivatives = ends.left == df::End::FirstDerivative || ends.left == df::End::SecondDerivative;
  if (!derivatives && ends.left != df::End::Free) return DfStatusBadBoundaryCondType;
  // Free ends never read the conditions, so null will do for them.
  if (derivatives && task.bc == nullptr) return DfStatusNullBoundaryCond;
  // From three nodes on, there is at least one inner row in the equations.
  if (task.nx < 3) return DfStatusBadNodeCount;
  const DfStatus status = task.checkArrays();
  return status == DfStatusOk ? df::SubbotinSpline<T>(task, ends).build() : status;
}

}  // namespace

DF_CONSTRUCTION(Quadratic, construct)

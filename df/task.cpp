// A task's life: creation, editing by parameter, query, deletion.
#include "df/task.hpp"

#include <algorithm>
#include <cstring>

#include "df/exports.hpp"
#include "df/search/bin_table.hpp"
#include "platform/memory.hpp"

namespace {

using std::int64_t;

constexpr std::uint8_t dataFittingKind = 4;

template <class... Values>
bool isOneOf(int64_t value, Values... values) {
  return ((value == values) || ...);
}

/// Arrays of function values that a layout has.
int64_t arraysOf(int64_t functions, int64_t hint) {
  return hint == DfHintColumns ? 1 : std::max<int64_t>(functions, 1);
}

/// Makes room for so many pointers, the new ones null. An array never gets shorter: a caller who works on fewer
/// functions for a while finds the others as they were.
template <class P>
DfStatus makeRoom(P*& pointers, int64_t& room, int64_t size) {
  if (size <= room) return DfStatusOk;
  core::Block<P> longer = core::allocate<P>(size);
  if (!longer) return DfStatusNoMemory;
  std::copy_n(pointers, room, longer.get());
  std::fill_n(longer.get() + room, size - room, nullptr);
  core::release(pointers);
  pointers = longer.release();
  room = size;
  return DfStatusOk;
}

/// The same without the old ones; without memory, the task has no array.
template <class P>
DfStatus replace(P*& pointers, int64_t& room, int64_t size) {
  core::release(pointers);
  room = 0;
  return makeRoom(pointers, room, size);
}

template <class T>
DfStatus setValues(DFTask1D<T>& task, const T* y, int64_t ny, int64_t hint) {
  if (replace(task.yPtrs, task.yRoom, arraysOf(ny, hint)) != DfStatusOk) return DfStatusNoMemory;
  task.yPtrs[0] = y;
  if (isOneOf(hint, 0, DfHintRows))
    for (int64_t j = 1; j < ny; ++j) task.yPtrs[j] = y + j * task.nx;
  return DfStatusOk;
}

template <class T>
DfStatus setCoefficients(DFTask1D<T>& task, T* coefficients, int64_t hint) {
  constexpr int64_t subbotin = 1;  // the spline type with a piece for every node
  if (task.ny < 1) return DfStatusBadFunctionCount;
  if (replace(task.coeffPtrs, task.coeffRoom, task.ny) != DfStatusOk) return DfStatusNoMemory;
  task.coeffPtrs[0] = coefficients;
  const int64_t pieces = task.splineType == subbotin ? task.nx : task.nx - 1;
  if ((hint & DfHintSeparate) == 0)
    for (int64_t j = 1; j < task.ny; ++j) task.coeffPtrs[j] = coefficients + j * task.order * pieces;
  return DfStatusOk;
}

template <class T>
DfStatus create(DFTask1D<T>** handle, int64_t nx, const T* x, int64_t xHint, int64_t ny, const T* y, int64_t yHint,
                std::uint32_t intWidthFlag) {
  if (nx < 2) return DfStatusBadNodeCount;
  if (x == nullptr) return DfStatusNullNodes;
  if (!isOneOf(xHint, 0, 1, 2, 4)) return DfStatusBadNodeHint;
  if (ny < 1 && y != nullptr) return DfStatusBadFunctionCount;
  if (ny != 0 && y == nullptr) return DfStatusNullValues;
  if (!isLayoutHint(yHint)) return DfStatusBadValueHint;

  // From here on the caller sees what there is of the task and deletes it after a failure.
  DFTask1D<T>* task = *handle = core::allocate<DFTask1D<T>>(1).release();
  if (task == nullptr) return DfStatusNoMemory;
  std::memset(static_cast<void*>(task), 0, sizeof *task);
  task->nx = nx;
  task->x = x;
  task->xHint = xHint;
  task->onlyEnds = (xHint & df::uniformBit) != 0;
  if (y != nullptr && setValues(*task, y, ny, yHint) != DfStatusOk) return DfStatusNoMemory;
  task->ny = ny;
  task->yHint = yHint;
  task->head = {intWidthFlag, dataFittingKind, std::is_same_v<T, double>, 1};
  return task->onlyEnds ? DfStatusOk : df::buildBinTable(*task);
}

template <class T>
DfStatus editPointer(DFTask1D<T>* task, int64_t id, const T* p) {
  if (task == nullptr) return DfStatusNullTask;
  if (task->head.live != 1) return DfStatusOk;
  switch (id) {
    case DfIdNodes:
      if (p == nullptr) return DfStatusNullNodes;
      task->x = p;
      task->onlyEnds = task->xHint == df::uniformBit;
      df::dropBinTable(*task);
      return DfStatusOk;
    case DfIdValues:
      return p == nullptr ? DfStatusNullValues : setValues(*task, p, task->ny, task->yHint);
    case DfIdInternalConds:
      if (p == nullptr) return DfStatusBadInternalCond;
      task->ic = p;
      return DfStatusOk;
    case DfIdBoundaryConds:
      if (p == nullptr) return DfStatusNullBoundaryCond;
      task->bc = p;
      return DfStatusOk;
    case DfIdCoefficients:
      return p == nullptr ? DfStatusNullCoefficients : setCoefficients(*task, const_cast<T*>(p), task->coeffHint);
    default:
      return DfStatusBadParameterId;
  }
}

template <class T>
DfStatus editIndexed(DFTask1D<T>* task, int64_t id, int64_t index, const T* p) {
  if (task == nullptr) return DfStatusNullTask;
  if (task->head.live != 1) return DfStatusOk;
  if (!isOneOf(id, DfIdValues, DfIdCoefficients)) return DfStatusBadParameterId;
  if (id == DfIdValues && task->yHint == DfHintColumns) return DfStatusBadValueHint;
  if (index < 0 || index >= task->ny) return DfStatusBadFunctionIndex;
  // The first array that a caller names may be any function's.
  const auto set = [&](auto*& pointers, int64_t& room, auto value) {
    if (makeRoom(pointers, room, task->ny) != DfStatusOk) return DfStatusNoMemory;
    pointers[index] = value;
    return DfStatusOk;
  };
  if (id == DfIdValues) return p == nullptr ? DfStatusNullValues : set(task->yPtrs, task->yRoom, p);
  return p == nullptr ? DfStatusNullCoefficients : set(task->coeffPtrs, task->coeffRoom, const_cast<T*>(p));
}

template <class T>
DfStatus editSpline(DFTask1D<T>* task, int64_t order, int64_t type, int64_t bcType, const T* bc, int64_t icType,
                    const T* ic, T* coefficients, int64_t coeffHint) {
  if (task == nullptr) return DfStatusNullTask;
  if (order < 0) return DfStatusBadOrder;
  if (type < 0) return DfStatusUnsupportedSpline;
  task->order = order;
  task->splineType = type;
  // No condition, not-a-knot, free ends and periodic ends have no values.
  if (bc == nullptr && bcType > DfBoundaryFree && bcType != DfBoundaryPeriodic) return DfStatusNullBoundaryCond;
  task->bcType = bcType;
  task->bc = bc;
  if (icType != 0 && ic == nullptr) return DfStatusBadInternalCond;
  if (icType == 0 && ic != nullptr) return DfStatusBadInternalCondType;
  task->icType = icType;
  task->ic = ic;
  if (coefficients != nullptr) {
    const DfStatus status = setCoefficients(*task, coefficients, coeffHint);
    if (status != DfStatusOk) return status;
  }
  task->coeffHint = coeffHint;
  return DfStatusOk;
}

template <class P>
P entry(P* pointers, int64_t index) {
  return pointers == nullptr ? nullptr : pointers[index];
}

template <class T>
DfStatus queryPointer(const DFTask1D<T>* task, int64_t id, const T** out) {
  if (task == nullptr) return DfStatusNullTask;
  if (out == nullptr) return DfStatusNullOutput;
  if (task->head.live != 1) return DfStatusOk;
  switch (id) {
    case DfIdNodes:
      *out = task->x;
      return DfStatusOk;
    case DfIdValues:
      *out = entry(task->yPtrs, 0);
      return DfStatusOk;
    case DfIdInternalConds:
      *out = task->ic;
      return DfStatusOk;
    case DfIdBoundaryConds:
      *out = task->bc;
      return DfStatusOk;
    case DfIdCoefficients:
      *out = entry(task->coeffPtrs, 0);
      return DfStatusOk;
    default:
      return DfStatusBadParameterId;
  }
}

template <class T>
DfStatus queryIndexed(const DFTask1D<T>* task, int64_t id, int64_t index, const T** out) {
  if (task == nullptr) return DfStatusNullTask;
  if (out == nullptr) return DfStatusNullOutput;
  if (index < 0 || index >= task->ny) return DfStatusBadFunctionIndex;
  if (task->head.live != 1) return DfStatusOk;
  if (!isOneOf(id, DfIdValues, DfIdCoefficients)) return DfStatusBadParameterId;
  if (id == DfIdValues && task->yHint == DfHintColumns) return DfStatusBadValueHint;
  *out = id == DfIdValues ? entry(task->yPtrs, index) : entry(task->coeffPtrs, index);
  return DfStatusOk;
}

/// A task with more functions than ever needs longer arrays of pointers, if it has any.
template <class T>
DfStatus resizeFunctions(DFTask1D<T>& task, int64_t ny, int64_t yHint) {
  if (task.yPtrs != nullptr && makeRoom(task.yPtrs, task.yRoom, arraysOf(ny, yHint)) != DfStatusOk)
    return DfStatusNoMemory;
  if (task.coeffPtrs != nullptr && makeRoom(task.coeffPtrs, task.coeffRoom, ny) != DfStatusOk) return DfStatusNoMemory;
  task.ny = ny;
  task.yHint = yHint;
  return DfStatusOk;
}

template <class T>
DfStatus editInteger(DFTask1D<T>& task, int64_t id, int64_t value) {
  const auto set = [value](auto& field, bool accepted, DfStatus refusal) {
    if (!accepted) return refusal;
    field = value;
    return DfStatusOk;
  };
  switch (id) {
    case DfIdNodeCount: {
      const DfStatus status = set(task.nx, value >= 2, DfStatusBadNodeCount);
      if (status == DfStatusOk) df::dropBinTable(task);
      return status;
    }
    case DfIdNodeHint: {
      const DfStatus status = set(task.xHint, isOneOf(value, 0, 1, 2, 4), DfStatusBadNodeHint);
      // A caller who turns to uneven nodes may name them after the hint: until then there are none to make a table of.
      task.onlyEnds |= task.xHint == df::uniformBit;
      return status == DfStatusOk && value == 1 && !task.onlyEnds ? df::buildBinTable(task) : status;
    }
    case DfIdFunctionCount:
      return value < 1 ? DfStatusBadFunctionCount : resizeFunctions(task, value, task.yHint);
    case DfIdValueHint:
      return isLayoutHint(value) ? resizeFunctions(task, task.ny, value) : DfStatusBadValueHint;
    case DfIdOrder:
      return set(task.order, value >= 0, DfStatusBadOrder);
    case DfIdSplineType:
      return set(task.splineType, (value >= 0 && value <= 5) || value == 9, DfStatusUnsupportedSpline);
    case DfIdInternalCondType:
      return set(task.icType, isOneOf(value, 0, 1, 2) || (value & 8) != 0, DfStatusBadInternalCondType);
    case DfIdBoundaryCondType:
      return set(task.bcType, value >= 0, DfStatusBadBoundaryCondType);
    case DfIdCoefficientHint:
      return set(task.coeffHint, isLayoutHint(value), DfStatusBadCoefficientHint);
    case DfIdFlag:
      return set(task.flag23, isOneOf(value, 0, 1), DfStatusBadFlagValue);
    default:
      return DfStatusBadParameterId;
  }
}

template <class T>
DfStatus queryInteger(const DFTask1D<T>& task, int64_t id, void* out) {
  using Task = DFTask1D<T>;
  static constexpr int64_t Task::*fields[] = {&Task::nx,     &Task::xHint,  &Task::ny,
                                              &Task::yHint,  &Task::order,  &Task::splineType,
                                              &Task::icType, &Task::bcType, &Task::coeffHint};
  if (id < DfIdNodeCount || id > DfIdFlag) return DfStatusBadParameterId;
  const int64_t value = id == DfIdFlag ? task.flag23 : task.*fields[id - DfIdNodeCount];
  if (task.head.wideIntegers())
    *static_cast<int64_t*>(out) = value;
  else
    *static_cast<std::int32_t*>(out) = static_cast<std::int32_t>(value);
  return DfStatusOk;
}

/// Calls f with the task as what it is.
template <class Header, class F>
int withTask(Header* task, F f) {
  using Single = std::conditional_t<std::is_const_v<Header>, const DFTask1D<float>, DFTask1D<float>>;
  using Double = std::conditional_t<std::is_const_v<Header>, const DFTask1D<double>, DFTask1D<double>>;
  return task->precision == 1 ? f(*reinterpret_cast<Double*>(task)) : f(*reinterpret_cast<Single*>(task));
}

}  // namespace

#define DF_TASK_OPERATIONS(t, T)                                                                                       \
  OZT_EXPORT int ozt_df_kernel_##t##NewTask1D(DFTask1D<T>** handle, int64_t nx, const T* x, int64_t xHint, int64_t ny, \
                                              const T* y, int64_t yHint, std::uint32_t intWidthFlag) {                 \
    return create(handle, nx, x, xHint, ny, y, yHint, intWidthFlag);                                                   \
  }                                                                                                                    \
  OZT_EXPORT int ozt_df_kernel_##t##EditPtr(DFTask1D<T>* task, int64_t id, const T* p) {                               \
    return editPointer(task, id, p);                                                                                   \
  }                                                                                                                    \
  OZT_EXPORT int ozt_df_kernel_##t##EditIdxPtr(DFTask1D<T>* task, int64_t id, int64_t index, const T* p) {             \
    return editIndexed(task, id, index, p);                                                                            \
  }                                                                                                                    \
  OZT_EXPORT int ozt_df_kernel_##t##EditPPSpline1D(DFTask1D<T>* task, int64_t order, int64_t type, int64_t bcType,     \
                                                   const T* bc, int64_t icType, const T* ic, T* coefficients,          \
                                                   int64_t coeffHint) {                                                \
    return editSpline(task, order, type, bcType, bc, icType, ic, coefficients, coeffHint);                             \
  }                                                                                                                    \
  OZT_EXPORT int ozt_df_kernel_##t##QueryPtr(const DFTask1D<T>* task, int64_t id, const T** out) {                     \
    return queryPointer(task, id, out);                                                                                \
  }                                                                                                                    \
  OZT_EXPORT int ozt_df_kernel_##t##QueryIdxPtr(const DFTask1D<T>* task, int64_t id, int64_t index, const T** out) {   \
    return queryIndexed(task, id, index, out);                                                                         \
  }
DF_TASK_OPERATIONS(s, float)
DF_TASK_OPERATIONS(d, double)

OZT_EXPORT int ozt_df_kernel_iEditVal(DFTaskHeader* task, int64_t id, int64_t value) {
  if (task == nullptr) return DfStatusNullTask;
  if (task->live != 1) return DfStatusOk;
  return withTask(task, [=](auto& known) { return editInteger(known, id, value); });
}

OZT_EXPORT int ozt_df_kernel_iQueryVal(const DFTaskHeader* task, int64_t id, void* out) {
  if (task == nullptr) return DfStatusNullTask;
  if (out == nullptr) return DfStatusNullOutput;
  if (task->live != 1) return DfStatusOk;
  return withTask(task, [=](const auto& known) { return queryInteger(known, id, out); });
}

OZT_EXPORT int ozt_df_kernel_DeleteTask(void* handle) {
  DFTaskHeader* task;
  std::memcpy(&task, handle, sizeof task);
  if (task == nullptr) return DfStatusNullTask;
  withTask(task, [](auto& known) {
    core::release(known.yPtrs);
    core::release(known.coeffPtrs);
    core::release(known.binTable);
    return DfStatusOk;
  });
  ozt_serv_deallocate(task);
  std::memset(handle, 0, sizeof task);
  return DfStatusOk;
}

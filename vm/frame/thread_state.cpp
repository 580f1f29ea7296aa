/*
 * Keeps each thread's mode, error status, callback and input base. A mode of 0 means not yet
 * settled: the first function to need it reads the environment through firstMode, which fills the
 * gaps with defaults. Storing a callback also adds its bit to the mode.
 */
#include "vm/frame/thread_state.hpp"

#include <utility>

namespace vm {
constinit thread_local ThreadState threadState{};

namespace {
constexpr std::uint32_t defaultAccuracy = 2;  // HA
constexpr std::uint32_t defaultErrorMode = ERRMODE_ERRNO | ERRMODE_EXCEPT | ERRMODE_CALLBACK;

// Never zero, so that a thread asks the environment once.
[[gnu::noinline]] std::uint64_t firstMode() {
  const std::uint64_t setting = ozt_tup_kernel_ReadEnvVarMode();
  std::uint32_t mode = setting == modeUnset ? 0 : setting;
  // Each field is filled on its own: TUP_LA alone keeps accuracy 1 and gets the default error
  // mode.
  if ((mode & TupModeAccuracy) == 0) mode |= defaultAccuracy;
  if ((mode & TupModeErrorMode) == 0) mode |= defaultErrorMode;
  return threadState.mode = mode;
}

inline std::uint64_t currentMode() {
  const std::uint32_t mode = threadState.mode;
  return mode != 0 ? mode : firstMode();
}
}  // namespace
}  // namespace vm

using vm::threadState;

std::uint64_t ozt_tup_kernel_GetMode() { return vm::currentMode(); }

std::uint64_t ozt_tup_kernel_SetMode(std::uint32_t mode) {
  // This also settles the mode: the loop would otherwise merge into 0, and a result other than 0
  // would keep the environment from being asked.
  const std::uint64_t old = vm::currentMode();
  // A field that is zero in the argument keeps its value, so an argument of 1 changes only the
  // accuracy, to LA.
  for (const std::uint32_t field : {TupModeAccuracy, TupModeErrorMode, TupModeSpare, TupModeFlush, TupModeTraps})
    if ((mode & field) != 0) threadState.mode = (threadState.mode & ~field) | (mode & field);
  return old;
}

// LA, HA and EP (1, 2, 3) give 0, 1 and 2; a mode without accuracy gives -1.
std::int32_t ozt_tup_kernel_GetTTableIndexM(const void*, std::uint32_t mode) {
  return static_cast<std::int32_t>(mode & TupModeAccuracy) - 1;
}
std::int32_t ozt_tup_kernel_GetTTableIndex() { return ozt_tup_kernel_GetTTableIndexM(nullptr, vm::currentMode()); }

std::int32_t ozt_tup_kernel_GetErrStatus() { return threadState.status; }
std::int32_t ozt_tup_kernel_SetErrStatus(std::int32_t status) { return std::exchange(threadState.status, status); }
std::int32_t ozt_tup_kernel_ClearErrStatus() { return ozt_tup_kernel_SetErrStatus(0); }

ErrorCallBack ozt_tup_kernel_GetErrorCallBack() { return threadState.callBack; }
ErrorCallBack ozt_tup_kernel_SetErrorCallBack(ErrorCallBack callBack) {
  const std::uint32_t mode = vm::currentMode();
  // The bit is joined to the present mode, as SetMode replaces the whole error field and would
  // drop the other bits.
  ozt_tup_kernel_SetMode(callBack != nullptr ? mode | ERRMODE_CALLBACK : mode & ~ERRMODE_CALLBACK);
  return std::exchange(threadState.callBack, callBack);
}
ErrorCallBack ozt_tup_kernel_ClearErrorCallBack() { return ozt_tup_kernel_SetErrorCallBack(nullptr); }

const void* ozt_tup_kernel_SetInterfInputVectorPointer(const void* base) { return threadState.inputBase = base; }

// The compiler accepts an alias only for a function defined in the same translation unit.
#define SECOND_NAME(service) decltype(_tup##service) _tup##service __attribute__((alias("ozt_tup_kernel_" #service)))
SECOND_NAME(GetMode);
SECOND_NAME(SetMode);
SECOND_NAME(GetErrStatus);
SECOND_NAME(SetErrStatus);
SECOND_NAME(ClearErrStatus);
SECOND_NAME(GetErrorCallBack);
SECOND_NAME(SetErrorCallBack);
SECOND_NAME(ClearErrorCallBack);
SECOND_NAME(SetInterfInputVectorPointer);

#pragma once

#include <cstdint>

#include "platform/export.hpp"

/// The mode word of vector mathematics: each thread has its own. A field is named by its mask.

/// 1 LA, 2 HA, 3 EP: the slot in a dispatch table plus one. Only callers choose by it, no kernel reads it.
inline constexpr std::uint32_t TupModeAccuracy = 0x0000000F;
/// Kept for callers that ask for consistent results; nothing here reads it.
inline constexpr std::uint32_t TupModeConsistency = 0x000000F0;
/// What happens to an element that can't be computed normally: any of the bits below.
inline constexpr std::uint32_t TupModeErrorMode = 0x0000FF00;
inline constexpr std::uint32_t ERRMODE_IGNORE = 0x00000100;    // alone: only the thread's status is stored
inline constexpr std::uint32_t ERRMODE_ERRNO = 0x00000200;     // set errno
inline constexpr std::uint32_t ERRMODE_STDERR = 0x00000400;    // print messages
inline constexpr std::uint32_t ERRMODE_EXCEPT = 0x00000800;    // raise the x87 exception
inline constexpr std::uint32_t ERRMODE_CALLBACK = 0x00001000;  // call the thread's error callback
inline constexpr std::uint32_t ERRMODE_NOERR = 0x00002000;     // alone: nothing at all
/// Free for callers.
inline constexpr std::uint32_t TupModeSpare = 0x00030000;
/// Flush-to-zero and denormals-are-zero during a kernel; every value but TupModeFlushOn means off.
inline constexpr std::uint32_t TupModeFlush = 0x003C0000;
inline constexpr std::uint32_t TupModeFlushOn = 0x00280000;
inline constexpr std::uint32_t TupModeFlushOff = 0x00140000;
/// Exceptions that ERRMODE_EXCEPT lets trap.
inline constexpr std::uint32_t TupModeTraps = 0x0F000000;
inline constexpr std::uint32_t TRAP_INVALID = 0x01000000;
inline constexpr std::uint32_t TRAP_DIVBYZERO = 0x02000000;
inline constexpr std::uint32_t TRAP_OVERFLOW = 0x04000000;
inline constexpr std::uint32_t TRAP_UNDERFLOW = 0x08000000;

struct ErrorContext;

/// Sees a reported element and may replace its results; a non-zero answer ends the report.
using ErrorCallBack = int (*)(ErrorContext*);

/// The calling thread's mode word. A thread's first use takes it from the environment variable OZT_TUP_MODE.
OZT_EXPORT std::uint64_t ozt_tup_kernel_GetMode();
/// Replaces the fields that aren't zero in `mode` and returns the previous word.
OZT_EXPORT std::uint64_t ozt_tup_kernel_SetMode(std::uint32_t mode);
/// The dispatch-table slot of the thread's accuracy, and of the accuracy in `mode`.
OZT_EXPORT std::int32_t ozt_tup_kernel_GetTTableIndex();
OZT_EXPORT std::int32_t ozt_tup_kernel_GetTTableIndexM(const void* ignored, std::uint32_t mode);
/// The fields that OZT_TUP_MODE asks for, or modeUnset.
OZT_EXPORT std::uint64_t ozt_tup_kernel_ReadEnvVarMode();
inline constexpr std::uint64_t modeUnset = ~std::uint64_t{0};

/// The thread's last reported status. Set and Clear return the previous one.
OZT_EXPORT std::int32_t ozt_tup_kernel_GetErrStatus();
OZT_EXPORT std::int32_t ozt_tup_kernel_SetErrStatus(std::int32_t status);
OZT_EXPORT std::int32_t ozt_tup_kernel_ClearErrStatus();

/// The thread's error callback, null for none. Set and Clear return the previous one and keep ERRMODE_CALLBACK in step.
OZT_EXPORT ErrorCallBack ozt_tup_kernel_GetErrorCallBack();
OZT_EXPORT ErrorCallBack ozt_tup_kernel_SetErrorCallBack(ErrorCallBack callBack);
OZT_EXPORT ErrorCallBack ozt_tup_kernel_ClearErrorCallBack();

/// A caller that hands a long vector to the kernels in pieces sets its start here, so that reported indices count from
/// there. Returns `base`.
OZT_EXPORT const void* ozt_tup_kernel_SetInterfInputVectorPointer(const void* base);

/// The same services under the names that the core library's front end uses.
OZT_EXPORT std::uint64_t _tupGetMode();
OZT_EXPORT std::uint64_t _tupSetMode(std::uint32_t mode);
OZT_EXPORT std::int32_t _tupGetErrStatus();
OZT_EXPORT std::int32_t _tupSetErrStatus(std::int32_t status);
OZT_EXPORT std::int32_t _tupClearErrStatus();
OZT_EXPORT ErrorCallBack _tupGetErrorCallBack();
OZT_EXPORT ErrorCallBack _tupSetErrorCallBack(ErrorCallBack callBack);
OZT_EXPORT ErrorCallBack _tupClearErrorCallBack();
OZT_EXPORT const void* _tupSetInterfInputVectorPointer(const void* base);

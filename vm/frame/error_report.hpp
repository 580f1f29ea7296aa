#pragma once

#include <complex>
#include <cstddef>
#include <cstdint>

#include "platform/export.hpp"

/// What can be wrong with an element. The negative ones come from callers, never from a kernel.
enum TupStatus : std::int32_t {
  TupStatusBadAccess = -2,
  TupStatusBadArgument = -1,
  TupStatusOk = 0,
  TupStatusDomain = 1,       // argument outside the function's domain
  TupStatusSingularity = 2,  // a pole
  TupStatusOverflow = 3,
  TupStatusUnderflow = 4,
};

/// What an error callback sees of a reported element. Callbacks are compiled by others, so the layout is fixed.
struct ErrorContext {
  std::int32_t code;   // the status
  std::int32_t index;  // counted from the thread's input base, when one is set
  double arg1, arg2, res1, res2;
  char shortName[64];  // the function, such as "vsExp"; ends in a zero
  std::int32_t shortNameLength;
  double arg1Im, arg2Im, res1Im, res2Im;  // complex functions only
};
static_assert(sizeof(ErrorContext) == 144 && alignof(ErrorContext) == 8);
static_assert(offsetof(ErrorContext, arg1) == 8 && offsetof(ErrorContext, shortName) == 40 &&
              offsetof(ErrorContext, shortNameLength) == 104 && offsetof(ErrorContext, arg1Im) == 112);

/// The reporters of element type T, with unit stride and with an increment behind each array: element `index` of
/// arguments a1, a2 and results r1, r2 is reported with `status`. A function of one argument or one result passes it
/// twice. Unless the error mode or the callback ends the report early, the results in the arrays afterwards are those
/// that the callback left.
#define OZT_ERROR_REPORTERS(t, T)                                                                                   \
  OZT_EXPORT void ozt_tup_kernel_##t##Error(int status, int index, const T* a1, const T* a2, T* r1, T* r2,          \
                                            const char* name);                                                      \
  OZT_EXPORT void ozt_tup_kernel_##t##ErrorI(int status, int index, const T* a1, int inca1, const T* a2, int inca2, \
                                             T* r1, int incr1, T* r2, int incr2, const char* name);
OZT_ERROR_REPORTERS(h, _Float16)
OZT_ERROR_REPORTERS(s, float)
OZT_ERROR_REPORTERS(d, double)
OZT_ERROR_REPORTERS(c, std::complex<float>)
OZT_ERROR_REPORTERS(z, std::complex<double>)
#undef OZT_ERROR_REPORTERS

namespace vm {
/// The same for kernels, which pass the element itself: where arguments and results share an array, the argument stands
/// there no longer. `input` is the first argument array, from which indices count.
template <class T>
void report(int status, int index, const T* input, const T* a1, const T* a2, T* r1, T* r2, const char* name);

/// The library's own treatment of a reported element, as the thread's error mode asks: errno, messages, x87 exceptions.
void standardErrorHandler(const ErrorContext& context);
}  // namespace vm

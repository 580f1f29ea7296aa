#include "vm/frame/error_report.hpp"

#include <cmath>
#include <cstring>

#include "vm/frame/thread_state.hpp"

namespace {
// The record holds every element as doubles.
template <class R>
void widen(const R& x, double& re, double&) {
  re = static_cast<double>(x);
}
template <class R>
void widen(const std::complex<R>& x, double& re, double& im) {
  re = x.real();
  im = x.imag();
}
template <class R>
void narrow(double re, double, R& x) {
  x = static_cast<R>(re);
}
// Denormals-are-zero holds for a double operand, which the conversion to half precision, done in software, doesn't see.
void narrow(double re, double, _Float16& x) { x = static_cast<_Float16>(re == 0 ? std::copysign(0.0, re) : re); }
template <class R>
void narrow(double re, double im, std::complex<R>& x) {
  x = {static_cast<R>(re), static_cast<R>(im)};
}

void setName(ErrorContext& context, const char* name) {
  constexpr std::size_t longest = 47;
  const std::size_t length = strnlen(name, longest);
  std::memcpy(context.shortName, name, length);
  context.shortName[length] = 0;
  context.shortNameLength = static_cast<std::int32_t>(length);
}

// How far `a` lies into the caller's whole input, in elements; it wraps like the 32-bit index it is added to.
template <class T>
std::uint32_t offsetInInput(const T* a) {
  const auto base = reinterpret_cast<std::uintptr_t>(vm::threadState.inputBase);
  return base == 0 ? 0 : static_cast<std::uint32_t>((reinterpret_cast<std::uintptr_t>(a) - base) / sizeof(T));
}

}  // namespace

template <class T>
void vm::report(int status, int index, const T* input, const T* a1, const T* a2, T* r1, T* r2, const char* name) {
  const std::uint64_t errorMode = ozt_tup_kernel_GetMode() & TupModeErrorMode;
  if (errorMode == ERRMODE_NOERR) return;
  threadState.status = status;
  if (errorMode == ERRMODE_IGNORE) return;

  ErrorContext context{};
  context.code = status;
  context.index = static_cast<std::int32_t>(static_cast<std::uint32_t>(index) + offsetInInput(input));
  setName(context, name);

  // A bad argument or access may mean the arrays themselves.
  const bool hasElements = status != TupStatusBadArgument && status != TupStatusBadAccess;
  if (hasElements) {
    widen(*a1, context.arg1, context.arg1Im);
    widen(*a2, context.arg2, context.arg2Im);
    widen(*r1, context.res1, context.res1Im);
    widen(*r2, context.res2, context.res2Im);
  }
  const ErrorCallBack callBack = threadState.callBack;
  if ((errorMode & ERRMODE_CALLBACK) != 0 && callBack != nullptr && callBack(&context) != 0) return;
  if ((errorMode & ~std::uint64_t{ERRMODE_CALLBACK}) != 0) standardErrorHandler(context);
  if (hasElements) {
    // Result 1 comes last: it is the one that counts when both are the same element.
    narrow(context.res2, context.res2Im, *r2);
    narrow(context.res1, context.res1Im, *r1);
  }
}

// An index is widened first: a widely strided array is larger than 32 bits can address.
#define REPORTERS(t, T)                                                                                             \
  template void vm::report(int, int, const T*, const T*, const T*, T*, T*, const char*);                            \
  void ozt_tup_kernel_##t##Error(int status, int index, const T* a1, const T* a2, T* r1, T* r2, const char* name) { \
    vm::report(status, index, a1, a1 + index, a2 + index, r1 + index, r2 + index, name);                            \
  }                                                                                                                 \
  void ozt_tup_kernel_##t##ErrorI(int status, int index, const T* a1, int inca1, const T* a2, int inca2, T* r1,     \
                                  int incr1, T* r2, int incr2, const char* name) {                                  \
    const std::int64_t i = index;                                                                                   \
    vm::report(status, index, a1, a1 + i * inca1, a2 + i * inca2, r1 + i * incr1, r2 + i * incr2, name);            \
  }
REPORTERS(h, _Float16)
REPORTERS(s, float)
REPORTERS(d, double)
REPORTERS(c, std::complex<float>)
REPORTERS(z, std::complex<double>)

#pragma once

#include <algorithm>
#include <iterator>

#include "platform/core.hpp"
#include "vm/frame/dispatch.hpp"
#include "vm/frame/environment.hpp"
#include "vm/frame/error_report.hpp"
#include "vs/rng/chunks.hpp"
#include "vs/rng/distributions.hpp"

/// What distributions share. exponential.cpp is a model: it draws uniform numbers into the results, block by block, and
/// transforms them there with vector mathematics. Loops over arrays become vector code by themselves, with fused steps,
/// square roots, minima and maxima.

namespace rng {

/// Uniform numbers on [a, b), or [0, 1).
inline int uniform(Stream* stream, int n, float* r, float a = 0, float b = 1) {
  return _gaksRngUniform(0, stream, n, r, a, b);
}
inline int uniform(Stream* stream, int n, double* r, double a = 0, double b = 1) {
  return _gakdRngUniform(0, stream, n, r, a, b);
}

/// Fills r block by block: fill(r, m) writes the next m results, at most `length`, and returns a status. The first
/// failure ends it.
template <class T, class Fill>
int inBlocks(int length, std::int64_t n, T* r, Fill fill) {
  int status = RngStatusOk;
  for (int m; n > 0 && status >= 0; n -= m, r += m) {
    m = static_cast<int>(std::min<std::int64_t>(n, length));
    status = fill(r, m);
  }
  return status;
}

/// Results that every first-level cache holds, and those that this processor's holds.
template <class T>
inline constexpr int smallBlock = 32768 / sizeof(T);
template <class T>
int cacheBlock() {
  const bool holdsMore = ozt_serv_cpuiswbn() != 0 || ozt_serv_cpuisyvd() != 0;
  return holdsMore ? 3 * smallBlock<T> / 2 : smallBlock<T>;
}

/// What a distribution keeps in a stream from call to call, `fresh` at first; null when there is no memory for it. A
/// stream that was loaded may bring any bytes: they need a look before one serves as an index or a count.
template <class Data>
Data* kept(Stream* stream, ChunkId id, const Data& fresh) {
  if (void* data = __gakSearchChunk(stream, id)) return static_cast<Data*>(data);
  Data* data = static_cast<Data*>(allocate(sizeof(Data)));
  if (data == nullptr) return nullptr;
  *data = fresh;
  if (__gakAddChunk(stream, id, nullptr, data, sizeof(Data)) == RngStatusOk) return data;
  ozt_serv_deallocate(data);
  return nullptr;
}

/// As long as this lives, no floating-point exception traps, and vector mathematics brings its special elements to
/// `answer` only, which gives them finite values. Flags raised meanwhile are forgotten. Arithmetic on nothing but
/// parameters belongs in a function called from the guarded one: the compiler might move it out of the guard.
class Guard {
 public:
  explicit Guard(ErrorCallBack answer) {
    asm volatile("fnclex\n\tfnstcw %0" : "=m"(x87));
    const std::uint16_t masked = x87 | 0x3F;
    if (masked != x87) asm volatile("fldcw %0" : : "m"(masked));
    const std::uint32_t maskedSse = sse | vm::SseControl::exceptionMasks;
    if (maskedSse != sse) _mm_setcsr(maskedSse);
    mode = static_cast<std::uint32_t>(ozt_tup_kernel_SetMode(ERRMODE_CALLBACK));
    callBack = ozt_tup_kernel_SetErrorCallBack(answer);
  }
  ~Guard() {
    ozt_tup_kernel_SetErrorCallBack(callBack);
    ozt_tup_kernel_SetMode(mode);
    asm volatile("fnclex\n\tfldcw %0" : : "m"(x87));
    _mm_setcsr(sse);
  }
  Guard(const Guard&) = delete;

 private:
  const std::uint32_t sse = _mm_getcsr();
  std::uint16_t x87;
  std::uint32_t mode;
  ErrorCallBack callBack;
};

/// For a Guard: the logarithm of 0 becomes that of the smallest number above it. A stream of the caller's numbers may
/// have negative ones, which else give a NaN.
template <class T, bool negativesToo = false>
int logarithmOfZero(ErrorContext* element) {
  constexpr double logarithm = sizeof(T) == sizeof(double) ? -744.4400719213812 : -103.2789306640625;
  if (negativesToo || element->code == TupStatusSingularity) element->res1 = element->res2 = logarithm;
  return 0;
}

/// The accuracy that distributions ask of vector mathematics: singles need more digits of the few that they have.
template <class T>
inline constexpr vm::Accuracy usual = sizeof(T) == sizeof(double) ? vm::EP : vm::LA;

/// Calls a kernel from a dispatch table, subnormals kept.
template <class... Arguments>
void callKernel(AnyKernel kernel, int n, Arguments... arguments) {
  const auto mode = static_cast<std::uint32_t>(ozt_tup_kernel_SetMode(TupModeFlushOff));
  reinterpret_cast<void (*)(int, Arguments...)>(kernel)(n, arguments...);
  ozt_tup_kernel_SetMode(mode);
}

#define KERNEL(Func) \
  (sizeof(T) == sizeof(double) ? ozt_tup_kernel_d##Func##_ttab : ozt_tup_kernel_s##Func##_ttab)[accuracy]

/// Functions of n numbers in place, such as ln(n, x).
#define IN_PLACE(name, Func)                                  \
  template <class T>                                          \
  void name(int n, T* x, vm::Accuracy accuracy = usual<T>) {  \
    callKernel(KERNEL(Func), n, static_cast<const T*>(x), x); \
  }
IN_PLACE(ln, Ln)
IN_PLACE(sqrt, Sqrt)
IN_PLACE(sin, Sin)
IN_PLACE(cos, Cos)
IN_PLACE(erfInv, ErfInv)
#undef IN_PLACE

/// The sines replace the angles.
template <class T>
void sinCos(int n, T* x, T* cosine, vm::Accuracy accuracy = usual<T>) {
  callKernel(KERNEL(SinCos), n, static_cast<const T*>(x), x, cosine);
}
#undef KERNEL

}  // namespace rng

/// The two C functions of a distribution with parameters a and b of its results' type.
#define EXPORT_DISTRIBUTION(Name, function)                                                         \
  OZT_EXPORT int _gaksRng##Name(int method, Stream* stream, int n, float* r, float a, float b) {    \
    return rng::function(method, stream, n, r, a, b);                                               \
  }                                                                                                 \
  OZT_EXPORT int _gakdRng##Name(int method, Stream* stream, int n, double* r, double a, double b) { \
    return rng::function(method, stream, n, r, a, b);                                               \
  }

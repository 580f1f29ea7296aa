#pragma once

#include <algorithm>
#include <cmath>
#include <iterator>
#include <limits>

#include "platform/core.hpp"
#include "vm/frame/environment.hpp"
#include "vm/frame/error_report.hpp"
#include "vs/mathematics.hpp"
#include "vs/rng/chunks.hpp"
#include "vs/rng/distributions.hpp"

/// What distributions share. exponential.cpp is a model: uniform numbers are drawn into the results, block by block,
/// and transformed there with vector mathematics. Loops over arrays become vector code by themselves, with fused steps,
/// square roots, minima and maxima.

namespace rng {
using namespace vs;

/// Uniform numbers on [a, b), or [0, 1).
inline int uniform(Stream* stream, int n, float* r, float a = 0, float b = 1) {
  return _gaksRngUniform(0, stream, n, r, a, b);
}
inline int uniform(Stream* stream, int n, double* r, double a = 0, double b = 1) {
  return _gakdRngUniform(0, stream, n, r, a, b);
}

/// Uniform numbers for integers, whose range those that a generator rounds up to 1 would leave.
template <class T>
int uniformBelow1(Stream* stream, int n, T* r) {
  constexpr T last = 1 - std::numeric_limits<T>::epsilon() / 2;
  const int status = uniform(stream, n, r);
  if (status >= 0)
    for (int i = 0; i < n; ++i) r[i] = std::min(r[i], last);
  return status;
}

/// x without its fraction, or the largest integer. x isn't negative.
template <class T>
std::int32_t toInteger(T x) {
  return x < T(0x1p31) ? static_cast<std::int32_t>(x) : std::numeric_limits<std::int32_t>::max();
}

/// Gaussian, exponential and gamma numbers as material for others.
inline int normal(int method, Stream* stream, int n, float* r, float a = 0, float sigma = 1) {
  return _gaksRngGaussian(method, stream, n, r, a, sigma);
}
inline int normal(int method, Stream* stream, int n, double* r, double a = 0, double sigma = 1) {
  return _gakdRngGaussian(method, stream, n, r, a, sigma);
}
inline int standardExponential(Stream* stream, int n, float* r) { return _gaksRngExponential(0, stream, n, r, 0, 1); }
inline int standardExponential(Stream* stream, int n, double* r) { return _gakdRngExponential(0, stream, n, r, 0, 1); }
inline int gammaNumbers(Stream* stream, int n, float* r, float alpha, float beta) {
  return _gaksRngGamma(0, stream, n, r, alpha, 0, beta);
}
inline int gammaNumbers(Stream* stream, int n, double* r, double alpha, double beta) {
  return _gakdRngGamma(0, stream, n, r, alpha, 0, beta);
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

/// Turns each uniform number on [a, b) into a result where it is: transform(m, x) does so for the next m, at most
/// `length`.
template <class T, class Transform>
int fromUniform(int length, Stream* stream, int n, T* r, Transform transform, T a = 0, T b = 1) {
  return inBlocks(length, n, r, [=](T* x, int m) {
    const int status = uniform(stream, m, x, a, b);
    if (status >= 0) transform(m, x);
    return status;
  });
}

/// The next n pairs of uniform numbers of type T, at most so many. They can go to arrays of another type.
template <class T, int most, class To>
int drawPairs(Stream* stream, int n, To* first, To* second) {
  alignas(64) T u[2 * most];
  const int status = uniform(stream, 2 * n, u);
  if (status >= 0)
    for (int i = 0; i < n; ++i) {
      first[i] = u[2 * i];
      second[i] = u[2 * i + 1];
    }
  return status;
}

/// The bound that results get by std::max(x, bound) if the method asks for accuracy.
template <class T>
T lowerBound(int method, T a) {
  return method & RngMethodAccurate ? a : -std::numeric_limits<T>::infinity();
}

/// If the method asks for accuracy, results that lie outside [a, b] become the nearer bound; a NaN stays.
template <class T>
int keptInside(int status, int method, int n, T* r, T a, T b) {
  if (status >= 0 && (method & RngMethodAccurate))
    for (int i = 0; i < n; ++i) r[i] = std::min(std::max(r[i], a), b);
  return status;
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

/// As long as this lives, no floating-point exception traps. Flags raised meanwhile are forgotten.
class NoTraps {
 public:
  NoTraps() {
    asm volatile("fnclex\n\tfnstcw %0" : "=m"(x87));
    const std::uint16_t masked = x87 | 0x3F;
    if (masked != x87) asm volatile("fldcw %0" : : "m"(masked));
    const std::uint32_t maskedSse = sse | vm::SseControl::exceptionMasks;
    if (maskedSse != sse) _mm_setcsr(maskedSse);
  }
  ~NoTraps() {
    asm volatile("fnclex\n\tfldcw %0" : : "m"(x87));
    _mm_setcsr(sse);
  }
  NoTraps(const NoTraps&) = delete;

 private:
  const std::uint32_t sse = _mm_getcsr();
  std::uint16_t x87;
};

/// As long as this lives, vector mathematics brings its special elements to `answer` only, which gives them finite
/// values.
class Answered {
 public:
  explicit Answered(ErrorCallBack answer)
      : mode(static_cast<std::uint32_t>(ozt_tup_kernel_SetMode(ERRMODE_CALLBACK))),
        callBack(ozt_tup_kernel_SetErrorCallBack(answer)) {}
  ~Answered() {
    ozt_tup_kernel_SetErrorCallBack(callBack);
    ozt_tup_kernel_SetMode(mode);
  }
  Answered(const Answered&) = delete;

 private:
  const std::uint32_t mode;
  const ErrorCallBack callBack;
};

/// Runs the body of a distribution without traps. It is a call of its own, or the compiler might compute what depends
/// on nothing but parameters before it.
template <class Body>
[[gnu::noinline]] int apart(const Body& body) {
  return body();
}
template <class Body>
int withoutTraps(const Body& body) {
  const NoTraps guard;
  return apart(body);
}
/// The same with an answer to the special elements of vector mathematics.
template <class Body>
int guarded(ErrorCallBack answer, const Body& body) {
  return withoutTraps([&] {
    const Answered answered(answer);
    return body();
  });
}

/// An answer: the logarithm of 0 becomes that of the smallest number above it. A stream of the caller's numbers may
/// have negative ones, which else give a NaN.
template <class T, bool negativesToo = false>
int logarithmOfZero(ErrorContext* element) {
  constexpr double logarithm = sizeof(T) == sizeof(double) ? -744.4400719213812 : -103.2789306640625;
  if (negativesToo || element->code == TupStatusSingularity) element->res1 = element->res2 = logarithm;
  return 0;
}

}  // namespace rng

/// The two C functions of a distribution, which call function(method, stream, n, r, parameters...). T is the type of
/// their results: EXPORT_DISTRIBUTION(Gaussian, gaussian, (T a, T sigma), (a, sigma)).
#define EXPORT_DISTRIBUTION(Name, function, parameters, arguments)                                           \
  namespace rng::singles {                                                                                   \
  using T = float;                                                                                           \
  OZT_EXPORT int _gaksRng##Name(int method, Stream* stream, int n, T* r, DISTRIBUTION_UNPACKED parameters) { \
    return rng::function(method, stream, n, r, DISTRIBUTION_UNPACKED arguments);                             \
  }                                                                                                          \
  }                                                                                                          \
  namespace rng::doubles {                                                                                   \
  using T = double;                                                                                          \
  OZT_EXPORT int _gakdRng##Name(int method, Stream* stream, int n, T* r, DISTRIBUTION_UNPACKED parameters) { \
    return rng::function(method, stream, n, r, DISTRIBUTION_UNPACKED arguments);                             \
  }                                                                                                          \
  }
#define DISTRIBUTION_UNPACKED(...) __VA_ARGS__

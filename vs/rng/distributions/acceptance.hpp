#pragma once

#include "simd/wide.hpp"
#include "vs/rng/distributions/distribution.hpp"

/// Reals by rejection: candidates that pass a test, in the order in which they were drawn.
namespace rng {

/// e^x, or 0 where that is hardly a normal number: kernels take a long way for such results.
template <class T>
void expDownToZero(int n, T* x, vm::Accuracy accuracy = usual<T>) {
  constexpr T least = sizeof(T) == sizeof(double) ? -700 : -87;
  constexpr T greatestZero = sizeof(T) == sizeof(double) ? 9.9e-305 : 1.7e-38;  // a little above e^least
  for (int i = 0; i < n; ++i) x[i] = std::max(x[i], least);
  exp(n, x, accuracy);
  for (int i = 0; i < n; ++i) x[i] = x[i] > greatestZero ? x[i] : 0;
}

/// Writes those of n candidates whose test value is at most 0, which a NaN isn't, to r. Returns the end of them.
template <class C, class T>
T* keepAccepted(int n, const C* candidate, const C* test, T* r) {
  using V = simd::Vec<C>;
  for (int i = 0; i < n; i += V::count) {
    const unsigned accepted =
        lessEqual<simd::Compare::Quiet>(simd::load(test + i), V(C(0))) & simd::firstLanes<V>(std::min(n - i, V::count));
    const int count = std::popcount(accepted);
    store(r, count, compress(accepted, simd::load(candidate + i)));
    r += count;
  }
  return r;
}

inline constexpr int pairsInBlock = 512;

/// Draws n results from pairs of uniform numbers: propose(m, u, v) turns m pairs, at most so many, into candidates u
/// and test values v. It computes in type C.
template <class C, class T, class Propose>
int fromPairs(Stream* stream, int n, T* r, Propose propose) {
  int status = RngStatusOk;
  // As many pairs as results are missing: none is ever left over.
  for (T* const end = r + std::max(n, 0); r < end;) {
    alignas(64) C u[pairsInBlock], v[pairsInBlock];
    const int m = static_cast<int>(std::min<std::ptrdiff_t>(end - r, pairsInBlock));
    status = drawPairs<T, pairsInBlock>(stream, m, u, v);
    if (status < 0) break;
    propose(m, u, v);
    r = keepAccepted(m, u, v, r);
  }
  return status;
}

}  // namespace rng

// Gaussian numbers, by three methods. Of Box and Muller's points one takes the sine alone, the other one both
// coordinates. The inverse of the distribution function takes one uniform number each.
#include <array>
#include <utility>

#include "vs/rng/distributions/box_muller.hpp"

namespace rng {
namespace {

constexpr int block = 1024;  // results

template <class T>
int sines(Stream* stream, int n, T* r, T a, T sigma) {
  return inBlocks(block, n, r, [=](T* r, int m) {
    alignas(64) T angle[block];
    const int status = drawPairs<T, block>(stream, m, r, angle);
    if (status < 0) return status;
    for (int i = 0; i < m; ++i) angle[i] *= turn<T>;
    sin(m, angle);
    toDistances(m, r);
    for (int i = 0; i < m; ++i) r[i] = std::fma(sigma * r[i], angle[i], a);
    return status;
  });
}

/// The coordinate of one point that `f`, the sine or the cosine, gives.
template <class T>
T coordinate(std::array<T, 2> u, void (*f)(int, T*, vm::Accuracy)) {
  u[1] *= turn<T>;
  f(1, &u[1], usual<T>);
  toDistances(1, &u[0]);
  return u[0] * u[1];
}

/// When a call needs only one coordinate of its last point, the stream keeps the point for the next one.
template <class T>
int sinesAndCosines(Stream* stream, int n, T* r, T a, T sigma) {
  using Pair = std::array<T, 2>;
  constexpr Pair nothing = {-1, -1};
  Pair* const pending = kept(stream, sizeof(T) == sizeof(double) ? ChunkGaussianDouble : ChunkGaussianSingle, nothing);
  if (pending == nullptr) return RngStatusNoMemory;
  if (n <= 0) return RngStatusOk;
  if ((*pending)[0] != nothing[0]) {
    *r++ = std::fma(coordinate(std::exchange(*pending, nothing), cos<T>), sigma, a);
    --n;
  }

  const int whole = n - n % 2;
  int status = fromUniform(block, stream, whole, r, [=](int m, T* x) { toCoordinates<block / 2>(m / 2, x, a, sigma); });
  if (status < 0 || whole == n) return status;

  Pair last;
  status = uniform(stream, 2, last.data());
  if (status < 0) return status;
  *pending = last;
  r[whole] = std::fma(coordinate(last, sin<T>), sigma, a);
  return status;
}

template <class T>
int inverse(Stream* stream, int n, T* r, T a, T sigma) {
  const T scale = sigma * T(1.4142135623730951);
  const auto transform = [=](int m, T* x) {
    erfInv(m, x);
    for (int i = 0; i < m; ++i) x[i] = std::fma(x[i], scale, a);
  };
  return fromUniform<T>(smallBlock<T>, stream, n, r, transform, -1, 1);
}

/// An answer: the inverse error function of the bounds becomes that of the numbers next to them.
template <class T>
int farthest(ErrorContext* element) {
  constexpr double value = sizeof(T) == sizeof(double) ? 5.8635847487551676 : 3.8325068950653076;
  element->res1 = element->res2 = element->arg1 < 0 ? -value : value;
  return 0;
}

template <class T>
int gaussian(int method, Stream* stream, int n, T* r, T a, T sigma) {
  static constexpr struct {
    int (*draw)(Stream*, int, T*, T, T);
    ErrorCallBack answer;
  } methods[] = {{sines<T>, logarithmOfZero<T>}, {sinesAndCosines<T>, logarithmOfZero<T>}, {inverse<T>, farthest<T>}};
  if (static_cast<unsigned>(method) >= std::size(methods)) return StatusBadArgument;
  return guarded(methods[method].answer, [&] { return methods[method].draw(stream, n, r, a, sigma); });
}

}  // namespace
}  // namespace rng

EXPORT_DISTRIBUTION(Gaussian, gaussian, (T a, T sigma), (a, sigma))

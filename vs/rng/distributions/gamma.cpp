// Gamma numbers: by Marsaglia and Tsang's method for shapes above 1, else by rejection from simpler pieces.
#include <utility>

#include "vs/rng/distributions/acceptance.hpp"
#include "vs/rng/distributions/box_muller.hpp"
#include "vs/rng/scalar.hpp"

namespace rng {
namespace {

/// A Gaussian number and the uniform one that decides over it. They suit every shape above 1, so that a stream keeps
/// one which a call has drawn and doesn't need.
template <class T>
struct Candidate {
  T u = -1, z = 0;  // a negative u stands for none
};

/// d v with d = alpha - 1/3 and v = (1 + z / sqrt(9 d))^3, if ln u < z^2 / 2 + d (1 - v + ln v). That is computed in
/// double precision, because the terms in brackets cancel.
template <class T>
int marsagliaTsang(Stream* stream, int n, T* r, double alpha) {
  constexpr int block = 512;
  constexpr ChunkId id = sizeof(T) == sizeof(double) ? ChunkGammaDouble : ChunkGammaSingle;
  Candidate<T>* const kept = rng::kept(stream, id, Candidate<T>{});
  if (kept == nullptr) return RngStatusNoMemory;
  Candidate<T> pending = std::exchange(*kept, Candidate<T>{});

  const double d = alpha - 1 / 3., c = 1 / __gakdSqrt(std::fma(9, alpha, -3));
  int status = RngStatusOk;
  for (T* const end = r + std::max(n, 0); r < end;) {
    alignas(64) T z[block + 2], u[block + 2];
    const int missing = static_cast<int>(std::min<std::ptrdiff_t>(end - r, block + 1)), old = pending.u >= 0;
    z[0] = pending.z;
    u[0] = pending.u;
    pending = {};
    int count = old;
    if (missing > old) {
      const int pairs = (std::min(missing - old, block) + 1) / 2;
      status = drawPairs<T, block>(stream, 2 * pairs, z + old, u + old);
      if (status < 0) return status;
      toCoordinates<block / 2>(pairs, z + old);
      count += 2 * pairs;
    }
    const int tried = missing - old >= block ? block : missing;
    if (count > tried) pending = {u[tried], z[tried]};

    alignas(64) double v[block], lnV[block], lnU[block];
    for (int i = 0; i < tried; ++i) {
      const double t = std::fma(c, z[i], 1.), positive = std::max(t, 0x1p-300);
      lnV[i] = v[i] = positive * positive * positive;
      lnU[i] = t > 0 ? u[i] : 1;  // which v fails with
    }
    ln(tried, lnV);
    ln(tried, lnU);
    for (int i = 0; i < tried; ++i) {
      const double square = double{z[i]} * z[i];
      // Most candidates pass this bound, however little is left of the other one's digits.
      const bool surely = u[i] < 1 - 0.0331 * square * square;
      const double excess = lnU[i] - (0.5 * square + d * (1 - v[i] + lnV[i]));
      z[i] = static_cast<T>(d * v[i]);
      u[i] = surely | (excess < 0) ? 0 : 1;
    }
    r = keepAccepted(tried, z, u, r);
  }
  *kept = pending;
  return status;
}

/// Shapes from 0.6 to 1: by rejection from Weibull numbers of the same shape.
template <class T>
int fromWeibull(Stream* stream, int n, T* r, T alpha) {
  T greatest = alpha;  // of x^alpha - x
  ln(1, &greatest, vm::HA);
  greatest *= alpha / (1 - alpha);
  exp(1, &greatest, vm::HA);
  greatest *= 1 - alpha;
  return fromPairs<T>(stream, n, r, [=](int m, T* u, T* v) {
    ln(m, u);
    ln(m, v);
    for (int i = 0; i < m; ++i) {
      v[i] += u[i] + greatest;
      u[i] = -u[i];
    }
    ln(m, u);
    for (int i = 0; i < m; ++i) u[i] *= 1 / alpha;
    expDownToZero(m, u);
    for (int i = 0; i < m; ++i) v[i] += u[i];
  });
}

/// Smaller shapes: x^alpha is uniform up to 1 - alpha, and that plus alpha times an exponential number else.
template <class T>
int fromTwoPieces(Stream* stream, int n, T* r, T alpha) {
  const T end = 1 - alpha;
  return fromPairs<T>(stream, n, r, [=](int m, T* u, T* v) {
    alignas(64) T e[pairsInBlock];
    for (int i = 0; i < m; ++i) e[i] = u[i] < end ? T(1) : (1 - u[i]) * (1 / alpha);
    ln(m, e);
    ln(m, v);
    for (int i = 0; i < m; ++i) u[i] = u[i] < end ? u[i] : std::fma(-alpha, e[i], end);
    ln(m, u);
    for (int i = 0; i < m; ++i) u[i] *= 1 / alpha;
    expDownToZero(m, u);
    for (int i = 0; i < m; ++i) v[i] += e[i] + u[i];
  });
}

template <class T>
int gamma(int method, Stream* stream, int n, T* r, T alpha, T a, T beta) {
  if (!(alpha > 0)) return StatusBadArgument;
  return guarded(logarithmOfZero<T>, [=] {
    const int status = alpha > 1         ? marsagliaTsang(stream, n, r, alpha)
                       : alpha == 1      ? standardExponential(stream, n, r)
                       : alpha >= T(0.6) ? fromWeibull(stream, n, r, alpha)
                                         : fromTwoPieces(stream, n, r, alpha);
    if (status >= 0)
      for (int i = 0; i < n; ++i) r[i] = std::max(std::fma(r[i], beta, a), lowerBound(method, a));
    return status;
  });
}

}  // namespace
}  // namespace rng

EXPORT_DISTRIBUTION(Gamma, gamma, (T alpha, T a, T beta), (alpha, a, beta))

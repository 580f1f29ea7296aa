// Gaussian vectors: a + T z, T being a triangle and z a vector of independent Gaussian numbers.
#include "platform/linear_algebra.hpp"
#include "vs/rng/distributions/distribution.hpp"

namespace rng {
namespace {

/// Replaces n vectors z by T z.
template <class T>
void multiply(int storage, int d, int n, const T* t, T* z) {
  using Core = LinearAlgebra<T>;
  if (storage == TrianglePacked) return Core::ptrmm('L', 'L', 'N', 'N', d, n, 1, t, z, d);
  // BLAS takes rows for columns. Small products aren't worth threads.
  constexpr int small = 10;
  d <= small ? Core::InCallback::trmm('L', 'U', 'T', 'N', d, n, 1, t, d, z, d)
             : Core::trmm('L', 'U', 'T', 'N', d, n, 1, t, d, z, d);
}

template <class T>
int gaussianVectors(int method, Stream* stream, int n, T* r, int d, int storage, const T* a, const T* t) {
  if (d == 1) return normal(method, stream, n, r, *a, *t);
  if (storage < TriangleFull || storage > TriangleDiagonal) return StatusBadArgument;
  if (d < 1) return RngStatusOk;
  // Vectors enough for the triangle to be worth reading.
  const int together = std::min(std::max(smallBlock<T> / d, d), std::numeric_limits<int>::max() / d);
  return inBlocks(together * d, std::int64_t{n} * d, r, [=](T* r, int m) {
    const int status = normal(method, stream, m, r);
    if (status < 0) return status;
    if (storage != TriangleDiagonal) multiply(storage, d, m / d, t, r);
    for (T* end = r + m; r < end; r += d)
      for (int j = 0; j < d; ++j) r[j] = storage == TriangleDiagonal ? std::fma(t[j], r[j], a[j]) : a[j] + r[j];
    return status;
  });
}

}  // namespace
}  // namespace rng

EXPORT_DISTRIBUTION(GaussianMV, gaussianVectors, (int dimension, int storage, const T* a, const T* t),
                    (dimension, storage, a, t))

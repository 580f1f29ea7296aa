// Gaussian vectors: a + T z, T being a triangle and z a vector of independent Gaussian numbers.
#include "platform/linear_algebra.hpp"
#include "simd/elements.hpp"
#include "vs/rng/distributions/distribution.hpp"

namespace rng {
namespace {

/// A triangle that stays in the first-level cache. The core library's products only pay for larger ones.
template <class T>
class SmallTriangle {
 public:
  static constexpr int most = 64;  // dimensions

  /// entry(row, column) is asked for up to the diagonal.
  template <class Entry>
  SmallTriangle(int d, Entry entry) : d(d) {
    T* next = band;
    for (int row = 0; row < d; row += lanes)
      for (int column = 0; column < std::min(row + lanes, d); ++column)
        for (int i = row; i < row + lanes; ++i) *next++ = column <= i && i < d ? entry(i, column) : 0;
  }

  /// Replaces n vectors z by a + T z. Bands of rows go from the last one up, so that nothing is replaced too early.
  void transform(int n, T* z, const T* a) const {
    constexpr int together = 4;
    for (; n >= together; n -= together, z += together * d) transform<together>(z, a);
    for (; n > 0; --n, z += d) transform<1>(z, a);
  }

 private:
  using V = simd::Vec<T>;
  static constexpr int lanes = V::count;

  template <int vectors>
  void transform(T* z, const T* a) const {
    const T* end = band;
    for (int row = 0; row < d; row += lanes) end += std::min(row + lanes, d) * lanes;
    for (int row = (d - 1) / lanes * lanes; row >= 0; row -= lanes) {
      const int columns = std::min(row + lanes, d), rows = std::min(d - row, lanes);
      end -= columns * lanes;
      V sum[vectors];
      for (V& s : sum) s = T(0);
      for (int column = 0; column < columns; ++column)
        for (int k = 0; k < vectors; ++k) sum[k] = fma(simd::load(end + column * lanes), z[k * d + column], sum[k]);
      for (int k = 0; k < vectors; ++k) simd::store(z + k * d + row, rows, simd::load(a + row, rows) + sum[k]);
    }
  }

  const int d;
  alignas(64) T band[most * (most + lanes) / 2];  // bands of as many rows as a vector has lanes, by columns
};

template <class T>
int gaussianVectors(int method, Stream* stream, int n, T* r, int d, int storage, const T* a, const T* t) {
  if (d == 1) return normal(method, stream, n, r, *a, *t);
  if (storage < TriangleFull || storage > TriangleDiagonal) return StatusBadArgument;
  if (d < 1) return RngStatusOk;
  const auto draw = [=](int together, auto transform) {
    return inBlocks(together * d, std::int64_t{n} * d, r, [=](T* z, int m) {
      const int status = normal(method, stream, m, z);
      if (status >= 0) transform(m / d, z);
      return status;
    });
  };

  if (storage == TriangleDiagonal)
    return draw(std::max(smallBlock<T> / d, 1), [=](int m, T* z) {
      for (; m > 0; --m, z += d)
        for (int i = 0; i < d; ++i) z[i] = std::fma(t[i], z[i], a[i]);
    });
  if (d <= SmallTriangle<T>::most) {
    const SmallTriangle<T> triangle(d, [=](std::int64_t row, std::int64_t column) {
      return storage == TriangleFull ? t[row * d + column] : t[column * d - column * (column - 1) / 2 + row - column];
    });
    return draw(smallBlock<T> / d, [&](int m, T* z) { triangle.transform(m, z, a); });
  }
  // Vectors enough for the triangle to be worth reading.
  const int together = std::min(std::max(smallBlock<T> / d, d), std::numeric_limits<int>::max() / d);
  return draw(together, [=](int m, T* z) {
    if (storage == TrianglePacked)
      LinearAlgebra<T>::ptrmm('L', 'L', 'N', 'N', d, m, 1, t, z, d);
    else  // BLAS takes rows for columns
      LinearAlgebra<T>::trmm('L', 'U', 'T', 'N', d, m, 1, t, d, z, d);
    for (; m > 0; --m, z += d)
      for (int i = 0; i < d; ++i) z[i] = a[i] + z[i];
  });
}

}  // namespace
}  // namespace rng

EXPORT_DISTRIBUTION(GaussianMV, gaussianVectors, (int dimension, int storage, const T* a, const T* t),
                    (dimension, storage, a, t))

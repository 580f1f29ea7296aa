#pragma once

#include <algorithm>
#include <cstdint>

/// The storage word of a symmetric matrix; only these two bits count.
enum SSMatrixStorage { SSMatrixFull = 0, SSMatrixLowerPacked = 1, SSMatrixUpperPacked = 2 };

namespace ss {

/// A caller's symmetric p by p matrix: whole, or one triangle packed row by row.
template <class T>
struct SymmetricMatrix {
  T* elements;
  std::int64_t p;
  std::int64_t storage;

  /// Where element (i, j), j <= i, lies.
  std::int64_t index(std::int64_t i, std::int64_t j) const {
    if ((storage & SSMatrixUpperPacked) != 0) return j * p - j * (j - 1) / 2 + (i - j);
    return (storage & SSMatrixLowerPacked) != 0 ? i * (i + 1) / 2 + j : i * p + j;
  }
  /// Of a whole matrix this is the element at (i, j) itself: callers may have filled but one of the triangles.
  T get(std::int64_t i, std::int64_t j) const {
    if ((storage & 3) == SSMatrixFull) return elements[i * p + j];
    return elements[j <= i ? index(i, j) : index(j, i)];
  }
  /// j <= i.
  void set(std::int64_t i, std::int64_t j, T value) {
    elements[index(i, j)] = value;
    if ((storage & 3) == SSMatrixFull) elements[j * p + i] = value;
  }
};

/// Calls visit(i, j) for all j <= i < p, tile by tile, so that what lies at (j, i) stays in the cache as well.
template <class Visit>
void overTriangle(std::int64_t p, Visit visit) {
  constexpr std::int64_t tile = 32;
  for (std::int64_t top = 0; top < p; top += tile)
    for (std::int64_t left = 0; left <= top; left += tile)
      for (std::int64_t i = top; i < std::min(top + tile, p); ++i)
        for (std::int64_t j = left; j < std::min(left + tile, i + 1); ++j) visit(i, j);
}

}  // namespace ss

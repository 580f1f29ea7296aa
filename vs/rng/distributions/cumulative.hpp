#pragma once

#include <span>

#include "vs/rng/distributions/distribution.hpp"

namespace rng {

/// Draws n integers by inversion of their distribution function, of which a table has F(0), F(1), ... It may end before
/// 1; ratio(k) is the probability of k in units of that of k - 1 and continues it.
template <class Ratio>
int byInversion(Stream* stream, int n, std::int32_t* r, std::span<const double> f, int mode, Ratio ratio) {
  constexpr int block = 1024, lanes = 8, vectors = 4, together = lanes * vectors;
  typedef double Reals __attribute__((vector_size(64)));
  typedef std::int64_t Counts __attribute__((vector_size(64)));
  return inBlocks(block, n, r, [=](std::int32_t* r, int m) {
    alignas(64) double u[block];
    const int status = uniformBelow1(stream, m, u);
    if (status < 0) return status;
    std::fill(u + m, u + (m + together - 1) / together * together, 0);

    // Comparing with the whole table, four vectors at a time, is faster than searching in it. A u that is in the table
    // itself belongs to the lower integer up to the mode, and to the higher one from there on.
    for (int i = 0; i < m; i += together) {
      const Reals* x = reinterpret_cast<const Reals*>(u + i);
      Counts below[vectors] = {};
      for (double bound : f.first(mode))
        for (int k = 0; k < vectors; ++k) below[k] -= bound < x[k];
      for (double bound : f.subspan(mode))
        for (int k = 0; k < vectors; ++k) below[k] -= bound <= x[k];
      for (int j = 0; j < std::min(m - i, together); ++j) r[i + j] = below[j / lanes][j % lanes];
    }

    const int end = f.size();
    for (int i = 0; i < m; ++i) {
      if (r[i] < end) continue;
      // The sum may never come up to a u next to 1.
      double probability = f[end - 1] - f[end - 2];
      for (double sum = f[end - 1], before = 0; sum <= u[i] && sum != before; ++r[i]) {
        before = sum;
        sum += probability *= ratio(r[i]);
      }
      --r[i];
    }
    return status;
  });
}

}  // namespace rng

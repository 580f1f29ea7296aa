#pragma once

#include <bit>
#include <span>
#include <utility>

#include "simd/elements.hpp"
#include "vs/rng/distributions/distribution.hpp"

namespace rng {

inline constexpr int inversionBlock = 1024;

/// Continues the table f for those of n results that lie beyond it: for all of them together, in ever longer pieces.
/// Behind the last u there are zeros up to the end of its vector.
template <class Ratio>
[[gnu::noinline]] void invertBeyond(std::span<const double> f, Ratio ratio, int n, const double* u, std::int32_t* r) {
  constexpr int longest = 1024;
  using V = simd::Vec<double>;
  int open[inversionBlock], left = 0;
  for (int i = 0; i < n; i += V::count)
    for (unsigned beyond = lessEqual<simd::Compare::Quiet>(V(f.back()), simd::load(u + i)); beyond != 0;
         beyond &= beyond - 1)
      open[left++] = i + std::countr_zero(beyond);
  double sum = f.back(), probability = sum - f[f.size() - 2];
  for (int first = f.size(), length = 16; left > 0; first += length, length = std::min(4 * length, longest)) {
    double ratios[longest], sums[longest];
    for (int k = 0; k < length; ++k) ratios[k] = ratio(first + k);
    // Four terms at once wait only once for the probability and the sum before them.
    for (int k = 0; k < length; k += 4) {
      const double one = ratios[k], two = one * ratios[k + 1], three = two * ratios[k + 2],
                   four = two * (ratios[k + 2] * ratios[k + 3]);
      sums[k] = sum + probability * one;
      sums[k + 1] = sum + probability * (one + two);
      sums[k + 2] = sum + probability * (one + two + three);
      sums[k + 3] = sum += probability * (one + two + (three + four));
      probability *= four;
    }
    if (!(sum + probability > sum)) {  // it may never come up to a u next to 1
      std::fill(std::lower_bound(sums, sums + length, sum), sums + length, INFINITY);
      sum = INFINITY;
    }

    int here[inversionBlock], found = 0, below[inversionBlock];
    double x[inversionBlock];
    for (int j = 0, count = std::exchange(left, 0); j < count; ++j) {
      const int i = open[j];
      const bool isHere = u[i] < sum;
      here[found] = i;
      x[found] = u[i];
      below[found] = 0;
      found += isHere;
      open[left] = i;
      left += !isHere;
    }
    // A binary search for all of them at once becomes vector code.
    for (int half = length / 2; half > 0; half /= 2)
      for (int j = 0; j < found; ++j) below[j] += sums[below[j] + half - 1] <= x[j] ? half : 0;
    for (int j = 0; j < found; ++j) r[here[j]] = first + below[j];
  }
}

/// Draws n integers by inversion of their distribution function, of which a table has F(0), F(1), ... It may end before
/// 1; ratio(k) is the probability of k in units of that of k - 1 and continues it.
template <class Ratio>
int byInversion(Stream* stream, int n, std::int32_t* r, std::span<const double> f, int mode, Ratio ratio) {
  constexpr int lanes = 8, vectors = 4, together = lanes * vectors;
  typedef double Reals __attribute__((vector_size(64)));
  typedef std::int64_t Counts __attribute__((vector_size(64)));
  return inBlocks(inversionBlock, n, r, [=](std::int32_t* r, int m) {
    alignas(64) double u[inversionBlock];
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

    invertBeyond(f, ratio, m, u, r);
    return status;
  });
}

}  // namespace rng

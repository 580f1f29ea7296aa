#pragma once

#include <bit>
#include <span>
#include <utility>

#include "simd/elements.hpp"
#include "vs/rng/distributions/distribution.hpp"
#include "vs/rng/generators/lanes.hpp"

/// Integers by inversion: a uniform number u becomes the least k whose F(k) exceeds it. A table has F(0), F(1), ... and
/// serves most numbers; it may end before 1, and the tail of the distribution lies beyond it.
namespace rng {

inline constexpr int inversionBlock = 1024;

/// Uniform numbers of a block that are still without a result, and the places of their results.
struct Open {
  int count = 0;
  double u[inversionBlock + Real::count];
  std::uint64_t place[inversionBlock + Lanes::count];

  Open() {}
  void add(unsigned lanes, Real x, Lanes places) {
    simd::store(u + count, compress(lanes, x));
    simd::store(place + count, compress(lanes, places));
    count += std::popcount(lanes);
  }
};

/// Counts for each of n numbers how many of length - 1 ascending sums are up to it; `length` is a power of 2. A binary
/// search for all numbers at once becomes vector code.
inline void countUpTo(int length, const double* sums, int n, const double* u, int* count) {
  std::fill_n(count, n, 0);
  for (int half = length / 2; half > 0; half /= 2)
    for (int j = 0; j < n; ++j) count[j] += sums[count[j] + half - 1] <= u[j] ? half : 0;
}

/// A tail that ends soon. It is added up for all open numbers together, in ever longer pieces. ratio(k) is the
/// probability of k in units of that of k - 1.
template <class Ratio>
struct ShortTail {
  Ratio ratio;

  void operator()(std::span<const double> f, Open& open, std::int32_t* r) const {
    using simd::Compare;
    constexpr int longest = 256;
    double sum = f.back(), probability = sum - f[f.size() - 2];
    for (int first = f.size(), length = 16; open.count > 0; first += length, length = std::min(4 * length, longest)) {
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

      Open here;
      for (int j = 0, count = std::exchange(open.count, 0); j < count; j += Real::count) {
        const Real x = simd::load(open.u + j);
        const Lanes places = simd::load(open.place + j);
        const unsigned all = lanesOf(j, count), isHere = less<Compare::Quiet>(x, Real(sum)) & all;
        here.add(isHere, x, places);
        open.add(all & ~isHere, x, places);
      }
      int below[inversionBlock];
      countUpTo(length, sums, here.count, here.u, below);
      for (int j = 0; j < here.count; ++j) r[here.place[j]] = first + below[j];
    }
  }
};

/// Leaves the results that lie beyond the table to the tail. Behind the last u there is none of them up to the end of
/// its vector.
template <class Tail>
[[gnu::noinline]] void invertBeyond(std::span<const double> f, const Tail& tail, int n, const double* u,
                                    std::int32_t* r) {
  Open open;
  for (int i = 0; i < n; i += Real::count) {
    const Real x = simd::load(u + i);
    const unsigned isBeyond = lessEqual<simd::Compare::Quiet>(Real(f.back()), x);
    if (isBeyond != 0) open.add(isBeyond, x, countFrom(i));
  }
  if (open.count > 0) tail(f, open, r);
}

/// Draws n integers by inversion. The tail is a ShortTail or another one that is called like it.
template <class Tail>
int byInversion(Stream* stream, int n, std::int32_t* r, std::span<const double> f, int mode, const Tail& tail) {
  constexpr int lanes = 8, vectors = 4, together = lanes * vectors;
  typedef double Reals __attribute__((vector_size(64)));
  typedef std::int64_t Counts __attribute__((vector_size(64)));
  return inBlocks(inversionBlock, n, r, [=](std::int32_t* r, int m) {
    alignas(64) double u[inversionBlock];
    const int status = uniformBelow1(stream, m, u);
    if (status < 0) return status;
    std::fill(u + m, u + (m + together - 1) / together * together, -1);  // never beyond the table

    // Comparing with the whole table, four vectors at a time, is faster than searching in it. A u that is in the table
    // itself belongs to the lower integer up to the mode, and to the higher one from there on.
    for (int i = 0; i < m; i += together) {
      const Reals* x = reinterpret_cast<const Reals*>(u + i);
      const Real least = min(min(Real(x[0]), Real(x[1])), min(Real(x[2]), Real(x[3])));
      if (lessEqual<simd::Compare::Quiet>(Real(f.back()), least) == 0xFF) continue;  // none is in the table
      Counts below[vectors] = {};
      for (double bound : f.first(mode))
        for (int k = 0; k < vectors; ++k) below[k] -= bound < x[k];
      for (double bound : f.subspan(mode))
        for (int k = 0; k < vectors; ++k) below[k] -= bound <= x[k];
      for (int j = i; j < std::min(i + together, m); j += lanes)
        _mm256_mask_storeu_epi32(r + j, lanesOf(j, m), _mm512_cvtepi64_epi32(__m512i(below[(j - i) / lanes])));
    }

    invertBeyond(f, tail, m, u, r);
    return status;
  });
}

}  // namespace rng

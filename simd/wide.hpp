#pragma once

#include "simd/elements.hpp"

/// Doubles that may be single-precision numbers in memory: the same calls serve arrays of either precision.
namespace simd {

/// The first `k` numbers; the other lanes are `others`.
inline Vec<double> loadWide(const double* p, int k, double others = 0) {
  return _mm512_mask_loadu_pd(Vec<double>(others).v, firstLanes<Vec<double>>(k), p);
}
inline Vec<double> loadWide(const float* p, int k, float others = 0) {
  return _mm512_cvt_roundps_pd(_mm256_mask_loadu_ps(_mm256_set1_ps(others), firstLanes<Vec<double>>(k), p),
                               _MM_FROUND_NO_EXC);
}

/// The first `k` lanes as singles.
inline void store(float* p, int k, Vec<double> x) {
  _mm256_mask_storeu_ps(p, firstLanes<Vec<double>>(k), _mm512_cvt_roundpd_ps(x.v, nearestEven));
}

}  // namespace simd

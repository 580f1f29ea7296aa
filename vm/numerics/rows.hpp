#pragma once

#include "vm/frame/elements.hpp"

/// Rows of four numbers, from tables too long for a register or from anywhere else.
namespace vm {

/// Rows of four numbers, one for each lane, by columns.
template <class T>
struct Columns {
  Vec<T> a, b, c, d;
};

/// The rows begin at row(lane).
template <class T, class Row>
[[gnu::always_inline]] inline Columns<T> columns(Row row) {
  if constexpr (Vec<T>::count == 16) {
    // Lanes i, i + 4, i + 8 and i + 12 side by side, since the transposition works within quarters of a register.
    const auto quarters = [&](int i) {
      __m512 x = _mm512_castps128_ps512(_mm_loadu_ps(row(i)));
      x = _mm512_insertf32x4(x, _mm_loadu_ps(row(i + 4)), 1);
      x = _mm512_insertf32x4(x, _mm_loadu_ps(row(i + 8)), 2);
      return _mm512_insertf32x4(x, _mm_loadu_ps(row(i + 12)), 3);
    };
    const __m512 r0 = quarters(0), r1 = quarters(1), r2 = quarters(2), r3 = quarters(3);
    const __m512d ab01 = _mm512_castps_pd(_mm512_unpacklo_ps(r0, r1)),
                  cd01 = _mm512_castps_pd(_mm512_unpackhi_ps(r0, r1));
    const __m512d ab23 = _mm512_castps_pd(_mm512_unpacklo_ps(r2, r3)),
                  cd23 = _mm512_castps_pd(_mm512_unpackhi_ps(r2, r3));
    return {_mm512_castpd_ps(_mm512_unpacklo_pd(ab01, ab23)), _mm512_castpd_ps(_mm512_unpackhi_pd(ab01, ab23)),
            _mm512_castpd_ps(_mm512_unpacklo_pd(cd01, cd23)), _mm512_castpd_ps(_mm512_unpackhi_pd(cd01, cd23))};
  } else {
    const auto halves = [&](int i) {
      return _mm512_insertf64x4(_mm512_castpd256_pd512(_mm256_loadu_pd(row(i))), _mm256_loadu_pd(row(i + 4)), 1);
    };
    const __m512d r0 = halves(0), r1 = halves(1), r2 = halves(2), r3 = halves(3);
    const __m512d ac01 = _mm512_unpacklo_pd(r0, r1), bd01 = _mm512_unpackhi_pd(r0, r1);
    const __m512d ac23 = _mm512_unpacklo_pd(r2, r3), bd23 = _mm512_unpackhi_pd(r2, r3);
    const __m512i first = _mm512_setr_epi64(0, 1, 8, 9, 4, 5, 12, 13),
                  second = _mm512_setr_epi64(2, 3, 10, 11, 6, 7, 14, 15);
    return {_mm512_permutex2var_pd(ac01, first, ac23), _mm512_permutex2var_pd(bd01, first, bd23),
            _mm512_permutex2var_pd(ac01, second, ac23), _mm512_permutex2var_pd(bd01, second, bd23)};
  }
}

/// The columns of the rows of a table that the lanes name: `auto [a, b, c, d] = rows(table, index)`. Whole rows loaded
/// one by one and transposed take half the time of four gathers.
inline Columns<double> rows(const double* table, Vec<std::uint64_t> index) {
  alignas(64) std::uint64_t row[8];
  _mm512_store_si512(row, (index << 2).v);
  return columns<double>([&](int lane) { return table + row[lane]; });
}
}  // namespace vm

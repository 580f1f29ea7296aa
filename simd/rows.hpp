#pragma once

#include "simd/elements.hpp"

/// Rows of four numbers, from tables too long for a register or from anywhere else.
namespace simd {

/// Rows of four numbers, one for each lane, by columns.
template <class T>
struct Columns {
  Vec<T> a, b, c, d;
};

namespace detail {
/// Exchanges rows and columns of each block of four by four numbers, one below the other in quarters or halves of the
/// registers: the first register has the rows 0 and 4, or 0, 4, 8 and 12, and so on.
[[gnu::always_inline]] inline Columns<float> transpose(const Columns<float>& x) {
  const __m512d ab01 = _mm512_castps_pd(_mm512_unpacklo_ps(x.a.v, x.b.v)),
                cd01 = _mm512_castps_pd(_mm512_unpackhi_ps(x.a.v, x.b.v));
  const __m512d ab23 = _mm512_castps_pd(_mm512_unpacklo_ps(x.c.v, x.d.v)),
                cd23 = _mm512_castps_pd(_mm512_unpackhi_ps(x.c.v, x.d.v));
  return {_mm512_castpd_ps(_mm512_unpacklo_pd(ab01, ab23)), _mm512_castpd_ps(_mm512_unpackhi_pd(ab01, ab23)),
          _mm512_castpd_ps(_mm512_unpacklo_pd(cd01, cd23)), _mm512_castpd_ps(_mm512_unpackhi_pd(cd01, cd23))};
}
[[gnu::always_inline]] inline Columns<double> transpose(const Columns<double>& x) {
  const __m512d ac01 = _mm512_unpacklo_pd(x.a.v, x.b.v), bd01 = _mm512_unpackhi_pd(x.a.v, x.b.v);
  const __m512d ac23 = _mm512_unpacklo_pd(x.c.v, x.d.v), bd23 = _mm512_unpackhi_pd(x.c.v, x.d.v);
  const __m512i first = _mm512_setr_epi64(0, 1, 8, 9, 4, 5, 12, 13),
                second = _mm512_setr_epi64(2, 3, 10, 11, 6, 7, 14, 15);
  return {_mm512_permutex2var_pd(ac01, first, ac23), _mm512_permutex2var_pd(bd01, first, bd23),
          _mm512_permutex2var_pd(ac01, second, ac23), _mm512_permutex2var_pd(bd01, second, bd23)};
}
}  // namespace detail

/// The rows begin at row(lane). Of shorter ones than four numbers nothing more is read, and the last columns are 0.
/// Columns of doubles may come from rows of singles.
template <class T, class Row>
[[gnu::always_inline]] inline Columns<T> columns(Row row, int length = 4) {
  if constexpr (Vec<T>::count == 16) {
    const auto load = [&](int i) __attribute__((always_inline)) {
      return length == 4 ? _mm_loadu_ps(row(i)) : _mm_maskz_loadu_ps(_bzhi_u32(15, length), row(i));
    };
    const auto quarters = [&](int i) __attribute__((always_inline)) {
      return join(load(i), load(i + 4), load(i + 8), load(i + 12));
    };
    return detail::transpose(Columns<float>{quarters(0), quarters(1), quarters(2), quarters(3)});
  } else {
    const auto load = [&](int i) __attribute__((always_inline)) {
      if constexpr (std::is_same_v<decltype(row(i)), const float*>)
        return _mm256_cvtps_pd(length == 4 ? _mm_loadu_ps(row(i)) : _mm_maskz_loadu_ps(_bzhi_u32(15, length), row(i)));
      else
        return length == 4 ? _mm256_loadu_pd(row(i)) : _mm256_maskz_loadu_pd(_bzhi_u32(15, length), row(i));
    };
    const auto halves = [&](int i) __attribute__((always_inline)) { return join(load(i), load(i + 4)); };
    return detail::transpose(Columns<double>{halves(0), halves(1), halves(2), halves(3)});
  }
}

/// Writes the first `length` numbers of the rows of `n` lanes to where row(lane) says.
template <class T, class Row>
[[gnu::always_inline]] inline void storeRows(const Columns<T>& x, int n, Row row, int length = 4) {
  const auto [r0, r1, r2, r3] = detail::transpose(x);
  const auto mask = static_cast<__mmask8>(_bzhi_u32(15, length));
  const auto storeRow = [&](int i, auto numbers) __attribute__((always_inline)) {
    if (i >= n) return;
    // GCC would join the masked store with the extraction before it, and that instruction touches all four numbers.
    asm("" : "+v"(numbers));
    if constexpr (Vec<T>::count == 16)
      _mm_mask_storeu_ps(row(i), mask, numbers);
    else
      _mm256_mask_storeu_pd(row(i), mask, numbers);
  };
  const auto store = [&](int i, Vec<T> r) {
    if constexpr (Vec<T>::count == 16) {
      storeRow(i, _mm512_castps512_ps128(r.v));
      storeRow(i + 4, _mm512_extractf32x4_ps(r.v, 1));
      storeRow(i + 8, _mm512_extractf32x4_ps(r.v, 2));
      storeRow(i + 12, _mm512_extractf32x4_ps(r.v, 3));
    } else {
      storeRow(i, _mm512_castpd512_pd256(r.v));
      storeRow(i + 4, _mm512_extractf64x4_pd(r.v, 1));
    }
  };
  store(0, r0);
  store(1, r1);
  store(2, r2);
  store(3, r3);
}

/// The columns of the rows of a table that the lanes name: `auto [a, b, c, d] = rows(table, index)`. Whole rows loaded
/// one by one and transposed take half the time of four gathers.
template <class T>
[[gnu::always_inline]] inline Columns<T> rows(const T* table, typename Vec<T>::Bits index) {
  alignas(64) std::conditional_t<Vec<T>::count == 16, std::uint32_t, std::uint64_t> row[Vec<T>::count];
  _mm512_store_si512(row, (index << 2).v);
  return columns<T>([&](int lane) { return table + row[lane]; });
}
}  // namespace simd

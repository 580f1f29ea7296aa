// Components of many points at once.
//
// Results are written by columns of 16: such a column's components stay in one register, and each point takes one
// exclusive or. Points of fewer than 16 components would leave lanes idle. But the points 2^s m to 2^s m + 2^s - 1, put
// side by side into one row, are again a sequence of this kind: from row m to row m + 1 every point in it changes by
// the direction numbers of bits s - 1 and s + c, where c is the bit that changes between the Gray codes of m and m + 1.
// So rows of just enough points to fill whole registers take the place of points.
#include "vs/rng/generators/digital_sequence.hpp"

#include <immintrin.h>

#include <algorithm>
#include <bit>

#include "platform/core.hpp"
#include "platform/threads.hpp"

namespace rng {
namespace {

using Words = __m512i;
constexpr int width = 16;

constexpr std::uint32_t gray(std::uint32_t n) { return n ^ (n >> 1); }

__mmask16 firstLanes(std::int64_t n) {
  return static_cast<__mmask16>(_bzhi_u32(0xFFFF, static_cast<std::uint32_t>(std::clamp<std::int64_t>(n, 0, width))));
}

Words lanes() { return _mm512_setr_epi32(0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15); }

// The components from `first` on.
struct Part {
  const DigitalSequence& sequence;
  std::uint32_t first;
  __mmask16 used = firstLanes(std::int64_t{sequence.dimension} - first);

  Words point() const { return _mm512_maskz_loadu_epi32(used, sequence.point + first); }
  Words directions(int bit) const {
    const std::uint32_t* from = sequence.directions + bit * sequence.bitStep + first * sequence.dimensionStep;
    if (sequence.dimensionStep == 1) return _mm512_maskz_loadu_epi32(used, from);
    const Words offsets = _mm512_mullo_epi32(lanes(), _mm512_set1_epi32(static_cast<int>(sequence.dimensionStep)));
    return _mm512_mask_i32gather_epi32(_mm512_setzero_si512(), used, offsets, from, sizeof *from);
  }
  Words point(std::uint32_t n) const {
    Words x = point();
    for (std::uint32_t bits = gray(n) ^ gray(sequence.index); bits != 0; bits = _blsr_u32(bits))
      x ^= directions(std::countr_zero(bits));
    return x;
  }
};

// Sixteen words of every row, where a row is one point.
class LongColumn {
  Part part;

 public:
  static int pointBits(const DigitalSequence&) { return 0; }
  LongColumn(const DigitalSequence& sequence, std::int64_t first) : part{sequence, static_cast<std::uint32_t>(first)} {}
  __mmask16 used() const { return part.used; }
  Words row(std::uint32_t m) const { return part.point(m); }
  Words step(int bit) const { return part.directions(bit); }
};

// The same where a row is 2^s points of fewer than 16 components.
class ShortColumn {
  Part part;
  int s;
  Words component, point;  // that each lane belongs to

  Words spread(Words x) const { return _mm512_permutexvar_epi32(component, x); }

 public:
  static int pointBits(const DigitalSequence& sequence) { return 4 - std::countr_zero(sequence.dimension); }
  ShortColumn(const DigitalSequence& sequence, std::int64_t first) : part{sequence, 0}, s(pointBits(sequence)) {
    // A row has at most 240 words, for which the rounded reciprocal is good enough.
    const int dimension = sequence.dimension, reciprocal = 0x10000 / dimension + 1;
    const Words word = _mm512_add_epi32(lanes(), _mm512_set1_epi32(static_cast<int>(first)));
    point = _mm512_srli_epi32(_mm512_mullo_epi32(word, _mm512_set1_epi32(reciprocal)), 16);
    component = _mm512_sub_epi32(word, _mm512_mullo_epi32(point, _mm512_set1_epi32(dimension)));
  }
  static constexpr __mmask16 used() { return 0xFFFF; }
  Words row(std::uint32_t m) const {
    Words x = spread(part.point(m << s));
    const Words code = _mm512_xor_si512(point, _mm512_srli_epi32(point, 1));
    for (int bit = 0; bit < s; ++bit)
      x = _mm512_mask_xor_epi32(x, _mm512_test_epi32_mask(code, _mm512_set1_epi32(1 << bit)), x,
                                spread(part.directions(bit)));
    return x;
  }
  Words step(int bit) const { return spread(part.directions(s - 1) ^ part.directions(s + bit)); }
};

// How components become results. One conversion drops the lowest bit, so that the rest can be converted as signed.
constexpr int nearest = _MM_FROUND_TO_NEAREST_INT | _MM_FROUND_NO_EXC;

template <class T, int bits>
struct Number {
  T scale, lower;
  Number(T a, T b) : scale(static_cast<T>((double{b} - double{a}) / (std::uint64_t{1} << bits))), lower(a) {}

  void store(float* r, __mmask16 mask, Words x) const {
    const __m512 number =
        bits == 31 ? _mm512_cvt_roundepi32_ps(_mm512_srli_epi32(x, 1), nearest) : _mm512_cvt_roundepu32_ps(x, nearest);
    _mm512_mask_storeu_ps(r, mask,
                          _mm512_fmadd_round_ps(number, _mm512_set1_ps(scale), _mm512_set1_ps(lower), nearest));
  }
  void store(double* r, __mmask16 mask, Words x) const {
    storeHalf(r, mask, _mm512_castsi512_si256(x));
    storeHalf(r + 8, mask >> 8, _mm512_extracti64x4_epi64(x, 1));
  }
  void storeHalf(double* r, __mmask8 mask, __m256i x) const {
    const __m512d number = bits == 31 ? _mm512_cvtepi32_pd(_mm256_srli_epi32(x, 1)) : _mm512_cvtepu32_pd(x);
    _mm512_mask_storeu_pd(r, mask,
                          _mm512_fmadd_round_pd(number, _mm512_set1_pd(scale), _mm512_set1_pd(lower), nearest));
  }
};

template <int bits>
struct Number<std::uint32_t, bits> {
  Number(std::uint32_t, std::uint32_t) {}
  void store(std::uint32_t* r, __mmask16 mask, Words x) const { _mm512_mask_storeu_epi32(r, mask, x); }
};

// Columns `first` to `last` of n results, which begin with word `start` of row m.
template <class Column, class Number, class T>
void deliverColumns(const DigitalSequence& sequence, std::int64_t first, std::int64_t last, std::uint32_t m,
                    std::int64_t start, std::int64_t n, T* r, Number number) {
  const std::int64_t length = std::int64_t{sequence.dimension} << Column::pointBits(sequence);
  for (std::int64_t word = first; word < last; word += width) {
    std::int64_t at = word - start;
    if (at >= n || (at + width <= 0 && at + length >= n)) continue;
    const Column column(sequence, word);
    Words x = column.row(m);
    for (std::uint32_t row = m;; ++row) {
      number.store(r + at, column.used() & firstLanes(n - at) & ~firstLanes(-at), x);
      at += length;
      if (at >= n) break;
      x ^= column.step(std::countr_one(row));
    }
  }
}

template <class Column, class T>
void deliverAll(const DigitalSequence& sequence, std::int64_t start, std::int64_t n, T* r, T a, T b) {
  const int s = Column::pointBits(sequence);
  const std::int64_t length = std::int64_t{sequence.dimension} << s;
  std::uint32_t m = sequence.index >> s;
  start += std::int64_t{sequence.dimension} * (sequence.index - (m << s));
  const Number<T, 31> number(a, b);
  constexpr std::int64_t piece = 4096;
  while (n > 0) {
    const std::int64_t count = std::min(n, std::max(piece, 4 * length));
    deliverColumns<Column>(sequence, 0, length, m, start, count, r, number);
    r += count;
    n -= count;
    start += count;
    m += start / length;
    start %= length;
  }
}

}  // namespace

void DigitalSequence::moveTo(std::uint32_t n) {
  for (std::uint32_t first = 0; first < dimension; first += width) {
    const Part part{*this, first};
    _mm512_mask_storeu_epi32(point + first, part.used, part.point(n));
  }
  index = n;
}

template <class T>
void deliver(const DigitalSequence& sequence, std::uint32_t delivered, int n, T* r, T a, T b) {
  if (sequence.dimension < width)
    deliverAll<ShortColumn>(sequence, delivered, n, r, a, b);
  else
    deliverAll<LongColumn>(sequence, delivered, n, r, a, b);
}
template void deliver(const DigitalSequence&, std::uint32_t, int, std::uint32_t*, std::uint32_t, std::uint32_t);
template void deliver(const DigitalSequence&, std::uint32_t, int, float*, float, float);
template void deliver(const DigitalSequence&, std::uint32_t, int, double*, double, double);

}  // namespace rng

// Components of many points at once.
//
// A register holds 16 components of a point, and the step to the next point is one exclusive or. Points of few
// components would leave lanes idle. But the points 2^s m to 2^s m + 2^s - 1, put side by side into one row, are again
// a sequence of this kind: from row m to row m + 1 every point in it changes by the direction numbers of bits s - 1 and
// s + c, where c is the bit that changes between the Gray codes of m and m + 1. So rows of just enough points to fill
// whole registers take the place of such points.
#include "vs/rng/generators/digital_sequence.hpp"

#include <algorithm>
#include <bit>
#include <iterator>

#include "platform/core.hpp"
#include "platform/threads.hpp"
#include "simd/lanes.hpp"

namespace rng {
namespace {

using Words = simd::Vec<std::uint32_t>;
constexpr int width = Words::count;

// Null when the core library has none of this name.
template <class Function>
Function* coreFunction(const char* name) {
  return reinterpret_cast<Function*>(ozt_serv_load_thread_fun(name));
}

constexpr std::uint32_t gray(std::uint32_t n) { return n ^ (n >> 1); }

Words countFrom(std::uint32_t first) {
  return Words(_mm512_setr_epi32(0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15)) + first;
}

// Components from `first` on, as many as there are; the other lanes are 0.
struct Components {
  const DigitalSequence* sequence;
  std::uint32_t first;
  __mmask16 used;

  Components() = default;
  Components(const DigitalSequence& sequence, std::uint32_t first)
      : sequence(&sequence), first(first), used(countFrom(first) < sequence.dimension) {}

  Words directions(int bit) const {
    const std::uint32_t* v = sequence->directions + bit * sequence->bitStep + first * sequence->dimensionStep;
    if (sequence->dimensionStep == 1) return _mm512_maskz_loadu_epi32(used, v);
    const Words places = countFrom(0) * static_cast<std::uint32_t>(sequence->dimensionStep);
    return _mm512_mask_i32gather_epi32(_mm512_setzero_si512(), used, places.v, v, sizeof *v);
  }
  Words ofPoint(std::uint32_t n) const {
    Words x = _mm512_maskz_loadu_epi32(used, sequence->point + first);
    for (std::uint32_t bits = gray(n) ^ gray(sequence->index); bits != 0; bits = _blsr_u32(bits))
      x = x ^ directions(std::countr_zero(bits));
    return x;
  }
};

// Sixteen words, from `first` on, of rows that are one point each.
class LongColumn {
  Components components;

 public:
  static int pointBits(const DigitalSequence&) { return 0; }
  LongColumn() = default;
  LongColumn(const DigitalSequence& sequence, std::uint32_t first) : components(sequence, first) {}
  Words ofRow(std::uint32_t m) const { return components.ofPoint(m); }
  Words step(int bit) const { return components.directions(bit); }
};

// The same for rows of 2^s points, each of fewer than 16 components.
class ShortColumn {
  Components components;
  int s;
  Words point, component;  // what each lane holds

 public:
  static int pointBits(const DigitalSequence& sequence) { return 4 - std::countr_zero(sequence.dimension); }
  ShortColumn() = default;
  ShortColumn(const DigitalSequence& sequence, std::uint32_t first) : components(sequence, 0), s(pointBits(sequence)) {
    // A row has at most 240 words, for which the rounded reciprocal is good enough.
    const Words word = countFrom(first);
    point = word * (0x10000 / sequence.dimension + 1) >> 16;
    component = word - point * sequence.dimension;
  }
  Words ofRow(std::uint32_t m) const {
    Words x = lookup(components.ofPoint(m << s), component);
    const Words code = point ^ (point >> 1);
    for (int bit = 0; bit < s; ++bit)
      x = select(_mm512_test_epi32_mask(code.v, Words(1u << bit).v), x ^ lookup(components.directions(bit), component),
                 x);
    return x;
  }
  Words step(int bit) const { return lookup(components.directions(s - 1) ^ components.directions(s + bit), component); }
};

// How components become results: a + (b - a) x, where x has the upper `bits` bits of a component. Without the lowest
// bit it can be converted as a signed number, which is faster.
template <class T, int bits>
struct Number {
  simd::Vec<T> scale, lower;

  Number(T a, T b) : scale(static_cast<T>((double{b} - double{a}) / (std::uint64_t{1} << bits))), lower(a) {}
  void store(float* r, __mmask16 mask, Words x) const {
    const simd::Vec<float> number =
        bits < 32 ? simd::Vec<float>::fromIntegers(x >> (32 - bits)) : _mm512_cvt_roundepu32_ps(x.v, simd::nearestEven);
    _mm512_mask_storeu_ps(r, mask, fma(number, scale, lower).v);
  }
  void store(double* r, __mmask16 mask, Words x) const {
    x = x >> (32 - bits);
    storeHalf(r, mask, _mm512_castsi512_si256(x.v));
    if (mask > 0xFF) storeHalf(r + 8, mask >> 8, _mm512_extracti64x4_epi64(x.v, 1));
  }
  void storeHalf(double* r, __mmask8 mask, __m256i x) const {
    const simd::Vec<double> number = bits < 32 ? _mm512_cvtepi32_pd(x) : _mm512_cvtepu32_pd(x);
    _mm512_mask_storeu_pd(r, mask, fma(number, scale, lower).v);
  }
};

template <int bits>
struct Number<std::uint32_t, bits> {
  Number(std::uint32_t, std::uint32_t) {}
  void store(std::uint32_t* r, __mmask16 mask, Words x) const { _mm512_mask_storeu_epi32(r, mask, x.v); }
};

// Writes n successive words of a sequence's rows, from word `start` of a row on, as results.
template <class T, int bits>
class Writer {
  const DigitalSequence& sequence;
  Number<T, bits> conversion;

 public:
  Writer(const DigitalSequence& sequence, T a, T b) : sequence(sequence), conversion(a, b) {}

  // Only those in columns that hold words `begin` to `end` of every row.
  template <class Column, int count>
  void writeColumns(std::int64_t begin, std::int64_t end, std::uint32_t row, std::int64_t start, std::int64_t n,
                    T* r) const {
    const Number<T, bits> number = conversion;  // results could overwrite the original, as far as is known
    const std::int64_t length = std::int64_t{sequence.dimension} << Column::pointBits(sequence);
    const __mmask16 lastUsed = countFrom(begin + (count - 1) * width) < static_cast<std::uint32_t>(end);
    const auto used = [=](int i) { return i + 1 == count ? lastUsed : __mmask16{0xFFFF}; };

    Column columns[count];
    Words x[count], step0[count], step1[count];
#pragma GCC unroll 4
    for (int i = 0; i < count; ++i) {
      columns[i] = Column(sequence, begin + i * width);
      x[i] = columns[i].ofRow(row);
      step0[i] = columns[i].step(0);
      step1[i] = columns[i].step(1);
    }

    for (std::int64_t at = begin - start;;) {
      const auto writeRow = [&](auto word) {
#pragma GCC unroll 4
        for (int i = 0; i < count; ++i) number.store(r + at + i * width, used(i), word(i));
        at += length;
        ++row;
      };
      const std::int64_t left = at < 0 ? -1 : n - at - count * width;  // behind this row; negative when it's cut off
      if (left >= 3 * length && row % 4 == 0) {
        // Four rows at once: they differ by the steps of the two lowest bits.
        writeRow([&](int i) { return x[i]; });
        writeRow([&](int i) { return x[i] ^ step0[i]; });
        writeRow([&](int i) { return x[i] ^ step0[i] ^ step1[i]; });
        writeRow([&](int i) { return x[i] = x[i] ^ step1[i]; });
      } else if (left >= 0) {
        writeRow([&](int i) { return x[i]; });
      } else {
#pragma GCC unroll 4
        for (int i = 0; i < count; ++i) {
          const std::int64_t place = at + i * width;
          const __mmask16 wanted = used(i) & (countFrom(place) < static_cast<std::uint32_t>(n));
          if (wanted == 0) continue;
          // The wanted lanes move to the front: others before them could lie on a page that isn't there, which costs
          // the processor a long detour.
          number.store(r + std::max<std::int64_t>(place, 0), _bzhi_u32(0xFFFF, std::popcount(wanted)),
                       _mm512_maskz_compress_epi32(wanted, x[i].v));
        }
        at += length;
        ++row;
      }
      if (at >= n) break;
      const int bit = std::countr_zero(row);
#pragma GCC unroll 4
      for (int i = 0; i < count; ++i) x[i] = x[i] ^ columns[i].step(bit);
    }
  }

  // The registers hold four columns and their steps.
  template <class Column>
  void writeWords(std::int64_t begin, std::int64_t end, std::uint32_t row, std::int64_t start, std::int64_t n,
                  T* r) const {
    for (; begin < end; begin += 4 * width) {
      if (end - begin > 3 * width)
        writeColumns<Column, 4>(begin, std::min(begin + 4 * width, end), row, start, n, r);
      else if (end - begin > 2 * width)
        writeColumns<Column, 3>(begin, end, row, start, n, r);
      else if (end - begin > width)
        writeColumns<Column, 2>(begin, end, row, start, n, r);
      else
        writeColumns<Column, 1>(begin, end, row, start, n, r);
    }
  }

  // Pieces of long requests stay in the cache while one column after the other is written.
  template <class Column>
  void writeRows(std::uint32_t point, std::int64_t start, std::int64_t n, T* r) const {
    constexpr std::int64_t longest = 32768;
    const int s = Column::pointBits(sequence);
    const std::int64_t length = std::int64_t{sequence.dimension} << s;
    std::uint32_t row = point >> s;
    start += std::int64_t{sequence.dimension} * (point - (row << s));
    for (; n > longest + length; row += longest / length + 1) {
      const std::int64_t count = (longest / length + 1) * length - start;
      writeWords<Column>(0, length, row, start, count, r);
      start = 0;
      n -= count;
      r += count;
    }
    // Results inside a single row take only some of its columns.
    if (start + n <= length)
      writeWords<Column>(start & -width, start + n, row, start, n, r);
    else
      writeWords<Column>(0, length, row, start, n, r);
  }

  // The same of points.
  void write(std::uint32_t point, std::int64_t start, std::int64_t n, T* r) const {
    // Rows of 9 or more registers cost more time than idle lanes do.
    const std::uint32_t d = sequence.dimension;
    if (d <= 12 && d >> std::countr_zero(d) < 9)
      writeRows<ShortColumn>(point, start, n, r);
    else
      writeRows<LongColumn>(point, start, n, r);
  }
};

// Threads write blocks of components, and keep all bits of them.
template <class T>
struct Blocks {
  static constexpr std::int64_t size = 2 * width;

  std::int64_t dimension;
  Writer<T, 32> writer;
  std::uint32_t point;
  std::int64_t n;
  T* r;

  // The number of the block has 32 bits: what a core library leaves above them means nothing.
  static void write(std::int64_t i, std::int64_t, std::int64_t, void* context) {
    const Blocks& blocks = *static_cast<const Blocks*>(context);
    const std::int64_t begin = static_cast<std::uint32_t>(i) * size, end = std::min(begin + size, blocks.dimension);
    if (end - begin > width)
      blocks.writer.template writeColumns<LongColumn, 2>(begin, end, blocks.point, 0, blocks.n, blocks.r);
    else
      blocks.writer.template writeColumns<LongColumn, 1>(begin, end, blocks.point, 0, blocks.n, blocks.r);
  }
};

// Threads pay from so many points of so many dimensions on.
constexpr struct {
  std::int64_t dimension, points;
} worthwhile[] = {{64, 131072}, {250, 8192}, {500, 256}, {1000, 64}, {2000, 32}, {4000, 8}, {16000, 2}, {32000, 1}};

// The loop that spreads so many points over threads: null where one thread is faster, and where there are no others.
decltype(&ozt_gak_serv_threader_for) loopOverThreads(std::int64_t dimension, std::int64_t points) {
  if (std::none_of(std::begin(worthwhile), std::end(worthwhile),
                   [=](const auto& least) { return dimension >= least.dimension && points >= least.points; }))
    return nullptr;
  const auto limit = coreFunction<decltype(ozt_gak_serv_threader_get_num_threads_limit)>(
      "ozt_gak_serv_threader_get_num_threads_limit");
  if (limit == nullptr || limit() < 2) return nullptr;
  return coreFunction<decltype(ozt_gak_serv_threader_for)>("ozt_gak_serv_threader_for");
}

}  // namespace

void DigitalSequence::moveTo(std::uint32_t n) {
  for (std::uint32_t first = 0; first < dimension; first += width) {
    const Components components(*this, first);
    _mm512_mask_storeu_epi32(point + first, components.used, components.ofPoint(n).v);
  }
  index = n;
}

template <class T>
void deliver(const DigitalSequence& sequence, std::uint32_t delivered, int n, T* r, T a, T b) {
  const Writer<T, 31> writer(sequence, a, b);
  const std::int64_t dimension = sequence.dimension;
  const std::int64_t pending = delivered == 0 ? 0 : std::min<std::int64_t>(dimension - delivered, n);
  const std::int64_t points = (n - pending) / dimension, whole = points * dimension;
  const auto forEachBlock = loopOverThreads(dimension, points);
  if (forEachBlock == nullptr) return writer.write(sequence.index, delivered, n, r);

  const std::uint32_t next = sequence.index + (pending > 0);
  writer.write(sequence.index, delivered, pending, r);
  Blocks<T> blocks{dimension, {sequence, a, b}, next, whole, r + pending};
  forEachBlock((dimension + blocks.size - 1) / blocks.size, 0, &blocks, blocks.write);
  writer.write(next + points, 0, n - pending - whole, r + pending + whole);
}
template void deliver(const DigitalSequence&, std::uint32_t, int, std::uint32_t*, std::uint32_t, std::uint32_t);
template void deliver(const DigitalSequence&, std::uint32_t, int, float*, float, float);
template void deliver(const DigitalSequence&, std::uint32_t, int, double*, double, double);

}  // namespace rng

#pragma once

#include <algorithm>
#include <cmath>

#include "df/integrate/integration.hpp"
#include "df/pieces.hpp"
#include "simd/pairs.hpp"

/// Single-precision integrals. Stored results of callers depend on their last bits: every rounding and the order of
/// every sum below are part of them.
namespace df {

using simd::fma, simd::fms;
inline constexpr float third = 1.0F / 3;

/// How whole pieces are summed up depends on what is done about the peak.
enum class Way {
  Plain,  // there are no known integrals
  Past,   // the interval has too little in common with them
  Outer,  // beside the one between the outer cells
  Inner,  // beside the one between the inner cells
};
inline bool besidePeak(Way way) { return way == Way::Outer || way == Way::Inner; }

/// The nodes of an even partition are computed in two ways.
struct RoundedNodes : Grid<float> {
  explicit RoundedNodes(const Grid<float>& nodes) : Grid(nodes) {}

  /// As operator[], with the product rounded, too.
  float twice(std::int64_t k) const { return uniform ? static_cast<float>(k) * h + x[0] : x[k]; }
  float width(std::int64_t piece) const {
    return uniform ? fma(static_cast<float>(piece + 1), h, -(static_cast<float>(piece) * h)) : x[piece + 1] - x[piece];
  }
  /// Cuts an interval to the ends of its first and last piece, but for the end of the partition, which is the caller's.
  void clip(std::int64_t first, float& from, std::int64_t last, float& to) const {
    from = std::max(from, twice(first));
    if (last + 1 < nx - 1) to = std::min(to, twice(last + 1));
  }
};

/// Calls f(first, n) for vectors of pieces, the last one with what is left.
template <class F>
void inVectorsOfPieces(std::int64_t first, std::int64_t end, const F& f) {
  constexpr std::int64_t lanes = Indices<float>::count;
  for (; first < end; first += lanes) f(first, static_cast<int>(std::min(lanes, end - first)));
}

inline float fold(const float (&lanes)[8]) {
  const auto& l = lanes;
  return ((l[0] + l[4]) + (l[2] + l[6])) + ((l[1] + l[5]) + (l[3] + l[7]));
}

/// Whole pieces of an even partition: their integrals are sums of products of the coefficients with powers of the step.
template <int order>
class EvenPieces {
 public:
  EvenPieces(float h, const float* coefficients) : c_(coefficients) {
    const float square = h * h, weights[] = {h, square * 0.5F, square * h * third, square * square * 0.25F};
    std::copy_n(weights, order, weights_);
  }

  /// Neighbouring coefficients side by side, as many whole pieces as fit into 16; the others one by one, the last
  /// first.
  float inGroups(std::int64_t first, std::int64_t end, float sum) const {
    constexpr std::int64_t size = order == 2 ? 8 : 4;
    for (; first + size <= end; first += size) {
      const float* const c = c_ + order * first;
      float products[16];
      for (int i = 0; i < order * size; ++i) products[i] = c[i] * weights_[i % order];
      if constexpr (order == 3) {
        float part[4];
        for (int i = 0; i < 4; ++i) part[i] = fma(c[8 + i], weights_[(8 + i) % 3], products[i]) + products[4 + i];
        sum += (part[0] + part[2]) + (part[1] + part[3]);
      } else {
        sum += _mm512_reduce_add_ps(simd::load(products).v);
      }
    }
    while (end > first) sum = add(--end, sum);
    return sum;
  }

  /// Sixteen neighbouring pieces side by side. `split`: with products that are rounded.
  float inLanes(std::int64_t first, std::int64_t end, float sum, bool split) const {
    Row lanes = 0.0F;
    const bool any = first + Row::count <= end;
    for (; first + Row::count <= end; first += Row::count) {
      const simd::Columns<float> c = neighbours<order>(c_ + order * first, Row::count);
      lanes = rest(c, fma(Row(c.b), Row(weights_[1]), fma(Row(c.a), Row(weights_[0]), lanes)));
    }
    if (any) sum += _mm512_reduce_add_ps(lanes.v);
    if (end - first >= 5) {
      const int count = static_cast<int>(end - first);
      const simd::Columns<float> c = neighbours<order>(c_ + order * first, count);
      const Row last = rest(c, fma(Row(c.a), Row(weights_[0]), Row(c.b) * Row(weights_[1])));
      return sum + _mm512_reduce_add_ps(select(simd::firstLanes<Row>(count), last, Row(0.0F)).v);
    }
    for (; first < end; ++first) sum = split ? addSplit(first, sum) : add(first, sum);
    return sum;
  }

 private:
  using Row = Reals<float>;

  float add(std::int64_t piece, float sum) const {
    const float *const c = c_ + order * piece, *const w = weights_;
    if constexpr (order == 4) return sum + ((w[0] * c[0] + w[2] * c[2]) + (w[1] * c[1] + w[3] * c[3]));
    for (int i = 0; i < order; ++i) sum = fma(w[i], c[i], sum);
    return sum;
  }
  float addSplit(std::int64_t piece, float sum) const {
    const float* const c = c_ + order * piece;
    sum = fma(weights_[0], c[0], sum);
    for (int i = 1; i < order; ++i) sum += c[i] * weights_[i];
    return sum;
  }

  Row rest(const simd::Columns<float>& c, Row sum) const {
    if constexpr (order > 2) sum = fma(Row(c.c), Row(weights_[2]), sum);
    if constexpr (order > 3) sum = fma(Row(c.d), Row(weights_[3]), sum);
    return sum;
  }

  const float* c_;
  float weights_[order];
};

/// Integrates functions of one kind. Kind(task, j) is function j. It has the piece of a limit, the integral within() a
/// piece, and what longer intervals are put together from: the first() part, the whole pieces that it add()s, and the
/// last() part. A kind that uses known integrals can also go up to a piece, or without some, from there.
template <class Kind>
class RoundedIntegrator {
 public:
  static constexpr bool byCells = Kind::usesPeak;

  RoundedIntegrator(const Integration<float>& task, const Known<float>& known) : task_(task), known_(known) {}

  void integrate(std::int64_t j, float* results) const {
    const Kind kind(task_, j);
    const bool peak = Kind::usesPeak && known_.any, byLimits = task_.nodes.uniform || peak;
    for (std::int64_t i = 0; i < task_.pairCount; ++i) {
      float from = task_.lower[i], to = task_.upper[i];
      std::int64_t first = kind.piece(task_.lowerCells[i], from), last = kind.piece(task_.upperCells[i], to);
      const bool descending = byLimits ? !(from <= to) : first > last;
      if (descending) {
        std::swap(from, to);
        std::swap(first, last);
      }
      float result;
      if (first == last)
        result = kind.within(first, from, to);
      else if (!peak)
        result = all(kind, first, from, last, to, Way::Plain);
      else if constexpr (Kind::usesPeak)
        result = aboutPeak(kind, first, from, last, to, known_.integrals + 2 * j);
      results[i] = descending ? -result : result;
    }
  }

  /// Between two points of one piece.
  float inPiece(std::int64_t j, std::int64_t piece, float from, float to) const {
    const Kind kind(task_, j);
    return task_.nodes.uniform && !(from <= to) ? -kind.within(piece, to, from) : kind.within(piece, from, to);
  }

  float left(std::int64_t j, float from, float to, float sum) const { return Kind(task_, j).left(from, to, sum); }
  float right(std::int64_t j, float from, float to, float sum) const { return Kind(task_, j).right(from, to, sum); }
  float inside(std::int64_t j, std::int64_t fromCell, float from, std::int64_t toCell, float to, float sum) const {
    const Kind kind(task_, j);
    return kind.inside(kind.piece(fromCell, from), from, kind.piece(toCell, to), to, sum);
  }

 private:
  static float all(const Kind& kind, std::int64_t first, float from, std::int64_t last, float to, Way way) {
    return kind.last(last, to, kind.add(first + 1, last, kind.first(first, from, way), way), way);
  }

  float aboutPeak(const Kind& kind, std::int64_t first, float from, std::int64_t last, float to,
                  const float* integrals) const {
    const auto beginsAt = [&](int i) { return kind.piece(known_.cells[i], from); };
    const std::int64_t begin = beginsAt(1), end = beginsAt(2);
    const auto beside = [&](std::int64_t begin, std::int64_t end, float integral, Way way) {
      const float before = kind.add(first + 1, begin, kind.first(first, from, way), way);
      return kind.last(last, to, kind.add(end, last, before + integral, way), way);
    };
    if (first < beginsAt(0) && last >= beginsAt(3)) return beside(beginsAt(0), beginsAt(3), integrals[1], Way::Outer);
    if (first < begin && last >= end) return beside(begin, end, integrals[0], Way::Inner);
    if (std::abs(first - begin) + std::abs(last - end) > end - begin)
      return all(kind, first, from, last, to, Way::Past);
    const float sum =
        integrals[0] + (first < begin ? kind.add(first + 1, begin, kind.first(first, from, Way::Inner), Way::Inner)
                                      : -kind.upTo(first, from, begin));
    return last >= end ? kind.last(last, to, kind.add(end, last, sum, Way::Inner), Way::Inner)
                       : kind.without(last, to, end, sum);
  }

  const Integration<float>& task_;
  const Known<float>& known_;
};

}  // namespace df

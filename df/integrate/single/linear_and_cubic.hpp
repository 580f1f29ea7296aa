/*
 * Integrates splines with two or four coefficients per piece through the mean value from the left
 * end of a piece to an offset; times the offset it gives the integral. A running sum passes
 * through the cut first piece, the whole pieces and the cut last one. Whole pieces go to
 * EvenPieces, or through wholes() into a buffer that is summed in order or in eight lanes.
 * Spacing, count and Way pick the route, and with it the last bits.
 */
#pragma once

#include "df/integrate/single/pieces.hpp"

namespace df {

/// Linear and cubic splines. From the left end of a piece to t the integral is t P(t).
template <int order>
class HornerPieces {
 public:
  static constexpr bool usesPeak = true;

  HornerPieces(const Integration<float>& task, std::int64_t j) : nodes_(task.nodes), c_(task.coefficients[j]) {}

  std::int64_t piece(std::int64_t cell, float) const { return pieceOfCell(cell, nodes_.nx); }

  float within(std::int64_t piece, float from, float to) const {
    const float u = from - nodes_[piece], v = to - nodes_[piece];
    return fms(v, mean(piece, v), u * mean(piece, u));
  }

  float first(std::int64_t piece, float from, Way way) const {
    const float u = from - nodes_.twice(piece), width = nodes_.width(piece);
    // Uneven cubic pieces round both products beside a known integral and, where there is none,
    // for up to 32 nodes; otherwise the product for the whole piece enters the subtraction
    // unrounded.
    const bool roundBoth = order == 4 && !nodes_.uniform && (besidePeak(way) || (way == Way::Plain && nodes_.nx <= 32));
    return roundBoth ? integral(piece, width) - integral(piece, u) : fms(width, mean(piece, width), integral(piece, u));
  }

  float add(std::int64_t first, std::int64_t end, float sum, Way way) const {
    constexpr std::int64_t lanesFrom = order == 2 ? 18 : 10;
    if (!nodes_.uniform) return besidePeak(way) ? addInOrder(first, end, sum) : addInBlocks(first, end, sum);
    const EvenPieces<order> pieces(nodes_.h, c_);
    // With Way::Plain, nine cubic pieces go as two groups of four and a single one, while ten go
    // as one partly filled vector. Beside the peak, groups are used whatever the count.
    const bool lanes = way == Way::Past || (way == Way::Plain && end - first >= lanesFrom);
    return lanes ? pieces.inLanes(first, end, sum, false) : pieces.inGroups(first, end, sum);
  }

  float last(std::int64_t piece, float to, float sum, Way) const {
    const float v = to - nodes_[piece];
    return fma(v, mean(piece, v), sum);
  }

  /// From the left end of piece `begin` to a point in a later one.
  float upTo(std::int64_t piece, float to, std::int64_t begin) const {
    const float v = to - nodes_[piece];
    // The cut piece is the starting value. Even pieces are then added upwards from begin in
    // groups, uneven ones downwards from the point.
    if (nodes_.uniform) return add(begin, piece, v * (order == 4 ? looseMean(piece, v) : mean(piece, v)), Way::Inner);
    float sum = integral(piece, v);
    while (piece > begin) sum += whole(--piece);
    return sum;
  }
  /// A sum up to piece `end` without what lies behind a point in an earlier one.
  float without(std::int64_t piece, float to, std::int64_t end, float sum) const {
    const float v = to - nodes_.twice(piece), width = nodes_.width(piece);
    const float behind = fma(width, mean(piece, width), add(piece + 1, end, 0, Way::Inner));
    // The order of the steps differs: an even partition subtracts first, an uneven one first adds
    // the part before the point.
    return nodes_.uniform ? fma(v, mean(piece, v), sum - behind) : fma(v, mean(piece, v), sum) - behind;
  }

  float left(float from, float to, float sum) const {
    const float u = from - nodes_.first(), v = to - nodes_.first();
    // Takes off the part up to the lower limit before adding the upper one, the reverse of
    // addWithin(), which right() uses.
    return fma(v, mean(0, v), fma(-u, mean(0, u), sum));
  }
  float right(float from, float to, float sum) const { return addWithin(nodes_.nx - 2, from, to, sum); }

  float inside(std::int64_t first, float from, std::int64_t last, float to, float sum) const {
    nodes_.clip(first, from, last, to);
    if (first == last) return addWithin(first, from, to, sum);
    const float u = from - nodes_.twice(first), width = nodes_.width(first), v = to - nodes_.twice(last);
    if (order == 4 && !nodes_.uniform && last > first + 1)
      sum = integral(first, width) + sum - integral(first, u);
    else
      sum = fma(-u, mean(first, u), fma(width, mean(first, width), sum));
    sum = nodes_.uniform ? addInLanes(first + 1, last, sum) : addInBlocks(first + 1, last, sum);
    return sum + integral(last, v);
  }

 private:
  /// The mean value of a piece from its left end to t.
  template <class V>
  static V mean(V c0, V c1, V c2, V c3, V t) {
    // Integrating c0 + c1 t + c2 t^2 + c3 t^3 and dividing by t leaves the factors 1, 1/2, 1/3 and
    // 1/4. Nothing is divided by t here, so at t = 0 the result is c0.
    const V linear = c1 * V(0.5F);
    if constexpr (order == 2) return fma(linear, t, c0);
    return fma(fma(fma(c3 * V(0.25F), t, c2 * V(third)), t, linear), t, c0);
  }
  float mean(std::int64_t piece, float t) const {
    const float* const c = c_ + order * piece;
    return mean<float>(c[0], c[1], c[order - 2], c[order - 1], t);
  }
  float looseMean(std::int64_t piece, float t) const {
    const float* const c = c_ + order * piece;
    return fma(fma(t, c[order - 2] * third + c[order - 1] * 0.25F * t, c[1] * 0.5F), t, c[0]);
  }
  float integral(std::int64_t piece, float t) const { return t * mean(piece, t); }
  float whole(std::int64_t piece) const { return integral(piece, nodes_.width(piece)); }

  float addWithin(std::int64_t piece, float from, float to, float sum) const {
    const float u = from - nodes_.twice(piece), v = to - nodes_.twice(piece);
    return fma(-u, mean(piece, u), fma(v, mean(piece, v), sum));
  }

  /// The integrals of some whole pieces, at most 16 in each vector.
  void wholes(std::int64_t first, std::int64_t end, float* to) const {
    using Row = Reals<float>;
    inVectorsOfPieces(first, end, [&](std::int64_t k, int n) {
      const auto [a, b, c, d] = neighbours<order>(c_ + order * k, n);
      const Row width = widths<float>(nodes_, k, n);
      // Stores a full vector even for fewer pieces, so the buffer needs room up to the next
      // multiple of 16.
      simd::store(to + (k - first), width * mean<Row>(a, b, c, d, width));
    });
  }

  static constexpr std::int64_t blockLength = 64;

  float addInOrder(std::int64_t first, std::int64_t end, float sum) const {
    float integrals[blockLength];
    for (; first < end; first += blockLength) {
      const std::int64_t count = std::min(blockLength, end - first);
      wholes(first, first + count, integrals);
      for (std::int64_t i = 0; i < count; ++i) sum += integrals[i];
    }
    return sum;
  }

  /// Longer runs by blocks, whose pieces are summed up in eight lanes.
  float addInBlocks(std::int64_t first, std::int64_t end, float sum) const {
    // Up to 64 pieces are added one by one. Of 100 pieces, 64 go through lanes, then 32 more, and
    // the last 4 in order; the lanes are folded into the sum after each block.
    if (end - first <= blockLength) return addInOrder(first, end, sum);
    for (; first < end; first += blockLength) {
      const std::int64_t count = std::min(blockLength, end - first), inLanes = count / 8 * 8;
      if (inLanes > 0) sum = addInLanes(first, first + inLanes, sum);
      sum = addInOrder(first + inLanes, first + count, sum);
    }
    return sum;
  }

  float addInLanes(std::int64_t first, std::int64_t end, float sum) const {
    alignas(64) float integrals[blockLength], lanes[8] = {};
    for (; first < end; first += blockLength) {
      const std::int64_t count = std::min(blockLength, end - first);
      wholes(first, first + count, integrals);
      // Clears what the last vector left behind the count, up to a multiple of 8: for 13 pieces,
      // entries 13 to 15. It must follow wholes(), which writes there.
      std::fill(integrals + count, integrals + (count + 7) / 8 * 8, 0.0F);
      for (std::int64_t i = 0; i < count; i += 8)
        for (int lane = 0; lane < 8; ++lane) lanes[lane] += integrals[i + lane];
    }
    return sum + fold(lanes);
  }

  RoundedNodes nodes_;
  const float* c_;
};

}  // namespace df

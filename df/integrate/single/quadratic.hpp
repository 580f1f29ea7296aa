/*
 * Integrates splines with three coefficients per piece as mean value times length, where the mean
 * between two offsets comes straight from the coefficients, not from two antiderivatives. first(),
 * add() and last() hand on a running sum from left to right; upTo() and without() correct a known
 * integral for a limit inside it. The spacing of the nodes and the Way choose among formulas that
 * are equal but for rounding, so exchanging them changes results.
 */
#pragma once

#include "df/integrate/single/pieces.hpp"

namespace df {

/// Quadratic splines with a piece for each cell. Between uneven nodes every whole piece is added in double precision,
/// and the sum rounded.
class QuadraticPieces {
 public:
  static constexpr bool usesPeak = true;

  // For 10 functions, 0 to 7 get the fused mean value in beyond(), and 8 and 9 the separate one.
  QuadraticPieces(const Integration<float>& task, std::int64_t j)
      : nodes_(task.nodes), c_(task.coefficients[j]), fusedEnds_(j < task.values.functions / 4 * 4) {}

  std::int64_t piece(std::int64_t cell, float) const { return pieceOfCell(cell, nodes_.nx); }

  float within(std::int64_t piece, float from, float to) const {
    return mean(piece, from - nodes_[piece], to - nodes_[piece]) * (to - from);
  }

  float first(std::int64_t piece, float from, Way) const {
    const float u = from - nodes_.twice(piece), width = nodes_.width(piece);
    return mean(piece, u, width) * (nodes_.uniform ? width - u : nodes_.x[piece + 1] - from);
  }

  float add(std::int64_t first, std::int64_t end, float sum, Way way) const {
    constexpr std::int64_t lanesFrom = 34;
    if (nodes_.uniform) {
      const EvenPieces<3> pieces(nodes_.h, c_);
      const bool lanes = way == Way::Past || (way == Way::Plain && end - first >= lanesFrom);
      // The rounded products asked for with Way::Past matter only for up to four leftovers: 34
      // pieces are two vectors of 16 and two single ones.
      return lanes ? pieces.inLanes(first, end, sum, way == Way::Past) : pieces.inGroups(first, end, sum);
    }
    for (; first < end; ++first) sum = addWhole(first, nodes_.width(first), sum);
    return sum;
  }

  float last(std::int64_t piece, float to, float sum, Way way) const {
    const float v = to - nodes_[piece], *const c = c_ + 3 * piece;
    if (!nodes_.uniform || way == Way::Inner) return fma(meanFromLeft(piece, v), v, sum);
    // Here a third is multiplied by v first, in meanFromLeft() by c[2]; only the rounding differs.
    return fma(fma(fma(v * third, c[2], c[1] * 0.5F), v, c[0]), v, sum);
  }

  float upTo(std::int64_t piece, float to, std::int64_t begin) const {
    const float v = to - nodes_[piece];
    float sum = meanFromLeft(piece, v) * v;
    if (nodes_.uniform) return add(begin, piece, sum, Way::Inner);
    while (piece-- > begin) sum = addWhole(piece, nodes_.width(piece), sum);
    return sum;
  }
  float without(std::int64_t piece, float to, std::int64_t end, float sum) const {
    const float v = to - nodes_.twice(piece), width = nodes_.width(piece);
    // The length is negative, so this takes off just the stretch from the point to the right end
    // of its piece; the whole pieces behind it are subtracted beforehand.
    return fma(mean(piece, v, width), nodes_.uniform ? v - width : to - nodes_.x[piece + 1],
               sum - add(piece + 1, end, 0, Way::Inner));
  }

  float left(float from, float to, float sum) const { return beyond(0, from, to, sum); }
  float right(float from, float to, float sum) const { return beyond(nodes_.nx - 2, from, to, sum); }

  float inside(std::int64_t first, float from, std::int64_t last, float to, float sum) const {
    nodes_.clip(first, from, last, to);
    const float u = from - nodes_.twice(first), v = to - nodes_.twice(last);
    if (first == last) return fma(mean(first, u, v), to - from, sum);
    // Both products are rounded here, whereas width() fuses one of them.
    const float width = nodes_.uniform ? static_cast<float>(first + 1) * nodes_.h - static_cast<float>(first) * nodes_.h
                                       : nodes_.width(first);
    sum = fma(mean(first, u, width), nodes_.twice(first + 1) - from, sum);
    if (nodes_.uniform) {
      float lanes[8] = {};
      for (std::int64_t k = first + 1; k < last; ++k) {
        float& lane = lanes[(k - first - 1) % 8];
        lane = addWhole(k, nodes_.h, lane);
      }
      sum += fold(lanes);
    } else {
      sum = add(first + 1, last, sum, Way::Plain);
    }
    return addWhole(last, v, sum);
  }

 private:
  /// The mean value of a piece between two offsets from its left end.
  float mean(std::int64_t piece, float u, float v) const {
    const float *const c = c_ + 3 * piece, both = u + v;
    // With u = 1 and v = 2, both * both - u * v is 9 - 2 = 7, which is u^2 + u v + v^2. Times v -
    // u this gives v^3 - u^3, as the integral of the square term needs.
    return fma(fma(both, both, -(u * v)), c[2] * third, fma(c[1] * 0.5F, both, c[0]));
  }
  float meanFromLeft(std::int64_t piece, float v) const {
    const float* const c = c_ + 3 * piece;
    return fma(fma(c[2] * third, v, c[1] * 0.5F), v, c[0]);
  }
  /// A piece from its left end on.
  float addWhole(std::int64_t piece, float width, float sum) const {
    const float* const c = c_ + 3 * piece;
    // These three are still computed in float and then widened; only the two outer steps run in
    // double, before the sum is rounded to float.
    const double linear = fma(c[1] * 0.5F, width, c[0]), square = width * width, bend = c[2] * third;
    return static_cast<float>(fma(double{width}, fma(bend, square, linear), double{sum}));
  }

  /// The last functions, less than four, have another mean value.
  float beyond(std::int64_t piece, float from, float to, float sum) const {
    const float u = from - nodes_.twice(piece), v = to - nodes_.twice(piece), both = u + v;
    const float* const c = c_ + 3 * piece;
    const float separate = (c[0] + c[1] * 0.5F * both) + c[2] * third * fma(both, both, -(u * v));
    return fma(fusedEnds_ ? mean(piece, u, v) : separate, to - from, sum);
  }

  RoundedNodes nodes_;
  const float* c_;
  bool fusedEnds_;
};

}  // namespace df

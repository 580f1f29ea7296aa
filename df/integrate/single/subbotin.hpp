/*
 * Integrates a spline of parabolas, one about each node, that meet at knots. A part's integral is
 * its mean value times its width. A range over several pieces starts with the first one's tail,
 * adds the whole pieces and ends with the last one's head. Each step is fused onto the running
 * sum, so their order affects the last bits.
 */
#pragma once

#include "df/integrate/single/pieces.hpp"

namespace df {

/// Parabolas about the nodes, between knots.
class RoundedSubbotinPieces {
 public:
  static constexpr bool usesPeak = false;

  RoundedSubbotinPieces(const Integration<float>& task, std::int64_t j)
      : nodes_(task.nodes), knots_(task.knots()), c_(task.coefficients[j]), midpoints_(task.ic == nullptr) {}

  std::int64_t piece(std::int64_t cell, float t) const { return knots_.piece(cell, t); }

  float within(std::int64_t piece, float from, float to) const { return meanWithin(piece, from, to) * (to - from); }
  float first(std::int64_t piece, float from, Way) const {
    const float to = knots_[piece + 1];
    return (to - from) * mean(piece, nodes_.twice(piece), from, to);
  }
  float add(std::int64_t first, std::int64_t end, float sum, Way) const {
    for (; first < end; ++first)
      sum = addPart(first, midpoints_ ? nodes_.twice(first) : nodes_[first], knots_[first], knots_[first + 1], sum);
    return sum;
  }
  float last(std::int64_t piece, float to, float sum, Way) const {
    return addPart(piece, nodes_[piece], knots_[piece], to, sum);
  }

  // Uses the parabola of the first node whatever the bounds, as no knot is consulted; right() does
  // so with the last.
  float left(float from, float to, float sum) const { return addWithin(0, from, to, sum); }
  float right(float from, float to, float sum) const { return addWithin(nodes_.nx - 1, from, to, sum); }
  float inside(std::int64_t first, float from, std::int64_t last, float to, float sum) const {
    if (first == last) return addWithin(first, from, to, sum);
    // From piece 2 to 5: the rest of 2, all of 3 and 4, then 5 up to `to`. Neighbouring pieces
    // give add() an empty range, which leaves the sum as it is.
    sum = addPart(first, nodes_.twice(first), from, knots_[first + 1], sum);
    return this->last(last, to, add(first + 1, last, sum, Way::Plain), Way::Plain);
  }

 private:
  /// The mean value of a piece. Its node lies at `node`.
  float mean(std::int64_t piece, float node, float from, float to) const {
    const float *const c = c_ + 3 * piece, u = from - node, v = to - node, both = u + v;
    // The mean square over [u, v] is (both * both - u * v) / 3: for u = -1 and v = 2, (1 + 2) / 3
    // = 1.
    return fma(c[2] * third, fma(-u, v, both * both), fma(c[1] * 0.5F, both, c[0]));
  }
  float meanWithin(std::int64_t piece, float from, float to) const {
    const float *const c = c_ + 3 * piece, node = nodes_.twice(piece), u = from - node, v = to - node, both = u + v;
    // Unlike in mean(), u * v is rounded and the square fused, so the last bits can differ.
    return fma(c[2] * third, fma(both, both, -(u * v)), fma(c[1] * 0.5F, both, c[0]));
  }
  float addPart(std::int64_t piece, float node, float from, float to, float sum) const {
    return fma(to - from, mean(piece, node, from, to), sum);
  }
  float addWithin(std::int64_t piece, float from, float to, float sum) const {
    return fma(meanWithin(piece, from, to), to - from, sum);
  }

  RoundedNodes nodes_;
  SubbotinKnots<float> knots_;
  // Borrowed from the task: three a piece, lowest power first.
  const float* c_;
  bool midpoints_;
};

}  // namespace df

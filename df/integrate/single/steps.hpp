/*
 * Integrates step functions, where a piece contributes one node's value times a width. piece()
 * numbers the pieces by the node that gives the value, and rightEnd() turns this number into the
 * nodes at the ends, so most methods serve both kinds alike. Sums run from left to right through
 * first(), add() and last().
 */
#pragma once

#include "df/integrate/single/pieces.hpp"

namespace df {

/// Functions with the value of node k between the nodes k - 1 and k (left) or k and k + 1 (right). Whole pieces are
/// added in double precision, and the sum rounded after each.
template <bool isLeft>
class RoundedSteps {
 public:
  static constexpr bool usesPeak = false;

  RoundedSteps(const Integration<float>& task, std::int64_t j) : nodes_(task.nodes), y_(task.values[j]) {}

  std::int64_t piece(std::int64_t cell, float t) const {
    const std::int64_t last = nodes_.nx - 1;
    if (!isLeft) return std::max<std::int64_t>(cell, 1) - 1;
    // A point on a node belongs to the piece on its left. For the last node min() already gives
    // that piece, so nothing is taken off.
    const bool onNode = cell >= 1 && t == nodes_[cell - 1] && t != nodes_[last];
    return std::min(cell, last) - (onNode ? 1 : 0);
  }

  float within(std::int64_t piece, float from, float to) const { return (to - from) * y_[piece]; }
  float first(std::int64_t piece, float from, Way) const {
    const std::int64_t end = rightEnd(piece);
    return (nodes_.uniform ? nodes_.x[0] + fma(nodes_.h, static_cast<float>(end), -from) : nodes_.x[end] - from) *
           y_[piece];
  }
  float add(std::int64_t first, std::int64_t end, float sum, Way) const {
    for (; first < end; ++first) {
      // Left piece 3 lies between nodes 2 and 3, right piece 3 between nodes 3 and 4.
      const float width = nodes_.uniform ? nodes_.h : nodes_.width(rightEnd(first) - 1);
      sum = addRounded(width, first, sum);
    }
    return sum;
  }
  float last(std::int64_t piece, float to, float sum, Way) const {
    const std::int64_t begin = rightEnd(piece) - 1;
    const float width =
        nodes_.uniform ? to + fma(-nodes_.h, static_cast<float>(begin), -nodes_.x[0]) : to - nodes_.x[begin];
    return fma(width, y_[piece], sum);
  }

  float left(float from, float to, float sum) const { return fma(y_[0], to - from, sum); }
  /// The value of the last cell goes on.
  float right(float from, float to, float sum) const { return fma(y_[nodes_.nx - (isLeft ? 1 : 2)], to - from, sum); }
  float inside(std::int64_t first, float from, std::int64_t last, float to, float sum) const {
    // Right piece nx - 1 starts at the last node and has no right end, so an upper limit there is
    // counted to the piece before.
    if (!isLeft) last = std::min(last, nodes_.nx - 2);
    if (first == last) return isLeft && nodes_.uniform ? fma(to - from, y_[first], sum) : (to - from) * y_[first] + sum;
    sum = fma(y_[first], node(rightEnd(first)) - from, sum);
    return addRounded(to - node(rightEnd(last) - 1), last, add(first + 1, last, sum, Way::Plain));
  }

 private:
  static std::int64_t rightEnd(std::int64_t piece) { return isLeft ? piece : piece + 1; }
  float node(std::int64_t k) const { return isLeft ? nodes_[k] : nodes_.twice(k); }
  float addRounded(float width, std::int64_t piece, float sum) const {
    // The product of two floats is exact in double, so rounding begins with the addition.
    return static_cast<float>(fma(double{width}, double{y_[piece]}, double{sum}));
  }

  RoundedNodes nodes_;
  Values<float> y_;
};

}  // namespace df

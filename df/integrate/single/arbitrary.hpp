/*
 * Integrates piecewise polynomials whose number of coefficients is known only at run time. The
 * polynomial of a piece, in the offset from its left node, is integrated term by term, and an
 * integral is a difference of two such antiderivatives. RoundedIntegrator chains first(), add()
 * and last(), or corrects a known integral with upTo() and without(). left(), right() and inside()
 * add to a sum passed in.
 */
#pragma once

#include "df/integrate/single/pieces.hpp"

namespace df {

/// Polynomials of any degree, which the task knows.
class ArbitraryPieces {
 public:
  static constexpr bool usesPeak = true;

  // With order 0 the coefficients are not looked up: c_ is null, antiderivative() asks for no
  // term, and the integrals come out as 0.
  ArbitraryPieces(const Integration<float>& task, std::int64_t j)
      : nodes_(task.nodes),
        order_(std::max<std::int64_t>(task.order, 0)),
        c_(order_ > 0 ? task.coefficients[j] : nullptr) {}

  std::int64_t piece(std::int64_t cell, float) const { return pieceOfCell(cell, nodes_.nx); }

  float within(std::int64_t piece, float from, float to) const {
    return integral(piece, to - nodes_[piece]) - integral(piece, from - nodes_[piece]);
  }
  float first(std::int64_t piece, float from, Way way) const {
    return end(piece, nodes_.width(piece), way) - end(piece, from - nodes_.twice(piece), way);
  }
  float add(std::int64_t first, std::int64_t end, float sum, Way) const {
    // Vectors only compute the integrals; they are added one by one from left to right, which
    // fixes the rounding.
    inVectorsOfPieces(first, end, [&](std::int64_t k, int n) {
      float integrals[Row::count];
      wholes(k, n, integrals);
      for (int i = 0; i < n; ++i) sum += integrals[i];
    });
    return sum;
  }
  float last(std::int64_t piece, float to, float sum, Way way) const {
    return end(piece, to - nodes_[piece], way) + sum;
  }

  float upTo(std::int64_t piece, float to, std::int64_t begin) const {
    return addDown(begin, piece, integral(piece, to - nodes_[piece]));
  }
  float without(std::int64_t piece, float to, std::int64_t end, float sum) const {
    // Collects the whole pieces, the last first, down to the one with the point, whose part up to
    // the point is then given back. With piece 3 and end 6 the order is 5, 4, 3.
    const float behind = addDown(piece + 1, end, 0) + integral(piece, nodes_.width(piece));
    return (sum - behind) + integral(piece, to - nodes_.twice(piece));
  }

  float left(float from, float to, float sum) const { return addWithin(0, from, to, sum); }
  float right(float from, float to, float sum) const { return addWithin(nodes_.nx - 2, from, to, sum); }
  float inside(std::int64_t first, float from, std::int64_t last, float to, float sum) const {
    nodes_.clip(first, from, last, to);
    if (first == last) return addWithin(first, from, to, sum);
    sum += this->first(first, from, Way::Past);
    return integral(last, to - nodes_.twice(last)) + add(first + 1, last, sum, Way::Past);
  }

 private:
  using Row = Reals<float>;

  /// From the highest power down, in groups of neighbouring terms. Only inside a group the steps are fused.
  template <class V, class Term>
  static V antiderivative(std::int64_t terms, std::int64_t group, const Term& term, V t) {
    V sum = 0.0F;
    while (terms >= group) {
      // With 10 terms and groups of 8, terms 9 to 2 form a group, then 1 and 0 follow singly. Each
      // term brings one multiplication by t, in a group the last one outside the fused steps, so
      // term k ends up with the power k + 1.
      sum = sum + term(--terms);
      for (std::int64_t i = 1; i < group; ++i) sum = fma(sum, t, term(--terms));
      sum = sum * t;
    }
    while (terms > 0) sum = (sum + term(--terms)) * t;
    return sum;
  }

  /// From the left end of a piece to t.
  float integral(std::int64_t piece, float t) const {
    const float* const c = c_ + order_ * piece;
    return antiderivative(
        order_, 8, [c](std::int64_t k) { return c[k] / static_cast<float>(k + 1); }, t);
  }
  /// The same for the ends of an interval, which have reciprocal factors where no integrals are known.
  float end(std::int64_t piece, float t, Way way) const {
    // Way::Plain multiplies by the rounded reciprocal of k + 1, which rounds twice where the
    // division in integral() rounds once.
    if (way != Way::Plain) return integral(piece, t);
    const float* const c = c_ + order_ * piece;
    const auto term = [c](std::int64_t k) { return 1 / static_cast<float>(k + 1) * c[k]; };
    return antiderivative(order_, order_ <= 64 ? 4 : 8, term, t);
  }
  float addWithin(std::int64_t piece, float from, float to, float sum) const {
    const float origin = nodes_.twice(piece);
    return (integral(piece, to - origin) - integral(piece, from - origin)) + sum;
  }

  void wholes(std::int64_t first, int n, float* to) const {
    const Row width = widths<float>(nodes_, first, n);
    const Coefficients<Row> all(c_, order_, Indices<float>::from(first).clamped(first, first + n - 1));
    FourCoefficients<Row> c;
    const auto term = [&](std::int64_t k) {
      // Relies on antiderivative() asking for k in falling order, so that a group of four is read
      // on entering it. For order 6, k = 5 reads coefficients 4 and 5, and k = 3 reads 0 to 3.
      if (k == order_ - 1 || k % 4 == 3) c = all.read(k / 4 * 4, static_cast<int>(k % 4 + 1));
      return Row(c[k % 4] / Row(static_cast<float>(k + 1)));
    };
    simd::store(to, antiderivative(order_, 8, term, width));
  }
  /// The last piece first.
  float addDown(std::int64_t first, std::int64_t end, float sum) const {
    while (end > first) {
      --end;
      sum += integral(end, nodes_.uniform ? nodes_.h : nodes_.width(end));
    }
    return sum;
  }

  RoundedNodes nodes_;
  // Declared before c_, whose initializer reads it.
  std::int64_t order_;
  const float* c_;
};

}  // namespace df

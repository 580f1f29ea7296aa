#pragma once

#include <algorithm>

#include "df/integrate/integration.hpp"
#include "df/pieces.hpp"
#include "simd/pairs.hpp"

/// Integrals in double precision, right to rounding for all kinds of functions.
///
/// Over [from, to] in one piece, a polynomial with the antiderivative F has the integral (to - from) F[from, to]. That
/// divided difference comes out of one pass over the coefficients, and nothing cancels however short the interval is.
/// Longer intervals add the whole pieces between the limits.
namespace df {

using Numbers = Reals<double>;
using Places = Indices<double>;

/// Polynomials between neighbouring nodes, about the left one.
template <std::int64_t size>
struct PolynomialPieces {
  static constexpr bool areCells = size > 0;
  const Integration<double>& task;

  std::int64_t count() const { return task.nodes.nx - 1; }
  Places of(const Places& cells, Numbers) const { return cells.clamped(1, task.nodes.nx - 1).plus(-1); }
  Numbers left(const Places& pieces) const { return pieces.of(task.nodes); }
  Numbers right(const Places& pieces) const { return pieces.plus(1).of(task.nodes); }

  Numbers mean(std::int64_t j, const Places& pieces, Numbers from, Numbers to) const {
    return mean(j, pieces, left(pieces), from, to);
  }

  /// In a single piece between neighbouring nodes.
  double mean(std::int64_t j, std::int64_t piece, double from, double to) const {
    static_assert(areCells);
    const double *const c = task.coefficients[j] + size * piece, origin = task.nodes[piece];
    const FourCoefficients<double> all = {c[0], c[1], c[size > 2 ? 2 : 0], c[size > 3 ? 3 : 0]};
    return mean(from - origin, to - origin, [all](std::int64_t, int) { return all; });
  }

  /// The integrals over n neighbouring pieces.
  Numbers whole(std::int64_t j, std::int64_t first, int n) const {
    const auto [c0, c1, c2, c3] = neighbours<size>(task.coefficients[j] + size * first, n);
    const Numbers width = widths(task.nodes, first, n), c[] = {c0, c1, c2, c3};
    Numbers mean = 0.0;
#pragma GCC unroll 4
    for (std::int64_t power = size - 1; power >= 0; --power)
      mean = fma(mean, width, c[power] * Numbers(reciprocals[power]));
    return width * mean;
  }

 protected:
  static constexpr double reciprocals[] = {1, 0.5, 1.0 / 3, 0.25};

  Numbers mean(std::int64_t j, const Places& pieces, Numbers origin, Numbers from, Numbers to) const {
    const Coefficients<Numbers> all(task.coefficients[j], length(), pieces);
    return mean(from - origin, to - origin, [&](std::int64_t power, int count) { return all.read(power, count); });
  }

 private:
  std::int64_t length() const { return size > 0 ? size : task.order; }

  /// Between two distances from the origin, with read(power, count) for up to four coefficients.
  template <class V, class Read>
  [[gnu::always_inline]] V mean(V u, V v, const Read& read) const {
    V inner = 0.0, result = 0.0;
    FourCoefficients<V> c;
#pragma GCC unroll 4
    for (std::int64_t power = length() - 1; power >= 0; --power) {
      if (power == length() - 1 || power % 4 == 3) c = read(power / 4 * 4, static_cast<int>(power % 4 + 1));
      const double factor = power < 4 ? reciprocals[power] : 1 / static_cast<double>(power + 1);
      inner = fma(inner, u, c[power % 4] * V(factor));
      result = fma(result, v, inner);
    }
    return result;
  }
};

/// Parabolas about the nodes, between knots.
struct SubbotinPieces : PolynomialPieces<3> {
  static constexpr bool areCells = false;
  SubbotinKnots<double> knots = task.knots();

  explicit SubbotinPieces(const Integration<double>& task) : PolynomialPieces<3>{task} {}
  std::int64_t count() const { return task.nodes.nx; }
  Places of(const Places& cells, Numbers t) const {
    const Places pieces = PolynomialPieces<3>::of(cells, t);
    return pieces.plus(1, lessEqual<simd::Compare::Quiet>(right(pieces), t));
  }
  Numbers left(const Places& pieces) const {
    return pieces.each([this](std::int64_t piece) { return knots[piece]; });
  }
  Numbers right(const Places& pieces) const {
    return pieces.each([this](std::int64_t piece) { return knots[piece + 1]; });
  }
  Numbers mean(std::int64_t j, const Places& pieces, Numbers from, Numbers to) const {
    return PolynomialPieces<3>::mean(j, pieces, pieces.of(task.nodes), from, to);
  }
};

/// Constants, each with the value of a node: that on its right (shift 0) or left (shift 1). The first one of the former
/// and the last one of the latter lie outside the partition.
template <std::int64_t shift>
struct StepPieces {
  static constexpr bool areCells = false;
  const Integration<double>& task;

  std::int64_t count() const { return task.nodes.nx; }
  Places node(const Places& places) const { return places.clamped(0, task.nodes.nx - 1); }
  Places of(const Places& cells, Numbers) const { return node(cells.plus(-shift)); }
  Numbers left(const Places& pieces) const { return node(pieces.plus(shift - 1)).of(task.nodes); }
  Numbers right(const Places& pieces) const { return node(pieces.plus(shift)).of(task.nodes); }
  Numbers mean(std::int64_t j, const Places& pieces, Numbers, Numbers) const {
    const Values<double> values = task.values[j];
    return pieces.times(values.stride).of(values.first);
  }
};

template <class Pieces>
class AccurateIntegrator {
 public:
  static constexpr bool byCells = Pieces::areCells;

  AccurateIntegrator(const Integration<double>& task, const Known<double>& known)
      : task_(task), known_(known), pieces_{task}, nx_(task.nodes.nx) {}

  void integrate(std::int64_t j, double* results) const {
    const simd::Pair<double>* const sums = known_.of(j);
    for (std::int64_t i = 0; i < task_.pairCount; i += lanes) {
      const int n = static_cast<int>(std::min<std::int64_t>(lanes, task_.pairCount - i));
      const Numbers lower = simd::load(task_.lower + i, n), upper = simd::load(task_.upper + i, n);
      const Places from = pieces_.of({{task_.lowerCells, true}, i, n}, lower),
                   to = pieces_.of({{task_.upperCells, true}, i, n}, upper);
      simd::store(results + i, n, between(j, from, lower, to, upper, sums, n));
    }
  }

  /// Between two points of one piece.
  double inPiece(std::int64_t j, std::int64_t piece, double from, double to) const {
    return (to - from) * pieces_.mean(j, piece, from, to);
  }
  /// From a point of one piece to a point of another one.
  double overPieces(std::int64_t j, std::int64_t first, double from, std::int64_t last, double to) const {
    if (first > last) return -overPieces(j, last, to, first, from);
    const double ends = inPiece(j, first, from, task_.nodes[first + 1]) + inPiece(j, last, task_.nodes[last], to);
    return ends + (first + 1 < last ? sum(j, first + 1, last) : 0);
  }

  double left(std::int64_t j, double from, double to, double sum) const { return sum + inCells(j, 0, from, 0, to); }
  /// The value of the last cell goes on.
  double right(std::int64_t j, double from, double to, double sum) const {
    return sum + inCells(j, nx_ - continued, from, nx_ - continued, to);
  }
  double inside(std::int64_t j, std::int64_t fromCell, double from, std::int64_t toCell, double to, double sum) const {
    const auto inner = [this](std::int64_t cell) { return std::clamp<std::int64_t>(cell, 1, nx_ - 1); };
    return sum + inCells(j, inner(fromCell), from, inner(toCell), to);
  }

  void sumUp(std::int64_t j, simd::Pair<double>* sums) const {
    const std::int64_t count = pieces_.count();
    double high = 0, low = 0;
    for (std::int64_t k = 0; k < count; k += lanes) {
      double integrals[lanes];
      simd::store(integrals, whole(j, k, count));
      for (std::int64_t i = 0; i < lanes && k + i < count; ++i) {
        sums[k + i] = {high, low};
        const auto [sum, error] = simd::twoSum(high, integrals[i]);
        high = sum;
        low += error;
      }
    }
    std::fill(sums + count, sums + nx_ + 1, simd::Pair<double>{high, low});
  }

 private:
  static constexpr std::int64_t lanes = Numbers::count;
  /// Only the step-right function has a value of its own beyond the last node, which call-backs never meant.
  static constexpr std::int64_t continued = std::is_same_v<Pieces, StepPieces<1>> ? 1 : 0;

  Numbers integral(std::int64_t j, const Places& pieces, Numbers from, Numbers to) const {
    return (to - from) * pieces_.mean(j, pieces, from, to);
  }

  /// The integrals over the pieces from k on, 0 from `end` on.
  Numbers whole(std::int64_t j, std::int64_t k, std::int64_t end) const {
    if constexpr (Pieces::areCells) {
      const int n = static_cast<int>(std::min(lanes, end - k));
      return select(simd::firstLanes<Numbers>(n), pieces_.whole(j, k, n), Numbers(0.0));
    }
    const Places all = Places::from(k), pieces = all.clamped(0, end - 1);
    return select(less(pieces, all), Numbers(0.0), integral(j, pieces, pieces_.left(pieces), pieces_.right(pieces)));
  }
  double sum(std::int64_t j, std::int64_t from, std::int64_t to) const {
    Numbers result = 0.0;
    for (std::int64_t k = from; k < to; k += lanes) result = result + whole(j, k, to);
    return _mm512_reduce_add_pd(result.v);
  }

  double inCells(std::int64_t j, std::int64_t fromCell, double from, std::int64_t toCell, double to) const {
    const Places a = pieces_.of({{&fromCell, true}, 0, 1}, from), b = pieces_.of({{&toCell, true}, 0, 1}, to);
    return between(j, a, from, b, to, known_.of(j), 1).v[0];
  }

  /// From `lower` in some pieces to `upper` in others, for the first n lanes.
  Numbers between(std::int64_t j, const Places& lowerPieces, Numbers lower, const Places& upperPieces, Numbers upper,
                  const simd::Pair<double>* sums, int n) const {
    const auto descending = less(upperPieces, lowerPieces);
    const Places first = select(descending, upperPieces, lowerPieces),
                 last = select(descending, lowerPieces, upperPieces);
    const Numbers from = select(descending, upper, lower), to = select(descending, lower, upper);
    const auto several = less(first, last);
    const Numbers start = integral(j, first, from, select(several, pieces_.right(first), to));
    if (several == 0) return start;
    const Numbers end = select(several, integral(j, last, pieces_.left(last), to), Numbers(0.0)), ends = start + end;

    Numbers result = ends;
    unsigned open = several & simd::firstLanes<Numbers>(n);
    if (sums != nullptr) {
      // A sum that is huge beside the integral has lost it.
      constexpr double reach = 1e12;
      const auto [high, low] = before(sums, last);
      const auto [firstHigh, firstLow] = before(sums, select(several, first.plus(1), last));
      const auto [whole, error] = simd::twoSum<Numbers>(high, -firstHigh);
      result = whole + (ends + (error + (low - firstLow)));
      open &= less<simd::Compare::Quiet>(Numbers(reach) * abs(result), max(abs(high), abs(firstHigh)));
    }
    if (open != 0) {
      std::int64_t a[lanes], b[lanes];
      double direct[lanes];
      first.store(a);
      last.store(b);
      simd::store(direct, ends);
      for (int i = 0; i < lanes; ++i)
        if ((open >> i & 1) != 0) direct[i] += sum(j, a[i] + 1, b[i]);
      result = select(open, simd::load(direct), result);
    }
    return select(descending, -result, result);
  }

  static simd::Pair<Numbers> before(const simd::Pair<double>* sums, const Places& pieces) {
    const Places high = pieces.times(2);
    return {high.of(&sums->high), high.plus(1).of(&sums->high)};
  }

  const Integration<double>& task_;
  const Known<double>& known_;
  Pieces pieces_;
  std::int64_t nx_;
};

}  // namespace df

#pragma once

#include <algorithm>
#include <cmath>
#include <complex>
#include <type_traits>
#include <utility>

#include "df/integrate/integration.hpp"
#include "df/pieces.hpp"
#include "simd/pairs.hpp"
#include "simd/wide.hpp"

/// Integrals of tasks of both precisions, computed in double precision.
///
/// Over [from, to] in one piece, a polynomial with the antiderivative F has the integral (to - from) F[from, to]. That
/// divided difference comes out of one pass over the coefficients, and nothing cancels however short the interval is.
/// Longer intervals add the whole pieces between the limits.
namespace df {

using Numbers = Reals<double>;
using Places = Indices<double>;

/// Up to eight neighbouring numbers. Other lanes repeat the first one.
template <class T>
Numbers loadNumbers(const T* p, std::int64_t n) {
  return simd::loadWide(p, static_cast<int>(n), *p);
}
/// Singles are rounded as the caller wants.
inline void storeNumbers(double* p, int n, Numbers x) { simd::store(p, n, x); }
inline void storeNumbers(float* p, int n, Numbers x) {
  _mm256_mask_storeu_ps(p, static_cast<__mmask8>(_bzhi_u32(0xff, n)), _mm512_cvtpd_ps(x.v));
}

/// The nodes of a partition in double precision. So is the step between even ones: rounded to single precision, it
/// would put the last of many nodes far off.
template <class T>
struct WideNodes {
  const T* x;
  bool uniform;
  double h;

  explicit WideNodes(const Grid<T>& grid) : x(grid.x), uniform(grid.uniform), h(grid.h) {
    if (std::is_same_v<T, float> && uniform) h = (double{x[1]} - x[0]) / static_cast<double>(grid.nx - 1);
  }
  double operator[](std::int64_t k) const { return uniform ? std::fma(static_cast<double>(k), h, x[0]) : x[k]; }
  Numbers operator[](const Places& k) const {
    return uniform ? fma(k.real(), Numbers(h), Numbers(double{x[0]})) : k.of(x);
  }
  /// n neighbours, and the widths of the cells on their right.
  Numbers neighbours(std::int64_t first, int n) const {
    return uniform ? (*this)[Places::from(first)] : loadNumbers(x + first, n);
  }
  Numbers widths(std::int64_t first, int n) const {
    return uniform ? Numbers(h) : loadNumbers(x + first + 1, n) - loadNumbers(x + first, n);
  }
};

// Functions in pieces. Each kind has the piece of a limit in a cell, the ends of a piece, its mean value between two
// points of it, all for one piece or a vector of them, and the integrals over n whole pieces side by side.

/// Polynomials between neighbouring nodes, about the left one. Without a size the task knows the order.
template <class T, std::int64_t size>
struct PolynomialPieces {
  const Integration<T>& task;
  WideNodes<T> nodes{task.nodes};

  std::int64_t count() const { return task.nodes.nx - 1; }
  std::int64_t of(std::int64_t cell, T) const { return pieceOfCell(cell, task.nodes.nx); }
  Places of(const Places& cells, Numbers) const { return cells.clamped(1, task.nodes.nx - 1).plus(-1); }
  double left(std::int64_t piece) const { return nodes[piece]; }
  double right(std::int64_t piece) const { return nodes[piece + 1]; }
  Numbers left(const Places& pieces) const { return nodes[pieces]; }
  Numbers right(const Places& pieces) const { return nodes[pieces.plus(1)]; }

  double mean(std::int64_t j, std::int64_t piece, double from, double to) const {
    if (std::isinf(from)) std::swap(from, to);  // which doesn't change a mean value
    const T* const c = task.coefficients[j] + length() * piece;
    const auto read = [c](std::int64_t power, int count) -> FourCoefficients<double> {
      return {c[power], c[power + (count > 1 ? 1 : 0)], c[power + (count > 2 ? 2 : 0)], c[power + (count > 3 ? 3 : 0)]};
    };
    return mean(from - nodes[piece], to - nodes[piece], read);
  }
  Numbers mean(std::int64_t j, const Places& pieces, Numbers from, Numbers to) const {
    if (const auto endless = isAny<simd::Infinity>(from); endless != 0) {
      const Numbers finite = select(endless, to, from);
      to = select(endless, from, to);
      from = finite;
    }
    const Coefficients<Numbers, T> all(task.coefficients[j], length(), pieces);
    const Numbers origin = nodes[pieces];
    return mean(from - origin, to - origin, [&](std::int64_t power, int count) { return all.read(power, count); });
  }
  Numbers whole(std::int64_t j, std::int64_t first, int n) const {
    const Numbers width = nodes.widths(first, n);
    return width * mean(Origin{}, width, neighbours(j, first, n));
  }

 protected:
  struct Origin {};  // a distance of 0

  /// Between two distances from the origin, with read(power, count) for up to four coefficients. Only v may be
  /// infinite.
  template <class U, class V, class Read>
  [[gnu::always_inline]] V mean(U u, V v, const Read& read) const {
    constexpr double reciprocals[] = {1, 0.5, 1.0 / 3, 0.25};
    const std::int64_t last = length() - 1;
    V inner = 0.0, result = 0.0;
    FourCoefficients<V> c;
#pragma GCC unroll 4
    for (std::int64_t power = last; power >= 0; --power) {
      if (power == last || power % 4 == 3) c = read(power / 4 * 4, static_cast<int>(power % 4 + 1));
      const V term = c[power % 4] * V(power < 4 ? reciprocals[power] : 1 / static_cast<double>(power + 1));
      if constexpr (std::is_same_v<U, Origin>)
        inner = term;
      else
        inner = power == last ? term : fma(inner, u, term);
      result = power == last ? term : fma(result, v, inner);
    }
    return result;
  }
  auto neighbours(std::int64_t j, std::int64_t first, int n) const {
    return [c = task.coefficients[j] + length() * first, length = length(), n](std::int64_t power, int count) {
      if constexpr (size == 2)
        if (n == Places::count) {
          simd::Vec<std::complex<double>> pairs;
          pairs.first = loadNumbers(c, n);
          pairs.second = loadNumbers(c + n, n);
          return FourCoefficients<Numbers>{pairs.re(), pairs.im()};
        }
      const auto row = [=](int lane) { return c + (length * std::min(lane, n - 1) + power); };
      const auto [c0, c1, c2, c3] = simd::columns<double>(row, count);
      return FourCoefficients<Numbers>{c0, c1, c2, c3};
    };
  }

 private:
  std::int64_t length() const { return size > 0 ? size : task.order; }
};

/// Parabolas about the nodes, between knots.
template <class T>
struct SubbotinPieces : PolynomialPieces<T, 3> {
  using Base = PolynomialPieces<T, 3>;
  SubbotinKnots<T> knots = this->task.knots();

  explicit SubbotinPieces(const Integration<T>& task) : Base{task} {}
  std::int64_t count() const { return this->task.nodes.nx; }
  std::int64_t of(std::int64_t cell, T t) const { return knots.piece(cell, t); }
  Places of(const Places& cells, Numbers t) const {
    const Places pieces = Base::of(cells, t);
    return pieces.plus(1, lessEqual<simd::Compare::Quiet>(right(pieces), t));
  }
  double left(std::int64_t piece) const { return knots[piece]; }
  double right(std::int64_t piece) const { return knots[piece + 1]; }
  Numbers left(const Places& pieces) const { return pieces.of(knots); }
  Numbers right(const Places& pieces) const { return left(pieces.plus(1)); }
  Numbers whole(std::int64_t j, std::int64_t first, int n) const {
    const Numbers start = double{knots[first]}, to = right(Places::from(first)),
                  from = __builtin_shufflevector(start.v, to.v, 0, 8, 9, 10, 11, 12, 13, 14),
                  origin = this->nodes.neighbours(first, n);
    return (to - from) * Base::mean(from - origin, to - origin, Base::neighbours(j, first, n));
  }
};

/// Constants, each with the value of a node: that on its right (shift 0) or left (shift 1). The first one of the former
/// and the last one of the latter lie outside the partition.
template <class T, std::int64_t shift>
struct StepPieces {
  const Integration<T>& task;
  WideNodes<T> nodes{task.nodes};

  std::int64_t count() const { return task.nodes.nx; }
  std::int64_t node(std::int64_t place) const {
    return place < 0 ? 0 : place < task.nodes.nx ? place : task.nodes.nx - 1;
  }
  Places node(const Places& places) const { return places.clamped(0, task.nodes.nx - 1); }
  std::int64_t of(std::int64_t cell, T) const { return node(cell - shift); }
  Places of(const Places& cells, Numbers) const { return node(cells.plus(-shift)); }
  double left(std::int64_t piece) const { return nodes[node(piece + shift - 1)]; }
  double right(std::int64_t piece) const { return nodes[node(piece + shift)]; }
  Numbers left(const Places& pieces) const { return nodes[node(pieces.plus(shift - 1))]; }
  Numbers right(const Places& pieces) const { return nodes[node(pieces.plus(shift))]; }
  double mean(std::int64_t j, std::int64_t piece, double, double) const { return task.values[j][piece]; }
  Numbers mean(std::int64_t j, const Places& pieces, Numbers, Numbers) const {
    const Values<T> values = task.values[j];
    return pieces.times(values.stride).of(values.first);
  }
  Numbers whole(std::int64_t j, std::int64_t first, int n) const {
    const std::int64_t cell = first + shift - 1;
    const Places pieces = Places::from(first);
    const bool inside = cell >= 0 && cell + n < task.nodes.nx;
    const Numbers width = inside ? nodes.widths(cell, n) : right(pieces) - left(pieces);
    const Values<T> values = task.values[j];
    return width * (values.stride == 1 ? loadNumbers(values.first + first, n) : mean(j, node(pieces), 0.0, 0.0));
  }
};

template <class T, class Pieces>
class Integrator {
 public:
  Integrator(const Integration<T>& task, const Known& known)
      : task_(task), known_(known), pieces_{task}, nx_(task.nodes.nx) {}

  void integrate(std::int64_t j, T* results) const {
    const simd::Pair<double>* const sums = known_.of(j);
    const Pairs<T>& pairs = task_.pairs;
    for (std::int64_t i = 0; i < pairs.count; i += lanes) {
      const int n = static_cast<int>(std::min<std::int64_t>(lanes, pairs.count - i));
      const Numbers lower = loadNumbers(pairs.lower + i, n), upper = loadNumbers(pairs.upper + i, n);
      const Places from = pieces_.of({{pairs.lowerCells, true}, i, n}, lower),
                   to = pieces_.of({{pairs.upperCells, true}, i, n}, upper);
      storeNumbers(results + i, n, between(j, from, lower, to, upper, sums, n));
    }
  }

  std::int64_t pieceOf(std::int64_t cell, T t) const { return pieces_.of(cell, t); }
  /// Between two points of one piece, and of any.
  double inPiece(std::int64_t j, std::int64_t piece, double from, double to) const {
    return (to - from) * pieces_.mean(j, piece, from, to);
  }
  double between(std::int64_t j, std::int64_t fromCell, T from, std::int64_t toCell, T to) const {
    const std::int64_t first = pieceOf(fromCell, from), last = pieceOf(toCell, to);
    return first == last ? inPiece(j, first, from, to) : overPieces(j, first, from, last, to);
  }
  double left(std::int64_t j, T from, T to) const { return between(j, 0, from, 0, to); }
  /// The value of the last cell goes on.
  double right(std::int64_t j, T from, T to) const { return between(j, nx_ - continued, from, nx_ - continued, to); }
  double inside(std::int64_t j, std::int64_t fromCell, T from, std::int64_t toCell, T to) const {
    const auto inner = [this](std::int64_t cell) { return std::clamp<std::int64_t>(cell, 1, nx_ - 1); };
    return between(j, inner(fromCell), from, inner(toCell), to);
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
  static constexpr std::int64_t continued = std::is_same_v<Pieces, StepPieces<T, 1>> ? 1 : 0;

  Numbers integral(std::int64_t j, const Places& pieces, Numbers from, Numbers to) const {
    return (to - from) * pieces_.mean(j, pieces, from, to);
  }

  [[gnu::noinline]] double overPieces(std::int64_t j, std::int64_t first, double from, std::int64_t last,
                                      double to) const {
    if (first > last) return -overPieces(j, last, to, first, from);
    const double ends = inPiece(j, first, from, pieces_.right(first)) + inPiece(j, last, pieces_.left(last), to);
    if (first + 1 == last) return ends;
    if (const simd::Pair<double>* const sums = known_.of(j)) {
      const double result = add(ends, sums[first + 1], sums[last]);
      // A NaN would be one again.
      if (!(reach * std::abs(result) < std::max(std::abs(sums[first + 1].high), std::abs(sums[last].high))))
        return result;
    }
    return ends + sum(j, first + 1, last);
  }

  /// The integrals over the pieces from k on, 0 from `end` on.
  Numbers whole(std::int64_t j, std::int64_t k, std::int64_t end) const {
    const int n = static_cast<int>(std::min(lanes, end - k));
    return select(simd::firstLanes<Numbers>(n), pieces_.whole(j, k, n), Numbers(0.0));
  }
  [[gnu::noinline, gnu::flatten]] double sum(std::int64_t j, std::int64_t from, std::int64_t to) const {
    Numbers result = 0.0;
    for (std::int64_t k = from; k < to; k += lanes) result = result + whole(j, k, to);
    return _mm512_reduce_add_pd(result.v);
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
    unsigned open = less(first.plus(1), last) & simd::firstLanes<Numbers>(n);
    if (sums != nullptr) {
      const auto from = before(sums, select(several, first.plus(1), last)), to = before(sums, last);
      result = add(ends, from, to);
      open &= less<simd::Compare::Quiet>(Numbers(reach) * abs(result), max(abs(from.high), abs(to.high)));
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

  /// A sum that is so much larger than the integral has lost it.
  static constexpr double reach = 1e12;

  /// Adds what lies between two places, from the sums before them.
  template <class V>
  static V add(V ends, simd::Pair<V> from, simd::Pair<V> to) {
    const auto [whole, error] = simd::twoSum<V>(to.high, -from.high);
    return whole + (ends + (error + (to.low - from.low)));
  }
  static simd::Pair<Numbers> before(const simd::Pair<double>* sums, const Places& pieces) {
    const Places high = pieces.times(2);
    return {high.of(&sums->high), high.plus(1).of(&sums->high)};
  }

  const Integration<T>& task_;
  const Known known_;
  Pieces pieces_;
  std::int64_t nx_;
};

}  // namespace df

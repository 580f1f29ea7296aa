#pragma once

#include <cmath>
#include <cstdint>

namespace df {

/// Hint bit of a partition that is given by its two ends.
inline constexpr std::int64_t uniformBit = 4;

/// The nodes of a partition: an ascending array, or a + i h between two ends.
template <class T>
struct Grid {
  std::int64_t nx;
  const T* x;
  bool uniform;
  T h;  // step of a uniform grid, else 0

  Grid(std::int64_t nx, const T* x, std::int64_t hint, T h) : nx(nx), x(x), uniform((hint & uniformBit) != 0), h(h) {}
  Grid(std::int64_t nx, const T* x, std::int64_t hint) : Grid(nx, x, hint, 0) {
    if (uniform && nx >= 2) h = (x[1] - x[0]) / static_cast<T>(nx - 1);
  }

  T operator[](std::int64_t i) const { return uniform ? std::fma(static_cast<T>(i), h, x[0]) : x[i]; }
  T first() const { return x[0]; }
  T last() const { return x[uniform ? 1 : nx - 1]; }
};

/// The polynomial piece of a cell, for splines with a piece between neighbouring nodes: points outside the partition
/// belong to the end pieces. Any cell gives a piece that exists.
inline std::int64_t pieceOfCell(std::int64_t cell, std::int64_t nx) {
  return cell < 1 ? 0 : cell >= nx ? nx - 2 : cell - 1;
}

/// The values of one function over the nodes.
template <class T>
struct Values {
  const T* first;
  std::int64_t stride;
  T operator[](std::int64_t i) const { return first[i * stride]; }
};

/// The values of all functions, by rows (an array a function) or by columns (one array, the functions interleaved).
template <class T>
struct ValueView {
  const T* const* arrays;
  std::int64_t functions;
  bool columns;

  ValueView(const T* const* arrays, std::int64_t hint, std::int64_t ny)
      : arrays(arrays), functions(ny < 1 ? 1 : ny), columns(hint == 0x20) {}

  Values<T> operator[](std::int64_t j) const {
    return columns ? Values<T>{arrays[0] + j, functions} : Values<T>{arrays[j], 1};
  }
};

/// The knots t_0 < ... < t_nx of a Subbotin spline: t_0 and t_nx are the ends of the partition, t_k lies inside cell k,
/// piece k covers [t_k, t_(k+1)] and is expanded about node k. Construction, evaluation and integration must place them
/// alike to the last bit, so all of them ask here.
template <class T>
struct SubbotinKnots {
  Grid<T> nodes;
  const T* given;  // null: halfway between the nodes
  bool even;       // only the first and the last inner knot are given
  T step = 0;      // between even ones

  /// `conditions` is null, or holds the first and the last inner knot (bit 4 of the type), or all nx + 1 knots.
  SubbotinKnots(std::int64_t nx, const T* x, std::int64_t hint, const T* conditions, std::int64_t conditionType)
      : nodes(nx, x, hint, 0), given(conditions), even(conditions != nullptr && (conditionType & 4) != 0) {
    if (nodes.uniform) nodes.h = (x[1] - x[0]) * (1 / static_cast<T>(nx - 1));
    if (even && nx > 2) step = (conditions[1] - conditions[0]) / static_cast<T>(nx - 2);
  }

  T operator[](std::int64_t k) const {
    if (k <= 0) return nodes.first();
    if (k >= nodes.nx) return nodes.last();
    if (given == nullptr) return (nodes[k - 1] + nodes[k]) * static_cast<T>(0.5);
    return even ? std::fma(static_cast<T>(k - 1), step, given[0]) : given[k];
  }

  /// The piece of a point in `cell`. A point on a knot belongs to the piece on its right.
  std::int64_t piece(std::int64_t cell, T t) const {
    const std::int64_t left = pieceOfCell(cell, nodes.nx);
    return left + ((*this)[left + 1] <= t);
  }
};

}  // namespace df

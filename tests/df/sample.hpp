#pragma once

#include <algorithm>
#include <limits>
#include <random>
#include <vector>

#include "tests/df/support.hpp"
#include "tests/support/guarded_array.hpp"

template <class T>
constexpr T NaN = std::numeric_limits<T>::quiet_NaN();

/// Functions of random values on uneven nodes or, given by its ends, an even partition. Whatever is read or written
/// behind an array ends the test.
template <class T>
struct Sample {
  std::int64_t nx, ny, order, pieces;
  std::vector<T> nodes;
  GuardedArray<T> x, y, inner, c;  // inner: conditions at the inner nodes
  Task<T> task;
  T ends[2] = {0.75, -1.5};  // boundary conditions
  std::int64_t xHint, yHint;

  /// Splines of type 1 have a piece for every node.
  Sample(std::int64_t nx, std::int64_t ny, std::int64_t xHint, std::int64_t yHint, std::int64_t order,
         std::int64_t type = 0)
      : nx(nx),
        ny(ny),
        order(order),
        pieces(nx - 1 + type),
        nodes(nx),
        x(xHint == 4 ? 2 : nx),
        y(nx * ny),
        inner(std::max<std::int64_t>(nx - 2, 1)),
        c(ny * pieces * order, NaN<T>),
        task(nx, x.data(), xHint, ny, y.data(), yHint, 0),
        xHint(xHint),
        yHint(yHint) {
    std::mt19937 random(nx);
    std::uniform_real_distribution<T> value(-1, 1);
    place([&](std::int64_t i) { return xHint == 4 ? 2 + i / T{4} : i + value(random) / 3; });
    for (std::int64_t j = 0; j < ny; ++j)
      for (std::int64_t i = 0; i < nx; ++i) at(j, i) = value(random);
    for (T& condition : inner) condition = value(random);
    Api<T>::editSpline(task, order, type, 0, nullptr, 8, inner.data(), c.data(), 0);
    task->bc = ends;
  }

  /// Puts node i at f(i); of an even partition only the ends count.
  template <class F>
  void place(F f) {
    for (std::int64_t i = 0; i < nx; ++i) nodes[i] = f(i);
    if (xHint == 4)
      x[0] = nodes.front(), x[1] = nodes.back();
    else
      std::copy(nodes.begin(), nodes.end(), x.begin());
  }

  int build(DFConstruction<T>* construct, std::int64_t bcType) {
    task->bcType = bcType;
    return construct(task, 0, 0, &Threads::services);
  }

  T& at(std::int64_t j, std::int64_t i) { return yHint == 0x20 ? y[i * ny + j] : y[j * nx + i]; }
  const T* piece(std::int64_t j, std::int64_t i) const { return &c[(j * pieces + i) * order]; }
};

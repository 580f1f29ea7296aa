#pragma once

#include <vector>

#include "real.hpp"

/// Solves a system of linear equations, each given as its coefficients and its right side. It must not need pivoting.
inline std::vector<Real> solve(std::vector<std::vector<Real>> rows) {
  const std::size_t n = rows.size();
  for (std::size_t k = 0; k < n; ++k)
    for (std::size_t i = 0; i < n; ++i) {
      if (i == k) continue;
      const Real factor = rows[i][k] / rows[k][k];
      for (std::size_t j = k; j <= n; ++j) rows[i][j] = rows[i][j] - factor * rows[k][j];
    }
  std::vector<Real> x;
  for (std::size_t k = 0; k < n; ++k) x.push_back(rows[k][n] / rows[k][k]);
  return x;
}

/// c0, c1, … of the polynomial of this degree whose greatest relative error on [from, to] is least, by the exchange
/// algorithm of Remez. f must be smooth enough for the error to swing only degree + 2 times, ends included.
template <class F>
std::vector<Real> minimax(F f, Real from, Real to, int degree) {
  const int swings = degree + 2;
  const Real middle = (from + to) / 2, radius = (to - from) / 2;
  std::vector<Real> x;
  for (int i = 0; i < swings; ++i) x.push_back(middle - radius * cospi(Real(i) / (swings - 1)));

  std::vector<Real> c;
  const auto error = [&](const Real& x) {
    Real p;
    for (int k = degree; k >= 0; --k) p = p * x + c[k];
    return p / f(x) - 1;
  };
  Real step = radius / 64;
  for (int round = 0; round < 4; ++round, step = step / 32) {
    // The polynomial, and the error e that it has at every x with alternating signs: p(x) - f(x) = ±e f(x).
    std::vector<std::vector<Real>> rows;
    for (int i = 0; i < swings; ++i) {
      const Real value = f(x[i]);
      std::vector<Real> row = {1};
      for (int k = 1; k <= degree; ++k) row.push_back(row.back() * x[i]);
      row.push_back(i % 2 ? value : -value);
      row.push_back(value);
      rows.push_back(row);
    }
    c = solve(rows);
    // Each inner x moves to the top of the parabola through the errors around it.
    for (int i = 1; i < swings - 1; ++i) {
      const Real left = error(x[i] - step), here = error(x[i]), right = error(x[i] + step);
      x[i] = x[i] + step / 2 * (left - right) / (left - here + right - here);
    }
  }
  c.resize(degree + 1);
  return c;
}

#pragma once

#include "tools/tables/minimax.hpp"

/// Polynomials of f around the middles of short intervals, sixteen to a binade, from 2^first on: a row for each one has
/// c0, what the double c0 lacks, c1, c2, … c10, in single precision c0 to c3. f is computed a little beside the ends of
/// the intervals, where it may be a quotient of zeros.
template <class T = double, class F>
void expansions(const char* name, int first, int intervals, F f) {
  constexpr bool single = sizeof(T) == sizeof(float);
  constexpr int degree = single ? 3 : 10, each = 16;
  std::vector<Real> rows;
  for (int i = 0; i < intervals; ++i) {
    const Real binade = exp2(Real(first + i / each)), radius = binade / (2 * each);
    const Real middle = binade * (1 + Real(i % each) / each) + radius;
    const Real almost = radius * (1 - exp2(Real(-90)));
    const auto c = minimax([&](const Real& r) { return f(middle + r); }, -almost, almost, degree);
    rows.push_back(c[0]);
    if (!single) rows.push_back(c[0] - Real(static_cast<double>(c[0])));
    rows.insert(rows.end(), c.begin() + 1, c.end());
  }
  table<T>(name, static_cast<int>(rows.size()), [&](int i) { return rows[i]; });
}

// Gamma around the multiples of 1/16 from s to s + 1, for s = 1 and the multiples of 16: each row has c0, what the
// double c0 lacks, c1, what that lacks, c2, … c10. At whole numbers only c0 counts, a factorial.
#include "tools/tables/minimax.hpp"

int main() {
  Real::precision = 256;
  constexpr int lastSixteen = 10, steps = 17, columns = 16, degree = 10;
  const Real radius = Real(1) / 32;
  std::vector<Real> rows;
  for (int i = 0; i <= lastSixteen; ++i)
    for (int j = 0; j < steps; ++j) {
      const Real middle = (i == 0 ? Real(1) : Real(16 * i)) + Real(j) / 16;
      auto c = minimax([&](const Real& r) { return gamma(middle + r); }, -radius, radius, degree);
      c[0] = gamma(middle);
      const auto lost = [](const Real& x) { return x - Real(static_cast<double>(x)); };
      rows.insert(rows.end(), {c[0], lost(c[0]), c[1], lost(c[1])});
      rows.insert(rows.end(), c.begin() + 2, c.end());
      rows.resize((i * steps + j + 1) * columns);
    }
  table<double>("gammaRows", static_cast<int>(rows.size()), [&](int i) { return rows[i]; });
}

// For the inverse error functions in double precision.
#include <string>

#include "tools/tables/inverse_error.hpp"

namespace {

/// The inverse at 64 nodes u a binade up to 1/2, in two runs: h = erfinv(u) from 2^-7 on, behind a row for 0, and
/// h = erfinv(1 - u) from 2^-53 on. A row has h, what it lacks, exp(h^2) and u. Where h falls with u, exp(h^2) has a
/// minus sign.
void nodes() {
  std::vector<Real> rows = {0, 0, 1, 0};
  for (const bool atEnd : {false, true})
    for (int j = 64 * (atEnd ? -53 : -7); j <= -64; ++j) {
      const Real u = std::ldexp(64 + (j & 63), (j >> 6) - 6), h = erfcInverse(atEnd ? u : 1 - u);
      const Real slope = exp(h * h);
      for (const Real& x : {h, h - Real(static_cast<double>(h)), atEnd ? -slope : slope, u}) rows.push_back(x);
    }
  table<double>("inverseErrorNodes", rows.size(), [&](int i) { return rows[i]; });
}

/// erfinv(a + d) = h + sum of P_n(h) t^n / n! (√π / 2)^n with h = erfinv(a) and t = d exp(h^2); P_1 = 1 and
/// P_n+1 = P_n' + 2 n h P_n. Every second coefficient is 0 and left out: the table of n has a polynomial in h^2, which
/// is to be multiplied by h if n is even. For n = 1 it also has what the coefficient lacks. The normal distribution has
/// all of them times √2.
void series() {
  std::puts("template <bool isNormal, int power>\ninline constexpr void* inverseErrorSeries = nullptr;");
  std::vector<Real> p = {1};
  Real factor = sqrt(Real::pi()) / 2;
  for (int n = 1; n < 8; ++n) {
    for (const bool isNormal : {false, true}) {
      const std::string name = std::string(isNormal ? "<true, " : "<false, ") + std::to_string(n) + ">";
      const auto coefficient = [&](int i) { return p[2 * i + 1 - n % 2] * factor * sqrt(Real(isNormal ? 2 : 1)); };
      std::puts("template <>");
      table<double>(("inverseErrorSeries" + name).c_str(), n == 1 ? 2 : (n + 1) / 2, [&](int i) {
        return n > 1    ? coefficient(i)
               : i == 0 ? coefficient(0)
                        : coefficient(0) - Real(static_cast<double>(coefficient(0)));
      });
    }
    std::vector<Real> next(p.size() + 1);
    for (std::size_t i = 0; i < p.size(); ++i) {
      next[i + 1] = next[i + 1] + 2 * n * p[i];
      if (i > 0) next[i - 1] = next[i - 1] + static_cast<int>(i) * p[i];
    }
    p = next;
    factor = factor * sqrt(Real::pi()) / 2 / (n + 1);
  }
}
}  // namespace

int main() {
  Real::precision = 192;
  inverseQuotients("inverseErrorRows", -53, 16);
  nodes();
  series();
}

// Tables that the library exports for numbers of 64 bits, each value as two doubles, the upper one short enough that
// products and sums with it stay exact; and 4/pi, as far as the largest of these numbers reaches.
#include <cstdint>

#include "tools/tables/real.hpp"

namespace {

struct Parts {
  Real first, second;
};
/// The nearest number of `digits` bits, and the rest.
Parts high(const Real& x, int digits, mpfr_rnd_t direction = MPFR_RNDN) {
  const Real upper = rounded(x, digits, direction);
  return {upper, x - upper};
}

template <class Formula>
void pairs(const char* name, int count, Formula parts) {
  std::printf("const double %s[%d][2] = {\n", name, count);
  for (int j = 0; j < count; ++j) {
    const Parts row = parts(j);
    std::printf("{%a, %a},\n", static_cast<double>(row.first), static_cast<double>(row.second));
  }
  std::printf("};\n");
}

double reciprocal(int j) { return static_cast<double>(rounded(1 / (1 + Real(2 * j + 1) / 512), 11)); }
Real logarithm(int j) { return -log(Real(reciprocal(j))); }

Real angle(int i) {
  if (i > 256) return Real::pi() - angle(512 - i);
  return i > 128 ? Real::pi() / 2 - angle(256 - i) : atan(Real(i) / 128);
}

}  // namespace

int main() {
  Real::precision = 16800;
  // The first word has the weights from 2^127 down to 2^64.
  std::printf("inline constexpr std::uint64_t fourOverPi[] = {0, 1, ");
  Real rest = fraction(4 / Real::pi());
  for (int word = 2; word < 264; ++word) {
    const Real shifted = rest * exp2(Real(64));
    rest = fraction(shifted);
    std::printf("%lluu, ", static_cast<unsigned long long>(static_cast<long double>(shifted - rest)));
  }
  std::printf("};\n");

  Real::precision = 256;
  for (const char* name :
       {"const float ozt_tup_core_rcp_table_256", "const double ozt_tup_core_double_rcp_table_256"}) {
    std::printf("%s[256] = {", name);
    for (int j = 0; j < 256; ++j) std::printf("%a, ", reciprocal(j));
    std::printf("};\n");
  }
  // Not a bit below 2^-48, so that multiples of ln 2 can be added.
  pairs("ozt_tup_core_logl_table_256", 256, [](int j) {
    const Real unit = exp2(Real(-48)), upper = rint(logarithm(j) / unit) * unit;
    return Parts{upper, logarithm(j) - upper};
  });
  pairs("ozt_tup_core_log_table_256", 256, [](int j) {
    const auto [upper, lower] = high(logarithm(j), 21, MPFR_RNDZ);
    return Parts{lower, upper};
  });
  pairs("ozt_tup_core_expl_table_256", 257, [](int k) { return high(exp2(Real(k - 128) / 256), 32); });
  pairs("ozt_tup_core_atanl_table_128", 513, [](int i) { return high(angle(i), 32); });
}

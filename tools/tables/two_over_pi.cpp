// The bits of 2/pi behind the binary point: in words of 32 bits, and as pairs of doubles without the leading ones.
#include <cinttypes>

#include "tools/tables/real.hpp"

Real leading(int bits) { return bits > 0 ? rounded(Real(2) / Real::pi(), bits, MPFR_RNDZ) : Real(0); }

/// The 32 bits that end with bit `last`.
std::uint32_t word(int last) { return static_cast<double>((leading(last) - leading(last - 32)) * exp2(Real(last))); }

template <class Last>
void words(const char* name, int count, Last last) {
  std::printf("alignas(64) inline constexpr std::uint32_t %s[%d] = {\n", name, count);
  for (int j = 0; j < count; ++j) std::printf("%#" PRIx32 ",\n", word(last(j)));
  std::printf("};\n");
}

int main() {
  std::puts("#include <cstdint>");
  // Windows of three words for every eighth exponent, from that of 2 up; the last words of all windows come first.
  words("twoOverPiSingle", 48, [](int i) { return 72 + 8 * (i % 16) - 32 * (i / 16); });
  // All bits that a double can need, the last ones first.
  words("twoOverPiDouble", 48, [](int i) { return 1162 - 32 * i; });

  // What follows the bits that give whole turns for |x| >= 2^(8 j + 15).
  const auto rest = [](int j) { return Real(2) / Real::pi() - leading(8 * j - 10); };
  const auto high = [=](int j) { return Real(static_cast<double>(rest(j))); };
  table<double>("twoOverPiRestHigh", 16, high);
  table<double>("twoOverPiRestLow", 16, [=](int j) { return rest(j) - high(j); });
}

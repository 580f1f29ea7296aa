// The bits of 2/pi behind the binary point, in words of 32 bits, the last ones first.
#include <cinttypes>

#include "tools/tables/real.hpp"

/// The first `bits` bits; the array is longer so that whole vectors can be read.
void words(const char* name, int bits, int count) {
  const auto leading = [](int n) { return n > 0 ? rounded(Real(2) / Real::pi(), n, MPFR_RNDZ) : Real(0); };
  std::printf("alignas(64) inline constexpr std::uint32_t %s[%d] = {\n", name, count);
  for (int j = 0; j < count; ++j) {
    const int n = bits - 32 * j;
    const Real word = (leading(n) - leading(n - 32)) * exp2(Real(n));
    std::printf("%#" PRIx32 ",\n", static_cast<std::uint32_t>(static_cast<double>(word)));
  }
  std::printf("};\n");
}

int main() {
  words("twoOverPiSingle", 199, 16);
  words("twoOverPiDouble", 1162, 48);
}

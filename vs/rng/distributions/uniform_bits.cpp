// Integers as a generator makes them, and words of uniform bits from the generators that have them.
#include "vs/rng/distributions/distribution.hpp"

namespace rng {
namespace {

// n has 64 bits because the 64-bit results ask for two words each, up to 2^32 - 2. The table row
// selects how output becomes words; for a row not listed, r stays untouched.
int words(Stream* stream, std::int64_t n, std::uint32_t* r) {
  int row, member;
  const auto output = __gakGetBrngBaseOffset(static_cast<int>(stream->generator), &row, &member)[row].output_integer;
  switch (row) {
    case id::RowMT19937:
    case id::RowMT2203:
    case id::RowSFMT19937:
    case id::RowTRNG:
    case id::RowARS5:
    case id::RowPHILOX4X32X10:
      return inBlocks(1 << 30, n, r, [=](std::uint32_t* r, int m) { return output(stream, m, r); });
    case id::RowMCG59: {
      // MCG59 writes 64 bits for each number, so they pass through x. Shifting by 27 keeps the
      // upper 32 of the 59 bits, 27 to 58.
      constexpr int block = 2048, lowerBits = 59 - 32;
      return inBlocks(block, n, r, [=](std::uint32_t* r, int m) {
        alignas(64) std::uint64_t x[block];
        const int status = output(stream, m, reinterpret_cast<std::uint32_t*>(x));
        if (status >= 0)
          for (int i = 0; i < m; ++i) r[i] = static_cast<std::uint32_t>(x[i] >> lowerBits);
        return status;
      });
    }
    default:
      return RngStatusBitsNotSupported;
  }
}

}  // namespace
}  // namespace rng

// How much room r needs depends on the generator: MCG59 takes 64 bits a number.
OZT_EXPORT int _gakiRngUniformBits(int, Stream* stream, int n, void* r) {
  return rng::propertiesOf(*stream).output_integer(stream, n, static_cast<std::uint32_t*>(r));
}

OZT_EXPORT int _gakiRngUniformBits32(int, Stream* stream, int n, std::uint32_t* r) { return rng::words(stream, n, r); }

// Two successive words make a result, the first being its lower half on x86.
OZT_EXPORT int _gakiRngUniformBits64(int, Stream* stream, int n, std::uint64_t* r) {
  return rng::words(stream, 2 * std::int64_t{n}, reinterpret_cast<std::uint32_t*>(r));
}

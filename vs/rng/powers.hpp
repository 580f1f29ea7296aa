#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "platform/export.hpp"

/// How congruential generators jump: by powers of their multiplier, or of the step of a recurrence of three terms.

/// base^exponent mod m.
OZT_EXPORT std::uint32_t __gakiPowMod(std::uint32_t base, std::uint64_t exponent, std::uint32_t m);
OZT_EXPORT std::uint32_t __gakiPowMod2P31M1(std::uint32_t base, std::uint64_t exponent);  // m = 2^31 - 1
OZT_EXPORT std::uint64_t __gakiPowMod2P59(std::uint64_t base, std::uint64_t exponent);    // m = 2^59

// x holds three successive terms, the oldest first, of
//     x[n] = c[0] x[n-1] + c[1] x[n-2] + c[2] x[n-3] mod m.
// These replace them by the terms `count` places further on. A long count has n words, the lowest first.
OZT_EXPORT void __gakiVect3PowMod(std::uint32_t* x, const std::uint32_t* c, std::uint32_t m, std::uint64_t count);
OZT_EXPORT int __gakiVect3PowArrayMod(std::uint32_t* x, const std::uint32_t* c, std::uint32_t m, int n,
                                      const std::uint64_t* count);

// The same for the two recurrences of MRG32K3A and counts below 2^193, by one half each of a table of the matrices of
// 2^0, 2^1, ... 2^192 steps.
inline constexpr int mrg32k3aJumps = 193, mrg32k3aJumpWords = 9 * mrg32k3aJumps;
OZT_EXPORT const std::array<std::uint32_t, 2 * mrg32k3aJumpWords> _gak_mrg32k3a_skipahead_table;
OZT_EXPORT void __gakiVect3PowArrayMod_M1(std::uint32_t* x, int n, const std::uint64_t* count,
                                          const std::uint32_t* table);
OZT_EXPORT void __gakiVect3PowArrayMod_M2(std::uint32_t* x, int n, const std::uint64_t* count,
                                          const std::uint32_t* table);

namespace rng {

struct Recurrence {
  std::uint32_t m, c[3];

  /// Takes three successive terms to the three that begin one place further on.
  constexpr std::array<std::uint32_t, 9> step() const { return {0, 1, 0, 0, 0, 1, c[2], c[1], c[0]}; }
};
/// MRG32K3A's. Their last coefficients are negative ones.
inline constexpr Recurrence mrg32k3a[2] = {{4294967087, {0, 1403580, 4294967087 - 810728}},
                                           {4294944443, {527612, 0, 4294944443 - 1370589}}};

/// a b mod m, where a has three rows and columns and b three rows. Both lie row by row.
template <std::size_t size>
constexpr std::array<std::uint32_t, size> product(const std::uint32_t* a, const std::array<std::uint32_t, size>& b,
                                                  std::uint64_t m) {
  constexpr int columns = size / 3;
  std::array<std::uint32_t, size> r{};
  for (int i = 0; i < 3; ++i)
    for (int j = 0; j < columns; ++j)
      for (int k = 0; k < 3; ++k)
        r[columns * i + j] = (r[columns * i + j] + std::uint64_t{a[3 * i + k]} * b[columns * k + j]) % m;
  return r;
}

}  // namespace rng

/*
 * Raises numbers and 3 by 3 matrices to large powers by repeated squaring, so the work grows with
 * the number of bits in the exponent and not with its value. The scalar functions share one loop.
 * The vector functions share another, which applies the matrix of 2^k steps for each bit k set in
 * the count; the matrices are squared along the way or read from a table built at compile time.
 */
#include "vs/rng/powers.hpp"

#include <algorithm>
#include <bit>
#include <functional>

namespace {

// Reads the exponent from its lowest bit while base runs through its squares: for 5, binary 101,
// result takes base and base^4 and passes over base^2. An exponent of 0 gives 1.
template <class T, class Times>
T power(T base, std::uint64_t exponent, Times times) {
  T result = 1;
  for (; exponent != 0; exponent >>= 1, base = times(base, base))
    if (exponent & 1) result = times(result, base);
  return result;
}

// Both factors fit in 32 bits, so their product is exact in 64 before it is reduced.
std::uint32_t powerMod(std::uint32_t base, std::uint64_t exponent, std::uint32_t m) {
  return power(base, exponent, [m](std::uint64_t a, std::uint64_t b) { return static_cast<std::uint32_t>(a * b % m); });
}

using Terms = std::array<std::uint32_t, 3>;

// matrix(k) belongs to 2^k steps. It is asked for every k in order, up to the count's highest bit.
template <class Matrix>
void advance(std::uint32_t* x, std::uint32_t m, int n, const std::uint64_t* count, Matrix matrix) {
  while (n > 0 && count[n - 1] == 0) --n;
  // A count of zero leaves x as it is, not even reduced mod m.
  if (n <= 0) return;
  Terms terms = {x[0], x[1], x[2]};
  for (std::int64_t k = 0; k < 64LL * n - std::countl_zero(count[n - 1]); ++k) {
    // Asked for even where the bit is clear: __gakiVect3PowArrayMod() squares its matrix on each
    // call and must not miss one.
    const std::uint32_t* jump = matrix(k);
    if (count[k / 64] >> k % 64 & 1) terms = rng::product(jump, terms, m);
  }
  std::copy(terms.begin(), terms.end(), x);
}

template <int component>
void advanceByTable(std::uint32_t* x, int n, const std::uint64_t* count, const std::uint32_t* table) {
  advance(x, rng::mrg32k3a[component].m, n, count, [table](std::int64_t k) { return table + 9 * k; });
}

}  // namespace

OZT_EXPORT std::uint32_t __gakiPowMod(std::uint32_t base, std::uint64_t exponent, std::uint32_t m) {
  return powerMod(base, exponent, m);
}

OZT_EXPORT std::uint32_t __gakiPowMod2P31M1(std::uint32_t base, std::uint64_t exponent) {
  return powerMod(base, exponent, 0x7FFFFFFF);
}

OZT_EXPORT std::uint64_t __gakiPowMod2P59(std::uint64_t base, std::uint64_t exponent) {
  // Products wrap at 2^64, a multiple of 2^59, so one reduction at the end is enough.
  return power(base, exponent, std::multiplies<>()) % (std::uint64_t{1} << 59);
}

OZT_EXPORT void __gakiVect3PowMod(std::uint32_t* x, const std::uint32_t* c, std::uint32_t m, std::uint64_t count) {
  __gakiVect3PowArrayMod(x, c, m, 1, &count);
}

OZT_EXPORT int __gakiVect3PowArrayMod(std::uint32_t* x, const std::uint32_t* c, std::uint32_t m, int n,
                                      const std::uint64_t* count) {
  auto jump = rng::Recurrence{m, {c[0], c[1], c[2]}}.step();
  advance(x, m, n, count, [&jump, m](std::int64_t k) {
    if (k > 0) jump = rng::product(jump.data(), jump, m);
    return jump.data();
  });
  return 0;
}

// The second recurrence's matrices start at word 9 * 193 = 1737, and __gakiVect3PowArrayMod_M2()
// needs that half.
constinit const std::array<std::uint32_t, 2 * mrg32k3aJumpWords> _gak_mrg32k3a_skipahead_table = [] {
  std::array<std::uint32_t, 2 * mrg32k3aJumpWords> table{};
  auto next = table.begin();
  for (const rng::Recurrence& recurrence : rng::mrg32k3a) {
    auto jump = recurrence.step();
    for (int k = 0; k < mrg32k3aJumps; ++k, jump = rng::product(jump.data(), jump, recurrence.m))
      next = std::copy(jump.begin(), jump.end(), next);
  }
  return table;
}();

OZT_EXPORT void __gakiVect3PowArrayMod_M1(std::uint32_t* x, int n, const std::uint64_t* count,
                                          const std::uint32_t* table) {
  advanceByTable<0>(x, n, count, table);
}

OZT_EXPORT void __gakiVect3PowArrayMod_M2(std::uint32_t* x, int n, const std::uint64_t* count,
                                          const std::uint32_t* table) {
  advanceByTable<1>(x, n, count, table);
}

// Niederreiter's sequence in base 2: every dimension has an irreducible polynomial over GF(2), and its direction
// numbers are the columns of a matrix whose rows follow from that polynomial's powers (Bratley, Fox and Niederreiter,
// Algorithm 738: Programs to generate Niederreiter's low-discrepancy sequences).
#include <bit>

#include "vs/rng/generators/quasi_random.hpp"

namespace rng {
namespace {

constexpr std::uint32_t dimensions = 318;

// Terms from x^32 on are lost.
constexpr std::uint32_t product(std::uint32_t p, std::uint32_t q) {
  std::uint32_t sum = 0;
  for (; q != 0; q >>= 1, p <<= 1) sum ^= q & 1 ? p : 0;
  return sum;
}

// The smallest irreducible polynomials, by a sieve.
constexpr std::array<std::uint32_t, dimensions> polynomials = [] {
  constexpr std::uint32_t end = 0xBE8;
  std::array<bool, end> reducible{};
  std::array<std::uint32_t, dimensions> found{};
  int count = 0;
  for (std::uint32_t p = 2; p < end; ++p) {
    if (reducible[p]) continue;
    found[count++] = p;
    for (std::uint32_t q = p; degree(p) + degree(q) <= degree(end); ++q)
      if (const std::uint32_t multiple = product(p, q); multiple < end) reducible[multiple] = true;
  }
  return found;
}();

// Row j of the matrix comes from the power p^(j / e + 1) of the polynomial, where e is its degree: from a bit sequence
// that satisfies the recurrence with that power's coefficients, the rows j, j + 1, ... start one bit later each.
Directions directions(std::uint32_t p) {
  const int e = degree(p);
  Directions v{};
  std::uint32_t power = 1;
  std::uint64_t sequence = 0;
  for (int j = 0; j < 32; ++j) {
    const int shift = j % e;
    if (shift == 0) {
      power = product(power, p);
      const int order = j + e;
      sequence = (std::uint64_t{1} << order) - (std::uint64_t{1} << j);
      const std::uint64_t coefficients = order < 32 ? power - (1u << order) : power;
      for (int i = order; i < e + 31; ++i)
        sequence |= std::uint64_t{std::popcount(coefficients & (sequence >> (i - order))) % 2u} << i;
    }
    for (int c = 0; c < 32; ++c) v[c] |= (sequence >> (shift + c) & 1) << (31 - j);
  }
  return v;
}

struct Niederreiter : QuasiRandom<Niederreiter, dimensions, 320> {
  static Directions builtInDirections(std::uint64_t j) { return directions(polynomials[j]); }

  // Large tables lie in one chunk with the current point. It has no room for a second copy by bits.
  template <class DirectionsOf>
  int startWith(std::uint64_t d, const DirectionsOf& directionsOf) {
    if (d <= dimensions) return start(d, directionsOf);
    std::uint32_t* const table = addTable(ChunkNiederreiterTable, d, false);
    if (table == nullptr) return RngStatusNoMemory;
    return start(d, directionsOf, {table, 32, nullptr, 0, table + 32 * d});
  }

  std::optional<int> startWithPolynomials(std::uint32_t kind, std::uint64_t d, std::span<const std::uint32_t> table) {
    if (kind != 1 || table.size() < d) return {};
    if (std::any_of(table.begin(), table.begin() + d, [](std::uint32_t p) { return p < 2; })) return StatusBadArgument;
    return startWith(d, [=](std::uint64_t j) { return directions(table[j]); });
  }

  void findTables(DigitalSequence& sequence) const {
    if (void* chunk = __gakSearchChunk(this, ChunkNiederreiterTable)) {
      std::uint32_t* const table = static_cast<std::uint32_t*>(chunk);
      sequence = {dimension, pointIndex, table + std::uint64_t{32} * dimension, table, 32, 1};
    }
  }
};

}  // namespace

EXPORT_GENERATOR(Niederr, Niederreiter)

}  // namespace rng

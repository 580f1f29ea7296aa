// Sobol's sequence: the direction numbers of a dimension follow from a primitive polynomial over GF(2) and a few
// initial values (Bratley and Fox, Algorithm 659: Implementing Sobol's quasirandom sequence generator).
#include "vs/rng/generators/quasi_random.hpp"

namespace rng {
namespace {

// Of dimensions 2 to 40. Bit k of a polynomial is the coefficient of x^k.
struct Dimension {
  std::uint32_t polynomial, initial[8];
};
constexpr Dimension dimensions[] = {
    {0x3, {1}},
    {0x7, {1, 1}},
    {0xB, {1, 3, 7}},
    {0xD, {1, 1, 5}},
    {0x13, {1, 3, 1, 1}},
    {0x19, {1, 1, 3, 7}},
    {0x25, {1, 3, 3, 9, 9}},
    {0x3B, {1, 3, 7, 13, 3}},
    {0x2F, {1, 1, 5, 11, 27}},
    {0x3D, {1, 3, 5, 1, 15}},
    {0x37, {1, 1, 7, 3, 29}},
    {0x29, {1, 3, 7, 7, 21}},
    {0x43, {1, 1, 1, 9, 23, 37}},
    {0x61, {1, 3, 3, 5, 19, 33}},
    {0x5B, {1, 1, 3, 13, 11, 7}},
    {0x6D, {1, 1, 7, 13, 25, 5}},
    {0x67, {1, 3, 5, 11, 7, 11}},
    {0x73, {1, 1, 1, 3, 13, 39}},
    {0x83, {1, 3, 1, 15, 17, 63, 13}},
    {0xC1, {1, 1, 5, 5, 1, 27, 33}},
    {0x89, {1, 3, 3, 3, 25, 17, 115}},
    {0x91, {1, 1, 3, 15, 29, 15, 41}},
    {0x8F, {1, 3, 1, 7, 3, 23, 79}},
    {0xF1, {1, 3, 7, 9, 31, 29, 17}},
    {0x9D, {1, 1, 5, 13, 11, 3, 29}},
    {0xB9, {1, 3, 1, 9, 5, 21, 119}},
    {0xA7, {1, 1, 3, 1, 23, 13, 75}},
    {0xE5, {1, 3, 3, 11, 27, 31, 73}},
    {0xAB, {1, 1, 7, 7, 19, 25, 105}},
    {0xD5, {1, 3, 5, 5, 21, 9, 7}},
    {0xBF, {1, 1, 1, 15, 5, 49, 59}},
    {0xFD, {1, 1, 1, 1, 1, 33, 65}},
    {0xCB, {1, 3, 5, 15, 17, 19, 21}},
    {0xD3, {1, 1, 7, 11, 13, 29, 3}},
    {0xEF, {1, 3, 7, 5, 7, 11, 113}},
    {0xF7, {1, 1, 5, 3, 15, 19, 61}},
    {0x11D, {1, 3, 1, 1, 9, 27, 89, 7}},
    {0x171, {1, 1, 3, 7, 31, 15, 45, 23}},
    {0x12B, {1, 3, 3, 9, 9, 25, 107, 39}},
};

// Direction number i is the fraction m[i] / 2^(i + 1), where m[i] is odd.
Directions fractions(Directions m) {
  for (int i = 0; i < 32; ++i) m[i] <<= 31 - i;
  return m;
}

Directions directions(std::uint32_t polynomial, const std::uint32_t* initial) {
  const int s = degree(polynomial);
  Directions m;
  std::copy_n(initial, s, m.begin());
  for (int i = s; i < 32; ++i) {
    m[i] = m[i - s];
    for (int k = 0; k < s; ++k)
      if (polynomial >> k & 1) m[i] ^= m[i - s + k] << (s - k);
  }
  return fractions(m);
}

// What a caller's tables consist of: a polynomial for each dimension, initial values for each dimension, or both. The
// rest is built in. The first dimension may be left out; larger tables go to chunks.
constexpr struct Kind {
  std::uint32_t number;
  bool polynomials, initialValues, firstDimension, inState;
} kinds[] = {
    {1, true, false, false, true},
    {2, false, true, false, true},
    {3, true, true, false, false},
    {11, true, true, true, false},
};

struct Sobol : QuasiRandom<Sobol, 40, 48> {
  static Directions builtInDirections(std::uint64_t j) {
    if (j > 0) return directions(dimensions[j - 1].polynomial, dimensions[j - 1].initial);
    Directions ones;
    ones.fill(1);
    return fractions(ones);
  }

  template <class DirectionsOf>
  int startWith(std::uint64_t d, const DirectionsOf& directionsOf) {
    // Direction numbers never change, so copies of the stream share them.
    std::uint32_t *const table = addTable(ChunkSobolTable, d, true), *const point = addTable(ChunkSobolPoint, d, false);
    if (table == nullptr || point == nullptr) return RngStatusNoMemory;
    return start(d, directionsOf, {table, 32, table + 32 * d, wordsPerPlane(d), point});
  }

  // The polynomials come first, then the initial values: their number for each dimension, and so many of each.
  std::optional<int> startWithPolynomials(std::uint32_t number, std::uint64_t d, std::span<const std::uint32_t> table) {
    const Kind* kind = std::find_if(std::begin(kinds), std::end(kinds), [=](Kind k) { return k.number == number; });
    if (kind == std::end(kinds) || (kind->inState && d > std::size(dimensions) + 1)) return {};
    const std::uint64_t first = kind->firstDimension ? 0 : 1, given = d - first;
    const std::uint64_t initialAt = kind->polynomials ? given : 0;
    std::uint64_t stride = std::size(dimensions[0].initial);
    if (kind->initialValues && table.size() > initialAt) stride = table[initialAt];
    if (table.size() < initialAt + (kind->initialValues ? 1 + stride * given : 0)) return {};

    const auto polynomial = [&](std::uint64_t j) {
      return kind->polynomials ? table[j - first] : dimensions[j - 1].polynomial;
    };
    const auto directionsOf = [&](std::uint64_t j) {
      if (j < first) return builtInDirections(j);
      return directions(polynomial(j),
                        kind->initialValues ? &table[initialAt + 1 + stride * (j - first)] : dimensions[j - 1].initial);
    };
    // A polynomial needs as many initial values as its degree says.
    for (std::uint64_t j = first; j < d; ++j)
      if (polynomial(j) < 2 || static_cast<std::uint64_t>(degree(polynomial(j))) > stride) return StatusBadArgument;
    return kind->inState ? start(d, directionsOf) : startWith(d, directionsOf);
  }

  static std::uint64_t wordsPerPlane(std::uint64_t d) { return 16 * (d / 16 + 1); }

  void findTables(DigitalSequence& sequence) const {
    const std::uint32_t* table = static_cast<const std::uint32_t*>(__gakSearchChunk(this, ChunkSobolTable));
    std::uint32_t* point = static_cast<std::uint32_t*>(__gakSearchChunk(this, ChunkSobolPoint));
    if (table == nullptr || point == nullptr) return;
    sequence.point = point;
    sequence.directions = table + std::uint64_t{32} * dimension;
    sequence.bitStep = wordsPerPlane(dimension);
  }
};

}  // namespace

EXPORT_GENERATOR(Sobol, Sobol)

}  // namespace rng

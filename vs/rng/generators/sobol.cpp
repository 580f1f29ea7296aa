// Sobol's sequence: the direction numbers of a dimension follow from a primitive polynomial over GF(2) and a few
// initial values (Bratley and Fox, Algorithm 659: Implementing Sobol's quasirandom sequence generator).
#include <bit>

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

constexpr int degree(std::uint32_t polynomial) { return std::bit_width(polynomial) - 1; }

// The first dimension.
Directions halves() {
  Directions v;
  for (int c = 0; c < 32; ++c) v[c] = 0x80000000 >> c;
  return v;
}

// m_i is an odd number below 2^i, and V[i] the fraction m_i / 2^i, counting from m_1 and V[1].
Directions directions(std::uint32_t polynomial, const std::uint32_t* initial) {
  const int s = degree(polynomial);
  Directions m;
  std::copy_n(initial, s, m.begin());
  for (int i = s; i < 32; ++i) {
    m[i] = m[i - s];
    for (int k = 0; k < s; ++k)
      if (polynomial >> k & 1) m[i] ^= m[i - s + k] << (s - k);
  }
  for (int i = 0; i < 32; ++i) m[i] <<= 31 - i;
  return m;
}

// Tables in a caller's seed words. Behind the number of dimensions D, a 1 and the kind of tables come a polynomial for
// each dimension from 2 or 1 on, a stride r and r words with the initial values of each of these dimensions, or what
// the kind has of them; or 32 direction numbers for every dimension.
class CallersTables {
  enum Kind { Polynomials = 1, InitialValues = 2, Both = 3, DirectionNumbers = 4, BothFromFirst = 11 };

  std::span<const std::uint32_t> words;
  std::uint32_t kind = words[2];
  std::uint64_t first = kind == BothFromFirst || kind == DirectionNumbers ? 0 : 1, described = dimension() - first;
  bool polynomials = kind == Polynomials || kind == Both || kind == BothFromFirst;
  bool initialValues = kind == InitialValues || kind == Both || kind == BothFromFirst;
  std::uint64_t strideAt = polynomials ? 3 + described : 3;
  std::uint64_t stride = initialValues && strideAt < words.size() ? words[strideAt] : 0;

  std::uint32_t polynomial(std::uint64_t j) const {
    return polynomials ? words[3 + j - first] : dimensions[j - 1].polynomial;
  }

 public:
  explicit CallersTables(std::span<const std::uint32_t> seeds) : words(seeds) {}
  static bool announcedBy(std::span<const std::uint32_t> seeds) {
    return seeds.size() >= 4 && static_cast<std::int32_t>(seeds[0]) > 0 && seeds[1] == 1;
  }

  std::uint32_t dimension() const { return words[0]; }
  bool fitIntoState() const { return kind == Polynomials || kind == InitialValues; }
  bool complete() const {
    if (kind == DirectionNumbers) return words.size() >= 3 + 32 * described;
    return (polynomials || initialValues) && (!fitIntoState() || dimension() <= std::size(dimensions) + 1) &&
           words.size() >= (initialValues ? strideAt + 1 + stride * described : strideAt);
  }
  // Every polynomial needs as many initial values as its degree says.
  bool valid() const {
    if (kind == DirectionNumbers) return true;
    for (std::uint64_t j = first; j < dimension(); ++j) {
      const int s = degree(polynomial(j));
      if (s < 1 || static_cast<std::uint64_t>(s) > (initialValues ? stride : std::size(Dimension{}.initial)))
        return false;
    }
    return true;
  }
  Directions operator()(std::uint64_t j) const {
    if (j < first) return halves();
    if (kind == DirectionNumbers) {
      Directions v;
      std::copy_n(&words[3 + 32 * j], 32, v.begin());
      return v;
    }
    return directions(polynomial(j),
                      initialValues ? &words[strideAt + 1 + stride * (j - first)] : dimensions[j - 1].initial);
  }
};

struct Sobol : QuasiRandom<Sobol, 40, 48> {
  int seed(std::span<const std::uint32_t> seeds) {
    if (CallersTables::announcedBy(seeds)) {
      const CallersTables tables(seeds);
      if (tables.complete()) {
        if (!tables.valid()) return StatusBadArgument;
        return tables.fitIntoState() ? start(tables.dimension(), tables) : startInChunks(tables);
      }
    }
    return start(builtInDimension(seeds), [](std::uint32_t j) {
      return j == 0 ? halves() : directions(dimensions[j - 1].polynomial, dimensions[j - 1].initial);
    });
  }

  int startInChunks(const CallersTables& tables) {
    const std::uint64_t d = tables.dimension();
    // Directions never change, so copies of the stream share them.
    std::uint32_t *const table = addTable(ChunkSobolTable, d, true), *const point = addTable(ChunkSobolPoint, d, false);
    if (table == nullptr || point == nullptr) return RngStatusNoMemory;
    writeTables(d, tables, {table, 32, table + 32 * d, planeWords(d), point});
    return start(d);
  }

  static std::uint64_t planeWords(std::uint64_t dimension) { return 16 * (dimension / 16 + 1); }

  void findTables(DigitalSequence& sequence) const {
    const std::uint32_t* table = static_cast<const std::uint32_t*>(__gakSearchChunk(this, ChunkSobolTable));
    std::uint32_t* point = static_cast<std::uint32_t*>(__gakSearchChunk(this, ChunkSobolPoint));
    if (table == nullptr || point == nullptr) return;
    sequence.point = point;
    sequence.directions = table + std::uint64_t{32} * dimension;
    sequence.bitStep = planeWords(dimension);
  }
};

}  // namespace

EXPORT_GENERATOR(Sobol, Sobol)

}  // namespace rng

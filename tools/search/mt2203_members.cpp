// Searches the members of the set MT2203 and prints their constants, as vs/rng/generators/mt2203_members.inc has them.
// Arguments: the first member and the one after the last. A member takes some seconds.
//
// A member's matrix row is the first random one whose characteristic polynomial is irreducible: 2^2203 - 1 is a prime,
// so the period is full then. The row's lower half numbers the member, which keeps the rows apart.
//
// Its tempering masks are good when the numbers fill many dimensions evenly. With k(v) the dimension to which their v
// upper bits do, and 2203 / v the most that there can be, the sum of the differences for v = 1 to 32 is the defect.
#include <algorithm>
#include <array>
#include <bit>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <random>
#include <vector>

#include "vs/rng/generators/twister_polynomial.hpp"

namespace {

constexpr int N = 69, M = 34, lowerBits = 5, degree = 32 * N - lowerBits;
using Polynomial = std::bitset<degree + 1>;

// Residues modulo a polynomial of the full degree.
class Field {
 public:
  explicit Field(const Polynomial& modulus) : modulus(modulus) {
    Polynomial power(1);
    for (Polynomial& even : evenPowers) {
      even = power;
      power = timesX(timesX(power));
    }
  }
  Polynomial square(const Polynomial& a) const {
    Polynomial result;
    for (int i = 0; i < degree; ++i)
      if (a[i]) result ^= evenPowers[i];
    return result;
  }
  Polynomial product(Polynomial a, const Polynomial& b) const {
    Polynomial result;
    for (int i = 0; i < degree; ++i, a = timesX(a))
      if (b[i]) result ^= a;
    return result;
  }

 private:
  Polynomial timesX(Polynomial a) const {
    a <<= 1;
    return a[degree] ? a ^ modulus : a;
  }

  Polynomial modulus, evenPowers[degree];  // x^0, x^2, x^4, ...
};

bool areCoprime(Polynomial a, Polynomial b) {
  const auto degreeOf = [](const Polynomial& p, int from) {
    while (from >= 0 && !p[from]) --from;
    return from;
  };
  int m = degreeOf(a, degree), n = degreeOf(b, degree);
  while (n >= 0) {
    for (; m >= n; m = degreeOf(a, m)) a ^= b << (m - n);
    std::swap(a, b);
    std::swap(m, n);
  }
  return m == 0;
}

// x^(2^k) - x is the product of all irreducible polynomials whose degrees divide k; 2203 is a prime.
bool isIrreducible(const Polynomial& p) {
  const auto field = std::make_unique<Field>(p);
  const Polynomial x(2);
  Polynomial power = x, smallFactors(1);
  for (int k = 1; k <= degree; ++k) {
    power = field->square(power);
    // Most polynomials have a factor of a degree up to 12, and each of these divides one of 7 to 12.
    if (k >= 7 && k <= 12) smallFactors = field->product(smallFactors, power ^ x);
    if (k == 12 && !areCoprime(p, smallFactors)) return false;
  }
  return power == x;
}

struct Masks {
  std::uint32_t mask7, mask15;
};

// These members are older than the search, and their streams are to stay the same.
constexpr struct {
  int number;
  std::uint32_t row;
  Masks masks;
} given[] = {
    {0, 0xAF81055F, {0xDD7EEF80, 0xEFD78000}},    {1, 0x832604E1, {0x66AD7F80, 0xEBD58000}},
    {2, 0x92F70739, {0x656D7780, 0xEFC50000}},    {5, 0x8C920424, {0x66AD7F80, 0xEFD68424}},
    {6022, 0x8A8C1D4A, {0x65757780, 0xEFE18000}}, {6023, 0xE8761D4B, {0x72967680, 0xEFEB0000}},
};

// An element of the lattice below: the series of the upper bits of a generator's outputs. `next` is the first output
// that isn't zero, `passed` counts the outputs up to it, the state gives those that follow.
struct Vector {
  std::array<std::uint32_t, N> state{};
  std::uint32_t next = 0;
  int passed = 0;
};

class Twister {
 public:
  Twister(std::uint32_t row, Masks masks) : row(row), masks(masks) {}

  // k(v), from a reduced basis of the lattice that the unit vectors and the generator span over the polynomials
  // (Harase, Matsumoto and Saito, Fast lattice reduction for F2-linear pseudorandom number generators).
  int dimension(int v) const {
    std::array<Vector, 32> basis;
    for (int i = 0; i < v; ++i) basis[i].next = 1u << i;
    Vector rest;
    rest.state[N - 1] = 1;
    while (advance(rest, v)) {
      while (rest.next != 0) {
        Vector& other = basis[std::countr_zero(rest.next)];
        if (rest.passed > other.passed) std::swap(rest, other);
        for (int i = 0; i < N; ++i) rest.state[i] ^= other.state[i];
        rest.next ^= other.next;
      }
    }
    int least = degree;
    for (int i = 0; i < v; ++i) least = std::min(least, basis[i].passed);
    return least;
  }

 private:
  // To the next output whose upper v bits aren't all zero, if there is one.
  bool advance(Vector& a, int v) const {
    auto& x = a.state;
    do {
      if (x[0] >> lowerBits == 0 && std::all_of(x.begin() + 1, x.end(), [](auto word) { return word == 0; }))
        return false;
      constexpr std::uint32_t lower = (1 << lowerBits) - 1;
      const std::uint32_t y = (x[0] & ~lower) | (x[1] & lower), newest = x[M] ^ y >> 1 ^ (y & 1 ? row : 0);
      std::copy(x.begin() + 1, x.end(), x.begin());
      x[N - 1] = newest;
      a.next = temper(newest) >> (32 - v);
      ++a.passed;
    } while (a.next == 0);
    return true;
  }

  std::uint32_t temper(std::uint32_t y) const {
    y ^= y >> 12;
    y ^= y << 7 & masks.mask7;
    y ^= y << 15 & masks.mask15;
    return y ^ y >> 18;
  }

  std::uint32_t row;
  Masks masks;
};

struct Candidate {
  Masks masks;
  int defect;
};

// The v-th upper bit of a number depends on up to three bits of the masks that those above it don't depend on. So the
// masks are built from above, going on with the best ones each time.
Candidate bestMasks(std::uint32_t row, std::size_t kept) {
  std::vector<Candidate> candidates(1);
  for (int v = 1; v <= 32; ++v) {
    const auto tryBit = [&](std::uint32_t bit7, std::uint32_t bit15) {
      for (std::size_t i = 0, n = candidates.size(); i < n; ++i) {
        const auto [masks, defect] = candidates[i];
        candidates.push_back({{masks.mask7 | bit7, masks.mask15 | bit15}, defect});
      }
    };
    const std::uint32_t top = std::uint32_t{1} << (32 - v);
    if (v <= 15) tryBit(top, 0);
    if (v <= 17) tryBit(0, top);
    if (v <= 10) tryBit(top >> 15, 0);
    for (Candidate& c : candidates) c.defect += degree / v - Twister(row, c.masks).dimension(v);
    std::stable_sort(candidates.begin(), candidates.end(), [](auto& a, auto& b) { return a.defect < b.defect; });
    candidates.resize(std::min(candidates.size(), kept));
  }
  return candidates[0];
}

Masks goodMasks(std::uint32_t row) {
  constexpr int good = 800;
  for (std::size_t kept = 16;; kept *= 4)
    if (const auto [masks, defect] = bestMasks(row, kept); defect <= good) return masks;
}

std::uint32_t firstRow(int number) {
  std::mt19937 random(number * 7919 + 1);
  for (;;) {
    const std::uint32_t row = 0x80000000 | (random() & 0xFFFF0000) | (number + 1476);
    if (isIrreducible(rng::twisterPolynomial<N, M, lowerBits>(row))) return row;
  }
}

}  // namespace

int main(int argc, char** argv) {
  if (argc != 3) return 1;
  for (int number = std::atoi(argv[1]); number < std::atoi(argv[2]); ++number) {
    const auto* known = std::find_if(std::begin(given), std::end(given), [=](auto& m) { return m.number == number; });
    const std::uint32_t row = known != std::end(given) ? known->row : firstRow(number);
    const Masks masks = known != std::end(given) ? known->masks : goodMasks(row);
    std::printf("{0x%08X, 0x%08X, 0x%08X},\n", row, masks.mask7, masks.mask15);
  }
}

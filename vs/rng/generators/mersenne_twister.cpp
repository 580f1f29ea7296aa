// The Mersenne twister MT19937 and the set MT2203, whose members differ in their matrix and in their tempering
// (Matsumoto and Nishimura, Mersenne Twister and Dynamic Creation of Pseudorandom Number Generators).
//
// A word follows from the upper bits of the word N places back, the lower bits of its successor and the word M places
// after it. A delivered word is tempered: a fixed linear map mixes its bits.
#include "vs/rng/generator.hpp"
#include "vs/rng/generators/twister_polynomial.hpp"
#include "vs/rng/generators/window.hpp"

namespace rng {
namespace {

/// The multiplication by the twist matrix is a shift and, after an odd word, the addition of its last row. Tempering
/// has a mask after each of its left shifts.
struct Member {
  std::uint32_t row, mask7, mask15;
};

struct MT19937 {
  static constexpr int size = 624, middle = 397, lowerBits = 31, temperingShift = 11;
  static constexpr Member member = {0x9908B0DF, 0x9D2C5680, 0xEFC60000};
  std::uint32_t reserved;

  void choose(int) {}
};

struct MT2203 {
  static constexpr int size = 69, middle = 34, lowerBits = 5, temperingShift = 12;
  Member member;
  std::uint32_t reserved;

  void choose(int number) {
    static constexpr Member members[] = {
#include "vs/rng/generators/mt2203_members.inc"
    };
    member = members[number];
  }
};

template <class Shape>
struct MersenneTwister : Stream {
  static constexpr int N = Shape::size, M = Shape::middle, width = 1;
  static constexpr std::uint32_t lower = (1u << Shape::lowerBits) - 1;

  Window<N> window;
  Shape shape;

  template <class T>
  using Number = FromLowerBound<T>;

  void extend(std::uint32_t* x, int n) const {
    const std::uint32_t row = shape.member.row;
    for (int j = 0; j < n; ++j) {
      const std::uint32_t y = (x[j] & ~lower) | (x[j + 1] & lower);
      x[j + N] = x[j + M] ^ y >> 1 ^ (y & 1 ? row : 0);
    }
  }

  void temper(std::uint32_t* r, int n) const {
    const Member member = shape.member;
    for (int i = 0; i < n; ++i) {
      std::uint32_t y = r[i];
      y ^= y >> Shape::temperingShift;
      y ^= y << 7 & member.mask7;
      y ^= y << 15 & member.mask15;
      r[i] = y ^ y >> 18;
    }
  }

  int seed(std::span<const std::uint32_t> seeds) {
    static constexpr std::uint32_t one[] = {1};
    const std::span<const std::uint32_t> key = seeds.empty() ? one : seeds;
    std::uint32_t* w = window.word;
    const auto mixed = [w](int i) { return w[i - 1] ^ w[i - 1] >> 30; };
    w[0] = 19650218;
    for (int i = 1; i < N; ++i) w[i] = 1812433253 * mixed(i) + i;

    int i = 1;
    const auto advance = [&] {
      if (++i < N) return;
      w[0] = w[N - 1];
      i = 1;
    };
    std::size_t j = 0;
    for (std::size_t count = std::max<std::size_t>(N, key.size()); count > 0; --count, advance()) {
      w[i] = (w[i] ^ mixed(i) * 1664525) + key[j] + static_cast<std::uint32_t>(j);
      if (++j == key.size()) j = 0;
    }
    for (int count = N - 1; count > 0; --count, advance()) w[i] = (w[i] ^ mixed(i) * 1566083941) - i;
    w[0] = 0x80000000;  // not all of the state may be zero
    window.read = N;
    shape.choose(memberOf(*this));
    return RngStatusOk;
  }

  int restore(bool) { return window.read <= N && !window.isZero() ? RngStatusOk : RngStatusBadFileFormat; }

  int words(std::uint32_t* r, int n) {
    for (int count; n > 0; r += count, n -= count) {
      count = nextPiece(n);
      window.take(*this, r, count);
      temper(r, count);
    }
    return RngStatusOk;
  }

  int skip(std::uint64_t count) {
    if (count > window.longestWalk) return jump(count);
    std::uint32_t passed[2048];
    for (int n; count > 0; count -= n) {
      n = static_cast<int>(std::min<std::uint64_t>(count, std::size(passed)));
      window.take(*this, passed, n);
    }
    return RngStatusOk;
  }

 private:
  int jump(std::uint64_t count) {
    const auto polynomial = twisterPolynomial<N, M, Shape::lowerBits>(shape.member.row);
    std::uint32_t exponents[polynomial.size()];
    int terms = 0;
    for (std::size_t i = 0; i < polynomial.size(); ++i)
      if (polynomial[i]) exponents[terms++] = i;
    const int status = window.advance(*this, count + window.read - N, {exponents, exponents + terms});
    if (status == RngStatusOk) window.read = N;
    return status;
  }
};

}  // namespace

EXPORT_GENERATOR(MT19937, MersenneTwister<MT19937>)
EXPORT_GENERATOR(MT2203, MersenneTwister<MT2203>)

}  // namespace rng

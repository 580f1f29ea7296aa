// MRG32K3A: the difference of two recurrences of three terms each, modulo primes just below 2^32 (L'Ecuyer, Good
// parameters and implementations for combined multiple recursive random number generators).
//
// The terms of a block are linear functions of the six before it, with coefficients so small that doubles stay exact.
#include "mrg32k3a.inc"

#include "vs/rng/generator.hpp"
#include "vs/rng/generators/lanes.hpp"
#include "vs/rng/powers.hpp"

namespace rng {
namespace {

constexpr double m1 = mrg32k3a[0].m, m2 = mrg32k3a[1].m;
constexpr int blockSize = std::size(mrg32k3aBlock[0][0]);

/// The residue of an integer below 2^51 that lies in [first, first + m). No quotient comes so close to an integer that
/// rounding could matter.
template <int first>
Real residue(Real t, double m) {
  return fnma(integral<simd::down>(fma(t, Real(1 / m), Real((0.5 - first) / m))), Real(m), t);
}

/// The terms before a block, the last one in the last lane.
struct Component {
  Real before[6];

  explicit Component(Real terms) {
    for (int i = 0; i < 6; ++i) before[i] = lookup(terms, Lanes(2 + i));
  }
  /// Terms k to k + 7 of the block, but for a multiple of m.
  Real terms(const double (&c)[6][blockSize], int k) const {
    Real sum = before[0] * Real(_mm512_load_pd(&c[0][k]));
    for (int i = 1; i < 6; ++i) sum = fma(before[i], Real(_mm512_load_pd(&c[i][k])), sum);
    return sum;
  }
};

struct MRG32K3A : Stream {
  std::uint32_t x[2][3];  // the last three terms of each recurrence, the oldest first

  int seed(std::span<const std::uint32_t> seeds) {
    std::uint32_t* word = x[0];
    for (std::size_t i = 0; i < 6; ++i) word[i] = (i < seeds.size() ? seeds[i] : 1) % mrg32k3a[i / 3].m;
    for (auto& terms : x)
      if (isZero(terms)) terms[0] = 1;
    return RngStatusOk;
  }

  int restore(bool) { return isZero(x[0]) || isZero(x[1]) ? RngStatusBadFileFormat : RngStatusOk; }

  int skip(std::uint64_t count) { return skip(1, &count); }

  int skip(int n, const std::uint64_t* count) {
    while (n > 3 && count[n - 1] == 0) --n;
    if (n <= 3) {
      const std::uint32_t* jumps = _gak_mrg32k3a_skipahead_table.data();
      __gakiVect3PowArrayMod_M1(x[0], n, count, jumps);
      __gakiVect3PowArrayMod_M2(x[1], n, count, jumps + mrg32k3aJumpWords);
    } else {
      for (int i : {0, 1}) __gakiVect3PowArrayMod(x[i], mrg32k3a[i].c, mrg32k3a[i].m, n, count);
    }
    return RngStatusOk;
  }

  int words(std::uint32_t* r, int n) { return deliver(Words(), r, n); }

  template <class T>
  int numbers(T* r, int n, T a, T b) {
    const T scale = static_cast<T>((static_cast<double>(b) - a) * (1. / mrg32k3a[0].m));
    return deliver(Numbers<T>{scale, a}, r, n);
  }

 private:
  /// Zeros are followed by nothing else.
  static bool isZero(const std::uint32_t (&terms)[3]) { return terms[0] == 0 && terms[1] == 0 && terms[2] == 0; }

  template <class Output, class T>
  int deliver(const Output& output, T* r, int n) {
    Real last[2];
    for (int i : {0, 1}) {
      const std::array<std::uint32_t, 3> terms = {x[i][0], x[i][1], x[i][2]};
      const auto earlier = product(mrg32k3aBack[i], terms, mrg32k3a[i].m);
      last[i] = _mm512_setr_pd(0, 0, earlier[0], earlier[1], earlier[2], x[i][0], x[i][1], x[i][2]);
    }
    for (; n >= blockSize; n -= blockSize, r += blockSize) deliverBlock(output, last, r, blockSize);
    if (n > 0) deliverBlock(output, last, r, n);
    for (int i : {0, 1})
      for (int k = 0; k < 3; ++k) x[i][k] = static_cast<std::uint32_t>(last[i].v[5 + k]);
    return RngStatusOk;
  }

  /// `last` ends with the last terms that were used.
  template <class Output, class T>
  [[gnu::always_inline]] static void deliverBlock(const Output& output, Real (&last)[2], T* r, int n) {
    const Component first(last[0]), second(last[1]);
    Real p = last[0], q = last[1];
    for (int k = 0; k < n; k += 8) {
      last[0] = p;
      last[1] = q;
      const Real sum = first.terms(mrg32k3aBlock[0], k);
      p = residue<0>(sum, m1);
      q = residue<0>(second.terms(mrg32k3aBlock[1], k), m2);
      output.store(residue<1>(sum - q, m1), r, k, n);
    }
    last[0] = following(last[0], p, n);
    last[1] = following(last[1], q, n);
  }
};

}  // namespace

EXPORT_GENERATOR(MRG32K3A, MRG32K3A)

}  // namespace rng

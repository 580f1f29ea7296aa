// MRG32K3A: the difference of two recurrences of three terms each, modulo primes just below 2^32 (L'Ecuyer, Good
// parameters and implementations for combined multiple recursive random number generators).
//
// All terms of a block are linear functions of the three before it. The quotient of such a sum by m comes from doubles
// and can be one too small; the rest then comes from 64-bit integers, exactly.
#include "vs/rng/generator.hpp"
#include "vs/rng/generators/lanes.hpp"
#include "vs/rng/powers.hpp"

namespace rng {
namespace {

constexpr int blockSize = 32;

/// Term k of a block is the sum of c[i][k]·x[i] mod m, where x are the three terms before the block.
struct Block {
  alignas(64) std::uint64_t c[3][blockSize];
  alignas(64) double quotient[3][blockSize];  // c / m

  constexpr Block(const Recurrence& recurrence) : c(), quotient() {
    const auto step = recurrence.step();
    auto power = step;
    for (int k = 0; k < blockSize; ++k, power = product(power.data(), step, recurrence.m))
      for (int i = 0; i < 3; ++i) {
        c[i][k] = power[6 + i];
        quotient[i][k] = static_cast<double>(c[i][k]) / recurrence.m;
      }
  }

  Lanes terms(const Lanes (&x)[3], int k, std::uint64_t m) const {
    constexpr double less = 0x1p-16;  // more than all rounding errors can add up to
    Lanes sum(0);
    vm::Vec<double> q(-less);
    for (int i = 0; i < 3; ++i) {
      sum = sum + Lanes(_mm512_mul_epu32(x[i].v, _mm512_load_si512(&c[i][k])));
      q = fma(vm::Vec<double>(_mm512_cvtepu64_pd(x[i].v)), vm::Vec<double>(_mm512_load_pd(&quotient[i][k])), q);
    }
    const Lanes rest = sum - Lanes(_mm512_cvtt_roundpd_epu64(q.v, _MM_FROUND_NO_EXC)) * m;
    return min(rest, rest - m);
  }
};
constexpr Block blocks[2] = {mrg32k3a[0], mrg32k3a[1]};

struct MRG32K3A : Stream {
  std::uint32_t x[2][3];  // the last three terms of each recurrence, the oldest first

  int seed(std::span<const std::uint32_t> seeds) {
    std::uint32_t* word = x[0];
    for (std::size_t i = 0; i < 6; ++i) word[i] = (i < seeds.size() ? seeds[i] : 1) % mrg32k3a[i / 3].m;
    for (auto& terms : x)
      if (terms[0] == 0 && terms[1] == 0 && terms[2] == 0) terms[0] = 1;
    return RngStatusOk;
  }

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
  template <class Output, class T>
  int deliver(const Output& output, T* r, int n) {
    Lanes p = _mm512_setr_epi64(0, 0, 0, 0, 0, x[0][0], x[0][1], x[0][2]);
    Lanes q = _mm512_setr_epi64(0, 0, 0, 0, 0, x[1][0], x[1][1], x[1][2]);
    for (; n >= blockSize; n -= blockSize, r += blockSize) deliverBlock(output, p, q, r, blockSize);
    if (n > 0) deliverBlock(output, p, q, r, n);
    for (int i = 0; i < 3; ++i) {
      x[0][i] = static_cast<std::uint32_t>(p.v[5 + i]);
      x[1][i] = static_cast<std::uint32_t>(q.v[5 + i]);
    }
    return RngStatusOk;
  }

  /// p and q end with the last terms that were used.
  template <class Output, class T>
  [[gnu::always_inline]] static void deliverBlock(const Output& output, Lanes& p, Lanes& q, T* r, int n) {
    constexpr std::uint64_t m1 = mrg32k3a[0].m, m2 = mrg32k3a[1].m;
    const Lanes lastP[] = {lookup(p, Lanes(5)), lookup(p, Lanes(6)), lookup(p, Lanes(7))};
    const Lanes lastQ[] = {lookup(q, Lanes(5)), lookup(q, Lanes(6)), lookup(q, Lanes(7))};
    Lanes nextP = p, nextQ = q;
    for (int k = 0; k < n; k += 8) {
      p = nextP;
      q = nextQ;
      nextP = blocks[0].terms(lastP, k, m1);
      nextQ = blocks[1].terms(lastQ, k, m2);
      output.store(nextP - nextQ + select(nextQ < nextP, Lanes(0), Lanes(m1)), r, k, n);
    }
    p = following(p, nextP, n);
    q = following(q, nextQ, n);
  }
};

}  // namespace

EXPORT_GENERATOR(MRG32K3A, MRG32K3A)

}  // namespace rng

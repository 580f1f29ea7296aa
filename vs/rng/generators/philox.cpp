// Philox4x32-10: ten rounds of two 32-bit multiplications on a 128-bit counter.
#include <immintrin.h>

#include "vs/rng/generators/counter_based.hpp"

namespace rng {
namespace {

struct Philox {
  using Key = std::array<std::uint32_t, 2>;
  static constexpr bool keepsNext = false;

  static constexpr int rounds = 10;
  static constexpr std::uint32_t multiplier[2] = {0xD2511F53, 0xCD9E8D57}, keyStep[2] = {0x9E3779B9, 0xBB67AE85};

  static Block block(Key k, Counter c) {
    Block x;
    std::memcpy(&x, &c, sizeof x);
    for (int round = 0; round < rounds; ++round) {
      const std::uint64_t p0 = std::uint64_t{multiplier[0]} * x[0], p1 = std::uint64_t{multiplier[1]} * x[2];
      x = {static_cast<std::uint32_t>(p1 >> 32) ^ x[1] ^ k[0], static_cast<std::uint32_t>(p1),
           static_cast<std::uint32_t>(p0 >> 32) ^ x[3] ^ k[1], static_cast<std::uint32_t>(p0)};
      k[0] += keyStep[0];
      k[1] += keyStep[1];
    }
    return x;
  }

  // Eight blocks side by side, word i of each in the low half of a 64-bit lane of x[i]; the upper halves hold leftovers
  // that no step looks at. The counters' order over the lanes lets the results come out in order.
  struct Eight {
    __m512i x[4];

    Eight(Counter c) {
      const __m512i order = _mm512_setr_epi64(0, 4, 1, 5, 2, 6, 3, 7);
      const __m512i first = _mm512_set1_epi64(c.low), high = _mm512_set1_epi64(c.high);
      x[0] = _mm512_add_epi64(first, order);
      x[2] = _mm512_mask_add_epi64(high, _mm512_cmplt_epu64_mask(x[0], first), high, _mm512_set1_epi64(1));
      x[1] = _mm512_srli_epi64(x[0], 32);
      x[3] = _mm512_srli_epi64(x[2], 32);
    }
    void round(__m512i k0, __m512i k1) {
      const __m512i p0 = _mm512_mul_epu32(_mm512_set1_epi64(multiplier[0]), x[0]);
      const __m512i p1 = _mm512_mul_epu32(_mm512_set1_epi64(multiplier[1]), x[2]);
      constexpr int exclusiveOr = 0x96;
      x[0] = _mm512_ternarylogic_epi32(_mm512_srli_epi64(p1, 32), x[1], k0, exclusiveOr);
      x[2] = _mm512_ternarylogic_epi32(_mm512_srli_epi64(p0, 32), x[3], k1, exclusiveOr);
      x[1] = p1;
      x[3] = p0;
    }
    // Thirty-two words, as many of them as the masks say.
    void store(std::uint32_t* r, __mmask16 first = -1, __mmask16 second = -1) const {
      const __m512i x01 = _mm512_mask_shuffle_epi32(x[0], 0xAAAA, x[1], _MM_PERM_CCAA);
      const __m512i x23 = _mm512_mask_shuffle_epi32(x[2], 0xAAAA, x[3], _MM_PERM_CCAA);
      _mm512_mask_storeu_epi32(r, first, _mm512_unpacklo_epi64(x01, x23));
      _mm512_mask_storeu_epi32(r + 16, second, _mm512_unpackhi_epi64(x01, x23));
    }
  };

  static void blocks(Key k, Counter c, std::uint32_t* r, int count) {
    __m512i key[rounds][2];
    for (int i = 0; i < rounds; ++i)
      for (int j : {0, 1}) key[i][j] = _mm512_set1_epi32(k[j] + i * keyStep[j]);

    // A round's steps wait for each other, so four groups run at once.
    constexpr int groups = 4;
    for (; count >= 8 * groups; count -= 8 * groups, r += 32 * groups) {
      Eight group[groups] = {next(c), next(c), next(c), next(c)};
#pragma GCC unroll rounds
      for (int i = 0; i < rounds; ++i)
#pragma GCC unroll groups
        for (Eight& eight : group) eight.round(key[i][0], key[i][1]);
#pragma GCC unroll groups
      for (int i = 0; i < groups; ++i) group[i].store(r + 32 * i);
    }
    for (; count > 0; count -= 8, r += 32) {
      Eight eight = next(c);
      for (int i = 0; i < rounds; ++i) eight.round(key[i][0], key[i][1]);
      const std::uint32_t wanted = _bzhi_u32(~0u, 4 * std::min(count, 8));
      eight.store(r, wanted, wanted >> 16);
    }
  }

  static Eight next(Counter& c) {
    const Counter first = c;
    c += 8;
    return first;
  }
};

}  // namespace

EXPORT_GENERATOR(PHILOX4X32X10, CounterBased<Philox>)

}  // namespace rng

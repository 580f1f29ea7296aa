// ARS-5: five rounds of AES on a 128-bit counter. The round keys are a Weyl sequence in each half.
#include <immintrin.h>

#include <bit>

#include "vs/rng/generators/counter_based.hpp"

#pragma GCC target("aes")

namespace rng {
namespace {

struct Ars {
  using Key = std::array<std::uint32_t, 4>;
  // After a skip or a request the block at hand is already that of the next word, so unread is
  // then 1 to 4: four words from a fresh stream at counter c leave 4, the whole of block c + 1.
  static constexpr bool keepsNext = true;
  static constexpr int rounds = 5;

  struct RoundKeys {
    __m128i key[rounds + 1];  // the first one is added before the rounds

    explicit RoundKeys(const Key& k) {
      const __m128i step = _mm_set_epi64x(0xBB67AE8584CAA73B, 0x9E3779B97F4A7C15);
      key[0] = _mm_loadu_si128(reinterpret_cast<const __m128i*>(&k));
      // The two halves are added separately: no carry passes from the low one to the high one.
      for (int i = 1; i <= rounds; ++i) key[i] = _mm_add_epi64(key[i - 1], step);
    }
  };

  static Block block(const RoundKeys& k, Counter c) {
    __m128i x = _mm_xor_si128(_mm_set_epi64x(c.high, c.low), k.key[0]);
    for (int i = 1; i < rounds; ++i) x = _mm_aesenc_si128(x, k.key[i]);
    return std::bit_cast<Block>(_mm_aesenclast_si128(x, k.key[rounds]));
  }
  static Block block(const Key& k, Counter c) { return block(RoundKeys(k), c); }

  static void blocks(const Key& key, Counter c, std::uint32_t* r, int count) {
    const RoundKeys k(key);
    constexpr int worthwhile = 64;
    // blocksByFours() counts in the low halves alone, without a carry, so a range that wraps goes
    // block by block, where += carries into the high half. With c.low = 2^64 - 10 and count = 64
    // the sum is 54, less than c.low.
    const bool lowHalfRunsOver = c.low + count < c.low;
    if (count >= worthwhile && !lowHalfRunsOver && __gakCPUisVAES()) return blocksByFours(k, c, r, count);
    for (; count > 0; --count, r += 4, c += 1) std::ranges::copy(block(k, c), r);
  }

  // Four blocks a vector. A round's steps wait for each other, so eight vectors run at once.
  [[gnu::target("vaes")]] static void blocksByFours(const RoundKeys& k, Counter c, std::uint32_t* r, int count) {
    constexpr int vectors = 8;
    __m512i key[rounds + 1];
    for (int i = 0; i <= rounds; ++i) key[i] = _mm512_broadcast_i64x2(k.key[i]);
    __m512i counter = _mm512_add_epi64(_mm512_broadcast_i64x2(_mm_set_epi64x(c.high, c.low)),
                                       _mm512_setr_epi64(0, 0, 1, 0, 2, 0, 3, 0));
    const __m512i four = _mm512_maskz_set1_epi64(0b01010101, 4);
    for (int words = 4 * count; words > 0; words -= 16 * vectors, r += 16 * vectors) {
      __m512i x[vectors];
#pragma GCC unroll vectors
      for (__m512i& y : x) {
        y = _mm512_xor_si512(counter, key[0]);
        counter = _mm512_add_epi64(counter, four);
      }
#pragma GCC unroll rounds
      for (int i = 1; i < rounds; ++i)
#pragma GCC unroll vectors
        for (__m512i& y : x) y = _mm512_aesenc_epi128(y, key[i]);
#pragma GCC unroll vectors
      for (int i = 0; i < vectors; ++i) {
        // Only the last pass can be cut short: of 70 blocks it has 24 words left, so its vectors
        // store 16, 8 and then 0 words, and nothing lands behind the request.
        const int left = std::clamp(words - 16 * i, 0, 16);
        _mm512_mask_storeu_epi32(r + 16 * i, _bzhi_u32(~0u, left), _mm512_aesenclast_epi128(x[i], key[rounds]));
      }
    }
  }
};

// What computes blocks asks for the AES instructions first; seed() computes none and is inherited
// unchanged. Both forms of skip() must be declared, as either one hides the two of the base.
struct Ars5 : CounterBased<Ars> {
  int restore(bool fromFile) { return __gakCPUisAES() ? CounterBased::restore(fromFile) : RngStatusNoAes; }
  int skip(std::uint64_t count) { return __gakCPUisAES() ? CounterBased::skip(count) : RngStatusNoAes; }
  int skip(int n, const std::uint64_t* count) {
    return __gakCPUisAES() ? CounterBased::skip(n, count) : RngStatusNoAes;
  }
  int words(std::uint32_t* r, int n) { return __gakCPUisAES() ? CounterBased::words(r, n) : RngStatusNoAes; }
};

}  // namespace

EXPORT_GENERATOR(ARS5, Ars5)

}  // namespace rng

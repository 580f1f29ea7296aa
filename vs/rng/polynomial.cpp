// Powers of x modulo a polynomial over GF(2), by squaring. A number is a polynomial whose coefficients are its bits.
#include "vs/rng/polynomial.hpp"

#include <immintrin.h>

#include <algorithm>
#include <bit>
#include <cstring>

#include "platform/core.hpp"
#include "vs/rng/chunks.hpp"

namespace {

using Word = std::uint64_t;
constexpr int wordBits = 64;

// a += c p, over an even number of words; the product's last word must come out as 0.
[[gnu::target("pclmul")]] void addMultiple(Word* a, Word c, const Word* p, int words) {
  const __m128i factor = _mm_set1_epi64x(c);
  __m128i carried = _mm_setzero_si128();
  for (int i = 0; i < words; i += 2) {
    const __m128i pair = _mm_loadu_si128(reinterpret_cast<const __m128i*>(p + i));
    __m128i* sum = reinterpret_cast<__m128i*>(a + i);
    const __m128i even = _mm_clmulepi64_si128(pair, factor, 0x00), odd = _mm_clmulepi64_si128(pair, factor, 0x01);
    _mm_storeu_si128(sum, _mm_loadu_si128(sum) ^ even ^ _mm_alignr_epi8(odd, carried, 8));
    carried = odd;
  }
}

// a^2 x^shift, in place; shift is 0 or 1. The coefficients move to the even places.
void square(Word* a, int words, int shift) {
  constexpr Word evenBits = 0x5555555555555555;
  for (int i = words; i-- > 0;) {
    a[2 * i + 1] = _pdep_u64(a[i] >> 32, evenBits) << shift;
    a[2 * i] = _pdep_u64(a[i], evenBits) << shift;
  }
}

}  // namespace

OZT_EXPORT int __gakPolyRem(std::uint64_t n, std::int64_t degree, int terms, const std::uint32_t* exponents, int words,
                            std::uint32_t* remainder) {
  if (n < static_cast<std::uint64_t>(degree)) {
    std::fill_n(remainder, words, 0);
    remainder[n / 32] = 1u << n % 32;
    return RngStatusOk;
  }
  // One word more than P has lets addMultiple() carry, another makes them even.
  const int length = static_cast<int>(degree / wordBits) + 1, padded = (length + 2) & ~1;
  Word* const p = static_cast<Word*>(rng::allocate((padded + length + padded) * sizeof(Word)));
  if (p == nullptr) return RngStatusNoMemory;
  Word* const r = p + padded;
  for (int i = 0; i < terms; ++i) p[exponents[i] / wordBits] ^= Word{1} << exponents[i] % wordBits;

  const int start = static_cast<int>(degree / wordBits), offset = degree % wordBits;
  r[0] = 1;
  for (int bit = std::bit_width(n); bit-- > 0;) {
    square(r, length, n >> bit & 1);
    // Clears the coefficients from x^degree up, a word at a time. P's next terms can reach into the word again.
    for (int i = length - 1; i >= 0; --i) {
      const auto excess = [top = r + start + i, offset] {
        return static_cast<Word>((static_cast<unsigned __int128>(top[1]) << wordBits | top[0]) >> offset);
      };
      while (const Word c = excess()) addMultiple(r + i, c, p, padded);
    }
  }
  std::fill_n(remainder, words, 0);
  std::memcpy(remainder, r, std::min<std::size_t>(words, (degree + 31) / 32) * sizeof *remainder);
  ozt_serv_deallocate(p);
  return RngStatusOk;
}

// SFMT19937, a Mersenne twister on 128-bit terms (Saito and Matsumoto, SIMD-oriented Fast Mersenne Twister).
#include <immintrin.h>

#include "sfmt_polynomial.inc"
#include "vs/rng/generator.hpp"
#include "vs/rng/generators/window.hpp"

namespace rng {
namespace {

// Delivers a linear recurrence over GF(2) as 32-bit words, computed in terms of four. Seeding
// fills the window and marks it as read; `words` and `skip` then move through it by whole terms,
// with `extend` computing new ones. A request that ends inside a term leaves the rest in
// `leftover`, which the next call uses up before it touches the window.
struct SFMT19937 : Stream {
  static constexpr int width = 4, N = 156 * width, M = 122 * width;

  Window<N> window;
  // The last term's words that weren't asked for yet: those from `next` on.
  std::uint32_t leftover[width - 1], next, end;

  template <class T>
  using Number = FromMiddle<T, double>;

  static __m128i* term(std::uint32_t* x) { return reinterpret_cast<__m128i*>(x); }

  void extend(std::uint32_t* x, int n) const {
    const __m128i mask = _mm_setr_epi32(0xDFFFFFEF, 0xDDFECB7F, 0xBFFAFFFF, 0xBFFFFFF6);
    // Window::take also extends the caller's array, which need not be aligned to 16 bytes.
    __m128i beforeLast = _mm_loadu_si128(term(x + N - 2 * width)), last = _mm_loadu_si128(term(x + N - width));
    for (int j = 0; j < n; j += width) {
      const __m128i a = _mm_loadu_si128(term(x + j)), b = _mm_loadu_si128(term(x + j + M));
      const __m128i older = a ^ _mm_bslli_si128(a, 1) ^ (_mm_srli_epi32(b, 11) & mask);
      const __m128i newest = older ^ _mm_bsrli_si128(beforeLast, 1) ^ _mm_slli_epi32(last, 18);
      _mm_storeu_si128(term(x + j + N), newest);
      beforeLast = last;
      last = newest;
    }
  }

  int seed(std::span<const std::uint32_t> seeds) {
    static constexpr std::uint32_t one[] = {1};
    const std::span<const std::uint32_t> key = seeds.empty() ? one : seeds;
    constexpr int middle = 306, lag = 11;
    std::uint32_t* w = window.word;
    std::fill_n(w, N, 0x8B8B8B8B);
    const auto mixed = [](std::uint32_t x) { return x ^ x >> 27; };

    // One step takes the key's length and one more each of its words, but at least N are made, so
    // that each word of the window is replaced.
    const std::size_t count = std::max<std::size_t>(key.size() + 1, N);
    for (std::size_t j = 0; j < count; ++j) {
      const int i = j % N;
      std::uint32_t &p = w[(i + middle) % N], &q = w[(i + middle + lag) % N];
      std::uint32_t x = mixed(w[i] ^ p ^ w[(i + N - 1) % N]) * 1664525;
      p += x;
      // For the key {5}, steps 0, 1 and 2 add 1, 1 + 5 and 2.
      x += j == 0 ? static_cast<std::uint32_t>(key.size()) : i + (j <= key.size() ? key[j - 1] : 0);
      q += x;
      w[i] = x;
    }
    for (int j = 0; j < N; ++j) {
      const int i = (count + j) % N;
      std::uint32_t &p = w[(i + middle) % N], &q = w[(i + middle + lag) % N];
      std::uint32_t x = mixed(w[i] + p + w[(i + N - 1) % N]) * 1566083941;
      p ^= x;
      x -= i;
      q ^= x;
      w[i] = x;
    }
    // The period is full for states in which these bits are odd in number.
    if (std::popcount((w[0] & 1) ^ (w[3] & 0x13C9E684)) % 2 == 0) w[0] ^= 1;
    window.read = N;
    next = end = 0;
    return RngStatusOk;
  }

  int restore(bool) {
    // The difference end - next is unsigned and sizes copies from `leftover`, so next must not
    // pass end.
    const bool valid = window.read <= N && window.read % width == 0 && next <= end && end < width;
    return valid && !window.isZero() ? RngStatusOk : RngStatusBadFileFormat;
  }

  int words(std::uint32_t* r, int n) {
    const int old = std::min<int>(n, end - next);
    r = std::copy_n(leftover + next, old, r);
    next += old;
    n -= old;
    const int part = n % width, whole = n - part;
    // For 10 words with 3 left over, 7 remain: whole is 4 and part 3, so one more term is read,
    // which delivers 3 words and keeps 1.
    window.take(*this, r, whole, part > 0 ? width : 0);
    if (part > 0) {
      std::copy_n(window.word + window.read - width, part, r + whole);
      keep(width - part);
    }
    return RngStatusOk;
  }

  int skip(std::uint64_t count) {
    if (count <= end - next) {
      next += count;
      return RngStatusOk;
    }
    count -= end - next;
    const int part = count % width;
    // A term entered only in part counts as read: 10 words with nothing left over make 3 terms,
    // and 2 words are kept.
    const std::uint64_t terms = count / width + (part > 0), unread = (N - window.read) / width;
    if (terms > unread) {
      const int status = window.advance(*this, terms - unread, sfmtPolynomial);
      // The stream's state is still unchanged here, so a failed jump leaves it where it was.
      if (status < 0) return status;
      window.read = N;
    } else {
      window.read += terms * width;
    }
    next = end;
    if (part > 0) keep(width - part);
    return RngStatusOk;
  }

 private:
  // The last words of the last term read are still to come.
  void keep(int words) {
    // Needs window.read just behind the term that was split.
    std::copy_n(window.word + window.read - words, words, leftover);
    next = 0;
    end = words;
  }
};

}  // namespace

EXPORT_GENERATOR(SFMT19937, SFMT19937)

}  // namespace rng

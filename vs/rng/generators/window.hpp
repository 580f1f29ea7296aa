#pragma once

#include <algorithm>
#include <bit>
#include <span>

#include "vs/rng/polynomial.hpp"
#include "vs/rng/stream.hpp"

namespace rng {

/// A part of a sequence whose terms are linear functions, over GF(2), of the N words before them: N successive words,
/// and how many of them have been read.
///
/// The recurrence `next` has
///     static constexpr int width;                    // words of one term
///     void extend(std::uint32_t* x, int n) const;    // makes x[N], ..., x[N + n - 1] from the words before them
/// where n is a multiple of the width.
template <int N>
struct Window {
  std::uint32_t word[N];
  std::uint32_t read;

  /// Then all words after them are zeros, too.
  bool isZero() const { return std::ranges::count(word, 0u) == N; }

  /// The N words that begin n <= N words further on. They may replace this window's.
  template <class Recurrence>
  void ahead(const Recurrence& next, int n, std::uint32_t* result) const {
    alignas(64) std::uint32_t x[2 * N];
    std::copy_n(word, N, x);
    next.extend(x, n);
    std::copy_n(x + n, N, result);
  }

  /// Reads n words into r, and `more` that stay in the window, where they end at word[read - 1]. A request for more
  /// than N words leaves the window full of the last ones.
  template <class Recurrence>
  void take(const Recurrence& next, std::uint32_t* r, int n, int more = 0) {
    if (n > N - more) {
      ahead(next, read, r);
      next.extend(r, n - N);
      std::copy_n(r + n - N, N, word);
      if (more > 0) ahead(next, more, word);
      read = N;
      return;
    }
    const int first = std::min<int>(n, N - read);
    r = std::copy_n(word + read, first, r);
    read += n + more;
    if (read <= N) return;
    ahead(next, N, word);
    read -= N;
    std::copy_n(word, n - first, r);
  }

  /// Up to this many words are passed faster one by one than by a jump.
  static constexpr std::uint64_t longestWalk = 0x7FFFFF;

  /// Moves the window on by `count` > 0 terms. For many of them this takes the exponents of the characteristic
  /// polynomial P of the step F from one window to the next: F^count = F^count mod P(F). A failure changes nothing.
  template <class Recurrence>
  int advance(const Recurrence& next, std::uint64_t count, std::span<const std::uint32_t> exponents) {
    constexpr int width = Recurrence::width;
    if (count <= longestWalk / width) {
      for (int n; count > 0; count -= n) {
        n = static_cast<int>(std::min<std::uint64_t>(count, N / width));
        ahead(next, n * width, word);
      }
      return RngStatusOk;
    }
    // The last step is made by itself: P can leave out bits that the step drops.
    const int degree = exponents.back(), words = (degree + 31) / 32;
    std::uint32_t power[N];
    const int status = __gakPolyRem(count - 1, degree, exponents.size(), exponents.data(), words, power);
    if (status < 0) return status;

    // Horner's scheme in F^32. The windows one to 31 steps on lie in `near` one after another.
    constexpr int stride = 32 * width;
    alignas(64) std::uint32_t near[N + stride], sum[N + stride] = {};
    std::copy_n(word, N, near);
    next.extend(near, stride);
    for (int i = words; i-- > 0;) {
      next.extend(sum, stride);
      std::copy_n(sum + stride, N, sum);
      for (std::uint32_t bits = power[i]; bits != 0; bits &= bits - 1) {
        const std::uint32_t* term = near + std::countr_zero(bits) * width;
        for (int k = 0; k < N; ++k) sum[k] ^= term[k];
      }
    }
    std::copy_n(sum, N, word);
    ahead(next, width, word);
    return RngStatusOk;
  }
};

}  // namespace rng

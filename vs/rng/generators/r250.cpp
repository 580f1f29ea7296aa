// R250: every word is the exclusive or of the words 250 and 147 places before it (Kirkpatrick and Stoll, A very fast
// shift-register sequence random number generator).
#include "vs/rng/generator.hpp"
#include "vs/rng/generators/window.hpp"

namespace rng {
namespace {

struct R250 : Stream {
  static constexpr int N = 250, M = N - 147, width = 1;

  // A ring: `read` is the place of its oldest word, `middle` that of the word M places after it.
  Window<N> window;
  std::uint32_t middle;

  /// Multiplication and addition round one after the other.
  template <class T>
  struct Number {
    double scale, lower;
    Number(double a, double b) : scale((b - a) * 0x1p-32), lower(a) {}
    T operator()(std::uint32_t word) const { return static_cast<T>(word * scale + lower); }
  };

  void extend(std::uint32_t* x, int n) const {
    for (int j = 0; j < n; ++j) x[j + N] = x[j] ^ x[j + M];
  }

  int seed(std::span<const std::uint32_t> seeds) {
    std::uint32_t* w = window.word;
    window.read = 0;
    middle = M;
    if (seeds.size() >= N) {
      std::copy_n(seeds.begin(), N, w);
      return RngStatusOk;
    }
    std::uint32_t x = seeds.empty() || seeds[0] == 0 ? 1 : seeds[0];
    for (std::uint32_t& word : window.word) word = x *= 69069;
    // A triangle of leading bits makes the bits independent of each other.
    for (int k = 0; k < 32; ++k) {
      const std::uint32_t leading = 0x80000000 >> k;
      w[3 + 7 * k] = (w[3 + 7 * k] & (leading - 1)) | leading;
    }
    return RngStatusOk;
  }

  int restore(bool) {
    return window.read < N && middle == (window.read + M) % N ? RngStatusOk : RngStatusBadFileFormat;
  }

  int words(std::uint32_t* r, int n) {
    std::uint32_t *w = window.word, &oldest = window.read;
    if (n < N) {
      for (int run; n > 0; r += run, n -= run) {
        run = std::min({n, N - static_cast<int>(oldest), N - static_cast<int>(middle)});
#pragma GCC ivdep  // the two places are 103 or 147 words apart
        for (int t = 0; t < run; ++t) r[t] = w[oldest + t] ^= w[middle + t];
        oldest = (oldest + run) % N;
        middle = (middle + run) % N;
      }
      return RngStatusOk;
    }
    std::rotate(w, w + oldest, w + N);
    window.read = N;
    window.take(*this, r, n);
    window.read = 0;
    middle = M;
    return RngStatusOk;
  }
};

}  // namespace

EXPORT_GENERATOR(R250, R250)

}  // namespace rng

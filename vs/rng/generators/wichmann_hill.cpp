// The Wichmann-Hill set: a number is the sum mod 1 of x/M over four multiplicative congruential generators x with small
// moduli M (Wichmann and Hill, An efficient and portable pseudo-random number generator).
//
// Terms, multipliers and moduli are below 2^24, so products modulo M are exact in doubles.
#include "vs/rng/generator.hpp"
#include "vs/rng/generators/lanes.hpp"
#include "vs/rng/powers.hpp"

/// Of each member: the multipliers, the moduli, and the moduli's reciprocals.
OZT_EXPORT const std::uint8_t _gak_WH_A[273][4];
OZT_EXPORT const std::uint32_t _gak_WH_M[273][4];
OZT_EXPORT const double _gakdWH_IM_Tab[273][4];
#include "wichmann_hill.inc"

namespace rng {
namespace {

struct Modulus {
  Real m, reciprocal;

  Real times(Real a, Real b) const {
    const Real product = a * b;
    return fnma(integral<simd::towardZero>(product * reciprocal), m, product);
  }
};

/// Eight successive terms of one of the four generators.
struct Component {
  Modulus modulus;
  Real x;
};
using Components = Component[4];

/// Delivers the four terms of each number one after the other.
struct Terms {
  void store(const Components& c, std::uint32_t* r, std::int64_t i, std::int64_t n) const {
    const auto pair = [](Real a, Real b) {
      return simd::Vec<std::uint32_t>(
          _mm512_inserti64x4(_mm512_castsi256_si512(_mm512_cvttpd_epu32(a.v)), _mm512_cvttpd_epu32(b.v), 1));
    };
    const simd::Vec<std::uint32_t> low = pair(c[0].x, c[1].x), high = pair(c[2].x, c[3].x);
    const simd::Vec<std::uint32_t> order = _mm512_setr_epi32(0, 8, 16, 24, 1, 9, 17, 25, 2, 10, 18, 26, 3, 11, 19, 27);
    const std::uint32_t words = _bzhi_u32(~0u, 4 * std::min<std::int64_t>(n - i, 8));
    _mm512_mask_storeu_epi32(r + 4 * i, words, lookup(low, high, order).v);
    _mm512_mask_storeu_epi32(r + 4 * i + 16, words >> 16, lookup(low, high, order + 4).v);
  }
};

template <class T>
struct Fractions {
  Real width, lower;
  bool few;  // these are added up in order, and rounded as the caller has set

  void store(const Components& c, T* r, std::int64_t i, std::int64_t n) const {
    const auto part = [&c](int k) { return c[k].x * c[k].modulus.reciprocal; };
    Real y;
    if (few) {
      const __m512d sum = part(0).v + part(1).v + part(2).v + part(3).v;
      y = _mm512_fmadd_pd(width.v, sum - integral<simd::towardZero>(Real(sum)).v, lower.v);
    } else {
      const Real sum = fma(c[1].x, c[1].modulus.reciprocal, part(0)) + fma(c[3].x, c[3].modulus.reciprocal, part(2));
      y = fma(sum - integral<simd::towardZero>(sum), width, lower);
    }
    if constexpr (sizeof(T) == sizeof(double))
      _mm512_mask_storeu_pd(r + i, lanesOf(i, n), y.v);
    else
      _mm256_mask_storeu_ps(r + i, lanesOf(i, n),
                            few ? _mm512_cvtpd_ps(y.v) : _mm512_cvt_roundpd_ps(y.v, simd::nearestEven));
  }
};

struct WichmannHill : Stream {
  std::uint32_t x[4], multiplier[4];

  int seed(std::span<const std::uint32_t> seeds) {
    const int member = memberOf(*this);
    for (std::size_t i = 0; i < 4; ++i) {
      x[i] = i < seeds.size() ? seeds[i] % _gak_WH_M[member][i] : 1;
      if (x[i] == 0) x[i] = 1;
      multiplier[i] = _gak_WH_A[member][i];
    }
    return RngStatusOk;
  }

  int leapfrog(std::uint32_t k, int streams) {
    skip(k);
    for (int i = 0; i < 4; ++i) multiplier[i] = __gakiPowMod(multiplier[i], streams, _gak_WH_M[memberOf(*this)][i]);
    return RngStatusOk;
  }

  int skip(std::uint64_t count) {
    for (int i = 0; i < 4; ++i) {
      const std::uint32_t m = _gak_WH_M[memberOf(*this)][i];
      x[i] = std::uint64_t{x[i]} * __gakiPowMod(multiplier[i], count, m) % m;
    }
    return RngStatusOk;
  }

  int words(std::uint32_t* r, int n) { return deliver(Terms(), r, n); }

  template <class T>
  int numbers(T* r, int n, T a, T b) {
    return n > 0 ? deliver(Fractions<T>{double{b - a}, double{a}, n < 16}, r, n) : RngStatusOk;
  }

  /// Doubles hold products of reduced numbers only. A 0 among them would stay for ever.
  int restore(bool) {
    bool valid = true;
    for (int i = 0; i < 4; ++i)
      for (std::uint32_t* word : {&x[i], &multiplier[i]}) valid &= (*word %= _gak_WH_M[memberOf(*this)][i]) != 0;
    return valid ? RngStatusOk : RngStatusBadFileFormat;
  }

 private:
  template <class Output, class T>
  int deliver(const Output& output, T* r, std::int64_t n) {
    Components next[2];  // sixteen numbers
    Real jump[4];        // the multipliers' 16th powers
    const int member = memberOf(*this);
    for (int k = 0; k < 4; ++k) {
      const Modulus m = {static_cast<double>(_gak_WH_M[member][k]), _gakdWH_IM_Tab[member][k]};
      const auto times = [m](Real a, Real b) { return m.times(a, b); };
      Real ratio = static_cast<double>(multiplier[k]);
      const Real first = geometric(Real(static_cast<double>(x[k])), ratio, times);
      next[0][k] = {m, first};
      next[1][k] = {m, times(first, ratio)};
      jump[k] = times(ratio, ratio);
    }
    std::int64_t i = 0;
    for (; n - i >= 16; i += 16)
      for (int half : {0, 1}) {
        output.store(next[half], r, i + 8 * half, i + 16);
        for (int k = 0; k < 4; ++k) next[half][k].x = next[half][k].modulus.times(next[half][k].x, jump[k]);
      }
    const int rest = static_cast<int>(n - i);
    for (int half = 0; 8 * half < rest; ++half) output.store(next[half], r, i + 8 * half, n);
    for (int k = 0; k < 4; ++k) x[k] = static_cast<std::uint32_t>(next[rest / 8][k].x.v[rest % 8]);
    return RngStatusOk;
  }
};

}  // namespace

EXPORT_GENERATOR(WH, WichmannHill)

}  // namespace rng

#pragma once

#include <flint/fmpq.h>

#include <cmath>
#include <limits>
#include <random>

#include "tests/support/accuracy.hpp"

/// Numbers next to multiples of pi/2, where trigonometric functions lose most digits: for every exponent the one that
/// comes closest to any, and those next to some drawn at random. The denominators of the convergents of
/// 2^exponent / (pi/2) are the whole numbers whose products with it come closest to whole numbers.
template <class T>
accuracy::Intervals quarterTurns() {
  using Limits = std::numeric_limits<T>;
  constexpr int drawn = 50, precision = 1200;
  const double tooLarge = std::ldexp(1.0, Limits::digits);
  accuracy::Intervals intervals;
  const auto add = [&](double x) { intervals.push_back({x, x}); };
  std::mt19937_64 random;
  arb_t quarter, x;
  fmpq_t ratio, rest;
  fmpz_t n;
  arb_init(quarter), arb_init(x), fmpq_init(ratio), fmpq_init(rest), fmpz_init(n);
  arb_const_pi(quarter, precision);
  arb_mul_2exp_si(quarter, quarter, -1);
  fmpz* terms = _fmpz_vec_init(100);
  for (int exponent = 2 - Limits::digits; exponent < Limits::max_exponent - Limits::digits; ++exponent) {
    arf_get_fmpq(ratio, arb_midref(quarter));
    fmpq_inv(ratio, ratio);
    exponent < 0 ? fmpq_div_2exp(ratio, ratio, -exponent) : fmpq_mul_2exp(ratio, ratio, exponent);
    double denominator = 0, last = 1;
    for (long i = 0, n = fmpq_get_cfrac(terms, rest, ratio, 100); i < n && denominator < tooLarge; ++i) {
      const double next = fmpz_get_d(terms + i) * denominator + last;
      last = denominator, denominator = next;
    }
    add(std::ldexp(last, exponent));

    for (int i = 0; i < drawn; ++i) {
      arb_set_d(x, std::ldexp(static_cast<double>(random()), exponent + Limits::digits - 64));
      arb_div(x, x, quarter, precision);
      arf_get_fmpz(n, arb_midref(x), ARF_RND_CEIL);
      arb_mul_fmpz(x, quarter, n, precision);
      add(arf_get_d(arb_midref(x), ARF_RND_NEAR));
    }
  }
  _fmpz_vec_clear(terms, 100);
  fmpz_clear(n), fmpq_clear(rest), fmpq_clear(ratio), arb_clear(x), arb_clear(quarter);
  return intervals;
}

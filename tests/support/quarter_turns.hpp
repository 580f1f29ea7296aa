#pragma once

#include <flint/fmpq.h>

#include <cmath>
#include <limits>

#include "tests/support/accuracy.hpp"

/// For every exponent the number that comes closest to a multiple of pi/2, where trigonometric functions lose most
/// digits: the denominators of the convergents of 2^exponent / (pi/2) are the whole numbers whose products with it come
/// closest to whole numbers.
template <class T>
accuracy::Intervals quarterTurns() {
  using Limits = std::numeric_limits<T>;
  const double tooLarge = std::ldexp(1.0, Limits::digits);
  accuracy::Intervals intervals;
  arb_t pi;
  fmpq_t ratio, rest;
  arb_init(pi), fmpq_init(ratio), fmpq_init(rest);
  fmpz* terms = _fmpz_vec_init(100);
  for (int exponent = 2 - Limits::digits; exponent < Limits::max_exponent - Limits::digits; ++exponent) {
    arb_const_pi(pi, 1200);
    arf_get_fmpq(ratio, arb_midref(pi));
    fmpq_inv(ratio, ratio);
    exponent < -1 ? fmpq_div_2exp(ratio, ratio, -exponent - 1) : fmpq_mul_2exp(ratio, ratio, exponent + 1);
    double denominator = 0, last = 1;
    for (long i = 0, n = fmpq_get_cfrac(terms, rest, ratio, 100); i < n && denominator < tooLarge; ++i) {
      const double next = fmpz_get_d(terms + i) * denominator + last;
      last = denominator, denominator = next;
    }
    intervals.push_back({std::ldexp(last, exponent), std::ldexp(last, exponent)});
  }
  _fmpz_vec_clear(terms, 100);
  fmpq_clear(rest), fmpq_clear(ratio), arb_clear(pi);
  return intervals;
}

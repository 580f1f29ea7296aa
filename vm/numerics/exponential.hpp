#pragma once

#include <bit>
#include <cmath>
#include <cstdint>

#include "exp2.inc"
#include "vm/frame/error_report.hpp"
#include "vm/frame/vectors.hpp"

/// e^x in scalar arithmetic, for the elements that vector code leaves.
namespace vm {

/// 2^n for a normal result.
inline double power2(int n) { return std::bit_cast<double>(static_cast<std::uint64_t>(n + 1023) << 52); }

/// e^x = (high + tail) 2^exponent, good to 0.5x ulp of a double: high is 2^(j/64), 1 <= high < 2.
struct Exponential {
  double high, tail;
  int exponent;

  /// Rounded once, subnormal results too.
  double value() const {
    const double sum = high + tail;
    if (exponent + (sum >= 1) > -1022) return sum * power2(exponent / 2) * power2(exponent - exponent / 2);
    // 60 binary orders higher nothing is lost yet. What leaves the subnormal range is an upper part that is exact there
    // and the rest, unless so few bits remain that a second rounding does no harm.
    const double power = power2(exponent + 60), a = high * power, b = tail * power, scaled = a + b;
    if (exponent <= -1033) return scaled * 0x1p-60;
    const double split = scaled * 0x1.8p32, upper = scaled + split - split;
    return upper * 0x1p-60 + (a - scaled + b + (scaled - upper)) * 0x1p-60;
  }
};

/// For |x| < 2^16: x = (64 m + j) ln2/64 + r, a table of 64 pairs and a polynomial of degree 6 in r.
inline Exponential exponential(double x) {
  constexpr double perStep = 0x1.71547652b82fep+6;  // 64 / ln 2
  constexpr double stepHigh = 0x1.62e42fefap-7, stepLow = 0x1.cf79abc9e3b3ap-46;
  constexpr double integers = 0x1.8p52;  // a sum with this is an integer
  constexpr double c3 = 0x1.55555555548f8p-3, c4 = 0x1.5555555558fccp-5, c5 = 0x1.111123aaf20d3p-7,
                   c6 = 0x1.6c16a1c2a3ffdp-10;

  const double steps = x * perStep + integers - integers;
  const int n = static_cast<int>(steps), j = n & 63;
  const double r = (x - steps * stepHigh) - steps * stepLow;
  const double p = r + ((((r * c6 + c5) * r + c4) * r + c3) * r + 0.5) * r * r;
  return {exp2High64[j], exp2High64[j] * (p + exp2Low64[j]), (n - j) / 64};
}

/// Where an exponential function leaves the range of its numbers.
template <class T>
struct ExponentialRange {
  T largest;   // greater x overflow
  T normal;    // smaller x give subnormal results
  T smallest;  // smaller x give zero

  /// Vector results: where the power of two is infinite or zero, they may be anything.
  template <class V>
  V bound(V x, V y) const {
    y = select(less<Compare::Quiet>(V(largest), x), T(INFINITY), y);
    return select(less<Compare::Quiet>(x, smallest), T(0), y);
  }

  /// One element and its status; `inside` is the function between the ends.
  template <class F>
  int finish(T x, T& y, F inside) const {
    if (x > largest) {
      y = INFINITY;
      return std::isinf(x) ? TupStatusOk : TupStatusOverflow;
    }
    if (x < smallest) {
      y = 0;
      return std::isinf(x) ? TupStatusOk : TupStatusUnderflow;
    }
    y = inside(x);
    return x < normal ? TupStatusUnderflow : TupStatusOk;
  }
};
}  // namespace vm

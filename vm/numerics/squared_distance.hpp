#pragma once

#include "simd/pairs.hpp"

namespace vm {

/// high + rest.high + rest.low
template <class V>
struct SquaredDistance {
  V high;
  Pair<V> rest;
};

/// x^2 + y^2 for logarithms. Next to a power of two the rest may be all that counts, and it is right to its last places
/// however small it is: the points of the unit circle come as close to it as 2^-2p for p bits, or closer.
template <class V>
[[gnu::always_inline]] inline SquaredDistance<V> squaredDistance(V x, V y) {
  const V greater = max(abs(x), abs(y)), smaller = min(abs(y), abs(x));  // in this order one of them keeps a NaN
  const auto first = twoProduct(greater, greater), second = twoProduct(smaller, smaller);
  const auto sum = fastTwoSum(first.high, second.high), errors = twoSum(first.low, second.low);
  const auto middle = twoSum(sum.low, errors.high), total = fastTwoSum(sum.high, middle.high);
  const auto last = twoSum(middle.low, errors.low), rest = fastTwoSum(total.low, last.high);
  return {total.high, {rest.high, rest.low + last.low}};
}
}  // namespace vm

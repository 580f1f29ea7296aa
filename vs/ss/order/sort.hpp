#pragma once

#include <cstdint>
#include <type_traits>
#include <utility>

/// Sorting and selection of elements by their keys: unsigned integers in the order that is wanted. Every bit pattern
/// has its place among them, so there is but one sorted array, and no NaN can mislead a comparison.
namespace ss::order {

/// What holds the key of an element.
template <class T>
using Bits = std::conditional_t<sizeof(T) == 8, std::uint64_t, std::uint32_t>;

/// How elements become keys and keys become elements.
template <class U>
struct Keys {
  U belowZero = 0, all = 0;  // the bits that change: of elements whose highest bit is set, and of all

  template <class V>
  V of(V element) const {
    return element ^ (signs(element) & V(belowZero)) ^ V(all);
  }
  template <class V>
  V back(V key) const {
    const V element = key ^ V(all);
    return element ^ (signs(element) & V(belowZero));
  }

 private:
  static U signs(U x) { return U(0) - (x >> (8 * sizeof(U) - 1)); }
  template <class V>
  static V signs(V x) {
    return shiftRightSigned(x, 8 * sizeof(U) - 1);
  }
};

/// Real numbers stand in the order -NaN, -infinity, ..., -0, 0, ..., infinity, NaN.
template <class T>
constexpr Keys<Bits<T>> keysOf(bool descending = false) {
  constexpr Bits<T> sign = Bits<T>(1) << (8 * sizeof(T) - 1), everyBit = 2 * sign - 1;
  return {.belowZero = std::is_floating_point_v<T> ? everyBit ^ sign : 0,
          .all = (std::is_unsigned_v<T> ? 0 : sign) ^ (descending ? everyBit : 0)};
}

/// Sorts n elements of 16, 32 or 64 bits in place.
template <class U>
void sort(U* x, std::int64_t n, Keys<Bits<U>> keys);

/// The keys of rank k and k + 1 among n elements, counted from 0; behind the last one comes itself. `work` has room for
/// n elements.
template <class U>
std::pair<U, U> select(const U* x, std::int64_t n, std::int64_t k, Keys<U> keys, U* work);

}  // namespace ss::order

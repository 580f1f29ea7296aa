// Quantiles of plain numbers.
#include "vs/ss/order/quantile.hpp"

#include <algorithm>
#include <cmath>

#include "vs/ss/order/sort.hpp"

namespace ss::order {
namespace {

template <class T>
struct Place {
  std::int64_t rank;
  T fraction;

  Place(std::int64_t n, T order) {
    const T place = static_cast<T>(n - 1) * order, whole = std::trunc(place);
    rank = std::min(static_cast<std::int64_t>(whole), n - 1);
    fraction = place - whole;
  }
  T between(T lower, T upper) const {
    if (fraction == 0 || lower == upper) return lower;
    const T difference = upper - lower;
    if (std::isfinite(difference)) return std::fma(fraction, difference, lower);
    return (1 - fraction) * lower + fraction * upper;
  }
};

template <class T>
auto bits(T* x) {
  using U = std::conditional_t<std::is_const_v<T>, const Bits<T>, Bits<T>>;
  return reinterpret_cast<U*>(x);
}
}  // namespace

template <class T>
void sort(T* x, std::int64_t n) {
  sort(bits(x), n, keysOf<T>());
}

template <class T>
T quantile(const T* x, std::int64_t n, T order, T* work) {
  const Place<T> place(n, order);
  const auto [lower, upper] = select(bits(x), n, place.rank, keysOf<T>(), bits(work));
  const auto number = [](Bits<T> key) { return std::bit_cast<T>(keysOf<T>().back(key)); };
  return place.between(number(lower), number(upper));
}

template <class T>
T quantileOfSorted(const T* x, std::int64_t n, T order) {
  const Place<T> place(n, order);
  return place.between(x[place.rank], x[std::min(place.rank + 1, n - 1)]);
}

#define QUANTILES(T)                                  \
  template void sort(T*, std::int64_t);               \
  template T quantile(const T*, std::int64_t, T, T*); \
  template T quantileOfSorted(const T*, std::int64_t, T);
QUANTILES(float)
QUANTILES(double)
}  // namespace ss::order

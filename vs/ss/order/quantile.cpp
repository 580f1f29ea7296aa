// Quantiles of plain numbers.
#include "vs/ss/order/quantile.hpp"

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>

#include "vs/ss/order/sort.hpp"

namespace ss::order {
namespace {

// Where a quantile lies among n sorted numbers. 5 numbers and an order of 0.3 give 4 * 0.3 = 1.2,
// so rank 1 and a fraction of about 0.2; an order of 1 gives rank 4 and a fraction of 0.
template <class T>
struct Place {
  std::int64_t rank;
  T fraction;

  Place(std::int64_t n, T order) {
    // Single precision rounds an order such as 0.1f to the whole rank that is meant, but lacks some ranks of long data.
    const bool isShort = n <= std::int64_t{1} << std::numeric_limits<T>::digits;
    const double place = isShort ? static_cast<T>(n - 1) * order : static_cast<double>(n - 1) * order;
    const double whole = std::trunc(place);
    rank = std::min(static_cast<std::int64_t>(whole), n - 1);
    fraction = static_cast<T>(place - whole);
  }
};

template <class T>
auto bits(T* x) {
  using U = std::conditional_t<std::is_const_v<T>, const Bits<T>, Bits<T>>;
  return reinterpret_cast<U*>(x);
}

template <class T>
T number(Bits<T> key) {
  return std::bit_cast<T>(keysOf<T>().back(key));
}
}  // namespace

template <class T>
void sort(T* x, std::int64_t n) {
  sort(bits(x), n, keysOf<T>());
}

// There must be at least one element, since key(0) is read before any loop.
template <class T>
void sortIndices(const T* x, std::int64_t n, std::uint64_t* indices) {
  const auto key = [=](std::uint64_t i) { return keysOf<T>().of(std::bit_cast<Bits<T>>(x[i])); };
  Bits<T> least = key(0), greatest = least;
  for (std::int64_t i = 1; i < n; ++i) {
    least = std::min(least, key(i));
    greatest = std::max(greatest, key(i));
  }
  // A word holds an element's number, and above it what there is room for of its key.
  const int width = std::bit_width(static_cast<std::uint64_t>(n - 1));
  // For 1000 doubles the number takes 10 bits; if the range of the keys takes 60, the lowest 6 of
  // these are lost. Taking the least key away first keeps this loss small.
  const int lost = std::max<int>(std::bit_width(greatest - least) + width - 64, 0);
  const std::uint64_t number = (std::uint64_t{1} << width) - 1;
  for (std::int64_t i = 0; i < n; ++i) indices[i] = static_cast<std::uint64_t>((key(i) - least) >> lost) << width | i;
  sort(indices, n, Keys<std::uint64_t>{});
  // One round takes the words whose kept key bits agree, strips them to the numbers and, where
  // bits were lost, sorts them again by their whole keys. last has to be found before the first
  // word is stripped. The number breaks ties, so equal elements keep their order although
  // std::sort isn't stable.
  for (std::int64_t first = 0, end; first < n; first = end) {
    const std::uint64_t last = indices[first] | number;
    for (end = first; end < n && indices[end] <= last; ++end) indices[end] &= number;
    if (lost > 0 && end > first + 1)
      std::sort(indices + first, indices + end,
                [&](std::uint64_t a, std::uint64_t b) { return std::pair(key(a), a) < std::pair(key(b), b); });
  }
}

template <class T>
T quantile(const T* x, std::int64_t n, T order, T* work) {
  const Place<T> place(n, order);
  const auto [lower, upper] = select(bits(x), n, place.rank, keysOf<T>(), bits(work));
  // Both neighbours come as keys, and are turned back into numbers before the fraction is applied.
  return between(number<T>(lower), number<T>(upper), place.fraction);
}

template <class T>
T ofRank(const T* x, std::int64_t n, std::int64_t rank, T* work) {
  return number<T>(select(bits(x), n, rank, keysOf<T>(), bits(work)).first);
}

template <class T>
T quantileOfSorted(const T* x, std::int64_t n, T order) {
  const Place<T> place(n, order);
  // The last rank has no successor, so it is its own neighbour and nothing behind the end is read.
  return between(x[place.rank], x[std::min(place.rank + 1, n - 1)], place.fraction);
}

// Other sources can link only to the types instantiated here, float and double.
#define QUANTILES(T)                                                 \
  template void sort(T*, std::int64_t);                              \
  template void sortIndices(const T*, std::int64_t, std::uint64_t*); \
  template T quantile(const T*, std::int64_t, T, T*);                \
  template T ofRank(const T*, std::int64_t, std::int64_t, T*);       \
  template T quantileOfSorted(const T*, std::int64_t, T);
QUANTILES(float)
QUANTILES(double)
}  // namespace ss::order

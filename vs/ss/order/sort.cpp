// Quick sort in vectors: a partition compresses each vector's smaller keys to the left and its greater ones to the
// right, and a network sorts what fits into sixteen registers.
#include "vs/ss/order/sort.hpp"

#include <algorithm>
#include <array>
#include <cmath>

#include "simd/elements.hpp"

namespace ss::order {
namespace {

using simd::load, simd::store, simd::Vec;

// Keys of 16 bits have wider lanes, as there is no instruction that compresses theirs.
inline Vec<std::uint32_t> load(const std::uint16_t* p) {
  return _mm512_cvtepu16_epi32(_mm256_loadu_si256(reinterpret_cast<const __m256i*>(p)));
}
inline Vec<std::uint32_t> load(const std::uint16_t* p, int k, std::uint16_t others) {
  const auto mask = simd::firstLanes<Vec<std::uint32_t>>(k);
  return _mm512_cvtepu16_epi32(_mm256_mask_loadu_epi16(_mm256_set1_epi16(others), mask, p));
}
inline void store(std::uint16_t* p, Vec<std::uint32_t> x) {
  _mm256_storeu_si256(reinterpret_cast<__m256i*>(p), _mm512_cvtepi32_epi16(x.v));
}
inline void store(std::uint16_t* p, int k, Vec<std::uint32_t> x) {
  _mm256_mask_storeu_epi16(p, simd::firstLanes<Vec<std::uint32_t>>(k), _mm512_cvtepi32_epi16(x.v));
}

template <class U>
constexpr int lanes = Vec<Bits<U>>::count;
template <class U>
constexpr int shortest = 16 * lanes<U>;  // as many as a network takes

template <class U>
void exchange(Vec<U>& a, Vec<U>& b) {
  const Vec<U> lesser = min(a, b);
  b = max(a, b);
  a = lesser;
}

/// The comparators of Batcher's odd-even merge sort.
template <int count>
constexpr auto comparators() {
  std::array<std::pair<int, int>, 64> pairs{};
  std::size_t size = 0;
  for (int run = 1; run < count; run *= 2)
    for (int distance = run; distance > 0; distance /= 2)
      for (int first = distance % run; first + distance < count; first += 2 * distance)
        for (int i = first; i < std::min(first + distance, count - distance); ++i)
          if (i / (2 * run) == (i + distance) / (2 * run)) pairs[size++] = {i, i + distance};
  return std::pair{pairs, size};
}

/// A vector of what a function gives for the number of each lane.
template <class U, class F>
[[gnu::always_inline]] inline Vec<U> perLane(F) {
  return [&]<std::size_t... i>(std::index_sequence<i...>) {
    alignas(64) static constexpr U values[] = {static_cast<U>(F()(static_cast<int>(i)))...};
    return load(values);
  }
  (std::make_index_sequence<lanes<U>>());
}

/// Each lane i of a row keeps the lesser or, where its number has the bit `high`, the greater one of itself and lane
/// i ^ flip of another row.
template <int flip, int high, class U>
[[gnu::always_inline]] inline Vec<U> against(Vec<U> row, Vec<U> other) {
  constexpr auto greater = [] {
    typename Vec<U>::Mask mask = 0;
    for (int i = 0; i < lanes<U>; ++i) mask |= (i & high) != 0 ? 1 << i : 0;
    return mask;
  }();
  const Vec<U> partner = lookup(other, perLane<U>([](int i) { return i ^ flip; }));
  return select(greater, max(row, partner), min(row, partner));
}

/// Sorts rows * lanes keys. The columns are sorted first. Then neighbouring runs of 1, 2, 4, ... columns are merged,
/// which lie below one another column by column: the second run backwards behind the first one rises and falls, and
/// halves of such a sequence compared with each other leave two of them. At last the columns become rows.
template <int rows, class U>
[[gnu::always_inline]] inline void sortVectors(Vec<U> (&v)[rows]) {
  static constexpr auto pairs = comparators<rows>();
  [&]<std::size_t... i>(std::index_sequence<i...>) {
    (exchange(v[pairs.first[i].first], v[pairs.first[i].second]), ...);
  }
  (std::make_index_sequence<pairs.second>());

  const auto merge = [&]<int columns>() __attribute__((always_inline)) {
#pragma GCC unroll 16
    for (int r = 0; r < (rows + 1) / 2; ++r) {
      const Vec<U> row = v[r], mirror = v[rows - 1 - r];
      v[r] = against<2 * columns - 1, columns>(row, mirror);
      v[rows - 1 - r] = against<2 * columns - 1, columns>(mirror, row);
    }
    const auto halve = [&]<int distance>() __attribute__((always_inline)) {
      if constexpr (distance < columns) {
#pragma GCC unroll 16
        for (Vec<U>& row : v) row = against<distance, distance>(row, row);
      }
    };
    halve.template operator()<4>();
    halve.template operator()<2>();
    halve.template operator()<1>();
#pragma GCC unroll 4
    for (int distance = rows / 2; distance > 0; distance /= 2)
#pragma GCC unroll 16
      for (int r = 0; r < rows; ++r)
        if ((r & distance) == 0) exchange(v[r], v[r + distance]);
  };
  merge.template operator()<1>();
  merge.template operator()<2>();
  merge.template operator()<4>();
  if constexpr (lanes<U> == 16) merge.template operator()<8>();

  // Row by row from both halves: as often as the rows can be halved, it turns columns into rows.
  const Vec<U> low = perLane<U>([](int i) { return i / 2 + i % 2 * lanes<U>; });
  const Vec<U> high = perLane<U>([](int i) { return (i + lanes<U>) / 2 + i % 2 * lanes<U>; });
#pragma GCC unroll 4
  for (int round = 1; round < rows; round *= 2) {
    Vec<U> riffled[rows];
#pragma GCC unroll 16
    for (int r = 0; r < rows / 2; ++r) {
      riffled[2 * r] = lookup(v[r], v[r + rows / 2], low);
      riffled[2 * r + 1] = lookup(v[r], v[r + rows / 2], high);
    }
#pragma GCC unroll 16
    for (int r = 0; r < rows; ++r) v[r] = riffled[r];
  }
}

/// Sorts up to rows * lanes elements, and leaves elements of other keys.
template <int rows, class U>
[[gnu::noinline]] void sortShort(U* x, int n, Keys<Bits<U>> from, Keys<Bits<U>> to) {
  const auto active = [=](int row) { return std::clamp(n - row * lanes<U>, 0, lanes<U>); };
  Vec<Bits<U>> v[rows];
#pragma GCC unroll 16
  for (int r = 0; r < rows; ++r) v[r] = load(x + r * lanes<U>, active(r), from.back(~Bits<U>(0)));
#pragma GCC unroll 16
  for (Vec<Bits<U>>& row : v) row = from.of(row);
  sortVectors(v);
#pragma GCC unroll 16
  for (int r = 0; r < rows; ++r) store(x + r * lanes<U>, active(r), to.back(v[r]));
}
template <class U>
void sortShort(U* x, std::int64_t n, Keys<Bits<U>> from, Keys<Bits<U>> to) {
  const int length = static_cast<int>(n);
  if (n <= lanes<U>) return sortShort<1>(x, length, from, to);
  if (n <= 2 * lanes<U>) return sortShort<2>(x, length, from, to);
  if (n <= 4 * lanes<U>) return sortShort<4>(x, length, from, to);
  if (n <= 8 * lanes<U>) return sortShort<8>(x, length, from, to);
  sortShort<16>(x, length, from, to);
}

/// For each mask of eight lanes, their numbers with those in the mask first: a byte each.
constexpr auto firstInMask = [] {
  std::array<std::uint64_t, 256> numbers{};
  for (std::uint64_t mask = 0; mask < 256; ++mask) {
    int place = 0;
    for (const bool in : {true, false})
      for (std::uint64_t i = 0; i < 8; ++i)
        if ((mask >> i & 1) == in) numbers[mask] |= i << 8 * place++;
  }
  return numbers;
}();

/// Puts the keys up to the pivot in front of the others, and returns how many they are.
template <class U>
[[gnu::noinline]] std::int64_t partition(U* x, std::int64_t n, Bits<U> pivot) {
  constexpr int vectors = 8, block = vectors * lanes<U>;
  U *left = x, *right = x + n;
  const auto put = [&](Vec<Bits<U>> v) __attribute__((always_inline)) {
    const typename Vec<Bits<U>>::Mask lesser = v <= Vec<Bits<U>>(pivot);
    const int count = std::popcount(lesser);
    if constexpr (lanes<U> == 8) {
      // What doesn't belong to a side falls on free room.
      const __m128i order = _mm_loadl_epi64(reinterpret_cast<const __m128i*>(&firstInMask[lesser]));
      const Vec<Bits<U>> parted = lookup(v, Vec<Bits<U>>(_mm512_cvtepu8_epi64(order)));
      store(left, parted);
      store(right - lanes<U>, parted);
    } else {
      store(left, compress(lesser, v));
      store(right - (lanes<U> - count), lanes<U> - count, compress(~lesser, v));
    }
    left += count;
    right -= lanes<U> - count;
  };
  // So many keys wait outside that there is always room for a block on both sides.
  const std::int64_t waiting = 2 * block + n % block;
  alignas(64) U outside[3 * block];
  std::copy_n(x, block, outside);
  std::copy_n(x + n - (waiting - block), waiting - block, outside + block);
  const U *first = x + block, *last = x + n - (waiting - block);
  while (first < last) {
    const bool fromLeft = first - left <= right - last;
    const U* from = fromLeft ? first : last - block;
    const U* ahead = fromLeft ? from + 4 * block : from - 4 * block;
    (fromLeft ? first : last) = fromLeft ? first + block : from;
    Vec<Bits<U>> v[vectors];
#pragma GCC unroll 8
    for (int i = 0; i < vectors; ++i) {
      v[i] = load(from + i * lanes<U>);
      _mm_prefetch(ahead + i * lanes<U>, _MM_HINT_T0);
    }
#pragma GCC unroll 8
    for (const Vec<Bits<U>>& keys : v) put(keys);
  }
  // No room is left behind the last ones.
  for (std::int64_t i = 0; i < waiting; i += lanes<U>) {
    const int active = static_cast<int>(std::min<std::int64_t>(waiting - i, lanes<U>));
    const Vec<Bits<U>> v = load(outside + i, active, U(-1));
    const typename Vec<Bits<U>>::Mask all = simd::firstLanes<Vec<Bits<U>>>(active),
                                      lesser = (v <= Vec<Bits<U>>(pivot)) & all;
    const int count = std::popcount(lesser);
    store(left, count, compress(lesser, v));
    left += count;
    right -= active - count;
    store(right, active - count, compress(~lesser & all, v));
  }
  return left - x;
}

/// Pivots from places that no pattern in the data meets.
template <class U>
class Pivots {
 public:
  /// Less than `end`.
  std::int64_t place(std::int64_t end) {
    random = random * 6364136223846793005 + 1442695040888963407;
    return static_cast<std::int64_t>(static_cast<unsigned __int128>(random) * end >> 64);
  }
  Bits<U> next(const U* x, std::int64_t n) {
    const auto some = [&] { return load(x + place(n - lanes<U>)); };
    const auto median = [](Vec<Bits<U>> a, Vec<Bits<U>> b, Vec<Bits<U>> c) {
      return max(min(a, b), min(max(a, b), c));
    };
    const auto ofThree = [&] { return median(some(), some(), some()); };
    Vec<Bits<U>> sample = n < 2000 ? ofThree() : median(ofThree(), ofThree(), ofThree());
    for (const Vec<Bits<U>>& next :
         {perLane<Bits<U>>([](int i) { return i + 1; }), perLane<Bits<U>>([](int i) { return i + 3; })}) {
      const Vec<Bits<U>> second = lookup(sample, next);
      sample = median(sample, second, lookup(second, next));
    }
    alignas(64) Bits<U> lane[lanes<U>];
    store(lane, sample);
    return lane[0];
  }

 private:
  std::uint64_t random = 1;
};

/// Leaves elements where there were keys.
template <class U>
void quickSort(U* x, std::int64_t n, Keys<Bits<U>> keys, Pivots<U>& pivots) {
  while (n > shortest<U>) {
    const Bits<U> pivot = pivots.next(x, n);
    const std::int64_t count = partition(x, n, pivot);
    if (count == n) {
      // Nothing is greater: the pivot and its equals belong to the end.
      n = pivot != 0 ? partition<U>(x, n, pivot - 1) : 0;
      std::fill(x + n, x + count, keys.back(pivot));
    } else if (count < n - count) {
      quickSort(x, count, keys, pivots);
      x += count;
      n -= count;
    } else {
      quickSort(x + count, n - count, keys, pivots);
      n = count;
    }
  }
  sortShort(x, n, Keys<Bits<U>>{}, keys);
}

/// x may be `to`.
template <class U>
void makeKeys(const U* x, std::int64_t n, Keys<Bits<U>> keys, U* to) {
  std::int64_t i = 0;
  for (; i + lanes<U> <= n; i += lanes<U>) store(to + i, keys.of(load(x + i)));
  const int rest = static_cast<int>(n - i);
  store(to + i, rest, keys.of(load(x + i, rest, U(0))));
}

template <class U>
std::pair<U, U> quickSelect(U* x, std::int64_t n, std::int64_t k, Pivots<U>& pivots) {
  const auto greatest = [](const U* x, std::int64_t n) { return *std::max_element(x, x + n); };
  while (n > shortest<U>) {
    const U pivot = pivots.next(x, n);
    std::int64_t count = partition(x, n, pivot);
    if (count == n) {
      count = pivot != 0 ? partition<U>(x, n, pivot - 1) : 0;
      if (k >= count) return {pivot, pivot};
      if (k + 1 == count) return {greatest(x, count), pivot};
      n = count;
    } else if (k + 1 < count) {
      n = count;
    } else if (k >= count) {
      x += count;
      n -= count;
      k -= count;
    } else {
      return {greatest(x, count), *std::min_element(x + count, x + n)};
    }
  }
  sortShort(x, n, Keys<U>{}, Keys<U>{});
  return {x[k], x[std::min(k + 1, n - 1)]};
}

/// Copies the keys from `low` to `high`. Returns how many lie below them, and how many they are.
template <class U>
std::pair<std::int64_t, std::int64_t> copyBetween(const U* x, std::int64_t n, U low, U high, Keys<U> keys, U* to) {
  std::int64_t below = 0, between = 0;
  const auto copy = [&](Vec<U> element, typename Vec<U>::Mask active) __attribute__((always_inline)) {
    const Vec<U> key = keys.of(element);
    const typename Vec<U>::Mask in = (key - Vec<U>(low) <= Vec<U>(high - low)) & active;
    below += std::popcount<typename Vec<U>::Mask>((key < Vec<U>(low)) & active);
    const int count = std::popcount(in);
    if (active == typename Vec<U>::Mask(-1))
      store(to + between, compress(in, key));
    else
      store(to + between, count, compress(in, key));
    between += count;
  };
  std::int64_t i = 0;
  for (; i + lanes<U> <= n; i += lanes<U>) copy(load(x + i), -1);
  const int rest = static_cast<int>(n - i);
  copy(load(x + i, rest, U(0)), simd::firstLanes<Vec<U>>(rest));
  return {below, between};
}
}  // namespace

template <class U>
void sort(U* x, std::int64_t n, Keys<Bits<U>> keys) {
  if (n <= shortest<U>) return sortShort(x, n, keys, keys);
  makeKeys(x, n, keys, x);
  Pivots<U> pivots;
  quickSort(x, n, keys, pivots);
}

template <class U>
std::pair<U, U> select(const U* x, std::int64_t n, std::int64_t k, Keys<U> keys, U* work) {
  Pivots<U> pivots;
  if (n > 16 * shortest<U>) {
    // A sample tells a narrow interval where the two keys lie, but for one time in some hundred.
    const std::int64_t size = std::min<std::int64_t>(n / 64, 4096), step = n / size;
    for (std::int64_t i = 0; i < size; ++i) work[i] = keys.of(x[i * step + pivots.place(step)]);
    quickSort(work, size, Keys<U>{}, pivots);
    const double rank = static_cast<double>(k) / n * size, margin = 1.5 * std::sqrt(size) + 1;
    const U low = rank > margin ? work[static_cast<std::int64_t>(rank - margin)] : 0;
    const U high = rank + margin < size ? work[static_cast<std::int64_t>(rank + margin)] : ~U(0);
    const auto [below, between] = copyBetween(x, n, low, high, keys, work);
    const std::int64_t above = n - below - between;
    if (k >= below && (k + 1 < n - above || above == 0)) return quickSelect(work, between, k - below, pivots);
  }
  makeKeys(x, n, keys, work);
  return quickSelect(work, n, k, pivots);
}

template void sort(std::uint16_t*, std::int64_t, Keys<std::uint32_t>);
#define KEYS(U)                                  \
  template void sort(U*, std::int64_t, Keys<U>); \
  template std::pair<U, U> select(const U*, std::int64_t, std::int64_t, Keys<U>, U*);
KEYS(std::uint32_t)
KEYS(std::uint64_t)
}  // namespace ss::order

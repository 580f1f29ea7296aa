// Sorted, copied, zeroed and filled arrays of every element type.
#include "vs/ss/order/arrays.hpp"

#include <gtest/gtest.h>

#include <algorithm>
#include <compare>
#include <cstring>
#include <numeric>
#include <random>
#include <vector>

#include "tests/support/guarded_array.hpp"

namespace {

// Random bits hold NaNs, with which < is no valid order for a sort. strong_order places them, and
// puts -0 before +0.
template <class T>
bool before(T a, T b) {
  if constexpr (std::is_floating_point_v<T>)
    return std::strong_order(a, b) < 0;
  else
    return a < b;
}

// The length is the seed, so a failure repeats. Filling bytes rather than values lets
// floating-point types get NaNs, infinities and denormals too.
template <class T>
std::vector<T> randomBits(std::size_t length) {
  std::mt19937 random(static_cast<unsigned>(length));
  std::vector<T> x(length);
  const auto bytes = reinterpret_cast<unsigned char*>(x.data());
  std::generate_n(bytes, length * sizeof(T), random);
  return x;
}

template <class T, class Sort>
void expectSorted(Sort sort, bool descending) {
  for (const int length : {1, 5, 100, 257, 1000, 70001}) {
    auto x = randomBits<T>(length), sorted = x;
    GuardedArray<T> work(length), found(length);
    std::ranges::copy(x, found.begin());
    ASSERT_EQ(sort(found.data(), work.data(), length), 0);
    std::ranges::sort(sorted, [=](T a, T b) { return descending ? before(b, a) : before(a, b); });
    // Compared as bytes, since NaN doesn't equal itself and -0 equals +0, which would hide a wrong
    // order.
    ASSERT_EQ(std::memcmp(found.data(), sorted.data(), length * sizeof(T)), 0) << length;
  }
  T one{};
  // A null pointer gives -8 and a bad length -6. With both wrong it is -8, so pointers are looked
  // at first.
  EXPECT_EQ(sort(nullptr, &one, 0), -8);
  EXPECT_EQ(sort(&one, nullptr, 1), -8);
  EXPECT_EQ(sort(&one, &one, 0), -6);
}

template <class T, class Sort>
void expectIndices(Sort sort, bool descending) {
  for (const int length : {1, 5, 2048, 2049, 20000})
    for (const int step : {1, 3, -1}) {
      // Few different elements, whose order shows.
      auto x = randomBits<T>(length * std::abs(step));
      // Every other element repeats one of the 25 at even places below 50, so there are many ties
      // and an unstable sort would be noticed.
      for (std::size_t i = 0; i < x.size(); i += 2) x[i] = x[i % 50];
      // With a negative step the first element is the last in memory, and the walk goes back from
      // there.
      const T* const first = step > 0 ? x.data() : &x.back();
      std::vector<std::int32_t> indices(length), work(length), expected(length);
      // The stride is in bytes, not in elements.
      ASSERT_EQ(sort(first, step * static_cast<int>(sizeof(T)), indices.data(), work.data(), length), 0);
      std::iota(expected.begin(), expected.end(), 0);
      // Descending order swaps the arguments instead of reversing the result, so equal elements
      // keep ascending indices in both directions.
      std::ranges::stable_sort(expected, [=](int a, int b) {
        return descending ? before(first[b * step], first[a * step]) : before(first[a * step], first[b * step]);
      });
      ASSERT_EQ(indices, expected) << length << ' ' << step;
    }
  T x{};
  std::int32_t index;
  EXPECT_EQ(sort(nullptr, 8, &index, &index, 0), -8);
  EXPECT_EQ(sort(&x, 8, nullptr, &index, 1), -8);
  EXPECT_EQ(sort(&x, 8, &index, nullptr, 1), -8);
  EXPECT_EQ(sort(&x, 8, &index, &index, -1), -6);
  // A stride shorter than an element is refused like a bad length.
  EXPECT_EQ(sort(&x, sizeof(T) - 1, &index, &index, 1), -6);
}

TEST(Arrays, AreSortedWhateverTheirBits) {
#define SORTED(t, T)                                                \
  expectSorted<T>(ozt_dft_avx2_hoxsSortRadixAscend_##t##_I, false); \
  expectSorted<T>(ozt_dft_avx2_hoxsSortRadixDescend_##t##_I, true);
  // Each entry of the list gives a suffix for the function names and the element type that belongs
  // to it. Doubles are added by hand.
  ARRAY_INDEX_TYPES(SORTED)
  SORTED(64f, double)
}

TEST(Arrays, HaveStableIndicesForAnyStride) {
#define INDEXED(t, T)                                                 \
  expectIndices<T>(ozt_dft_avx2_hoxsSortRadixIndexAscend_##t, false); \
  expectIndices<T>(ozt_dft_avx2_hoxsSortRadixIndexDescend_##t, true);
  ARRAY_INDEX_TYPES(INDEXED)
}

/// Copies, fills and zeros `length` elements a byte behind an address that suits them.
template <class T, class Copy, class Set, class Zero>
void expectCopies(Copy copy, Set set, Zero zero) {
  for (const int length : {1, 3, 64, 1001}) {
    const auto x = randomBits<T>(length);
    const std::size_t bytes = length * sizeof(T);
    // One byte more on either side, so that comparing the whole of memory also catches writes
    // before or behind the elements.
    std::vector<char> memory(bytes + 2, 'x'), expected = memory;
    const auto to = reinterpret_cast<T*>(memory.data() + 1);
    ASSERT_EQ(copy(x.data(), to, length), 0);
    std::memcpy(expected.data() + 1, x.data(), bytes);
    ASSERT_EQ(memory, expected);
    ASSERT_EQ(set(x[0], to, length), 0);
    // Copied by bytes, as the places are unaligned and the value may be a NaN whose bits must
    // stay.
    for (int i = 0; i < length; ++i) std::memcpy(expected.data() + 1 + i * sizeof(T), x.data(), sizeof(T));
    ASSERT_EQ(memory, expected);
    ASSERT_EQ(zero(to, length), 0);
    std::memset(expected.data() + 1, 0, bytes);
    ASSERT_EQ(memory, expected);
  }
  T x{}, y{};
  EXPECT_EQ(copy(nullptr, &x, 0), -8);
  EXPECT_EQ(copy(&x, nullptr, 1), -8);
  EXPECT_EQ(copy(&x, &y, 0), -6);
  EXPECT_EQ(set(x, nullptr, 1), -8);
  EXPECT_EQ(set(x, &y, -1), -6);
  EXPECT_EQ(zero(nullptr, 0), -8);
  EXPECT_EQ(zero(&x, 0), -6);
}

TEST(Arrays, AreCopiedFilledAndZeroedByteForByte) {
#define COPIED(t, T) expectCopies<T>(ozt_dft_avx2_hoxsCopy_##t, ozt_dft_avx2_hoxsSet_##t, ozt_dft_avx2_hoxsZero_##t);
  ARRAY_TYPES(COPIED)

  // The unchecked ones say where they wrote, or where that ends.
  const std::uint64_t value[] = {1, 2};
  // The fifth word is zero and must stay so while the first call writes two pairs.
  std::uint64_t to[5] = {};
  EXPECT_EQ(ozt_dft_avx2_ownsSet_64sc(1, 2, to, 2), to);
  EXPECT_EQ(std::vector(to, to + 5), (std::vector<std::uint64_t>{1, 2, 1, 2, 0}));
  // The plain fill returns the end of what it wrote, the one for pairs its beginning.
  EXPECT_EQ(ozt_dft_avx2_ownsSet_64s(7, to, 3), to + 3);
  EXPECT_EQ(ozt_dft_avx2_ownsSet_64sc_M7(value, to + 3, 1), to + 3);
  EXPECT_EQ(std::vector(to, to + 5), (std::vector<std::uint64_t>{7, 7, 7, 1, 2}));
  // The first copy moves 8 bytes and returns their end; the second moves 16 to that place and
  // returns its beginning. That makes 1, 1, 2, and the last two words are left from before.
  EXPECT_EQ(ozt_dft_avx2_ownsCopy_8u_AVX(value, to, 8), to + 1);
  EXPECT_EQ(ozt_dft_avx2_ownsCopy_8u(value, to + 1, 16), to + 1);
  EXPECT_EQ(std::vector(to, to + 5), (std::vector<std::uint64_t>{1, 1, 2, 1, 2}));
  EXPECT_EQ(ozt_dft_avx2_ownsZero_8u(to, 16), to);
  // Four 16-bit values fill just the third word.
  EXPECT_EQ(ozt_dft_avx2_ownsSet_16u(0x102, to + 2, 4), to + 2);
  EXPECT_EQ(std::vector(to, to + 5), (std::vector<std::uint64_t>{0, 0, 0x0102010201020102, 1, 2}));
}
}  // namespace

// Plain arrays in ascending and descending order.
#include <algorithm>
#include <cstring>
#include <numeric>

#include "vs/ss/order/arrays.hpp"
#include "vs/ss/order/sort.hpp"

namespace ss::order {
namespace {

// Bits<T> alone has 4 bytes even for smaller types, so an element read through it would take in
// its neighbours.
template <class T>
using Word =
    std::conditional_t<sizeof(T) == 1, std::uint8_t, std::conditional_t<sizeof(T) == 2, std::uint16_t, Bits<T>>>;

template <class T>
int sortArray(T* x, const T* work, int length, bool descending) {
  if (x == nullptr || work == nullptr) return ArrayStatusNullPointer;
  if (length < 1) return ArrayStatusBadSize;
  if constexpr (sizeof(T) > 1) {
    sort(reinterpret_cast<Word<T>*>(x), length, keysOf<T>(descending));
  } else {
    // sort() takes no elements of 8 bits, so bytes are counted and written anew: 3, 1, 3 gives
    // counts[1] = 1 and counts[3] = 2, and ascending becomes 1, 3, 3. The element itself is the
    // index, so a one-byte T has to be unsigned.
    std::int32_t counts[256] = {};
    for (int i = 0; i < length; ++i) ++counts[x[i]];
    for (int i = 0; i < 256; ++i) {
      const int value = descending ? 255 - i : i;
      x = std::fill_n(x, counts[value], static_cast<T>(value));
    }
  }
  return 0;
}

/// Digits of eleven bits, the lowest first: each time the numbers found so far are put behind one another by the next
/// digit of their elements.
template <class T>
int sortIndices(const T* x, int stride, std::int32_t* indices, std::int32_t* work, int length, bool descending) {
  if (x == nullptr || indices == nullptr || work == nullptr) return ArrayStatusNullPointer;
  // Elements below the first one have a stride too.
  if (length < 1 || static_cast<unsigned>(stride) < sizeof(T)) return ArrayStatusBadSize;
  // The stride counts bytes, and memcpy reads at any alignment. For signed 16-bit numbers in
  // ascending order, -1 gets the key 0x7FFF and 0 gets 0x8000. Keys have 32 bits, so T may have 4
  // bytes at most.
  const auto key = [=, keys = keysOf<T>(descending)](std::int64_t i) {
    Word<T> element;
    std::memcpy(&element, reinterpret_cast<const char*>(x) + i * stride, sizeof element);
    return keys.of(static_cast<std::uint32_t>(element));
  };
  constexpr int fewest = 2048;
  if (length <= fewest) {
    std::uint64_t elements[fewest];
    // With the key in the upper half and the index in the lower one, a sort of plain integers puts
    // equal keys in the order of their indices, descending too. copy_n then cuts each word down to
    // its index.
    for (int i = 0; i < length; ++i) elements[i] = std::uint64_t{key(i)} << 32 | i;
    sort(elements, length, Keys<std::uint64_t>{});
    std::copy_n(elements, length, indices);
    return 0;
  }
  constexpr int digits = (8 * sizeof(T) + 10) / 11, values = 2048;
  std::int32_t places[digits][values] = {};
  // One pass counts for all digits, as moving indices about doesn't change how often a digit's
  // value occurs.
  for (int i = 0; i < length; ++i)
    for (int d = 0; d < digits; ++d) ++places[d][key(i) >> 11 * d & (values - 1)];
  // The last digit's places are in the caller's array.
  for (int d = 0; d < digits; ++d) {
    // Counts become the first place of each value: 2, 0, 3 turns into 0, 2, 2.
    std::exclusive_scan(places[d], places[d] + values, places[d], 0);
    // Three digits write to indices, work, indices; two write to work, indices.
    const bool last = (digits - d) % 2 != 0;
    const std::int32_t* const from = last ? work : indices;
    std::int32_t* const to = last ? indices : work;
    for (int i = 0; i < length; ++i) {
      // In the first round neither array has been filled yet.
      const std::int32_t element = d == 0 ? i : from[i];
      // Going forward and raising the place after each use keeps equal digits in the order of the
      // round before; otherwise the order by lower digits would be lost.
      to[places[d][key(element) >> 11 * d & (values - 1)]++] = element;
    }
  }
  return 0;
}
}  // namespace
}  // namespace ss::order

#define SORTED(t, T)                                                         \
  int ozt_dft_avx2_hoxsSortRadixAscend_##t##_I(T* x, T* work, int length) {  \
    return ss::order::sortArray(x, work, length, false);                     \
  }                                                                          \
  int ozt_dft_avx2_hoxsSortRadixDescend_##t##_I(T* x, T* work, int length) { \
    return ss::order::sortArray(x, work, length, true);                      \
  }
// double joins this list alone, since sortIndices() has keys of 32 bits.
ARRAY_INDEX_TYPES(SORTED)
SORTED(64f, double)

#define INDEXED(t, T)                                                                                               \
  int ozt_dft_avx2_hoxsSortRadixIndexAscend_##t(const T* x, int stride, std::int32_t* indices, std::int32_t* work,  \
                                                int length) {                                                       \
    return ss::order::sortIndices(x, stride, indices, work, length, false);                                         \
  }                                                                                                                 \
  int ozt_dft_avx2_hoxsSortRadixIndexDescend_##t(const T* x, int stride, std::int32_t* indices, std::int32_t* work, \
                                                 int length) {                                                      \
    return ss::order::sortIndices(x, stride, indices, work, length, true);                                          \
  }
ARRAY_INDEX_TYPES(INDEXED)

// Packing and unpacking against the loops that define them.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <array>
#include <cfenv>
#include <cstdint>
#include <limits>
#include <random>

#include "tests/support/guarded_array.hpp"
#include "vm/frame/dispatch.hpp"

// Declares the tables of one element type. The name is used again below, after the #undef, for the
// expression that gathers these tables into a struct.
#define TABLES(t)             \
  DISPATCH_TABLE(t##PackI);   \
  DISPATCH_TABLE(t##PackM);   \
  DISPATCH_TABLE(t##PackV);   \
  DISPATCH_TABLE(t##UnpackI); \
  DISPATCH_TABLE(t##UnpackM); \
  DISPATCH_TABLE(t##UnpackV);
TABLES(s)
TABLES(d)
TABLES(c)
TABLES(z)
#undef TABLES

namespace {
using std::int32_t, std::int64_t;

struct Tables {
  AnyKernel *packI, *packM, *packV, *unpackI, *unpackM, *unpackV;
};
#define TABLES(t)                                                                                            \
  Tables {                                                                                                   \
    ozt_tup_kernel_##t##PackI_ttab, ozt_tup_kernel_##t##PackM_ttab, ozt_tup_kernel_##t##PackV_ttab,          \
        ozt_tup_kernel_##t##UnpackI_ttab, ozt_tup_kernel_##t##UnpackM_ttab, ozt_tup_kernel_##t##UnpackV_ttab \
  }

// Shared by all the helpers and seeded by default, so the data repeat from run to run but depend
// on the order of the calls.
std::mt19937 randomBits;

/// Elements of `words` 32-bit words, and a caller with integers of type Int.
template <int words, class Int>
struct Packing {
  using Element = std::array<std::uint32_t, words>;
  using Array = GuardedArray<Element>;
  // Tells the kernel the size of its caller's integers, as the last argument.
  static constexpr int width = sizeof(Int) == 4 ? 1 : 0;

  /// A 32-bit argument leaves the upper half of its register to chance.
  static int64_t passed(int64_t x) {
    // A count of -1 keeps 0xFFFFFFFF below and gets random bits above, so a kernel that doesn't
    // extend the lower half itself sees a wild number.
    return width == 1 ? (x & 0xFFFFFFFF) | static_cast<int64_t>(randomBits()) << 32 : x;
  }

  template <class A, class B>
  static void call(AnyKernel kernel, int64_t n, const Element* from, A a, B b) {
    // Packing takes the increment, index or mask before the destination and unpacking takes it
    // after, so A and B are deduced. The count is disguised here, but an increment must go through
    // passed() at the call.
    reinterpret_cast<void (*)(int64_t, const Element*, A, B, int)>(kernel)(passed(n), from, a, b, width);
  }

  /// Any bits, the first ones a signalling NaN.
  static void fill(Array& array) {
    for (Element& x : array)
      for (std::uint32_t& word : x) word = randomBits();
    // Floating-point arithmetic would make this NaN quiet and raise FE_INVALID; a plain move does
    // neither.
    if (!array.empty()) array[0].fill(words == 1 ? 0x7F800001 : 0x7FF00001);
  }

  static void compare(const Tables& tables, int n) {
    SCOPED_TRACE(testing::Message() << words << " words, " << sizeof(Int) << "-byte integers, n = " << n);
    // A negative count acts like zero: the arrays are empty and the loops don't run.
    const int size = std::max(n, 0);

    for (const int increment : {1, 3, 0, -2}) {
      // The wide array is as long as it must be; a negative increment starts at its end.
      const int wide = size == 0 ? 0 : (size - 1) * std::abs(increment) + 1, start = increment < 0 ? wide - 1 : 0;
      // With n = 7 and an increment of -2, wide is 13 and start is 12, so the elements read are
      // 12, 10 and so on down to 0. An increment of 0 needs one element, read n times.
      Array from(wide), to(size), expected(size);
      fill(from);
      for (int i = 0; i < n; ++i) expected[i] = from[start + i * increment];
      call(tables.packI[0], n, from.data() + start, passed(increment), to.data());
      EXPECT_THAT(to, testing::ElementsAreArray(expected)) << "PackI " << increment;

      // The whole of back is compared, so unpacking must also leave the gaps between its targets
      // alone.
      Array back(wide), expectedBack(wide);
      for (int i = 0; i < n; ++i) expectedBack[start + i * increment] = to[i];
      call(tables.unpackI[0], n, to.data(), back.data() + start, passed(increment));
      EXPECT_THAT(back, testing::ElementsAreArray(expectedBack)) << "UnpackI " << increment;
    }

    GuardedArray<Int> index(size), mask(size);
    std::size_t chosen = 0;
    for (int i = 0; i < n; ++i) {
      // The indices count from the middle of the array: for a size of 7 they run from -3 to 3.
      // They may repeat.
      index[i] = randomBits() % size - size / 2;
      // Whatever isn't zero chooses an element, including negative numbers and the minimum, whose
      // lower bits are all zero.
      mask[i] = std::array<Int, 6>{0, 0, 0, 1, -1, std::numeric_limits<Int>::min()}[randomBits() % 6];
      chosen += mask[i] != 0;
    }
    Array from(size), to(size), expected(size), back(size), expectedBack(size);
    fill(from);
    for (int i = 0; i < n; ++i) expected[i] = from[size / 2 + index[i]];
    call(tables.packV[1], n, from.data() + size / 2, index.data(), to.data());
    EXPECT_THAT(to, testing::ElementsAreArray(expected)) << "PackV";
    // Where an index repeats, the last element written wins, so the kernel must store in order.
    for (int i = 0; i < n; ++i) expectedBack[size / 2 + index[i]] = from[i];
    call(tables.unpackV[1], n, from.data(), back.data() + size / 2, index.data());
    EXPECT_THAT(back, testing::ElementsAreArray(expectedBack)) << "UnpackV";

    // Only as long as the number of chosen elements.
    Array packed(chosen), expectedPacked(chosen);
    for (int i = 0, j = 0; i < n; ++i)
      if (mask[i] != 0) expectedPacked[j++] = from[i];
    call(tables.packM[2], n, from.data(), mask.data(), packed.data());
    EXPECT_THAT(packed, testing::ElementsAreArray(expectedPacked)) << "PackM";
    // Both arrays still hold the result of UnpackV, so elements with a zero mask must keep what
    // they had.
    for (int i = 0, j = 0; i < n; ++i)
      if (mask[i] != 0) expectedBack[i] = packed[j++];
    call(tables.unpackM[2], n, packed.data(), back.data(), mask.data());
    EXPECT_THAT(back, testing::ElementsAreArray(expectedBack)) << "UnpackM";
  }
};
}  // namespace

TEST(Pack, MovesTheChosenElementsBitForBit) {
  std::feclearexcept(FE_ALL_EXCEPT);
  // The counts lie on and around multiples of 8 and 16, where loops over whole vectors hand over
  // to their remainders.
  for (const int n : {-1, 0, 1, 2, 7, 8, 15, 16, 17, 33, 100}) {
    Packing<1, int32_t>::compare(TABLES(s), n);
    Packing<1, int64_t>::compare(TABLES(s), n);
    Packing<2, int32_t>::compare(TABLES(d), n);
    Packing<2, int64_t>::compare(TABLES(d), n);
    // Complex singles have the two words of a double but tables of their own.
    Packing<2, int32_t>::compare(TABLES(c), n);
    Packing<2, int64_t>::compare(TABLES(c), n);
    Packing<4, int32_t>::compare(TABLES(z), n);
    Packing<4, int64_t>::compare(TABLES(z), n);
  }
  // Not even the signalling NaNs may leave a flag behind.
  EXPECT_EQ(std::fetestexcept(FE_ALL_EXCEPT), 0);
}

OZT_EXPORT void _tupdPackM(int n, const double* from, const int32_t* mask, double* to);

TEST(Pack, EntriesHave32BitIntegers) {
  const double from[] = {1, 2, 3, 4};
  const int32_t mask[] = {0, 5, 0, 7};
  double to[] = {0, 0, 0};
  // Read as 64-bit integers, the first two masks would be 5 * 2^32 and 7 * 2^32 and choose 1 and
  // 2. The third result stays 0, as two elements are chosen.
  _tupdPackM(4, from, mask, to);
  EXPECT_THAT(to, testing::ElementsAre(2, 4, 0));
}

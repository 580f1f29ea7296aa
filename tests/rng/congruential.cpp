// The congruential generators: what seeds make of them, and how their numbers round.
#include <gtest/gtest.h>

#include <cfenv>
#include <cmath>

#include "tests/rng/support/streams.hpp"

namespace {

using Words = std::vector<std::uint32_t>;

template <class T>
T* state(const StreamPtr& s) {
  // The generator's state starts directly behind the Stream header, so one past the header is its
  // first word. The stream must outlive the pointer.
  return reinterpret_cast<T*>(s.get() + 1);
}

TEST(Congruential, TakesItsStateFromTheSeeds) {
  // Seeds are taken modulo m, and a state of 0 becomes 1: ~0u is 2m + 1 and gives 1, and 2m gives
  // 0 and so 1 too. MCG59 keeps 59 bits, so an upper word of 0xF8000006 leaves 6. For MRG32K3A ~0u
  // is m1 + 208 or m2 + 22852, and only three zeros together get a 1 in front.
  constexpr std::uint32_t m = 0x7FFFFFFF, m1 = 4294967087, m2 = 4294944443;
  const struct {
    int identifier;
    std::vector<Words> seeds;  // all of them give the same
    Words state;
  } cases[] = {
      {rng::id::MCG31M1, {{}, {0}, {1}, {m}, {m + 1}, {2 * m}, {~0u}, {1, 2}}, {1, 1132489760}},
      {rng::id::MCG59, {{}, {0}, {0, 0}, {1}, {1, 0x08000000}, {1, 0, 3}}, {1, 0, 0x9B23C5FD, 0x11376}},
      {rng::id::MCG59, {{5, 6}, {5, 0xF8000006}}, {5, 6, 0x9B23C5FD, 0x11376}},
      {rng::id::MRG32K3A, {{}, {1}}, {1, 1, 1, 1, 1, 1}},
      {rng::id::MRG32K3A, {{0, 0, 0, 0, 0, 0}, {m1, m1, m1, m2, m2, m2, 9}}, {1, 0, 0, 1, 0, 0}},
      {rng::id::MRG32K3A, {{m1, m1 + 1, ~0u, m2, m2 + 5, ~0u}}, {0, 1, 208, 0, 5, 22852}},
      {rng::id::WH, {{}, {0, 2 * 16770643}}, {1, 1, 1, 1, 125, 117, 127, 126}},
      {4 + 272, {{9, 16766360, 0, 8, 7}}, {9, 1, 1, 8, 126, 127, 125, 124}},
  };
  for (const auto& c : cases)
    for (const Words& seeds : c.seeds) {
      const StreamPtr s = newStream(c.identifier, seeds);
      const std::uint32_t* words = state<std::uint32_t>(s);
      EXPECT_EQ(Words(words, words + c.state.size()), c.state) << std::hex << c.identifier;
    }
}

// Last bits count here: other machines must give the same numbers.
template <class T, class Number>
void expectNumbers(int identifier, T a, T b, int n, Number number) {
  // Twins from one seed: s gives the rounded numbers, t the integers behind them. A number may
  // take several words, hence the stride of words.size() / n below, which is 4 for WH.
  const StreamPtr s = newStream(identifier, {99}), t = newStream(identifier, {99});
  const std::vector<T> got = numbers(s, n, a, b);
  const Words words = integers(t, n);
  for (int i = 0; i < n; ++i)
    ASSERT_EQ(got[i], number(&words[i * words.size() / n])) << std::hex << identifier << ' ' << i;
}

template <class T>
class CongruentialNumbers : public testing::Test {};
using Types = testing::Types<float, double>;
TYPED_TEST_SUITE(CongruentialNumbers, Types);

TYPED_TEST(CongruentialNumbers, RoundAsTheyAlwaysHave) {
  using T = TypeParam;
  const T a = T(-0.1), b = T(0.7), width = b - a;
  const bool single = sizeof(T) == 4;
  expectNumbers<T>(rng::id::MCG31M1, a, b, 999, [=](const std::uint32_t* x) {
    return std::fma(static_cast<T>(*x), width * T(single ? 0x1p-31 : 1 / 2147483647.), a);
  });
  expectNumbers<T>(rng::id::MCG59, a, b, 999, [=](const std::uint32_t* x) {
    // Singles pass through double too, so the 59 bits are rounded here and again by the cast.
    const double word = static_cast<double>(std::uint64_t{x[1]} << 32 | x[0]);
    return std::fma(static_cast<T>(word), width * T(0x1p-59), a);
  });
  expectNumbers<T>(rng::id::MRG32K3A, a, b, 999, [=](const std::uint32_t* z) {
    // The scale is formed in double and rounded to T once, whereas the generators above multiply
    // by a width already rounded to T.
    return std::fma(static_cast<T>((double(b) - double(a)) * (1 / 4294967087.)), static_cast<T>(*z), a);
  });
  // Few numbers add up in another order than many.
  constexpr double r[] = {1 / 16770647., 1 / 16770643., 1 / 16770623., 1 / 16770617.};
  // The fma runs in double even for singles, which are therefore rounded to T only at the end.
  const auto result = [=](double sum) { return static_cast<T>(std::fma(width, sum - std::trunc(sum), double(a))); };
  expectNumbers<T>(rng::id::WH, a, b, 15, [=](const std::uint32_t* x) {
    return result(x[0] * r[0] + x[1] * r[1] + x[2] * r[2] + x[3] * r[3]);
  });
  expectNumbers<T>(rng::id::WH, a, b, 999, [=](const std::uint32_t* x) {
    return result(std::fma(x[1], r[1], x[0] * r[0]) + std::fma(x[3], r[3], x[2] * r[2]));
  });
}

TYPED_TEST(CongruentialNumbers, RoundToNearestWhateverTheCallersDirection) {
  // The bounds are such that their scale needs no rounding.
  for (const int identifier : {rng::id::MCG31M1, rng::id::MCG59, rng::id::WH}) {
    const StreamPtr s = newStream(identifier, {99}), t = newStream(identifier, {99});
    const auto expected = numbers<TypeParam>(s, 999, 0.5, 1);
    std::fesetround(FE_UPWARD);
    const auto got = numbers<TypeParam>(t, 999, 0.5, 1);
    // Reset before the comparison, as the direction belongs to the whole thread.
    std::fesetround(FE_TONEAREST);
    EXPECT_EQ(got, expected) << std::hex << identifier;
  }
}

TEST(Congruential, SinglesOfMCG59RoundTwice) {
  // Doubles are 64 apart here, so the -1 is rounded away. That leaves 3 * 2^34, a tie between the
  // singles 2^35 and 2^36 above 2^58, and the even one is 2^36. A single rounding would see less
  // than half and give 2^35.
  const std::uint64_t x = (1ull << 58) + (3ull << 34) - 1;
  const StreamPtr s = newStream(rng::id::MCG59, {static_cast<std::uint32_t>(x), static_cast<std::uint32_t>(x >> 32)});
  EXPECT_EQ(numbers(s, 1, 0.f, 0x1p59f)[0], 0x1p58f + 0x1p36f);
}

}  // namespace

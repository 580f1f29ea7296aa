// Uniform numbers, integers and bits.
#include <gtest/gtest.h>

#include <climits>
#include <cmath>

#include "tests/rng/support/streams.hpp"
#include "vs/rng/distributions.hpp"

namespace {

using Integers = std::vector<std::int32_t>;
using Words = std::vector<std::uint32_t>;

template <class T, class F>
void expectUniform(F uniform) {
  // One more than a vector has places.
  const std::vector<T> given = {-0.5, 0, 0.25, 1, 1.5, 0.5, 0.75, 0, 0, -0.5, 0, 0.25, 1, 1.5, 0.5, 0.75, 2};
  // The given numbers u as 2 + 4 * u: -0.5 becomes 0 and 1.5 becomes 8, both outside of 2 to 6.
  // The accurate method must pull them back to the nearer bound.
  const std::vector<T> free = {0, 2, 3, 6, 8, 4, 5, 2, 2, 0, 2, 3, 6, 8, 4, 5, 10};
  std::vector<T> inside = free, r(given.size());
  for (T& x : inside) x = std::clamp<T>(x, 2, 6);

  EXPECT_EQ(uniform(0, streamOf(given).get(), r.size(), r.data(), 2, 6), 0);
  EXPECT_EQ(r, free);
  EXPECT_EQ(uniform(RngMethodAccurate, streamOf(given).get(), r.size(), r.data(), 2, 6), 0);
  EXPECT_EQ(r, inside);

  r = {-0.0, NAN};
  // streamOf copies the numbers, so r can be overwritten with the results. NaN must come through
  // the accurate method's bounds as NaN.
  const StreamPtr stream = streamOf(r);
  EXPECT_EQ(uniform(RngMethodAccurate, stream.get(), 2, r.data(), 0, 1), 0);
  EXPECT_TRUE(std::isnan(r[1]));
  // The two numbers are used up: the next draw must report that and leave r as it is. A negative
  // count asks for nothing, so it succeeds even on this empty stream.
  r = {7};
  EXPECT_EQ(uniform(RngMethodAccurate, stream.get(), 1, r.data(), 0, 1), RngStatusCallbackEmpty);
  EXPECT_EQ(r[0], 7);
  EXPECT_EQ(uniform(RngMethodAccurate, stream.get(), -1, r.data(), 0, 1), 0);
}

TEST(Uniform, LeavesTheIntervalUnlessTheMethodForbidsIt) {
  expectUniform<float>(_gaksRngUniform);
  expectUniform<double>(_gakdRngUniform);
}

TEST(IntegerUniform, TakesTheFloorAndNeverTheUpperBound) {
  const std::vector<double> given = {0, 0.16, 0.17, 0.49, 0.5, 0.6, 0.99, 1};
  // For -3 to 3, 0.17 gives -1.98 and so -2, and 1 gives 2 rather than the bound 3. An empty
  // interval gives its only end. The widest one is 2^32 - 1 long, more than a 32-bit int holds:
  // 0.5 gives -0.5 there, hence -1.
  const struct {
    std::int32_t a, b;
    Integers expected;
  } cases[] = {
      {-3, 3, {-3, -3, -2, -1, 0, 0, 2, 2}},
      {0, 1, {0, 0, 0, 0, 0, 0, 0, 0}},
      {5, 5, {5, 5, 5, 5, 5, 5, 5, 5}},
      {INT_MIN, INT_MAX, {INT_MIN, -1460288881, -1417339208, -42949674, -1, 429496728, 2104533974, INT_MAX - 1}},
  };
  for (const auto& c : cases) {
    Integers r(given.size());
    EXPECT_EQ(_gakiRngUniform(0, streamOf(given).get(), r.size(), r.data(), c.a, c.b), 0);
    EXPECT_EQ(r, c.expected);
  }

  // More than a block, the last one cut short.
  const int n = 2050;
  const StreamPtr stream = newStream(rng::id::MT19937), twin = newStream(rng::id::MT19937);
  // The extra element, 77, must survive: nothing may be written behind the n results.
  Integers r(n + 1, 77), expected;
  EXPECT_EQ(_gakiRngUniform(0, stream.get(), n, r.data(), 10, 20), 0);
  // These are positive, so the cast to int is the floor.
  for (double x : numbers<double>(twin, n, 10, 20)) expected.push_back(static_cast<int>(x));
  expected.push_back(77);
  EXPECT_EQ(r, expected);
  EXPECT_EQ(_gakiRngUniform(0, stream.get(), -5, r.data(), 10, 20), 0);
  // Both streams have used up the same amount, and the call for -5 numbers took nothing.
  EXPECT_EQ(integers(stream, 10), integers(twin, 10));

  EXPECT_EQ(_gakiRngUniform(0, streamOf(std::vector<double>(1024)).get(), 1025, r.data(), 10, 20),
            RngStatusCallbackEmpty);
}

TEST(UniformBits, ComeFromGeneratorsThatHaveThem) {
  using rng::id::MCG59;
  const int n = 4099;  // words
  for (const int identifier :
       {MCG59, 3, rng::id::MT19937, rng::id::MT2203 + 5, rng::id::SFMT19937, rng::id::ARS5, rng::id::PHILOX4X32X10}) {
    SCOPED_TRACE(identifier);
    const StreamPtr raw = newStream(identifier), narrow = newStream(identifier), wide = newStream(identifier);
    const bool isLehmer = identifier == MCG59 || identifier == 3;
    Words own(isLehmer ? 2 * n : n), expected(n), r(n);
    EXPECT_EQ(_gakiRngUniformBits(0, raw.get(), n, own.data()), 0);
    // Two words make one output of 59 bits here, the low word first. Shifting by 27 leaves its
    // upper 32 bits. The other generators give their words as they are.
    for (int i = 0; i < n; ++i)
      expected[i] = isLehmer ? (own[2 * i + 1] * (std::uint64_t{1} << 32) + own[2 * i]) >> 27 : own[i];

    EXPECT_EQ(_gakiRngUniformBits32(0, narrow.get(), n, r.data()), 0);
    EXPECT_EQ(r, expected);

    // n is odd, so 2049 pairs use 4098 of the words; the earlier word of a pair is the lower half.
    std::vector<std::uint64_t> pairs(n / 2);
    EXPECT_EQ(_gakiRngUniformBits64(0, wide.get(), n / 2, pairs.data()), 0);
    for (int i = 0; i < n / 2; ++i)
      ASSERT_EQ(pairs[i], std::uint64_t{expected[2 * i + 1]} << 32 | expected[2 * i]) << i;
  }

  for (const int identifier : {rng::id::MCG31M1, rng::id::R250, rng::id::MRG32K3A, rng::id::WH + 7, rng::id::Sobol,
                               rng::id::Niederr, 0, 276, 277, 278}) {
    // A refusal must neither write r nor move the stream, which the untouched twin shows.
    const StreamPtr stream = newStream(identifier), untouched = newStream(identifier);
    std::uint64_t r = 7;
    EXPECT_EQ(_gakiRngUniformBits32(0, stream.get(), 1, reinterpret_cast<std::uint32_t*>(&r)),
              RngStatusBitsNotSupported);
    EXPECT_EQ(_gakiRngUniformBits64(0, stream.get(), 1, &r), RngStatusBitsNotSupported);
    EXPECT_EQ(r, 7u);
    EXPECT_EQ(integers(stream, 1), integers(untouched, 1));
  }
}

}  // namespace

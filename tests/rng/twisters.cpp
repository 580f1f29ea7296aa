// The shift-register generators: their seeding, and jumps by polynomials.
#include <flint/nmod_poly.h>
#include <gtest/gtest.h>

#include <random>

#include "tests/rng/support/streams.hpp"
#include "tests/support/allocations.hpp"
#include "vs/rng/polynomial.hpp"

namespace {

using Words = std::vector<std::uint32_t>;

TEST(Twisters, StartWithThePublishedNumbers) {
  const struct {
    int identifier;
    Words key, numbers;
  } cases[] = {
      {rng::id::MT19937, {0x123, 0x234, 0x345, 0x456}, {1067595299, 955945823, 477289528, 4107218783, 4228976476}},
      {rng::id::SFMT19937, {0x1234, 0x5678, 0x9ABC, 0xDEF0}, {2920711183, 3885745737, 3501893680, 856470934}},
  };
  // Each number is one 32-bit word here, so as many outputs are drawn as there are numbers to
  // compare.
  for (const auto& c : cases) EXPECT_EQ(integers(newStream(c.identifier, c.key), c.numbers.size()), c.numbers);
}

TEST(Twisters, UseTheSeedsTheyAreGiven) {
  for (int identifier : {rng::id::R250, rng::id::MT19937, rng::id::MT2203, rng::id::SFMT19937}) {
    // A new stream for each call, so that the 1000 outputs compared start at the first one.
    const auto first = [&](const Words& seeds) { return integers(newStream(identifier, seeds), 1000); };
    EXPECT_EQ(first({}), first({1}));
    EXPECT_NE(first({}), first({2}));
    // More seeds than the 624 words of an MT19937 state. Changing the last one shows whether the
    // seeding reads them to the end.
    Words many(700, 5);
    const Words all = first(many);
    many.back() = 6;
    if (identifier == rng::id::R250)
      EXPECT_EQ(first(many), all);  // takes 250 words as they are
    else
      EXPECT_NE(first(many), all);
  }
}

TEST(R250, FillsItsStateFromOneSeed) {
  const StreamPtr s = newStream(rng::id::R250, {0, 7});  // 0 counts as 1, the others don't count
  // The state lies right behind the stream's header.
  const std::uint32_t* state = reinterpret_cast<const std::uint32_t*>(s.get() + 1);
  std::linear_congruential_engine<std::uint64_t, 69069, 0, std::uint64_t{1} << 32> engine(1);
  for (int i = 0; i < 250; ++i) {
    std::uint32_t expected = engine();
    // Words 3, 10, 17 and so on to 220 lose their top `place` bits and get the next one set: word
    // 3 has bit 31 set, word 10 has bit 31 cleared and bit 30 set. This staircase keeps the 32
    // words linearly independent. Words from 227 on stay as the engine gave them.
    const int place = (i - 3) / 7;
    if (i >= 3 && i % 7 == 3 && place < 32) expected = expected << place >> place | 0x80000000 >> place;
    EXPECT_EQ(state[i], expected) << i;
  }
}

// From 8,388,608 words on a skip is a jump.
TEST(Twisters, JumpToWhereDrawingLeads) {
  for (int identifier : {rng::id::MT19937, rng::id::MT2203 + 77, rng::id::SFMT19937})
    for (const auto& [before, count] : {std::pair{0, 8388607}, {3, 8388608}, {1000, 8388610}}) {
      // Twins: one draws the numbers, the other skips them. Drawing 3 or 1000 before makes the
      // skip start inside the state rather than at its beginning.
      const StreamPtr drawn = newStream(identifier), skipped = newStream(identifier);
      integers(drawn, before);
      integers(skipped, before);
      integers(drawn, count);
      ASSERT_EQ(__gakSkipAheadStream(skipped.get(), count), 0);
      // Equal images mean equal states, which says more than a few equal outputs would.
      EXPECT_EQ(save(skipped), save(drawn)) << identifier << ": " << before << " + " << count;
    }
}

TEST(Twisters, StayWhereTheyAreWhenAJumpFails) {
  for (int identifier : {rng::id::MT19937, rng::id::MT2203, rng::id::SFMT19937}) {
    const StreamPtr s = newStream(identifier);
    integers(s, 1001);
    const Image before = save(s);
    const int live = Allocations::live;
    // The next allocation fails, and just that one: the same skip works below without a reset.
    Allocations::failing = 0;
    EXPECT_EQ(__gakSkipAheadStream(s.get(), std::uint64_t{1} << 60), RngStatusNoMemory);
    EXPECT_EQ(save(s), before);
    EXPECT_EQ(__gakSkipAheadStream(s.get(), std::uint64_t{1} << 60), 0);
    // Neither the failed jump nor the finished one may keep memory.
    EXPECT_EQ(Allocations::live, live);
  }
}

// A polynomial over the field of two elements. It owns FLINT's memory, so a copy would clear that
// twice.
struct Polynomial {
  nmod_poly_t p;
  Polynomial() { nmod_poly_init(p, 2); }
  ~Polynomial() { nmod_poly_clear(p); }
};

TEST(Polynomials, GiveThePowersOfX) {
  std::mt19937_64 random(1);
  // The degrees lie on both sides of word boundaries. Powers below the degree are their own
  // remainder, the degree itself is the first that needs reducing, and the largest use all 64 bits
  // of n.
  for (int degree : {2, 31, 32, 63, 64, 65, 300, 2203})
    for (std::uint64_t n : {std::uint64_t{0}, std::uint64_t(degree) - 1, std::uint64_t(degree), std::uint64_t{12345},
                            (std::uint64_t{1} << 62) + 12345, ~std::uint64_t{0}}) {
      Polynomial modulus, x, power;
      Words exponents;
      for (int i = 0; i <= degree; ++i) {
        // The terms 1 and x^degree stay in; those between are kept by the toss of a coin. The
        // exponents come out ascending.
        if (i > 0 && i < degree && random() % 2 == 0) continue;
        exponents.push_back(i);
        nmod_poly_set_coeff_ui(modulus.p, i, 1);
      }
      nmod_poly_set_coeff_ui(x.p, 1, 1);
      nmod_poly_powmod_ui_binexp(power.p, x.p, n, modulus.p);
      // Longer than a remainder needs and full of ones, so that words left unwritten show. For
      // degree 32, one word would do and there are 3; FLINT gives 0 for the coefficients beyond
      // its polynomial, so the rest must be zero.
      Words remainder(degree / 32 + 2, ~0u);
      ASSERT_EQ(__gakPolyRem(n, degree, exponents.size(), exponents.data(), remainder.size(), remainder.data()), 0);
      for (int i = 0; i < 32 * static_cast<int>(remainder.size()); ++i)
        ASSERT_EQ(remainder[i / 32] >> i % 32 & 1, nmod_poly_get_coeff_ui(power.p, i))
            << degree << ' ' << n << ' ' << i;
    }
}

}  // namespace

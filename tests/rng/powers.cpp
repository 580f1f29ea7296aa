// How congruential generators jump.
#include "vs/rng/powers.hpp"

#include <gmock/gmock.h>

#include <vector>

namespace {

using Terms = std::array<std::uint32_t, 3>;

TEST(Powers, AreReduced) {
  EXPECT_EQ(__gakiPowMod(2, 10, 1000), 24u);
  // 0xFFFFFFFF is one more than the modulus, so it counts as 1.
  EXPECT_EQ(__gakiPowMod(0xFFFFFFFF, 3, 0xFFFFFFFE), 1u);  // the base may be greater than the modulus
  // The modulus is prime, so exponents that are equal modulo 4294967086, one less, give the same
  // power.
  EXPECT_EQ(__gakiPowMod(5, ~std::uint64_t{0}, 4294967087),
            __gakiPowMod(5, ~std::uint64_t{0} % 4294967086, 4294967087));
  EXPECT_EQ(__gakiPowMod2P31M1(2, 30), 1u << 30);
  EXPECT_EQ(__gakiPowMod2P31M1(2, 31), 1u);
  // The power 2^57 of an odd number is 1 modulo 2^59.
  EXPECT_EQ(__gakiPowMod2P59(3, std::uint64_t{1} << 57), 1u);
  EXPECT_EQ(__gakiPowMod2P59(~std::uint64_t{0}, 1), (std::uint64_t{1} << 59) - 1);
  EXPECT_EQ(__gakiPowMod(7, 0, 11) + __gakiPowMod2P31M1(7, 0) + __gakiPowMod2P59(7, 0), 3u);
}

TEST(Powers, OfAStepAreTheStepRepeated) {
  const rng::Recurrence& r = rng::mrg32k3a[0];
  Terms x = {1, 2, 3};
  // A step drops the first term and appends 1403580 times the second less 810728 times the first:
  // 2807160 - 810728 = 1996432.
  for (const Terms& expected : {Terms{2, 3, 1996432}, Terms{3, 1996432, 2589284}}) {
    __gakiVect3PowMod(x.data(), r.c, r.m, 1);
    EXPECT_EQ(x, expected);
  }
  Terms jumped = {1, 2, 3};
  __gakiVect3PowMod(jumped.data(), r.c, r.m, 1000);
  // x has made two steps above, so 998 are left.
  for (int i = 0; i < 998; ++i) __gakiVect3PowMod(x.data(), r.c, r.m, 1);
  EXPECT_EQ(jumped, x);
}

// By squaring and by the table.
TEST(Powers, OfAStepAreTheSameOnBothRoads) {
  // The lowest word comes first: {3, 0, 0, 1} is 3 + 2^192, which needs the last matrix of a
  // component's table. An empty count and 0 must leave the terms alone, and zeros in high words
  // must not lead past the table.
  const std::vector<std::vector<std::uint64_t>> counts = {{},           {0},
                                                          {1},          {12345678901234},
                                                          {5, 1},       {1, 2, ~std::uint64_t{0}},
                                                          {3, 0, 0, 1}, {7, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}};
  const decltype(&__gakiVect3PowArrayMod_M1) byTable[] = {__gakiVect3PowArrayMod_M1, __gakiVect3PowArrayMod_M2};
  for (int i : {0, 1}) {
    const rng::Recurrence& r = rng::mrg32k3a[i];
    const std::uint32_t* table = _gak_mrg32k3a_skipahead_table.data() + i * mrg32k3aJumpWords;
    for (const auto& count : counts) {
      Terms squared = {12345, 67890, 13579}, looked = squared;
      EXPECT_EQ(__gakiVect3PowArrayMod(squared.data(), r.c, r.m, count.size(), count.data()), 0);
      byTable[i](looked.data(), count.size(), count.data(), table);
      EXPECT_EQ(looked, squared);
    }
  }
}

TEST(Powers, AreTabulatedForBothComponents) {
  const std::vector<std::uint32_t> table(_gak_mrg32k3a_skipahead_table.begin(), _gak_mrg32k3a_skipahead_table.end());
  // Matrix i advances by 2^i steps and is stored row by row. A component has 193 of them, for 2^0
  // to 2^192, so matrix 194 is the square of the second component's step.
  const auto matrix = [&](int i) { return std::vector(table.begin() + 9 * i, table.begin() + 9 * i + 9); };
  // The last row holds 4294967087 - 810728 = 4294156359 in place of -810728.
  EXPECT_THAT(matrix(0), testing::ElementsAre(0, 1, 0, 0, 0, 1, 4294156359, 1403580, 0));
  EXPECT_THAT(matrix(1), testing::ElementsAre(0, 0, 1, 4294156359, 1403580, 0, 0, 4294156359, 1403580));
  EXPECT_THAT(matrix(194), testing::ElementsAre(0, 0, 1, 4293573854, 0, 527612, 2706407399, 4293573854, 3497978192));
}

}  // namespace

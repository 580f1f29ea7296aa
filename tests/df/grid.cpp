/*
 * Checks which knots a Subbotin spline gets and which piece a point falls into. A helper reads
 * back all nx + 1 knots, which the first test compares with values worked out by hand for listed
 * and even nodes, with and without conditions. The second asks for pieces directly, including
 * cells out of range and a NaN.
 */
#include "df/grid.hpp"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <limits>
#include <vector>

using std::int64_t;
using testing::ElementsAre;

namespace {

constexpr int64_t given = 8, even = 12;  // conditions of a Subbotin spline: all knots, or the ends of an even subgrid

template <class T>
std::vector<T> knots(int64_t nx, std::vector<T> x, int64_t hint, std::vector<T> conditions = {}, int64_t type = given) {
  const df::SubbotinKnots<T> knots(nx, x.data(), hint, conditions.empty() ? nullptr : conditions.data(), type);
  std::vector<T> t;
  for (int64_t k = 0; k <= nx; ++k) t.push_back(knots[k]);
  return t;
}

}  // namespace

TEST(SubbotinKnots, ComeFromConditionsOrLieHalfway) {
  EXPECT_THAT(knots<float>(4, {0, 1, 3, 6}, 0), ElementsAre(0, 0.5, 2, 4.5, 6));
  // The two ends with hint 4 stand for nodes 0, 2, 4, 6, so the inner knots are 1, 3, 5.
  EXPECT_THAT(knots<double>(4, {0, 6}, 4), ElementsAre(0, 1, 3, 5, 6));
  EXPECT_THAT(knots<float>(5, {0, 1, 2, 3, 4}, 2, {0.5, 3.5}, even), ElementsAre(0, 0.5, 1.5, 2.5, 3.5, 4));
  EXPECT_THAT(knots<double>(5, {0, 4}, 4, {0.5, 3.5}, even), ElementsAre(0, 0.5, 1.5, 2.5, 3.5, 4));
  // The outer conditions, both 9, are ignored: the first and last knot are the end nodes.
  EXPECT_THAT(knots<double>(3, {0, 1, 2}, 0, {9, 0.25, 1.75, 9}), ElementsAre(0, 0.25, 1.75, 2));
  EXPECT_THAT(knots<double>(2, {0, 1}, 0, {0.75, 0.75}, even), ElementsAre(0, 0.75, 1));
  // The ends of a uniform partition stay the caller's, whatever the step rounds to.
  const std::vector<float> rounded = knots<float>(42, {0, 1}, 4, {}, given);
  EXPECT_EQ(rounded.back(), 1);
}

TEST(SubbotinKnots, DecideThePiece) {
  const double x[] = {0, 1, 2, 3};
  const df::SubbotinKnots<double> knots(4, x, 0, nullptr, given);
  const struct {
    int64_t cell;
    double t;
    int64_t piece;
  } cases[] = {{0, -5, 0},  {1, 0, 0}, {1, 0.49, 0},
               {1, 0.5, 1}, {2, 1, 1}, {2, 1.5, 2},
               {3, 3, 3},   {4, 9, 3}, {2, std::numeric_limits<double>::quiet_NaN(), 1},
               {-7, 0, 0},  {99, 3, 3}};
  for (const auto& c : cases) EXPECT_EQ(knots.piece(c.cell, c.t), c.piece) << c.cell << ' ' << c.t;
}

/*
 * Builds linear and cubic splines from sample data and holds their pieces against the conditions
 * that define them, against fixed numbers and against another library's splines. A piece has its
 * coefficients in rising powers of the distance from its left node, so value, slope and second
 * derivative at its right end follow by Horner's scheme. A Sample carries nodes, values,
 * conditions and a task, which a test may alter before it calls the construction. The last test
 * spoils a valid task in many ways and expects a certain status and untouched coefficients.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <limits>

#include "tests/df/sample.hpp"

using std::int64_t;

namespace {

template <class T>
struct ConstructionOf : WithThreads {};
TYPED_TEST_SUITE(ConstructionOf, Precisions);

}  // namespace

TYPED_TEST(ConstructionOf, LinearPiecesJoinTheValues) {
  using T = TypeParam;
  for (const int64_t xHint : {0, 4})
    for (const int64_t yHint : {0, 0x20})
      for (const int64_t ny : {1, 3, 6})
        for (const int64_t nx : {2, 3, 21, 127, 128, 1025, 1026, 2100}) {
          SCOPED_TRACE(testing::Message() << xHint << ' ' << yHint << ' ' << ny << ' ' << nx);
          Sample<T> s(nx, ny, xHint, yHint, 2);
          Threads::usable = 3;
          ASSERT_EQ(Api<T>::linear(s.task, 0, 0, &Threads::services), 0);
          for (int64_t j = 0; j < ny; ++j)
            for (int64_t i = 0; i < s.pieces; ++i) {
              const T left = s.at(j, i), rise = s.at(j, i + 1) - left, slope = rise / (s.nodes[i + 1] - s.nodes[i]);
              ASSERT_EQ(s.piece(j, i)[0], left);
              // With up to 127 values in all, or on an even partition, the slope has to equal the
              // quotient exactly: 21 nodes for 6 functions make 126. Beyond that, as with 128
              // nodes for one function, a relative error of two epsilons is allowed.
              if (xHint == 4 || nx * ny <= 127) {
                ASSERT_EQ(s.piece(j, i)[1], slope);
              } else {
                ASSERT_NEAR(s.piece(j, i)[1], slope, 2 * std::numeric_limits<T>::epsilon() * std::abs(slope));
              }
            }
        }
}

/// Four conditions make a cubic: each piece is held against those that its spline is defined by.
TYPED_TEST(ConstructionOf, DefaultCubicPiecesMeetTheirConditions) {
  using T = TypeParam;
  constexpr double tolerance = 40 * std::numeric_limits<T>::epsilon();
  for (const int64_t bcType : {1, 2, 12, 24, 36, 48, 64})
    for (const int64_t xHint : {0, 4})
      for (const int64_t yHint : {0x10, 0x20})
        for (const int64_t ny : {1, 3, 6})
          for (const int64_t nx : {3, 4, 5, 40, 700}) {
            SCOPED_TRACE(testing::Message() << bcType << ' ' << xHint << ' ' << yHint << ' ' << ny << ' ' << nx);
            Sample<T> s(nx, ny, xHint, yHint, 4);
            s.task->bcType = bcType;
            // Periodic splines are refused unless the first and the last value agree.
            if (bcType == 64)
              for (int64_t j = 0; j < ny; ++j) s.at(j, nx - 1) = s.at(j, 0);
            ASSERT_EQ(Api<T>::defaultCubic(s.task, 0, 0, nullptr), 0);
            for (int64_t j = 0; j < ny; ++j) {
              for (int64_t i = 0; i < s.pieces; ++i) {
                const T* const c = s.piece(j, i);
                // Widths are taken in double, so that for float the check adds hardly any rounding
                // of its own.
                const double h = double(s.nodes[i + 1]) - s.nodes[i];
                ASSERT_EQ(c[0], s.at(j, i));
                ASSERT_NEAR(c[0] + h * (c[1] + h * (c[2] + h * c[3])), s.at(j, i + 1), tolerance);
                if (i > 0) {
                  // The coefficient of the square is half the second derivative. Inner conditions
                  // begin at node 1, hence the shift by one.
                  ASSERT_EQ(2 * c[2], s.inner[i - 1]);
                }
                if (i < s.pieces - 1) {
                  // The second derivative at the right end must reach the next node's condition,
                  // so that neighbouring pieces join without a break.
                  ASSERT_NEAR(2 * c[2] + 6 * h * c[3], s.inner[i], 4 * tolerance);
                }
              }
              const T *const first = s.piece(j, 0), *const last = s.piece(j, nx - 2);
              const double h = double(s.nodes[nx - 1]) - s.nodes[nx - 2];
              const double slope = last[1] + h * (2 * last[2] + 3 * h * last[3]), bend = 2 * last[2] + 6 * h * last[3];
              switch (bcType) {
                case 1:
                  // Not-a-knot: the two pieces at an end share their cubic coefficient. Three
                  // nodes have a single inner condition, which then holds throughout both pieces,
                  // so these are parabolas.
                  EXPECT_EQ(first[3], nx == 3 ? 0 : s.piece(j, 1)[3]);
                  EXPECT_EQ(last[3], nx == 3 ? 0 : s.piece(j, nx - 3)[3]);
                  // Goes on with the next function, past the checks of given ends behind the
                  // switch.
                  continue;
                case 2:
                  EXPECT_EQ(first[2], 0);
                  EXPECT_NEAR(bend, 0, 4 * tolerance);
                  continue;
                case 64:
                  // One condition serves both ends, as they are the same point of the period.
                  EXPECT_EQ(2 * first[2], s.ends[0]);
                  EXPECT_NEAR(bend, s.ends[0], 4 * tolerance);
                  continue;
              }
              // Bits 4 and 8 make the left and the right condition a slope instead of a second
              // derivative. With 36, which is 4 + 32, the left end has a slope and the right one a
              // second derivative; with 24 it is the other way round.
              EXPECT_EQ((bcType & 4) != 0 ? first[1] : 2 * first[2], s.ends[0]);
              EXPECT_NEAR((bcType & 8) != 0 ? slope : bend, s.ends[1], 4 * tolerance);
            }
          }
}

/// Callers rely on the last bits, so every operation has its place. Of three cells: the slope and the cubic coefficient
/// of the middle one, all but the value of the first, and again slope and cubic coefficient of the last.
TYPED_TEST(ConstructionOf, DefaultCubicGivesItsBits) {
  using T = TypeParam;
  // The middle cell depends on the inner second derivatives 5 and -7 alone, so the first two
  // numbers below are the same for every type: the slope is -6/7 - 7 * (2 * 5 - 7) / 6 = -4.357
  // and the cubic coefficient (-7 - 5) / (6 * 7) = -0.2857.
  const T x[] = {0, 3, 10, 21}, y[] = {1, 2, -4, 1}, second[] = {5, -7}, ends[] = {0.6875, -0.8125};
  const struct {
    int64_t bcType;
    double single[7], full[7];
  } splines[] = {
      {1,
       {-0x1.16db6ep2, -0x1.24924ap-2, -0x1.89e7ap3, 0x1.44924ap2, -0x1.24924ap-2, 0x1.261a9ap6, -0x1.24924ap-2},
       {-0x1.16db6db6db6dbp2, -0x1.2492492492492p-2, -0x1.89e79e79e79e7p3, 0x1.4492492492492p2, -0x1.2492492492492p-2,
        0x1.261a98ef606a6p6, -0x1.2492492492492p-2}},
      {2,
       {-0x1.16db6ep2, -0x1.24924ap-2, -0x1.155556p1, 0, 0x1.1c71c8p-2, 0x1.a1f07cp4, 0x1.b26c9ep-4},
       {-0x1.16db6db6db6dbp2, -0x1.2492492492492p-2, -0x1.1555555555554p1, 0, 0x1.1c71c71c71c71p-2, 0x1.a1f07c1f07c1fp4,
        0x1.b26c9b26c9b26p-4}},
      {12,
       {-0x1.16db6ep2, -0x1.24924ap-2, 0x1.6p-1, -0x1.6d5558p0, 0x1.bed098p-2, 0x1.4568bap4, 0x1.3b186ep-3},
       {-0x1.16db6db6db6dbp2, -0x1.2492492492492p-2, 0x1.6p-1, -0x1.6d55555555554p0, 0x1.bed097b425edp-2,
        0x1.4568ba2e8ba2ep4, 0x1.3b186d3f475b6p-3}},
      {48,
       {-0x1.16db6ep2, -0x1.24924ap-2, -0x1.6d5556p1, 0x1.6p-2, 0x1.eaaaacp-3, 0x1.b9c5d2p4, 0x1.8p-4},
       {-0x1.16db6db6db6dbp2, -0x1.2492492492492p-2, -0x1.6d55555555555p1, 0x1.6p-2, 0x1.eaaaaaaaaaaaap-3,
        0x1.b9c5d1745d174p4, 0x1.8p-4}},
      {64,
       {-0x1.16db6ep2, -0x1.24924ap-2, -0x1.6d5556p1, 0x1.6p-2, 0x1.eaaaacp-3, 0x1.8dc5d2p4, 0x1.dd1746p-4},
       {-0x1.16db6db6db6dbp2, -0x1.2492492492492p-2, -0x1.6d55555555555p1, 0x1.6p-2, 0x1.eaaaaaaaaaaaap-3,
        0x1.8dc5d1745d174p4, 0x1.dd1745d1745d2p-4}},
  };
  for (const auto& s : splines) {
    T c[3][4];
    const Task<T> task(4, x, 0, 1, y, 0, 0);
    Api<T>::editSpline(task, 4, 0, s.bcType, ends, 8, second, c[0], 0);
    ASSERT_EQ(Api<T>::defaultCubic(task, 0, 0, nullptr), 0);
    // The numbers for float are floats written out in full, so widening the results to double
    // loses nothing and the comparison is exact.
    EXPECT_THAT((std::array<double, 7>{c[1][1], c[1][3], c[0][1], c[0][2], c[0][3], c[2][1], c[2][3]}),
                testing::ElementsAreArray(sizeof(T) == 4 ? s.single : s.full))
        << s.bcType;
  }
}

/// The splines that GSL 2.7 makes of these points: their second derivatives at the nodes, and the values and slopes in
/// the middle of the cells.
TEST(DefaultCubic, GivesTheSplineOfItsSecondDerivatives) {
  const double x[] = {0, 0.5, 1.25, 2, 3.5, 4};
  const struct {
    int64_t bcType;
    double y[6], second[6], values[5], slopes[5];
  } splines[] = {
      {2,
       {1, 2, 0.5, -1, 0.25, 3},
       {0, -10.279511533242877, 2.2650384441429212, 1.2193577566711897, 6.5427408412483032, 0},
       {1.6606173677069198, 1.5317588195386704, -0.37249830393487104, -1.4665451153324289, 1.5227696743554953},
       {2.2141564902758932, -2.3920171867933062, -1.9673224785165082, 0.50062189054726369, 5.6363071008593399}},
      {64,
       {1, 2, 0.5, -1, 0.25, 1},
       {4.5089285714285712, -11.044642857142856, 1.8095238095238093, 3.8065476190476186, -0.9910714285714286},
       {1.6021205357142856, 1.5746721540178572, -0.44744001116071419, -0.77092633928571397, 0.5700334821428571},
       {2.3240327380952381, -2.4016927083333335, -2.0624069940476191, 1.1331845238095242, 1.3854166666666665}},
  };
  for (const auto& s : splines) {
    double c[5][4];
    const Task<double> task(6, x, 0, 1, s.y, 0, 0);
    // The spline is rebuilt from its own second derivatives: the first goes in as the end
    // condition, which the periodic type reads, and those from node 1 on are the inner conditions.
    Api<double>::editSpline(task, 4, 0, s.bcType, s.second, 8, s.second + 1, c[0], 0);
    ASSERT_EQ(Api<double>::defaultCubic(task, 0, 0, nullptr), 0);
    for (int i = 0; i < 5; ++i) {
      const double t = (x[i + 1] - x[i]) / 2;
      EXPECT_NEAR(c[i][0] + t * (c[i][1] + t * (c[i][2] + t * c[i][3])), s.values[i], 1e-14);
      EXPECT_NEAR(c[i][1] + t * (2 * c[i][2] + t * 3 * c[i][3]), s.slopes[i], 1e-14);
    }
  }
}

TYPED_TEST(ConstructionOf, RefusalsWriteNothing) {
  using T = TypeParam;
  using S = Sample<T>;
  // Starts from a task with sound values, lets change spoil it and demands the exact status. Type
  // 2 needs no end conditions. The check relies on a Sample's coefficients starting as NaN: one
  // that is a number has been written.
  const auto check = [](auto construct, int64_t mode, int status, auto change) {
    S s(5, 2, 0, 0, 4);
    s.task->bcType = 2;
    change(s);
    EXPECT_EQ(construct(s.task, 0, mode, &Threads::services), status);
    for (const T c : s.c) EXPECT_TRUE(std::isnan(c));
  };
  // The first function fits and the second gets the ends under test, so a mismatch there must be
  // found before any piece of the first is written.
  const auto periodic = [](S& s, T first, T last) {
    s.task->bcType = 64;
    s.at(0, 4) = s.at(0, 0);
    s.at(1, 0) = first;
    s.at(1, 4) = last;
  };
  // Says where the kinds differ: whether mode 1 is refused, whether boundary types are looked at,
  // whether type 0 is accepted (open) and whether inner conditions are required (given).
  const struct {
    DFConstruction<T>* build;
    int64_t nodes;  // one too few
    bool refusesModes, cubic = true, open = false, given = false;
  } kinds[] = {{Api<T>::linear, 1, true, false},
               {Api<T>::defaultCubic, 2, false, true, false, true},
               {Api<T>::naturalCubic, 1, true},
               {Api<T>::akimaCubic, 4, false, true, true},
               {Api<T>::besselCubic, 3, false},
               {Api<T>::hymanCubic, 3, false},
               {Api<T>::hermiteCubic, 2, false, true, false, true}};
  for (const auto& kind : kinds) {
    SCOPED_TRACE(&kind - kinds);
    // Kinds that refuse modes get mode 1 and must say so although the node count is wrong as well;
    // the others get mode 0 and report the count.
    check(kind.build, kind.refusesModes, kind.refusesModes ? DfStatusUnsupportedMode : DfStatusBadNodeCount,
          [&](S& s) { s.task->nx = kind.nodes; });
    // Two errors at once pin the order of the checks: the node count comes before the hint and, in
    // the next check, the hint before the boundary type.
    check(kind.build, 0, DfStatusBadNodeCount, [&](S& s) { s.task->nx = kind.nodes, s.task->yHint = 1; });
    for (const int64_t hint : {1, 0x11, 0x30, 0x40, 0x100})
      check(kind.build, 0, DfStatusBadValueHint, [=](S& s) { s.task->yHint = hint, s.task->bcType = 3; });
    check(kind.build, 0, DfStatusNullValues, [](S& s) { s.task->yPtrs[1] = nullptr; });
    check(kind.build, 0, DfStatusNullCoefficients, [](S& s) { s.task->coeffPtrs[1] = nullptr; });
    check(kind.build, 0, DfStatusPeriodicMismatch, [&](S& s) { periodic(s, 1, 2); });
    // NaN equals nothing, not even itself, so two NaN ends don't match.
    check(kind.build, 0, DfStatusPeriodicMismatch, [&](S& s) { periodic(s, NaN<T>, NaN<T>); });
    S zeros(5, 2, 0, 0, 4);
    // Zeros of either sign compare equal and must pass.
    periodic(zeros, T{0}, -T{0});
    EXPECT_EQ(zeros.build(kind.build, 64), 0);
    if (!kind.cubic) continue;

    // The end conditions are missing too, but an unknown type has to be reported first.
    for (const int64_t type : {0, 3, 4, 6, 32, 65, 128, -1})
      if (type != 0 || !kind.open)
        check(kind.build, 0, DfStatusBadBoundaryCondType, [=](S& s) { s.task->bcType = type, s.task->bc = nullptr; });
    for (const int64_t type : {12, 24, 36, 48, 64})
      check(kind.build, 0, DfStatusNullBoundaryCond, [=](S& s) { s.task->bcType = type, s.task->bc = nullptr; });
    if (kind.given) check(kind.build, 0, DfStatusBadInternalCond, [](S& s) { s.task->ic = nullptr; });
    // Periodic splines have a condition only where the spline's type says so, or the kind reads it.
    S unconditional(5, 2, 0, 0, 4);
    periodic(unconditional, 1, 1);
    unconditional.task->splineType = 2;
    unconditional.task->bc = nullptr;
    EXPECT_EQ(unconditional.build(kind.build, 64), kind.given ? DfStatusNullBoundaryCond : DfStatusOk);
  }
  // Two nodes are enough for a natural spline with other ends, but not-a-knot ends need a second
  // cell.
  check(Api<T>::naturalCubic, 0, DfStatusBadNodeCount, [](S& s) { s.task->nx = 2, s.task->bcType = 1; });
}

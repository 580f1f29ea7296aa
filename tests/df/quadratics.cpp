/*
 * Builds quadratic splines and checks their coefficients against the conditions that define them,
 * against reference numbers and against a known parabola. A Sample holds nodes, values and a
 * coefficient array that starts as NaN; a test first changes nodes or task fields and then calls
 * build, which sets bcType and runs the constructor. Piece i is read as c[0] + c[1] * t + c[2] * t
 * * t, with t measured from node i. After a refusal the coefficients must still be NaN.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <vector>

#include "tests/df/sample.hpp"

using std::int64_t;

namespace {

// With type subbotin each node has its own piece, and the pieces meet at knots between the nodes.
// knotsGiven takes nx + 1 knots, the outer ones included; evenKnots takes two numbers, the first
// and the last inner knot. middleValue is a bcType that sets the value in the middle of the first
// cell.
constexpr int64_t middleValue = 0x80, subbotin = 1, knotsGiven = 8, evenKnots = 12;

template <class T>
struct Quadratics : testing::Test {};
TYPED_TEST_SUITE(Quadratics, Precisions);

/// Knots t with x[0] = t[0] < x[0] < t[1] < x[1] and so on, each in the same part of its cell.
template <class T>
std::vector<T> knotsBetween(const std::vector<T>& x, T part) {
  // For n nodes there are n + 1 knots: nodes 0, 1, 2, 3 with part 0.5 give 0, 0.5, 1.5, 2.5, 3.
  // With part 0 the second knot falls on the first node, so that result is not fit to be passed
  // on.
  std::vector<T> t = {x.front()};
  for (std::size_t i = 1; i < x.size(); ++i) t.push_back(x[i - 1] + part * (x[i] - x[i - 1]));
  t.push_back(x.back());
  return t;
}

}  // namespace

TYPED_TEST(Quadratics, StandardOnesMeetTheirConditions) {
  using T = TypeParam;
  for (const int64_t xHint : {0, 4})
    for (const int64_t yHint : {0, 0x20})
      for (const int64_t ny : {1, 3, 6})
        for (const int64_t nx : {2, 3, 4, 30, 513, 1100}) {
          SCOPED_TRACE(testing::Message() << xHint << ' ' << yHint << ' ' << ny << ' ' << nx);
          Sample<T> s(nx, ny, xHint, yHint, 3);
          // i * i % 7 is at most 4, so a node moves by at most 1/8 and the cells stay between
          // 29/32 and 35/32 wide.
          if (xHint == 0) s.place([](int64_t i) { return i + T(i * i % 7) / 32; });
          ASSERT_EQ(s.build(Api<T>::quadratic, middleValue), 0);
          for (int64_t j = 0; j < ny; ++j) {
            const T* const first = s.piece(j, 0);
            const double half = (double(s.nodes[1]) - s.nodes[0]) / 2;
            EXPECT_NEAR(first[0] + half * (first[1] + half * first[2]), s.ends[0],
                        10 * std::numeric_limits<T>::epsilon());
            // One condition fixes the first piece; each further slope is twice the mean slope of
            // the cell minus the slope before it. Errors are handed on in the same way, hence a
            // tolerance that grows with slope and bend.
            for (int64_t i = 0; i < s.pieces; ++i) {
              const T* const c = s.piece(j, i);
              const double h = double(s.nodes[i + 1]) - s.nodes[i];
              // The pieces swing ever wider: they are as large as their slopes.
              const double tolerance =
                  20 * std::numeric_limits<T>::epsilon() * (1 + std::abs(c[1]) + std::abs(h * c[2]));
              ASSERT_EQ(c[0], s.at(j, i));
              ASSERT_NEAR(c[0] + h * (c[1] + h * c[2]), s.at(j, i + 1), tolerance) << i;
              if (i < s.pieces - 1) {
                ASSERT_NEAR(c[1] + 2 * h * c[2], s.piece(j, i + 1)[1], 10 * tolerance) << i;
              }
            }
          }
        }
}

/// Slopes at the nodes and half second derivatives of the pieces as SciPy 1.10 gives them (make_interp_spline).
TEST(SubbotinSplines, AreThoseOfOthers) {
  const double x[] = {0, 0.5, 1.25, 2, 3.5, 4, 5.5, 6.25}, y[] = {1, 2, 0.5, -1, 0.25, 3, 3.25, 2};
  const double knots[] = {0, 0.125, 1, 1.5, 3.25, 3.75, 4.5, 6, 6.25}, ends[] = {0.75, -1.5};
  // The first spline is built without knots and with bcType 2, which gives half bends of 0 at both
  // ends whatever the array ends holds. In the second, bit 4 of 36 makes ends[0] a slope, seen
  // again as 0.75, while -1.5 is a second derivative and comes back as the half bend -0.75.
  const struct {
    const double* knots;
    int64_t bcType;
    double slopes[8], halfBends[8];
  } splines[] = {
      {nullptr,
       2,
       {2.5478283303556397, 0.35651500893307675, -2.4956050625315376, -1.3828846337438456, 4.770505162091022,
        4.490052007328305, -1.5254729075460616, -1.713731253040196},
       {0.0, -4.382626642845126, 0.5797998808923066, 0.9038273574912827, 3.198432506398629, -3.759338815924064,
        -0.2510111273255138, 0.0}},
      {knots,
       36,
       {0.75, 0.5082538731170101, -2.8490464774041224, -1.1120679635005213, 4.279679073039386, 4.361824882957477,
        -1.2713803487826787, -2.145559825608668},
       {10.725238380648971, -3.8974076293936433, 1.0802145577450217, 1.1968712350310902, 4.799137897924363,
        -4.63484627808818, -0.4991794768259882, -0.75}},
  };
  for (const auto& s : splines) {
    double c[8][3];
    const Task<double> task(8, x, 0, 1, y, 0, 0);
    Api<double>::editSpline(task, 3, subbotin, s.bcType, ends, knotsGiven, knots, c[0], 0);
    task->ic = s.knots;
    ASSERT_EQ(Api<double>::quadratic(task, 0, 0, nullptr), 0);
    for (int i = 0; i < 8; ++i) {
      EXPECT_EQ(c[i][0], y[i]);
      EXPECT_NEAR(c[i][1], s.slopes[i], 1e-14) << i;
      EXPECT_NEAR(c[i][2], s.halfBends[i], 2e-14) << i;
    }
  }
}

/// Every way to give the nodes, the knots, the ends and the values leads to the same parabola.
TYPED_TEST(Quadratics, SubbotinOnesGiveParabolasBack) {
  using T = TypeParam;
  // Bit 4 makes the left condition a slope and bit 8 the right one; without the bit it is a second
  // derivative. So 12 takes two slopes, 24 and 36 one of each, and 48 two second derivatives.
  for (const int64_t bcType : {12, 24, 36, 48})
    for (const int64_t xHint : {0, 4})
      for (const int64_t yHint : {0, 0x20})
        for (const int64_t ny : {1, 9})
          for (const int64_t nx : {3, 4, 40, 513, 600})
            for (const T part : {T{0}, T{0.25}, T{0.625}}) {  // 0: no knots given
              SCOPED_TRACE(testing::Message()
                           << bcType << ' ' << xHint << ' ' << yHint << ' ' << ny << ' ' << nx << ' ' << part);
              Sample<T> s(nx, ny, xHint, yHint, 3, subbotin);
              if (xHint == 0) s.place([](int64_t i) { return i + T(i * i % 7) / 16; });
              const std::vector<T> knots = knotsBetween(s.nodes, part);
              // The first and the last inner knot: nodes 2, 2.25, 2.5 with part 0.25 have the
              // knots 2, 2.0625, 2.3125, 2.5, of which the middle two are kept.
              const T few[] = {knots[1], knots[nx - 1]};
              const double length = double(s.nodes[nx - 1]) - s.nodes[0];
              const auto value = [&](double t) { return t / length * (2 - t / length); };
              const auto slope = [&](double t) { return (2 - 2 * t / length) / length; };
              const double bend = -1 / (length * length);
              for (int64_t i = 0; i < nx; ++i)
                for (int64_t j = 0; j < ny; ++j) s.at(j, i) = value(double(s.nodes[i]) - s.nodes[0]) + j;
              // The third coefficient is half the second derivative, but a condition takes the
              // whole, hence 2 * bend.
              s.ends[0] = (bcType & 4) != 0 ? slope(0) : 2 * bend;
              s.ends[1] = (bcType & 8) != 0 ? slope(length) : 2 * bend;
              const bool even = xHint == 4 && part == T{0.25};  // so are the knots
              s.task->icType = even ? evenKnots : knotsGiven;
              s.task->ic = part == 0 ? nullptr : even ? few : knots.data();
              ASSERT_EQ(s.build(Api<T>::quadratic, bcType), 0);
              // Function j is raised by j, so the values and their rounding errors grow with ny,
              // while slopes and bends stay the same.
              const double tolerance = 100 * (ny + 1) * std::numeric_limits<T>::epsilon();
              for (int64_t j = 0; j < ny; ++j)
                for (int64_t i = 0; i < nx; ++i) {
                  const T* const c = s.piece(j, i);
                  ASSERT_EQ(c[0], s.at(j, i));
                  ASSERT_NEAR(c[1], slope(double(s.nodes[i]) - s.nodes[0]), tolerance) << i;
                  ASSERT_NEAR(c[2], bend, 4 * tolerance) << i;
                }
            }
}

TYPED_TEST(Quadratics, SubbotinOnesInterpolateSmoothly) {
  using T = TypeParam;
  Sample<T> s(600, 1, 0, 0, 3, subbotin);
  s.place([](int64_t i) { return i + T(i * i % 7) / 16; });
  s.task->icType = knotsGiven;
  s.task->ic = nullptr;
  ASSERT_EQ(s.build(Api<T>::quadratic, 2), 0);
  // bcType 2 asks for no curvature at the ends, so the numbers in s.ends must not show up here.
  EXPECT_NEAR(s.piece(0, 0)[2], 0, 20 * std::numeric_limits<T>::epsilon());
  EXPECT_NEAR(s.piece(0, 599)[2], 0, 20 * std::numeric_limits<T>::epsilon());
  // Interpolation finds the same pieces: at the nodes the values, at the knots no jump.
  std::vector<T> points(s.nodes), results(2 * 600 * 2);
  const std::int32_t orders[] = {1, 1};
  const auto interpolate = [&] {
    return Api<T>::interpolate(s.task, 0, 0, points.size(), points.data(), 0, 2, orders, nullptr, results.data(), 0,
                               nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                               &Threads::services);
  };
  ASSERT_EQ(interpolate(), 0);
  for (int64_t i = 0; i < 600; ++i) ASSERT_EQ(results[2 * i], s.at(0, i));
  points.clear();
  for (int64_t i = 1; i < 600; ++i) {
    const T knot = (s.nodes[i - 1] + s.nodes[i]) / 2;
    // The knots are positive, so a step towards -1 gives the neighbour just below.
    points.push_back(std::nextafter(knot, T{-1}));
    points.push_back(knot);
  }
  ASSERT_EQ(interpolate(), 0);
  const T tolerance = 10'000 * std::numeric_limits<T>::epsilon();  // the slope changes on the way to the knot
  for (int64_t i = 0; i < 599; ++i)
    for (int d = 0; d < 2; ++d) ASSERT_NEAR(results[4 * i + d], results[4 * i + 2 + d], tolerance) << i << ' ' << d;
}

TYPED_TEST(Quadratics, KnotsMustLieBetweenTheNodes) {
  using T = TypeParam;
  // The outer knots may miss the ends of an even partition by this much. Where the nodes are given
  // one by one they must match exactly, so even denorm_min is refused in place of 0.
  const T tolerance = sizeof(T) == 4 ? T{0x1p-12} : T{0x1p-40};
  // The nodes are 0, 1, 2, 3, and an inner knot must lie strictly inside its cell. The even knots
  // 0.125 and 0.25 have 0.1875 between them, which misses the cell from 1 to 2. A NaN as an inner
  // knot ends in DfStatusSolverFailed, as the last knot in DfStatusBadInternalCond.
  const struct {
    bool evenNodes;
    int64_t icType;
    std::vector<T> knots;
    int status;
  } cases[] = {
      {false, knotsGiven, {0, 0.5, 1.5, 2.5, 3}, 0},
      {false, knotsGiven, {std::numeric_limits<T>::denorm_min(), 0.5, 1.5, 2.5, 3}, DfStatusBadInternalCond},
      {false, knotsGiven, {0, 0.5, 1.5, 2.5, std::nextafter(T{3}, T{4})}, DfStatusBadInternalCond},
      {false, knotsGiven, {0, 0.5, 1.5, 2.5, NaN<T>}, DfStatusBadInternalCond},
      {false, knotsGiven, {0, 1, 1.5, 2.5, 3}, DfStatusBadInternalCond},
      {false, knotsGiven, {0, 0.5, 1.5, 2, 3}, DfStatusBadInternalCond},
      {false, knotsGiven, {0, 0.5, NaN<T>, 2.5, 3}, DfStatusSolverFailed},
      {false, evenKnots, {0.5, 2.5}, 0},
      {false, evenKnots, {0, 2.5}, DfStatusBadInternalCond},
      {false, evenKnots, {0.5, 3}, DfStatusBadInternalCond},
      {false, evenKnots, {0.125, 0.25}, DfStatusBadInternalCond},
      {true, knotsGiven, {-tolerance, 0.5, 1.5, 2.5, 3 + tolerance}, 0},
      {true, knotsGiven, {-2 * tolerance, 0.5, 1.5, 2.5, 3}, DfStatusBadInternalCond},
      {true, knotsGiven, {0, 0.5, 1.5, 2.5, 3 + 2 * tolerance}, DfStatusBadInternalCond},
      {true, evenKnots, {0.5, 3}, DfStatusBadInternalCond},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    Sample<T> s(4, 3, c.evenNodes ? 4 : 0, 0, 3, subbotin);
    s.place([](int64_t i) { return i; });
    s.task->icType = c.icType;
    s.task->ic = c.knots.data();
    EXPECT_EQ(s.build(Api<T>::quadratic, 2), c.status);
    for (const T value : s.c) ASSERT_EQ(std::isnan(value), c.status != 0);
  }
  // The last node of an even partition is rounded away from its end, which is a good last knot all the same.
  for (const T end : {T{100'000}, T{12345.678}, T{1e9}})
    for (const int64_t nx : {4, 7, 42, 1000}) {
      Sample<T> s(nx, 1, 4, 0, 3, subbotin);
      s.place([&](int64_t i) { return i == nx - 1 ? end : end / (nx - 1) * i; });
      const std::vector<T> knots = knotsBetween(s.nodes, T{0.5});
      s.task->icType = knotsGiven;
      s.task->ic = knots.data();
      EXPECT_EQ(s.build(Api<T>::quadratic, 2), 0) << end << ' ' << nx;
    }
}

TYPED_TEST(Quadratics, RefusalsWriteNothing) {
  using T = TypeParam;
  // Some rows break two rules and so fix which one is reported: in the first, the bad yHint wins
  // over the unsupported type 2. middleValue suits type 0 but not type 1. bcType 2 needs no
  // conditions, so the last row fails for its two nodes and not for its null bc.
  const struct {
    int64_t type, bcType, icType;
    bool conditions;
    int64_t yHint, nx;
    int status;
  } cases[] = {
      {2, 0, 0, false, 0x30, 4, DfStatusBadValueHint},
      {2, 0, 0, false, 0, 4, DfStatusUnsupportedMode},
      {0, 2, 0, true, 0, 4, DfStatusBadBoundaryCondType},
      {0, 0x81, 0, true, 0, 4, DfStatusBadBoundaryCondType},
      {0, middleValue, 0, false, 0, 4, DfStatusNullBoundaryCond},
      {0, middleValue, 0, true, 0, 1, 0},  // without a cell there is nothing to do
      {1, 3, 4, false, 0, 4, DfStatusBadInternalCondType},
      {1, 0, knotsGiven, true, 0, 4, DfStatusBadBoundaryCondType},
      {1, 1, knotsGiven, true, 0, 4, DfStatusBadBoundaryCondType},
      {1, 64, knotsGiven, true, 0, 4, DfStatusBadBoundaryCondType},
      {1, middleValue, knotsGiven, true, 0, 4, DfStatusBadBoundaryCondType},
      {1, 12, knotsGiven, false, 0, 4, DfStatusNullBoundaryCond},
      {1, 2, knotsGiven, false, 0, 2, DfStatusBadNodeCount},
  };
  for (const auto& c : cases) {
    Sample<T> s(4, 2, 0, 0, 3, subbotin);
    s.task->splineType = c.type;
    s.task->icType = c.icType;
    s.task->ic = nullptr;
    if (!c.conditions) s.task->bc = nullptr;
    s.task->yHint = c.yHint;
    s.task->nx = c.nx;
    EXPECT_EQ(s.build(Api<T>::quadratic, c.bcType), c.status) << &c - cases;
    for (const T value : s.c) ASSERT_TRUE(std::isnan(value)) << &c - cases;
  }
  // live is read once the sample exists, so its return to the same number shows that the failed
  // build gave back what it had taken. failing is switched off before the next sample is made.
  for (int failing = 0; failing < 3; ++failing) {
    Sample<T> s(700, 2, 0, 0, 3, subbotin);
    const int live = Allocations::live;
    Allocations::failing = failing;
    s.task->ic = nullptr;
    EXPECT_EQ(s.build(Api<T>::quadratic, 2), DfStatusNoMemory);
    Allocations::failing = -1;
    EXPECT_EQ(Allocations::live, live);
    for (const T value : s.c) ASSERT_TRUE(std::isnan(value));
  }
}

/*
 * Calls the interpolation kernels directly, with 32-bit and 64-bit cell numbers, and compares
 * results exactly wherever the arithmetic is promised. A Call gathers the inputs; its run turns
 * them into typed arrays, picks a kernel by kind from one of two tables and copies the output
 * back, with -1 wherever nothing was written. The plain form answers for one function, the
 * callback form for all functions and, if there is a callback, with the results of that. Expected
 * numbers come from derivative, a scalar model of the arithmetic, or from small cases that can be
 * followed by hand.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cfenv>
#include <cmath>
#include <limits>
#include <numeric>
#include <random>
#include <vector>

#include "tests/df/support.hpp"
#include "tests/support/guarded_array.hpp"

using std::int32_t, std::int64_t;
using testing::Each;
using testing::ElementsAre;
using testing::ElementsAreArray;
using enum DFSplineKind;

namespace {

/// A call of an evaluator, with a row of values or coefficients for each function.
template <class T>
struct Call {
  DFSplineKind kind;
  std::vector<T> x;  // nodes, or a left end for each point
  std::vector<T> points;
  // For the plain form, 0 is left of the nodes, k lies between nodes k - 1 and k, and nx is behind
  // the last node. Polynomials and steps in the callback form get pieces instead, counted from 0.
  std::vector<int64_t> cells;
  std::vector<std::vector<T>> functions;
  std::vector<int64_t> orders = {1, 0, 0, 0};  // a flag for each derivative
  int64_t nx = 0;                              // 0: as many as there are
  T step = 0;                                  // of an even grid whose ends x holds
  // For Arbitr, order is the number of coefficients of a piece.
  int64_t yHint = 0, order = 0;
  std::vector<T> ic = {};
  int64_t icType = 0;
  int64_t function = 0;            // of a plain form
  std::vector<int64_t> rows = {};  // of the points
  DFInterpolationCallBack<T> callBack = nullptr;
  void* callBackParams = nullptr;

  std::vector<T> results = {};  // untouched ones are -1

  // Results per point: the flags {1, 1, 0, 0} ask for value and slope, which makes 2.
  int64_t width() const { return orders.size() - std::count(orders.begin(), orders.end(), 0); }

  template <class Cell>
  int run(bool callBackForm = false) {
    // The kernels read cells and flags in the integer type under test, so both are converted
    // first.
    const std::vector<Cell> typed(cells.begin(), cells.end()), flags(orders.begin(), orders.end());
    std::vector<const T*> arrays;
    for (const auto& row : functions) arrays.push_back(row.data());
    // By columns, one array interleaves the values of three functions, so the number of arrays
    // doesn't tell the number of functions.
    const int64_t count = points.size(), ny = yHint == DfHintColumns ? 3 : functions.size();
    // Rows may leave gaps. The largest row decides how much room a function's block gets, and rows
    // that belong to no point keep their -1.
    const int64_t rowsPerFunction = rows.empty() ? count : *std::max_element(rows.begin(), rows.end()) + 1;
    GuardedArray<T> nodes(x.size()), to((callBackForm ? ny : 1) * rowsPerFunction * width(), T{-1});
    std::copy(x.begin(), x.end(), nodes.begin());
    using Kernels = df::Kernels<T, Cell>;
    // The same arrays are passed as values and as coefficients, so a test fills functions with
    // whichever its kind reads. A step other than 0 marks the grid as even.
    const int status = (callBackForm ? Kernels::evaluateWithCallBack : Kernels::evaluate)[static_cast<int>(kind)](
        nx != 0 ? nx : x.size(), nodes.data(), step != 0 ? df::uniformBit : 0, ic.empty() ? nullptr : ic.data(), icType,
        0, rowsPerFunction, count, count, points.data(), arrays.data(), ny, function, yHint, order, arrays.data(),
        typed.data(), sizeof(Cell) == 8 ? DFCellModeWide : 0, rows.empty() ? nullptr : rows.data(), to.data(), 0,
        orders.size(), flags.data(), width(), orders.data(), callBack, callBackParams, step);
    // Copied after a refusal too, so that tests can see whether anything was written.
    results.assign(to.begin(), to.end());
    return status;
  }
};

/// A derivative step by step, each fused or rounded as interpolation promises it.
template <class T>
T derivative(DFSplineKind kind, int64_t order, T d, std::vector<T> c, bool fusedCubic) {
  // A lambda, because a linear piece has no c[2] to read; it is called for quadratic and cubic
  // pieces alone.
  const auto twice = [&] { return c[2] + c[2]; };
  if (kind == Quadratic && order == 1) return std::fma(twice(), d, c[1]);
  if (kind == Quadratic && order == 2) return twice();
  // Cubics are computed in two ways that may differ in the last bits. The fused way takes the
  // value by the Horner steps at the end of this function. The general way starts from the rounded
  // product d * c[3] and uses it for value, slope and second derivative.
  if (kind == Cubic && !(fusedCubic && order == 0)) {
    const T cubic = d * c[3];
    if (order == 0) return std::fma(std::fma(cubic + c[2], d, c[1]), d, c[0]);
    if (order == 1)
      return std::fma(fusedCubic ? std::fma(d, 3 * c[3], twice()) : std::fma(cubic, T{3}, twice()), d, c[1]);
    return order == 2 ? std::fma(cubic, T{6}, twice()) : 6 * c[3];
  }
  // Differentiates the coefficients: the constant goes and the others are multiplied by their
  // powers, rounded each time. {a, b, c} becomes {b, 2c}.
  for (; order > 0; --order) {
    c.erase(c.begin());
    for (std::size_t i = 0; i < c.size(); ++i) c[i] *= static_cast<T>(i + 1);
  }
  // Horner's scheme from the highest power down, with one rounding for each step.
  T value = c.back();
  for (auto next = c.rbegin() + 1; next != c.rend(); ++next) value = std::fma(value, d, *next);
  return value;
}

template <class T>
struct Evaluators : testing::Test {};
TYPED_TEST_SUITE(Evaluators, Precisions);

TYPED_TEST(Evaluators, PolynomialsGiveTheirBitsForEveryRequestAndPlace) {
  using T = TypeParam;
  constexpr int64_t nx = 9, functions = 2;
  std::mt19937 random;
  std::uniform_real_distribution<T> real(-1, 1);
  for (const auto& [kind, size] :
       {std::pair<DFSplineKind, int64_t>{Linear, 2}, {Quadratic, 3}, {Cubic, 4}, {Arbitr, 5}, {Arbitr, 11}})
    for (unsigned request = 1; request < 64; ++request)
      for (const int64_t count : {1, 16, 23, 75}) {
        Call<T> call{.kind = kind, .x = {}, .points = {}, .cells = {}, .functions = {}};
        call.order = size;
        call.function = 1;
        // Shifts of up to a third keep the nodes in order.
        for (int64_t i = 0; i < nx; ++i) call.x.push_back(i + real(random) / 3);
        const bool even = request % 3 == 0;
        if (even) {
          // An even grid is given by its two ends and the step, so the number of nodes has to be
          // passed separately.
          call.x = {call.x[0], call.x[nx - 1]};
          call.nx = nx;
          call.step = (call.x[1] - call.x[0]) / (nx - 1);
        }
        for (int64_t j = 0; j < functions; ++j) {
          std::vector<T>& c = call.functions.emplace_back();
          for (int64_t i = 0; i < (nx - 1) * size; ++i) c.push_back(real(random));
        }
        // Some neighbouring points share a cell, as in the middle here, and a few lie outside.
        for (int64_t k = 0; k < count; ++k) {
          call.cells.push_back(k / 20 == 1 ? 5 : random() % (nx + 1));
          // A point needn't lie in the cell it comes with. The kernel goes by the cell, and the
          // expected results do the same.
          call.points.push_back(call.cells[k] + real(random));
        }
        call.orders.assign(6, 0);
        // Bit i of the request asks for derivative i: 1 is the value alone, 3 is value and slope,
        // 63 is everything up to the fifth derivative.
        for (int i = 0; i < 6; ++i) call.orders[i] = request >> i & 1;

        std::vector<int64_t> pieces;
        std::vector<T> leftEnds;
        for (const int64_t cell : call.cells) {
          // Points outside use the nearest piece: cells 0 and 1 give piece 0, cells 8 and 9 give
          // piece 7, the last one.
          pieces.push_back(std::clamp<int64_t>(cell, 1, nx - 1) - 1);
          // On an even grid the left end is one fused operation; rounding the product first could
          // change its last bit and with it the results.
          leftEnds.push_back(even ? std::fma(static_cast<T>(pieces.back()), call.step, call.x[0])
                                  : call.x[pieces.back()]);
        }
        // For cubics, a request for the value alone is fused at all points, one for value and
        // slope in whole groups of 16 only: of 23 points the last 7 take the general way. Other
        // requests take it throughout.
        const bool value = request == 1, valueAndSlope = request == 3;
        const auto expected = [&](int64_t j, const std::vector<int64_t>& rows) {
          // Derivatives that a piece has no coefficients for write nothing: a linear piece asked
          // for six results gives two and leaves four places at -1.
          std::vector<T> results(count * call.width(), -1);
          for (int64_t k = 0; k < count; ++k) {
            const auto c = call.functions[j].begin() + pieces[k] * size;
            T* result = &results[rows[k] * call.width()];
            for (int64_t order = 0; order < std::min<int64_t>(size, 6); ++order)
              if (call.orders[order] != 0)
                *result++ = derivative<T>(kind, order, call.points[k] - leftEnds[k], {c, c + size},
                                          value || (valueAndSlope && k < count / 16 * 16));
          }
          return results;
        };
        SCOPED_TRACE(testing::Message() << static_cast<int>(kind) << " request " << request << " count " << count);
        std::vector<int64_t> rows(count);
        std::iota(rows.begin(), rows.end(), 0);
        EXPECT_EQ(call.template run<int32_t>(), 0);
        ASSERT_EQ(call.results, expected(1, rows));
        EXPECT_EQ(call.template run<int64_t>(), 0);
        ASSERT_EQ(call.results, expected(1, rows));

        // With pieces and left ends given, all functions at once; then also in another order.
        call.cells = pieces;
        call.x = leftEnds;
        call.nx = nx;
        // The first round writes the points in their order. The shuffle at its end gives the
        // second round a row for each point, and expected places the results by the same rows.
        for (int round = 0; round < 2; ++round) {
          std::vector<T> both = expected(0, rows);
          const std::vector<T> second = expected(1, rows);
          both.insert(both.end(), second.begin(), second.end());
          EXPECT_EQ(call.template run<int32_t>(true), 0);
          ASSERT_EQ(call.results, both);
          EXPECT_EQ(call.template run<int64_t>(true), 0);
          ASSERT_EQ(call.results, both);
          std::shuffle(rows.begin(), rows.end(), random);
          call.rows = rows;
        }
      }
}

TYPED_TEST(Evaluators, WholeGroupsOfCommonCubicRequestsIgnoreTheRoundingDirectionAndRaiseNoFlag) {
  using T = TypeParam;
  const std::vector<T> coefficients = {T(0.3), T(0.3), T(-0.3), T(1.1)};
  // The compiler doesn't know that the direction changes, so it mustn't see what is called.
  T (*volatile reference)(DFSplineKind, int64_t, T, std::vector<T>, bool) = derivative<T>;
  const auto value = [&](T t, int direction, bool fused) {
    std::fesetround(direction);
    const T result = reference(Cubic, 0, t, coefficients, fused);
    std::fesetround(FE_TONEAREST);
    return result;
  };
  // Both start at 0.7 and move up by one representable number at a time until the two results in
  // question differ; elsewhere the checks below couldn't tell them apart.
  T directed = T{0.7}, general = directed;  // points where the direction or the way to compute shows
  while (value(directed, FE_TONEAREST, true) == value(directed, FE_UPWARD, true))
    directed = std::nextafter(directed, T{1});
  while (value(general, FE_UPWARD, true) == value(general, FE_UPWARD, false)) general = std::nextafter(general, T{1});

  // Eighteen points are one whole group of 16 and two left over.
  Call<T> call{
      .kind = Cubic, .x = {0, 1}, .points = std::vector<T>(18, directed), .cells = {}, .functions = {coefficients}};
  call.cells.assign(18, 1);
  call.points[17] = general;
  const auto runUpward = [&](bool callBackForm = false) {
    std::fesetround(FE_UPWARD);
    call.template run<int64_t>(callBackForm);
    std::fesetround(FE_TONEAREST);
  };
  runUpward();
  // In the whole group the direction in force has no effect. The two points left over follow it,
  // still in the fused way.
  EXPECT_THAT(std::vector<T>(call.results.begin(), call.results.begin() + 16),
              Each(value(directed, FE_TONEAREST, true)));
  EXPECT_EQ(call.results[16], value(directed, FE_UPWARD, true));
  EXPECT_EQ(call.results[17], value(general, FE_UPWARD, true));
  call.orders[1] = 1;
  runUpward();
  // With two results per point, entry 30 is the value of point 15, the last of the group, and
  // entry 34 that of point 17, which takes the general way now that the slope is wanted too.
  EXPECT_EQ(call.results[30], value(directed, FE_TONEAREST, true));
  EXPECT_EQ(call.results[34], value(general, FE_UPWARD, false));

  // Partitions that 32-bit integers can't count always take the general way.
  call.orders[1] = 0;
  call.nx = std::numeric_limits<int32_t>::max();
  call.x.assign(18, 0);
  call.cells.assign(18, 0);
  call.points.assign(18, general);
  runUpward(true);
  // Here the first 16 points follow the direction as well, and take the general way although the
  // value alone is wanted.
  EXPECT_THAT(call.results, Each(value(general, FE_UPWARD, false)));

  // Back to a small partition with 16 points, so that none is left over. Even the flag for inexact
  // results has to stay clear, although these values are rounded.
  call.nx = 2;
  call.points.resize(16);
  std::feclearexcept(FE_ALL_EXCEPT);
  call.template run<int32_t>(true);
  EXPECT_EQ(std::fetestexcept(FE_ALL_EXCEPT), 0);
}

TYPED_TEST(Evaluators, SubbotinPiecesMeetAtTheKnotsAndLieAboutTheNodes) {
  using T = TypeParam;
  // Piece p has the value 10 p at node p and the slope 1.
  const std::vector<T> pieces = {0, 1, 0, 10, 1, 0, 20, 1, 0, 30, 1, 0};
  // Without conditions the pieces meet halfway between the nodes. Five numbers are the first node,
  // three knots and the last node. With icType 12 two numbers set the outer knots, and the middle
  // one stays halfway, at 1.5.
  const struct {
    std::vector<T> ic;
    int64_t icType;
    std::vector<T> knots;
  } cases[] = {{{}, 0, {0.5, 1.5, 2.5}},
               {{0, 0.25, 1.25, 2.75, 3}, 0, {0.25, 1.25, 2.75}},
               {{0.25, 2.75}, 12, {0.25, 1.5, 2.75}}};
  for (const auto& c : cases)
    for (const bool even : {false, true}) {
      Call<T> call{.kind = QuadSubb, .x = {0, 1, 2, 3}, .points = {-1, 0}, .cells = {0, 1}, .functions = {pieces}};
      if (even) call.x = {0, 3}, call.nx = 4, call.step = 1;
      call.ic = c.ic;
      call.icType = c.icType;
      std::vector<T> expected = {-1, 0};
      for (int k = 0; k < 3; ++k) {
        const T knot = c.knots[k], below = std::nextafter(knot, T{0});
        for (const T t : {below, knot, T(k + 1)}) {
          // A knot belongs to the piece on its right. With the knot at 0.5, the number just below
          // gives almost 0.5 from piece 0, and the knot itself 10 + (0.5 - 1) = 9.5 from piece 1.
          const int piece = k + (t >= knot);
          call.points.push_back(t);
          // Node k + 1 begins the next cell and so has a number one higher, except for the last
          // node, which stays in cell 3.
          call.cells.push_back(std::min(t == k + 1 ? k + 2 : k + 1, 3));
          expected.push_back(10 * piece + (t - piece));
        }
      }
      // Behind the partition the last piece goes on: 30 + (5 - 3) = 32.
      call.points.push_back(5);
      call.cells.push_back(4);
      expected.push_back(32);
      EXPECT_EQ(call.template run<int32_t>(), 0);
      EXPECT_THAT(call.results, ElementsAreArray(expected));
      EXPECT_EQ(call.template run<int64_t>(), 0);
      EXPECT_THAT(call.results, ElementsAreArray(expected));

      // With the piece given, neither the partition nor the knots are asked for.
      call.x = {2};
      // The one entry of x is the node that the piece is expanded about: 20 + (2.25 - 2) = 20.25.
      call.points = {2.25};
      call.cells = {2};
      call.nx = 4;
      EXPECT_EQ(call.template run<int32_t>(true), 0);
      EXPECT_THAT(call.results, ElementsAre(20.25));
    }
}

TYPED_TEST(Evaluators, StepsTakeTheValueOfANodeAndHaveNoDerivatives) {
  using T = TypeParam;
  const std::vector<T> points = {-1, 0, 0.5, 1, 2.5, 3, 4, std::numeric_limits<T>::quiet_NaN()};
  // Between nodes StepLeft takes the value of the node on the right and StepRight that of the node
  // on the left: 2.5 gives 13 or 12. At a node both give its own value. NaN is answered from its
  // cell, here the one between nodes 1 and 2, with 12 or 11.
  const struct {
    DFSplineKind kind;
    std::vector<T> values;
    std::vector<int64_t> pieces;
  } cases[] = {{StepLeft, {10, 10, 11, 11, 13, 13, 13, 12}, {0, 0, 0, 1, 2, 2, 3, 1}},
               {StepRight, {10, 10, 10, 11, 12, 13, 13, 11}, {0, 0, 0, 1, 2, 3, 3, 1}}};
  for (const auto& c : cases) {
    // Three functions are interleaved. The last one has the values and the others are 0, so a
    // wrong stride or offset shows.
    const std::vector<T> columns = {0, 0, 10, 0, 0, 11, 0, 0, 12, 0, 0, 13};
    Call<T> call{
        .kind = c.kind, .x = {0, 1, 2, 3}, .points = points, .cells = {0, 1, 1, 2, 3, 3, 4, 2}, .functions = {columns}};
    call.yHint = DfHintColumns;
    call.function = 2;
    EXPECT_EQ(call.template run<int32_t>(), 0);
    EXPECT_THAT(call.results, ElementsAreArray(c.values));
    call.x = {0, 3};
    call.nx = 4;
    call.step = 1;
    EXPECT_EQ(call.template run<int64_t>(), 0);
    EXPECT_THAT(call.results, ElementsAreArray(c.values));

    call = {.kind = c.kind, .x = {}, .points = points, .cells = c.pieces, .functions = {{10, 11, 12, 13}}};
    // The nodes are 0 to 3, so the number of a piece is its left end as well.
    for (const int64_t piece : c.pieces) call.x.push_back(piece);
    call.nx = 4;
    call.orders = {1, 1, 0, 0};
    EXPECT_EQ(call.template run<int32_t>(true), 0);
    for (std::size_t k = 0; k < points.size(); ++k) {
      EXPECT_EQ(call.results[2 * k], c.values[k]) << points[k];
      // The place of the slope is left as it was instead of getting a 0.
      EXPECT_EQ(call.results[2 * k + 1], -1);
    }
    call.orders = {0, 1, 0, 0};
    EXPECT_EQ(call.template run<int32_t>(true), 0);
    EXPECT_THAT(call.results, Each(-1));
  }
}

TYPED_TEST(Evaluators, NodesOfEvenGridsAreRoundedAsCallersWithSuchIntegersRoundThem) {
  using T = TypeParam;
  const T a = T{1} / 3, h = T{0.1};
  // Looks for the first node whose place depends on the rounding: one fused operation against a
  // product and a sum rounded one after the other. Elsewhere both agree and the test would show
  // nothing.
  int64_t node = 1;
  while (std::fma(static_cast<T>(node), h, a) == static_cast<T>(node) * h + a) ++node;
  Call<T> call{.kind = StepLeft,
               .x = {a, 100},
               .points = {},
               .cells = {node + 1, node + 1},
               .functions = {std::vector<T>(1000)}};
  std::iota(call.functions[0].begin(), call.functions[0].end(), 0);
  const T once = std::fma(static_cast<T>(node), h, a), twice = static_cast<T>(node) * h + a;
  call.points = {once, twice};
  call.nx = 1000;
  call.step = h;
  // The search may have put a point just below a node behind it.
  call.template run<int32_t>();
  // StepLeft gives the node's number up to the node and the next number behind it. With 32-bit
  // cells the fused place is the node, so once is on it and twice on either side. With 64-bit
  // cells it is the other way round.
  EXPECT_THAT(call.results, ElementsAre(node, twice < once ? node : node + 1));
  call.template run<int64_t>();
  EXPECT_THAT(call.results, ElementsAre(once < twice ? node : node + 1, node));
}

TYPED_TEST(Evaluators, LookUpsAnswerOnlyAtNodes) {
  using T = TypeParam;
  const T tolerance = sizeof(T) == 4 ? T(0x1p-12) : T(0x1p-40), NaN = std::numeric_limits<T>::quiet_NaN();
  // Nodes of an uneven partition have to be hit exactly. On an even grid 1 + tolerance and 1 -
  // tolerance / 2 still find node 1, but 1 - tolerance doesn't. Nothing in front of the first node
  // is accepted, while 3 + tolerance finds the last one.
  const struct {
    bool even;
    T point;
    int64_t cell;
    int node;  // or -1
    // With steps of a quarter of the tolerance, a point at 1.5 steps is within the tolerance of
    // several nodes and still has to find none.
    T step = 1;
  } cases[] = {
      {false, 0, 1, 0},
      {false, 1, 2, 1},
      {false, 1, 1, 1},  // a caller's cell may have the node on its right
      {false, 3, 3, 3},
      {false, std::nextafter(T{2}, T{3}), 3, -1},
      {false, -1, 0, -1},
      {false, 4, 4, -1},
      {false, NaN, 2, -1},
      {true, 1 + tolerance, 2, 1},
      {true, 1 + 2 * tolerance, 2, -1},
      {true, 1 - tolerance / 2, 1, 1},
      {true, 1 - tolerance, 1, -1},
      {true, 3, 3, 3},
      {true, 3 + tolerance, 4, 3},
      {true, 4, 4, -1},
      {true, -tolerance / 2, 0, -1},
      // Nodes closer to each other than the tolerance
      {true, 2 * tolerance / 4, 2, 2, tolerance / 4},
      {true, 2 * tolerance / 4, 3, 2, tolerance / 4},
      {true, T(1.5) * tolerance / 4, 2, -1, tolerance / 4},
  };
  for (const auto& c : cases)
    for (const bool callBackForm : {false, true}) {
      SCOPED_TRACE(testing::Message() << c.even << ' ' << c.point << ' ' << callBackForm);
      // The first point is node 2 and could be answered with 12. It keeps its -1 when the second
      // point misses, so no result may be written until the points have been checked.
      Call<T> call{.kind = LookUp,
                   .x = {0, 1, 2, 3},
                   .points = {2 * c.step, c.point},
                   .cells = {3, c.cell},
                   .functions = {{10, 11, 12, 13}}};
      if (c.even) call.x = {0, 3 * c.step}, call.nx = 4, call.step = c.step;
      EXPECT_EQ(call.template run<int32_t>(callBackForm), c.node < 0 ? DfStatusLookupNotANode : DfStatusOk);
      EXPECT_THAT(call.results, c.node < 0 ? ElementsAre(-1, -1) : ElementsAre(12, 10 + c.node));
      // A point off the nodes is reported before a request that can't be answered.
      for (const auto& [orders, status] :
           {std::pair<std::vector<int64_t>, int>{{1, 1, 0, 0}, DfStatusLookupBadResultCount},
            {{0, 1, 0, 0}, DfStatusLookupValueNotRequested}}) {
        call.orders = orders;
        EXPECT_EQ(call.template run<int64_t>(callBackForm), c.node < 0 ? DfStatusLookupNotANode : status);
        EXPECT_THAT(call.results, Each(-1));
      }
    }
  // Without points none can be off the nodes, and the request is refused all the same.
  Call<T> empty{.kind = LookUp, .x = {0, 1}, .points = {}, .cells = {}, .functions = {{1, 2}}, .orders = {1, 1, 0, 0}};
  EXPECT_EQ(empty.template run<int32_t>(), DfStatusLookupBadResultCount);
}

TYPED_TEST(Evaluators, CellsThatDontExistReachNothingBehindTheArrays) {
  using T = TypeParam;
  for (const DFSplineKind kind : {Linear, Quadratic, Cubic, QuadSubb, Arbitr, StepLeft, StepRight}) {
    // Both cells fit into 32 bits but lie far outside three nodes. They have to count as the first
    // and the last piece instead of being used as indices. LookUp is left out, as 0.25 is no node.
    Call<T> call{.kind = kind,
                 .x = {0, 1, 2},
                 .points = {0.25, 0.25},
                 .cells = {-1'000'000'000, 1'000'000'000},
                 .functions = {std::vector<T>(15, 7)}};
    call.order = 5;
    EXPECT_EQ(call.template run<int32_t>(), 0);
    EXPECT_EQ(call.template run<int64_t>(), 0);
  }
}

/// What a user's function was called with, and what it is to answer.
template <class T>
struct UserFunction {
  int status = 0, calls = 0;
  // Both must be set to match the request, because call doesn't read them from its arguments.
  int64_t functions = 1, width = 1;
  std::vector<int64_t> pieces = {};

  /// Result d of function j at point t is t + 100 j + 1000 d.
  static int call(int64_t* count, const int64_t* pieces, const T* points, T* results, void* params, void*) {
    auto& self = *static_cast<UserFunction*>(params);
    ++self.calls;
    // Keeps a copy, as the array needn't outlive the call.
    self.pieces.assign(pieces, pieces + *count);
    // Results are written densely, by function, then point, then derivative. Putting them into the
    // rows of the points is the evaluator's task.
    for (int64_t j = 0; j < self.functions; ++j)
      for (int64_t k = 0; k < *count; ++k)
        for (int64_t d = 0; d < self.width; ++d) *results++ = points[k] + 100 * j + 1000 * d;
    return self.status;
  }
};

TYPED_TEST(Evaluators, UserFunctionsGiveAllResultsWhateverTheyAnswer) {
  using T = TypeParam;
  for (const DFSplineKind kind : {Linear, Quadratic, Cubic, QuadSubb, Arbitr, StepLeft, StepRight, LookUp})
    for (const int64_t count : {2, 10'000})
      for (const int status : {0, 7, -3}) {
        SCOPED_TRACE(testing::Message() << static_cast<int>(kind) << ' ' << count << ' ' << status);
        UserFunction<T> user{.status = status, .functions = 2, .width = 2};
        // The functions have no data, which is enough here because the callback provides the
        // results.
        Call<T> call{.kind = kind,
                     .x = std::vector<T>(count, 1),
                     .points = std::vector<T>(count, 1),
                     .cells = {},
                     .functions = {{}, {}},
                     .orders = {0, 1, 0, 1}};
        for (int64_t k = 0; k < count; ++k) call.cells.push_back(1 + k % 2);
        call.rows.resize(count);
        // Rows run backwards and begin at 3: two points get the rows 4 and 3. Rows 0 to 2 belong
        // to no point and must stay untouched.
        std::iota(call.rows.rbegin(), call.rows.rend(), 3);
        // LookUp answers at nodes alone, so its points stay at 1, the left end that x gives for
        // them.
        if (kind != LookUp) std::iota(call.points.begin(), call.points.end(), 0);
        call.callBack = UserFunction<T>::call;
        call.callBackParams = &user;

        // Each function has count + 3 rows of 2 results. With two points, the first point of the
        // second function goes to (5 + 4) * 2 = 18, the last two of 20 places.
        std::vector<T> expected(2 * (count + 3) * 2, -1);
        for (int64_t j = 0; j < 2; ++j)
          for (int64_t k = 0; k < count; ++k)
            for (int64_t d = 0; d < 2; ++d)
              expected[(j * (count + 3) + call.rows[k]) * 2 + d] = call.points[k] + 100 * j + 1000 * d;
        // The callback's answer is handed on unchanged, and its results are stored even if that is
        // 7 or -3. It gets pieces in 64 bits, whichever type the cells had.
        const auto check = [&](int answer) {
          EXPECT_EQ(answer, status);
          EXPECT_EQ(call.results, expected);
          EXPECT_EQ(user.pieces, call.cells);
        };
        check(call.template run<int32_t>(true));
        check(call.template run<int64_t>(true));
        // One call for each run: the points come together, even 10,000 of them.
        EXPECT_EQ(user.calls, 2);
        EXPECT_EQ(Allocations::live, 0);
        if (count == 2) continue;

        // Without memory it isn't asked.
        for (Allocations::failing = 0; Allocations::failing < 2;) {
          // Noted before the run, so that the loop doesn't depend on what the run leaves in the
          // counter.
          const int failing = Allocations::failing;
          EXPECT_EQ(call.template run<int32_t>(true), DfStatusNoMemory);
          EXPECT_THAT(call.results, Each(-1));
          Allocations::failing = failing + 1;
        }
        Allocations::failing = -1;
        EXPECT_EQ(user.calls, 2);
        EXPECT_EQ(Allocations::live, 0);
      }
}

}  // namespace

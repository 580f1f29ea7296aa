#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "tests/df/support.hpp"

using std::int32_t, std::int64_t;
using testing::ElementsAre;
using testing::ElementsAreArray;

namespace {

/// A call of an evaluator: what a test doesn't set is empty. `values` and `coefficients` have a row a function.
template <class T>
struct Call {
  DFSplineKind kind;
  std::vector<T> x;
  std::vector<T> points;
  std::vector<int64_t> cells;
  std::vector<std::vector<T>> values = {}, coefficients = {};
  std::vector<int64_t> orders = {1, 0, 0, 0};  // a flag for each derivative
  int64_t nx = 0, xHint = 0, yHint = 0, order = 0;
  std::vector<T> ic = {};
  int64_t icType = 0;
  int64_t function = 0, functions = 1;
  std::vector<T> results = {};
  std::vector<int64_t> rows = {};
  DFInterpolationCallBack<T> callBack = nullptr;
  void* callBackParams = nullptr;

  /// The status; `results` has a row of results for each function and point and starts as -1.
  template <class Cell>
  int run(bool withCallBack = false) {
    const std::vector<Cell> typed(cells.begin(), cells.end()), flags(orders.begin(), orders.end());
    std::vector<const T*> y, c;
    for (const auto& row : values) y.push_back(row.data());
    for (const auto& row : coefficients) c.push_back(row.data());
    const int64_t count = points.size(), nodes = nx != 0 ? nx : x.size();
    const int64_t width = std::count_if(orders.begin(), orders.end(), [](int64_t flag) { return flag != 0; });
    results.assign((withCallBack ? functions : 1) * count * width, -1);
    const auto* const table =
        withCallBack ? df::Kernels<T, Cell>::evaluateWithCallBack : df::Kernels<T, Cell>::evaluate;
    return table[static_cast<int>(kind)](nodes, x.data(), xHint, ic.empty() ? nullptr : ic.data(), icType, 0, count,
                                         count, count, points.data(), y.data(), functions, function, yHint, order,
                                         c.data(), typed.data(), sizeof(Cell) == sizeof(int64_t) ? DFCellModeWide : 0,
                                         rows.empty() ? nullptr : rows.data(), results.data(), 0, orders.size(),
                                         flags.data(), width, orders.data(), callBack, callBackParams,
                                         xHint == df::uniformBit ? (x[1] - x[0]) / (nodes - 1) : 0);
  }
};

template <class T>
struct Evaluators : testing::Test {};
using Precisions = testing::Types<float, double>;
TYPED_TEST_SUITE(Evaluators, Precisions);

TYPED_TEST(Evaluators, PiecesServeTheirCellsAndTheEndPiecesAllBeyond) {
  using T = TypeParam;
  // Piece p is 10 p + 1 + 2 d + 3 d^2 + 4 d^3 up to the degree of the kind.
  for (const auto& [kind, size] :
       {std::pair{DFSplineKind::Linear, 2}, {DFSplineKind::Quadratic, 3}, {DFSplineKind::Cubic, 4}}) {
    Call<T> call{.kind = kind, .x = {0, 1, 2, 4}, .points = {-1, 0, 0.5, 1, 3, 4, 5}, .cells = {0, 1, 1, 2, 3, 3, 4}};
    call.orders = {1, 1, 1, 1};
    call.coefficients.emplace_back();
    for (int p = 0; p < 3; ++p)
      for (int i = 0; i < size; ++i) call.coefficients[0].push_back(i == 0 ? 10 * p + 1 : i + 1);
    std::vector<T> expected;
    const int pieces[] = {0, 0, 0, 1, 2, 2, 2};
    for (int k = 0; k < 7; ++k) {
      const T d = call.points[k] - call.x[pieces[k]];
      const T c2 = size > 2 ? 3 : 0, c3 = size > 3 ? 4 : 0;
      const T all[] = {10 * pieces[k] + 1 + 2 * d + c2 * d * d + c3 * d * d * d, 2 + 2 * c2 * d + 3 * c3 * d * d,
                       2 * c2 + 6 * c3 * d, 6 * c3};
      for (int i = 0; i < 4; ++i) expected.push_back(i < size ? all[i] : -1);
    }
    EXPECT_EQ(call.template run<int32_t>(), 0);
    EXPECT_THAT(call.results, ElementsAreArray(expected));
    EXPECT_EQ(call.template run<int64_t>(), 0);
    EXPECT_THAT(call.results, ElementsAreArray(expected));
  }
}

TYPED_TEST(Evaluators, StepsAndTablesTakeTheValueOfANode) {
  using T = TypeParam;
  const struct {
    DFSplineKind kind;
    std::vector<T> points;
    std::vector<int64_t> cells;
    std::vector<T> results;
  } cases[] = {
      {DFSplineKind::StepLeft, {-1, 0, 0.5, 1, 2.5, 3, 4}, {0, 1, 1, 2, 3, 3, 4}, {10, 10, 11, 11, 13, 13, 13}},
      {DFSplineKind::StepRight, {-1, 0, 0.5, 1, 2.5, 3, 4}, {0, 1, 1, 2, 3, 3, 4}, {10, 10, 10, 11, 12, 13, 13}},
      {DFSplineKind::LookUp, {1, 0, 3}, {2, 1, 3}, {11, 10, 13}},
  };
  for (const auto& c : cases)
    for (const bool even : {false, true}) {
      Call<T> call{.kind = c.kind, .x = {0, 1, 2, 3}, .points = c.points, .cells = c.cells};
      if (even) call.x = {0, 3}, call.nx = 4, call.xHint = df::uniformBit;
      call.values = {{10, 11, 12, 13}};
      EXPECT_EQ(call.template run<int32_t>(), 0);
      EXPECT_THAT(call.results, ElementsAreArray(c.results));
      EXPECT_EQ(call.template run<int64_t>(), 0);
      EXPECT_THAT(call.results, ElementsAreArray(c.results));
    }
}

}  // namespace

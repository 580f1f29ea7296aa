/*
 * Drives creation, editing, querying and deletion of one-dimensional tasks, then the bin table
 * that narrows down which cell a point lies in. Many tests edit one task step by step, so an
 * expectation rests on the calls before it. The bin table tests build tasks without functions,
 * since the table depends on the nodes alone.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cstdint>
#include <limits>
#include <random>
#include <vector>

#include "tests/df/support.hpp"
#include "tests/support/guarded_array.hpp"

using std::int64_t;
using testing::ElementsAre;

namespace {

template <class T>
std::vector<T> randomNodes(int64_t nx, unsigned seed) {
  std::mt19937 random(seed);
  std::exponential_distribution<T> gap;
  std::vector<T> x(nx);
  T last = -3;
  // nextafter keeps the nodes strictly increasing even when the random gap is too small to change
  // the sum. The product of two gaps makes the spacing very uneven.
  for (T& node : x) node = last = std::nextafter(last, std::numeric_limits<T>::max()) + gap(random) * gap(random);
  return x;
}

template <class P>
std::vector<P> pointers(P* first, int64_t count) {
  return {first, first + count};
}

const double x5[] = {0, 1, 2, 3, 4}, y5[15] = {};

}  // namespace

TEST(Task, CreationRefusesBadArgumentsInOrder) {
  // A row may hold several bad arguments, and its status names the one that must be noticed first.
  // The first row has a bad count, null nodes and a bad hint, yet it must report the count.
  const struct {
    int64_t nx;
    const double* x;
    int64_t xHint, ny;
    const double* y;
    int64_t yHint;
    int status;
  } cases[] = {
      {1, nullptr, 3, 0, y5, 1, DfStatusBadNodeCount}, {5, nullptr, 3, 0, y5, 1, DfStatusNullNodes},
      {5, x5, 3, 0, y5, 1, DfStatusBadNodeHint},       {5, x5, -1, 0, y5, 1, DfStatusBadNodeHint},
      {5, x5, 2, 0, y5, 1, DfStatusBadFunctionCount},  {5, x5, 2, -2, y5, 0x10, DfStatusBadFunctionCount},
      {5, x5, 2, 1, nullptr, 1, DfStatusNullValues},   {5, x5, 2, 1, y5, 0x30, DfStatusBadValueHint},
  };
  for (const auto& c : cases) {
    // The address 16 is only a marker that the test never reads through: a refused creation must
    // leave the caller's handle as it was.
    DFTask1D<double>* const untouched = reinterpret_cast<DFTask1D<double>*>(16);
    DFTask1D<double>* task = untouched;
    EXPECT_EQ(ozt_df_kernel_dNewTask1D(&task, c.nx, c.x, c.xHint, c.ny, c.y, c.yHint, 0), c.status);
    EXPECT_EQ(task, untouched);
  }
}

TEST(Task, PointersFollowTheLayouts) {
  const Task<double> rows(5, x5, 0, 3, y5, 0x10, 0), columns(5, x5, 0, 3, y5, 0x20, 0);
  EXPECT_THAT(pointers(rows->yPtrs, 3), ElementsAre(y5, y5 + 5, y5 + 10));
  EXPECT_EQ(columns->yPtrs[0], y5);
  EXPECT_EQ(columns->values()[2][1], y5[5]);

  double c[60];
  // Order 4 on the four cells between five nodes takes 16 coefficients for each function. The
  // second edit below puts the functions 5 x 4 = 20 apart, so c needs 3 x 20 = 60 places.
  EXPECT_EQ(ozt_df_kernel_dEditPPSpline1D(rows, 4, 0, 0, nullptr, 0, nullptr, c, 0), 0);
  EXPECT_THAT(pointers(rows->coeffPtrs, 3), ElementsAre(c, c + 16, c + 32));
  EXPECT_EQ(ozt_df_kernel_dEditPPSpline1D(rows, 4, 1, 0, nullptr, 0, nullptr, c, 0x30), 0);
  EXPECT_THAT(pointers(rows->coeffPtrs, 3), ElementsAre(c, c + 20, c + 40));
  EXPECT_EQ(rows->coeffHint, 0x30);
}

TEST(Task, PointersThatWereNeverGivenAreNullAndHaveRoom) {
  Task<double> task(5, x5, 0, 2, y5, 0x80, 0);
  const double* p = y5;
  EXPECT_EQ(ozt_df_kernel_dQueryPtr(task, 5, &p), 0);
  EXPECT_EQ(p, nullptr);
  EXPECT_EQ(ozt_df_kernel_dEditIdxPtr(task, 5, 1, y5), 0);
  EXPECT_EQ(task->checkArrays(), DfStatusNullValues);

  // More functions than the arrays were made for.
  EXPECT_EQ(task.set(16, 1000), 0);
  // Index 999 is the last of 1000 functions. Writing it needs larger pointer arrays, and the
  // pointer set for function 1 before the growth must still be there afterwards.
  EXPECT_EQ(ozt_df_kernel_dEditIdxPtr(task, 2, 999, y5 + 5), 0);
  EXPECT_EQ(ozt_df_kernel_dQueryIdxPtr(task, 5, 999, &p), 0);
  EXPECT_EQ(p, nullptr);
  EXPECT_EQ(ozt_df_kernel_dQueryIdxPtr(task, 5, 1, &p), 0);
  EXPECT_EQ(p, y5);
  // Indices count from zero, so 1000 is the first one out of range.
  EXPECT_EQ(ozt_df_kernel_dQueryIdxPtr(task, 2, 1000, &p), DfStatusBadFunctionIndex);

  Task<double> columns(5, x5, 0, 2, y5, 0x20, 0);
  // With hint 0x20 one pointer serves all functions together, so a pointer for a single function
  // is refused. After the change to 0x80 the first function keeps that pointer and the second has
  // none.
  EXPECT_EQ(ozt_df_kernel_dEditIdxPtr(columns, 2, 0, y5), DfStatusBadValueHint);
  EXPECT_EQ(columns.set(17, 0x80), 0);
  EXPECT_THAT(pointers(columns->yPtrs, 2), ElementsAre(y5, nullptr));
}

TEST(Task, PointersOutlastAWhileWithoutTheirFunctions) {
  double c[24];
  Task<double> task(5, x5, 0, 3, y5, 0, 0);
  EXPECT_EQ(ozt_df_kernel_dEditPPSpline1D(task, 2, 0, 0, nullptr, 0, nullptr, c, 0), 0);
  // Each entry is a field, a passing value and the value put back: one function instead of three,
  // then hint 0x20 instead of 0x10. The pointers must come back as they were, with the
  // coefficients of each function 4 cells x order 2 = 8 places apart.
  for (const auto& [id, value, before] : {std::array<int64_t, 3>{16, 1, 3}, {17, 0x20, 0x10}}) {
    EXPECT_EQ(task.set(id, value), 0);
    EXPECT_EQ(task.set(id, before), 0);
    EXPECT_THAT(pointers(task->yPtrs, 3), ElementsAre(y5, y5 + 5, y5 + 10));
    EXPECT_THAT(pointers(task->coeffPtrs, 3), ElementsAre(c, c + 8, c + 16));
  }
}

TEST(Task, IntegerEditorChecksAndStores) {
  Task<double> task(5, x5, 0, 2, y5, 0, 7);
  // All rows edit the same task. Accepted values are stored and read back one after the other; a
  // refused one must leave the last accepted value in place. The value 2^32 + 5 shows that fields
  // hold more than 32 bits.
  const struct {
    int64_t id;
    std::vector<int64_t> accepted, refused;
    int status;
  } cases[] = {
      {14, {2, (int64_t{1} << 32) + 5}, {1, -1}, -1004},
      {15, {0, 2, 4}, {3, -4}, -1006},
      {16, {1, 3}, {0, -1}, -1007},
      {17, {0, 0x10, 0x20, 0x80}, {0x30, 1}, -1009},
      {18, {0, 4}, {-1}, -1010},
      {19, {0, 5, 9}, {6, 8, 10, -1}, -1011},
      {20, {0, 2, 12, 8}, {3, 4, 16}, -1012},
      {21, {0, 64, 99}, {-1}, -1014},
      {22, {0, 0x10, 0x20, 0x80}, {0x40}, -1017},
      {23, {0, 1}, {2, -1}, -1036},
      {13, {}, {1}, -1019},
      {24, {}, {1}, -1019},
  };
  for (const auto& c : cases) {
    int64_t answer = -7;
    for (const int64_t value : c.accepted) {
      EXPECT_EQ(task.set(c.id, value), 0) << c.id;
      EXPECT_EQ(ozt_df_kernel_iQueryVal(&task->head, c.id, &answer), 0);
      EXPECT_EQ(answer, value) << c.id;
    }
    for (const int64_t value : c.refused) EXPECT_EQ(task.set(c.id, value), c.status) << c.id;
    // A field without accepted values has nothing to compare with, so only its refusal is checked.
    if (!c.accepted.empty()) {
      EXPECT_EQ(ozt_df_kernel_iQueryVal(&task->head, c.id, &answer), 0);
      EXPECT_EQ(answer, c.accepted.back()) << c.id;
    }
  }

  // 32-bit callers get the low half and nothing behind it is touched.
  task->head.intWidthFlag = 0;
  task.set(14, (int64_t{1} << 32) + 5);
  // The low half of 2^32 + 5 is 5. The 9 behind it would change if eight bytes were written.
  std::int32_t narrow[2] = {0, 9};
  EXPECT_EQ(ozt_df_kernel_iQueryVal(&task->head, 14, narrow), 0);
  EXPECT_THAT(narrow, ElementsAre(5, 9));
}

TEST(Task, SplineEditorKeepsWhatCameBeforeAFailure) {
  Task<double> task(5, x5, 0, 2, y5, 0, 0);
  const auto edit = [&](int64_t order, int64_t type, int64_t bcType, const double* bc, int64_t icType,
                        const double* ic) {
    return ozt_df_kernel_dEditPPSpline1D(task, order, type, bcType, bc, icType, ic, nullptr, 0);
  };
  // An unsupported type is refused before anything is stored, so the order is still 0.
  EXPECT_EQ(edit(3, -1, 0, nullptr, 0, nullptr), DfStatusUnsupportedSpline);
  EXPECT_EQ(task->order, 0);
  // Order and type are stored before the boundary values are looked at, so they stay although this
  // call fails.
  EXPECT_EQ(edit(4, 2, 12, nullptr, 0, nullptr), DfStatusNullBoundaryCond);
  EXPECT_EQ(task->order, 4);
  EXPECT_EQ(task->splineType, 2);
  // Boundary type 64 passes without values. The call gets as far as the internal conditions, and
  // the boundary type is already stored when they fail.
  EXPECT_EQ(edit(4, 2, 64, nullptr, 8, nullptr), DfStatusBadInternalCond);
  EXPECT_EQ(task->bcType, 64);
  // Internal values without a type are refused too, not ignored.
  EXPECT_EQ(edit(4, 2, 1, nullptr, 0, x5), DfStatusBadInternalCondType);
  EXPECT_EQ(edit(4, 2, 12, x5, 8, x5), 0);
}

TEST(Task, EveryFailedAllocationLeavesATaskThatCanBeDeleted) {
  double c[40];
  const int before = Allocations::live;
  // Each round lets one more allocation succeed before one fails. Once the whole sequence runs
  // without reaching the failure, the counter is still not negative and the loop ends.
  for (int failing = 0;; ++failing) {
    DFTask1D<double>* task = nullptr;
    Allocations::failing = failing;
    int status = ozt_df_kernel_dNewTask1D(&task, 5, x5, 0, 2, y5, 0, 0);
    // Each step runs only if the one before it succeeded, so status keeps the first failure.
    if (status == 0) status = ozt_df_kernel_dEditPtr(task, 5, c);
    if (status == 0) status = ozt_df_kernel_iEditVal(&task->head, 15, 1);
    if (status == 0) status = ozt_df_kernel_iEditVal(&task->head, 16, 9);
    const bool done = Allocations::failing >= 0;
    Allocations::failing = -1;
    EXPECT_EQ(status, done ? 0 : DfStatusNoMemory) << failing;
    // When the very first allocation fails there is no task, and deletion reports a null one. In
    // later rounds the first deletion also clears the handle, which is why the second reports
    // null.
    EXPECT_EQ(ozt_df_kernel_DeleteTask(&task), failing == 0 ? DfStatusNullTask : 0);
    EXPECT_EQ(ozt_df_kernel_DeleteTask(&task), DfStatusNullTask);
    EXPECT_EQ(Allocations::live, before);
    if (done) break;
  }
}

TEST(BinTable, WorkedExamples) {
  const Task<double> even(5, x5, 0, 0, nullptr, 0, 0);
  // The scale is bins over length, 16 / 4 = 4. Bin 4 begins exactly at node 1, so its pair 0, 2
  // covers the cells on both sides of it; bin 5 lies inside the second cell and has 1, 2. The pair
  // after the 16 bins serves positions that round up to 16.
  ASSERT_EQ(even->binCount, 16);
  EXPECT_EQ(even->binScale, 4);
  EXPECT_THAT(pointers(even->binTable, 34), ElementsAre(0, 1, 0, 1, 0, 1, 0, 1, 0, 2, 1, 2, 1, 2, 1, 2, 1, 3, 2, 3, 2,
                                                        3, 2, 3, 2, 4, 3, 4, 3, 4, 3, 4, 3, 4));
  // The bins are 100 / 16 = 6.25 wide, so nodes 0, 1 and 2 share the first one. Here all 17 pairs
  // span the whole range of nodes.
  const double crowded[] = {0, 1, 2, 100};
  const Task<double> left(4, crowded, 0, 0, nullptr, 0, 0);
  for (int p = 0; p <= 16; ++p) EXPECT_THAT(pointers(left->binTable + 2 * p, 2), ElementsAre(0, 3));
}

template <class T>
class BinTableOf : public testing::Test {};
TYPED_TEST_SUITE(BinTableOf, Precisions);

TYPED_TEST(BinTableOf, BracketsEveryPoint) {
  using T = TypeParam;
  // There is one bin for every 16 nodes, rounded down and kept between 16 and 1024: 271 / 16 gives
  // 16, 272 / 16 gives 17, and 20000 / 16 = 1250 is cut to 1024.
  const struct { int64_t nx, bins; } cases[] = {{2, 16}, {271, 16}, {272, 17}, {5000, 312}, {20000, 1024}};
  for (const auto [nx, bins] : cases) {
    const std::vector<T> x = randomNodes<T>(nx, nx);
    const Task<T> task(nx, x.data(), int64_t{0}, int64_t{0}, nullptr, int64_t{0}, 0u);
    ASSERT_EQ(task->binCount, bins);
    const auto check = [&](T t) {
      if (!(t >= x[0] && t < x[nx - 1])) return;
      // upper_bound counts the nodes not greater than t, so the cell is the index of the node on
      // its right, from 1 to nx - 1. The pair must satisfy pair[0] < cell <= pair[1].
      const int64_t cell = std::upper_bound(x.begin(), x.end(), t) - x.begin();
      const T position = (t - x[0]) * task->binScale;
      const int64_t* pair = task->binTable + 2 * static_cast<int64_t>(position);
      ASSERT_LT(pair[0], cell);
      ASSERT_GE(pair[1], cell);
      ASSERT_LT(pair[1], nx);
    };
    // Nodes and their closest neighbours on both sides are where a rounded position most easily
    // lands in the next bin.
    for (const T node : x)
      for (const T t : {std::nextafter(node, x[0] - 1), node, std::nextafter(node, x[nx - 1] + 1)}) check(t);
  }
}

TEST(BinTable, GoesWithTheNodesItWasBuiltFor) {
  Task<double> task(5, x5, 0, 0, nullptr, 0, 0);
  // Hint 2 leaves the table alone, while a new node count or node pointer drops it. Setting hint 1
  // builds it again, with scale 16 / (2 - 0) = 8 for three nodes.
  EXPECT_EQ(task.set(15, 2), 0);
  EXPECT_NE(task->binTable, nullptr);
  EXPECT_EQ(task.set(14, 3), 0);
  EXPECT_EQ(task->binTable, nullptr);
  EXPECT_EQ(task.set(15, 1), 0);
  EXPECT_EQ(task->binScale, 8);
  EXPECT_EQ(ozt_df_kernel_dEditPtr(task, 1, x5 + 1), 0);
  EXPECT_EQ(task->binTable, nullptr);

  // An even partition becomes an uneven one whose nodes come last.
  const std::vector<double> nodes = randomNodes<double>(1000, 1);
  // Both rounds reach the same state by different ways: 1000 nodes are announced, but the node
  // pointer leads to an array of two. The second round had a table for real nodes before that.
  for (const bool even : {true, false}) {
    GuardedArray<double> ends(2);
    Task<double> turned(1000, even ? ends.data() : nodes.data(), even ? 4 : 2, 0, nullptr, 0, 0);
    if (!even) {
      EXPECT_EQ(ozt_df_kernel_dEditPtr(turned, 1, ends.data()), 0);
      EXPECT_EQ(turned.set(15, 4), 0);
    }
    // No table may come from the two ends. It appears only when the full nodes are in place and
    // the hint is set once more, with 1000 / 16 = 62 bins.
    EXPECT_EQ(turned.set(15, 1), 0);
    EXPECT_EQ(turned->binTable, nullptr);
    EXPECT_EQ(ozt_df_kernel_dEditPtr(turned, 1, nodes.data()), 0);
    EXPECT_EQ(turned.set(15, 1), 0);
    EXPECT_EQ(turned->binCount, 62);
  }
}

TEST(BinTable, OddNodesLeadNowhereElse) {
  const double nan = std::numeric_limits<double>::quiet_NaN(), inf = std::numeric_limits<double>::infinity();
  for (const std::vector<double>& x : std::vector<std::vector<double>>{
           {0, 1e300, -1e300, 1}, {nan, 1, 2, 3}, {0, 1, 2, nan}, {0, 0, 0, 0}, {-inf, 0, inf, inf}, {3, 2, 1, 0}}) {
    const Task<double> odd(4, x.data(), 0, 0, nullptr, 0, 0);
    // The 17 pairs make 34 entries. Each must be a valid node index even when the nodes are
    // unordered, equal, infinite or not numbers, because a search uses them as such.
    for (int i = 0; i < 34; ++i) {
      EXPECT_GE(odd->binTable[i], 0);
      EXPECT_LE(odd->binTable[i], 3);
    }
    const double peak[] = {0, 1, 0, 0, 2};
    for (const std::int64_t xHint : {0, 2})
      for (const double* const hint : {static_cast<const double*>(nullptr), peak}) {
        // Writing the field directly goes past the editor, so the same task is searched under both
        // hints.
        odd->xHint = xHint;
        std::int32_t cells[4];
        EXPECT_EQ(Api<double>::search(odd, 0, 4, x.data(), 0, hint, cells, nullptr, nullptr, &Threads::services), 0);
        // Cells run from 0, left of the first node, to 4, right of the last.
        EXPECT_THAT(cells, testing::Each(testing::AllOf(testing::Ge(0), testing::Le(4))));
      }
  }
}

/*
 * Checks the search for the cell of a point: 0 before the first node, nx behind the last,
 * otherwise the number of nodes up to the point, except that the last node itself belongs to cell
 * nx - 1. Expected cells come from cellsOf; the library's come from the search helper, from direct
 * calls with hints or a caller's callback, and at the end from the kernels themselves.
 * Threads::usable and Allocations::failing are shared between tests, so a changed value reaches
 * beyond the line that sets it.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <limits>
#include <random>
#include <vector>

#include "tests/df/support.hpp"

using std::int32_t, std::int64_t;
using testing::ElementsAre;
using testing::ElementsAreArray;

namespace {

template <class T>
constexpr T NaN = std::numeric_limits<T>::quiet_NaN();
template <class T>
constexpr T infinity = std::numeric_limits<T>::infinity();

// Cell k means x[k - 1] <= t < x[k]. Among nodes 0 to 9 the point 4.5 gives 5 and 3 gives 4, while
// 9 gives 9 and not the 10 of upper_bound. A NaN compares false with each node and would give nx.
template <class T>
int64_t cellOf(const std::vector<T>& x, T t) {
  const int64_t nx = x.size();
  return t == x[nx - 1] ? nx - 1 : std::upper_bound(x.begin(), x.end(), t) - x.begin();
}

template <class T>
std::vector<int64_t> cellsOf(const std::vector<T>& x, const std::vector<T>& points) {
  std::vector<int64_t> cells;
  for (const T t : points) cells.push_back(cellOf(x, t));
  return cells;
}

/// Nodes 0, 1, 2 ... (even), or with gaps that differ a little (nearly even) or by orders of magnitude (uneven).
enum class Gaps { Even, NearlyEven, Uneven };
template <class T>
std::vector<T> nodes(int64_t nx, Gaps gaps) {
  std::mt19937 random(nx);
  std::uniform_real_distribution<T> uniform(-0.4, 0.4);
  std::vector<T> x(nx);
  for (int64_t i = 0; i < nx; ++i) x[i] = gaps == Gaps::NearlyEven ? i + uniform(random) : i;
  // A gap is a power of ten with an exponent between -3.2 and 3.2, a thousand times wider at each
  // hundredth node. nextafter comes first so that the nodes still rise when a small gap is rounded
  // away in the sum.
  if (gaps == Gaps::Uneven)
    for (int64_t i = 1; i < nx; ++i)
      x[i] = std::nextafter(x[i - 1], infinity<T>) + std::pow(T{10}, 8 * uniform(random)) * (i % 100 == 0 ? 1000 : 1);
  return x;
}

/// All nodes with their neighbours, points inside and far outside, in random order.
template <class T>
std::vector<T> pointsAround(const std::vector<T>& x, int64_t count) {
  std::mt19937 random(count);
  std::vector<T> points = {-infinity<T>, infinity<T>, std::numeric_limits<T>::lowest(), std::numeric_limits<T>::max(),
                           0};
  std::uniform_int_distribution<int64_t> any(0, x.size() - 1);
  std::uniform_real_distribution<T> inside(x.front(), x.back());
  // A round adds four points and may overshoot, so resize cuts the rest: for 31 the loop stops at
  // 5 + 7 * 4 = 33. A count below 5 keeps just the first extremes; 1 leaves -infinity.
  while (static_cast<int64_t>(points.size()) < count) {
    const T node = x[any(random)];
    for (const T t : {node, std::nextafter(node, -infinity<T>), std::nextafter(node, infinity<T>), inside(random)})
      points.push_back(t);
  }
  points.resize(count);
  std::shuffle(points.begin(), points.end(), random);
  return points;
}

/// The cells of a search with both widths of integers, and nothing written behind them.
template <class T>
std::vector<int64_t> search(DFTask1D<T>* task, const std::vector<T>& points, int64_t pointHint = 0,
                            const T* searchHint = nullptr) {
  const int64_t count = points.size();
  // One entry more than asked for holds -5 and shows a write past the end. The narrow one is
  // compared along with the cells, the wide one by itself before it is dropped.
  std::vector<int64_t> wide(count + 1, -5);
  std::vector<int32_t> narrow(count + 1, -5);
  // The flag tells how wide the cells behind the pointer are, 64 bits for 2 and 32 for 0, so it
  // must change together with the array. The task is left with 0.
  task->head.intWidthFlag = 2;
  EXPECT_EQ(Api<T>::search(task, 0, count, points.data(), pointHint, searchHint, wide.data(), nullptr, nullptr,
                           &Threads::services),
            0);
  task->head.intWidthFlag = 0;
  EXPECT_EQ(Api<T>::search(task, 0, count, points.data(), pointHint, searchHint, narrow.data(), nullptr, nullptr,
                           &Threads::services),
            0);
  EXPECT_THAT(narrow, ElementsAreArray(wide));
  EXPECT_EQ(wide.back(), -5);
  wide.pop_back();
  return wide;
}

template <class T>
struct SearchOf : WithThreads {};
TYPED_TEST_SUITE(SearchOf, Precisions);

}  // namespace

TYPED_TEST(SearchOf, EveryMethodFindsTheCell) {
  using T = TypeParam;
  for (const Gaps gaps : {Gaps::Even, Gaps::NearlyEven, Gaps::Uneven})
    for (const int64_t nx : {2, 3, 8, 15, 16, 17, 33, 300, 5000}) {
      const std::vector<T> x = nodes<T>(nx, gaps), ends = {x.front(), x.back()};
      const Task<T> general(nx, x.data(), 0, 0, nullptr, 0, 0), quasi(nx, x.data(), 2, 0, nullptr, 0, 0),
          even(nx, ends.data(), 4, 0, nullptr, 0, 0);
      Task<T> tableless(nx, x.data(), 0, 0, nullptr, 0, 0);
      Api<T>::editPtr(tableless, 1, x.data());
      for (const auto& [count, threads] :
           std::vector<std::array<int64_t, 2>>{{0, 2}, {1, 2}, {31, 2}, {32, 2}, {200, 1}, {9001, 1}, {9001, 3}}) {
        SCOPED_TRACE(testing::Message() << "gaps " << int(gaps) << " nx " << nx << " points " << count << " threads "
                                        << threads);
        Threads::usable = threads;
        std::vector<T> points = pointsAround(x, count);
        const std::vector<int64_t> expected = cellsOf(x, points);
        ASSERT_EQ(search<T>(general, points), expected);
        ASSERT_EQ(search<T>(tableless, points), expected);
        ASSERT_EQ(search<T>(quasi, points), expected);
        if (gaps == Gaps::Even) {
          ASSERT_EQ(search<T>(even, points), expected);
        }
        // Slot 1 switches the hint on and slot 4 holds the peak, from 0 to nx; the nines must be
        // ignored. A peak far from the points must not change the cells.
        for (const T peak : {T{0}, static_cast<T>(nx / 2 + 0.9), static_cast<T>(nx)}) {
          const T hint[] = {9, 1, 9, 9, peak};
          ASSERT_EQ(search<T>(general, points, 0, hint), expected);
        }
        std::sort(points.begin(), points.end());
        ASSERT_EQ(search<T>(general, points, 0x40), cellsOf(x, points));
      }
    }
}

// The quotient of a distance and the step may be rounded to just below a whole number.
TYPED_TEST(SearchOf, PointsOnEvenNodesHaveReachedThem) {
  using T = TypeParam;
  const DFSearchCallBack<T> findsNothing = [](auto...) { return 0; };
  for (const int64_t nx : {2, 3, 12, 101})
    for (int step = 1; step < 100; ++step) {
      std::vector<T> points(nx);
      // Nodes and points are the same numbers. Three nodes with step 7 are -30, -23, -16 and give
      // 1, 2, 2; a quotient for -23 just below 1 would give cell 1 in place of 2.
      for (int64_t i = 0; i < nx; ++i) points[i] = i * step - 30;
      const std::vector<T> ends = {points.front(), points.back()};
      const Task<T> task(nx, ends.data(), 4, 0, nullptr, 0, 1);
      ASSERT_EQ(search<T>(task, points), cellsOf(points, points)) << nx << " nodes, step " << step;
      std::vector<int64_t> cells(nx);
      // The helper above has left the flag at 0, but these cells have 64 bits. The callback fills
      // in nothing, so the library must find them.
      task->head.intWidthFlag = 1;
      ASSERT_EQ(Api<T>::search(task, 0, nx, points.data(), 0, nullptr, cells.data(), findsNothing, nullptr, nullptr),
                0);
      ASSERT_EQ(cells, cellsOf(points, points)) << nx << " nodes, step " << step;
    }
  // More nodes than single precision can count.
  constexpr int64_t many = (int64_t{1} << 25) + 1;
  // The points are even numbers that single precision holds exactly. The cell 2^24 + 1 is not, so
  // it can't be counted in that type.
  const std::vector<T> ends = {0, many - 1}, points = {0, 1 << 24, many - 3, many - 1, many + 3};
  const Task<T> task(many, ends.data(), 4, 0, nullptr, 0, 1);
  EXPECT_THAT(search<T>(task, points), ElementsAre(1, (1 << 24) + 1, many - 2, many - 1, many));
}

TYPED_TEST(SearchOf, HintsDecideInOrder) {
  using T = TypeParam;
  const std::vector<T> x = nodes<T>(10, Gaps::Even);
  Task<T> task(10, x.data(), 0, 0, nullptr, 0, 1);
  const T point = 4.5;
  const auto status = [&](T flag, T peak, int64_t pointHint = 0) {
    const T hint[] = {0, flag, 0, 0, peak};
    int64_t cell = -1;
    const int status = Api<T>::search(task, 0, 1, &point, pointHint, hint, &cell, nullptr, nullptr, &Threads::services);
    EXPECT_EQ(cell, status == 0 ? 5 : -1);
    return status;
  };
  // Minus zero counts as no hint, so the NaN beside it is not looked at.
  EXPECT_EQ(status(-0.0, NaN<T>), 0);
  EXPECT_EQ(status(1, 10), 0);
  for (const T peak : {T(10.5), T(-1), NaN<T>}) EXPECT_EQ(status(1, peak), DfStatusBadSearchHint);
  for (const T flag : {T(0.5), NaN<T>}) EXPECT_EQ(status(flag, 0), DfStatusBadSearchHint);
  // The flag 7 passes with sorted points, and below also without them, once field 15 of the task
  // is set to 2.
  EXPECT_EQ(status(7, 0, 0x40), 0);
  task.set(15, 2);
  EXPECT_EQ(status(7, 0), 0);
}

TYPED_TEST(SearchOf, NotANumber) {
  using T = TypeParam;
  const std::vector<T> x = nodes<T>(40, Gaps::Even), crowded = [] {
    std::vector<T> x = nodes<T>(200, Gaps::Even);
    x.back() = 1e6;
    return x;
  }();
  const std::vector<T> points(40, NaN<T>), few(3, NaN<T>), mixed = {2.5, NaN<T>, 3.5, 39, 1};
  const Task<T> general(40, x.data(), 0, 0, nullptr, 0, 0), even(40, x.data(), 4, 0, nullptr, 0, 0),
      small(16, x.data(), 0, 0, nullptr, 0, 0), uneven(200, crowded.data(), 0, 0, nullptr, 0, 0);
  // A NaN has no cell, and what comes out differs with the nodes, the number of points and the
  // hints. The results are pinned down here, and each lies between 0 and nx.
  EXPECT_EQ(search<T>(even, points).back(), 0);
  EXPECT_EQ(search<T>(general, points).back(), 0);
  EXPECT_EQ(search<T>(small, points).back(), 16);
  EXPECT_EQ(search<T>(small, few).back(), 1);
  // The halves of 199, 100 and 50 are taken as 99 + 50 + 25 = 174, which leaves 25 nodes.
  EXPECT_EQ(search<T>(uneven, points).back(), 174);  // 199 nodes halved until 40 are left
  // 0x40 promises rising points, and a broken promise is not reported: 1 after 39 gets 4 and not
  // 2. The NaN gets nx, yet 3.5 behind it still gets its own cell.
  EXPECT_THAT(search<T>(general, mixed, 0x40), ElementsAre(3, 40, 4, 39, 4));
  for (const int peak : {0, 4, 40}) {
    const T hint[] = {0, 1, 0, 0, T(peak)};
    EXPECT_EQ(search<T>(general, few, 0, hint).back(), peak);
  }
}

TYPED_TEST(SearchOf, EvenlySpacedPoints) {
  using T = TypeParam;
  const std::vector<T> x = nodes<T>(11, Gaps::Even), ends = {-0.5, 11.5};
  const Task<T> task(11, x.data(), 0, 0, nullptr, 0, 1);
  // Point hint 4 passes two ends in place of the points. 13 points from -0.5 to 11.5 lie 1 apart,
  // so the last two, 10.5 and 11.5, are both behind node 10. A single point is the left end.
  const auto find = [&](std::vector<int64_t>& cells) {
    return Api<T>::search(task, 0, cells.size(), ends.data(), 4, nullptr, cells.data(), nullptr, nullptr,
                          &Threads::services);
  };
  std::vector<int64_t> cells(13), one(1), many(4097, -1), fit(4096, -1);
  EXPECT_EQ(find(cells), 0);
  EXPECT_THAT(cells, ElementsAre(0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 11));
  EXPECT_EQ(find(one), 0);
  EXPECT_THAT(one, ElementsAre(0));

  const int live = Allocations::live;
  // Up to 4096 points must get by without an allocation; 4097 report DfStatusNoMemory and leave
  // the cells at -1.
  Allocations::failing = 0;
  EXPECT_EQ(find(fit), 0);
  EXPECT_EQ(find(many), DfStatusNoMemory);
  EXPECT_THAT(many, testing::Each(-1));
  Allocations::failing = -1;
  EXPECT_EQ(find(many), 0);
  // The middle one of 4097 points is -0.5 + 12 / 2 = 5.5, in cell 6.
  EXPECT_EQ(many[2048], 6);
  EXPECT_EQ(Allocations::live, live);
}

TYPED_TEST(SearchOf, KernelsOfEveryFormAgree) {
  using T = TypeParam;
  const std::vector<T> x = nodes<T>(500, Gaps::Even);
  const Task<T> task(500, x.data(), 0, 0, nullptr, 0, 1);
  std::vector<T> points = pointsAround(x, 300);
  // One parameter for each method, in order. Method 0 works from the two ends; method 2 needs
  // rising points and keeps its place in start. The points then stay sorted for methods 3 and 4.
  const T params[] = {1, 1, 0, 250, task->binScale};
  for (int method = 0; method < 5; ++method) {
    if (method == 2) std::sort(points.begin(), points.end());
    const std::vector<int64_t> expected = cellsOf(x, points);
    const std::vector<T> ends = {x.front(), x.back()};
    const T* partition = method == 0 ? ends.data() : x.data();
    // Two calls: the second continues a sorted search.
    const auto run = [&](auto* kernel, auto start, auto* cells, int64_t mode) {
      for (int half = 0; half < 2; ++half, cells += 150)
        ASSERT_EQ(kernel(500, partition, 150, points.data() + 150 * half, &start, nullptr, task->binCount,
                         task->binTable, cells, mode, nullptr, nullptr, nullptr, nullptr, params[method]),
                  0);
      // A call without points must leave start alone: after the sorted run it is still 500, the
      // cell of infinity.
      ASSERT_EQ(kernel(500, partition, 0, points.data(), &start, nullptr, task->binCount, task->binTable, cells, mode,
                       nullptr, nullptr, nullptr, nullptr, params[method]),
                0);
      if (method == 2) {
        EXPECT_EQ(start, 500);
      }
    };
    std::vector<int64_t> wide(300);
    std::vector<int32_t> narrow(300);
    run(df::Kernels<T, int64_t>::search[method], int64_t{0}, wide.data(), 0);
    EXPECT_EQ(wide, expected) << method;
    run(df::Kernels<T, int32_t>::search[method], int32_t{0}, narrow.data(), 0);
    EXPECT_THAT(narrow, ElementsAreArray(expected)) << method;
    // The void kernels learn the width from mode: 2 means 32 bits, while 0, 1 and 3 go with 64.
    // This is not the numbering of intWidthFlag, where 2 goes with 64 bits.
    const auto anyWidth = [&](auto* cells, int64_t mode) {
      int64_t start = 0;
      df::Kernels<T, void>::search[method](500, partition, 300, points.data(), &start, nullptr, task->binCount,
                                           task->binTable, cells, mode, nullptr, nullptr, nullptr, nullptr,
                                           params[method]);
    };
    for (const int64_t mode : {0, 1, 3}) {
      wide.assign(300, -1);
      anyWidth(wide.data(), mode);
      EXPECT_EQ(wide, expected) << method;
    }
    narrow.assign(300, -1);
    anyWidth(narrow.data(), 2);
    EXPECT_THAT(narrow, ElementsAreArray(expected)) << method;
  }
}

/// A search by the caller that plays back what a test wants and keeps the counts it was called with. It flags nothing
/// but the points that it has found.
template <class T>
struct Script {
  std::vector<int> answers;  // one a call; the last one repeats
  std::function<int64_t(T)> guess = [](T) { return 0; };
  std::function<bool(T)> final = [](T) { return false; };
  std::vector<int64_t> counts = {};

  static int callBack(int64_t* count, const T* points, int64_t* cells, int32_t* flags, void* params, int* side) {
    Script& script = *static_cast<Script*>(params);
    EXPECT_EQ(side, nullptr);
    for (int64_t i = 0; i < *count; ++i) {
      cells[i] = script.guess(points[i]);
      if (script.final(points[i])) flags[i] = 8;
    }
    const std::size_t call = script.counts.size();
    // The count is recorded before it is spoiled below, which checks that the library does not
    // read it back.
    script.counts.push_back(*count);
    *count = -99;
    return script.answers[std::min(call, script.answers.size() - 1)];
  }
};

TYPED_TEST(SearchOf, CallersGuessesAreCompleted) {
  using T = TypeParam;
  const std::vector<T> x = nodes<T>(10, Gaps::Even), ends = {0, 9};
  const Task<T> task(10, x.data(), 2, 0, nullptr, 0, 1), even(10, ends.data(), 4, 0, nullptr, 0, 1);
  const int64_t lowest = std::numeric_limits<int64_t>::min(), highest = std::numeric_limits<int64_t>::max();
  // A guess is brought into range and kept if the point lies in its cell, right end included: 3
  // stays in a guessed cell 3 but goes to 4 from 2 or 7. On the even partition the guess does not
  // count, so 3 gives 4 each time. The extreme guesses must not overflow on the way.
  const struct {
    T point;
    int64_t guess, cell, uniformCell;
  } cases[] = {
      {2.5, -5, 3, 3},     {2.5, 0, 3, 3},       {2.5, 3, 3, 3},      {2.5, 110, 3, 3},
      {2.5, lowest, 3, 3}, {2.5, highest, 3, 3}, {3, 3, 3, 4},        {3, 2, 4, 4},
      {3, 7, 4, 4},        {0, 0, 0, 1},         {0, -1, 0, 1},       {0, 1, 1, 1},
      {0, 5, 1, 1},        {9, 0, 9, 9},         {9, 4, 9, 9},        {9, 10, 9, 9},
      {-1, 5, 0, 0},       {-1, 0, 0, 0},        {10, 0, 10, 10},     {10, 99, 10, 10},
      {NaN<T>, 4, 4, 0},   {NaN<T>, -1, 0, 0},   {NaN<T>, 10, 10, 0}, {infinity<T>, 1, 10, 10},
  };
  for (const auto& c : cases)
    for (const bool uniform : {false, true}) {
      Script<T> script{{0}, [&](T) { return c.guess; }};
      int64_t cell = -1;
      EXPECT_EQ(Api<T>::search(uniform ? even : task, 0, 1, &c.point, 0, nullptr, &cell, Script<T>::callBack, &script,
                               &Threads::services),
                0);
      EXPECT_EQ(cell, uniform ? c.uniformCell : c.cell) << c.point << " from " << c.guess;
    }
}

TYPED_TEST(SearchOf, CallersSearchRunsInBlocks) {
  using T = TypeParam;
  const std::vector<T> x = nodes<T>(10, Gaps::Even), ends = {0, 9}, points(2500, 4.5);
  Task<T> task(10, x.data(), 0, 0, nullptr, 0, 0);
  // The guess big - 2 is 2^32 + 3, which becomes 3 in a 32-bit cell. So 3 marks a guess stored as
  // it was, and 5 one that was completed.
  constexpr int64_t big = (int64_t{1} << 32) + 5;
  // Points go out in blocks of 128, then comes a call with the rest, even if that is 0. A negative
  // answer stops the search before its block is stored. The 7 of an earlier block is passed over,
  // and the last answer becomes the status, except that 1000 turns into 0 and leaves the cells as
  // written.
  const struct {
    int64_t count;
    std::vector<int> answers;
    std::size_t finalCalls;  // whose cells stay as written; the others are completed
    int status;
    int64_t written;
    int32_t cell;
    std::vector<int64_t> counts;
  } cases[] = {
      {0, {1000}, 0, 0, 0, 0, {0}},
      {256, {0, 0, 7}, 0, 7, 256, 5, {128, 128, 0}},
      {300, {7, 7, 0}, 0, 0, 300, 5, {128, 128, 44}},
      {300, {0, -3}, 0, -3, 128, 5, {128, 128}},
      {300, {1000}, 0, 0, 300, 3, {128, 128, 44}},  // cells as written
      {300, {0}, 1, 0, 300, 5, {128, 128, 44}},
      {40, {0}, 1, 0, 40, 5, {40}},
  };
  for (const auto& c : cases) {
    // final looks at script.counts before the running call is recorded: with finalCalls 1 the
    // first block sees 0 and is flagged, the later ones are not. The lambda refers to this very
    // script, so a copy would still look at the original.
    Script<T> script{c.answers, [](T) { return big - 2; }, [&](T) { return script.counts.size() < c.finalCalls; }};
    std::vector<int32_t> cells(301, -1);
    EXPECT_EQ(Api<T>::search(task, 0, c.count, points.data(), 0, nullptr, cells.data(), Script<T>::callBack, &script,
                             nullptr),
              c.status);
    EXPECT_EQ(script.counts, c.counts);
    for (int64_t i = 0; i < 301; ++i)
      ASSERT_EQ(cells[i], i >= c.written ? -1 : i / 128 < int64_t(c.finalCalls) ? 3 : c.cell) << i;
  }

  auto* const userDefined = df::Kernels<T, int32_t>::search[5];
  auto* const uniformUserDefined = df::Kernels<T, int64_t>::search[6];
  // The kernels ask once; with 32-bit cells, once for each 1024 points at most.
  std::vector<int32_t> flags(2500), narrow(2500, -1);
  std::vector<int64_t> wide(2500, -1);
  // The callback writes 64-bit cells, which a 32-bit result can't take directly, hence the blocks:
  // 2500 = 1024 + 1024 + 452. In the first round the cells past count are still -1, so counting
  // the fives also shows where writing stopped.
  for (const auto& [count, counts] :
       {std::pair<int64_t, std::vector<int64_t>>{1024, {1024}}, {2500, {1024, 1024, 452}}}) {
    Script<T> script{{0}};
    EXPECT_EQ(userDefined(10, x.data(), count, points.data(), nullptr, nullptr, 0, nullptr, narrow.data(), 2,
                          Script<T>::callBack, &script, nullptr, flags.data(), 0),
              0);
    EXPECT_EQ(script.counts, counts);
    EXPECT_EQ(std::count(narrow.begin(), narrow.end(), 5), count);
    Script<T> whole{{0}};
    EXPECT_EQ(uniformUserDefined(10, ends.data(), count, points.data(), nullptr, nullptr, 0, nullptr, wide.data(), 3,
                                 Script<T>::callBack, &whole, nullptr, flags.data(), 1),
              0);
    EXPECT_THAT(whole.counts, ElementsAre(count));
    EXPECT_EQ(std::count(wide.begin(), wide.end(), 5), count);
  }
}

/*
 * Checks the interpolation entry against a plain reference, for each type in Precisions. Functions
 * builds a task and computes the same splines or step functions by simple search and summing; Own
 * offers that reference as a call-back. Call holds the arguments, and its run fills the results
 * with a marker, converts flags and cells to the task's integer width and returns the status.
 * Tests then compare results exactly, mostly with small binary fractions, and look for the marker
 * where nothing may be written. Threads::usable and Allocations::failing are shared settings, so a
 * test sets them before the calls that depend on them.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <optional>
#include <random>
#include <vector>

#include "tests/df/support.hpp"

using std::int32_t, std::int64_t;
using testing::Each;
using testing::ElementsAre;
using testing::ElementsAreArray;

namespace {

// Fills results and cells before a call, so that a test can tell which elements were left alone.
constexpr int64_t unset = -999;

/// A call of the entry; what a test doesn't set is empty.
template <class T>
struct Call {
  std::vector<T> points = {};
  std::vector<int64_t> orders = {};  // a flag for each derivative
  // Must stay below points, from which count takes its default. Tests set count apart when points
  // holds just the two ends of an even spacing, or when there are no points.
  int64_t type = 0, count = points.size(), pointHint = 0, layout = 0;
  const T* searchHint = nullptr;
  DFInterpolationCallBack<T> functions[3] = {};  // left of the partition, inside, right
  void* params = nullptr;                        // of all call-backs
  DFSearchCallBack<T> search = nullptr;
  // The lower limit of 0 is for tests with a count of -5, which would turn into a huge vector
  // size.
  std::vector<int64_t> cells = std::vector<int64_t>(std::max<int64_t>(count, 0), unset);
  std::vector<T> results = {};

  // Can be called again on the same object: results are refilled each time, while cells keep what
  // the last call left, as they are input too when type is 4.
  int run(DFTask1D<T>* task) {
    // The argument only picks the integer type. Flags and cells are copied into that width, and
    // the cells are copied back, so tests can work with int64_t throughout.
    const auto as = [&]<class Integer>(Integer) {
      const std::vector<Integer> flags(orders.begin(), orders.end());
      std::vector<Integer> typed(cells.begin(), cells.end());
      // The entry takes the call-backs in the order left, right, inside, so functions[2] comes
      // before functions[1].
      const int status =
          Api<T>::interpolate(task, type, 0, count, points.data(), pointHint, flags.size(), flags.data(), searchHint,
                              results.data(), layout, typed.data(), functions[0], params, functions[2], params,
                              functions[1], params, search, params, &Threads::services);
      cells.assign(typed.begin(), typed.end());
      return status;
    };
    // Without a set flag the entry still gives the values themselves, so there is room for one
    // result per point and function.
    const int64_t wanted = std::max<int64_t>(std::count(orders.begin(), orders.end(), 1), 1);
    // Each factor is at least 1, so data() and front() are valid even without points. 1500 points,
    // 2 functions and one wanted derivative make 3000 elements.
    results.assign(std::max<int64_t>(count, 1) * std::max<int64_t>(task->ny, 1) * wanted, unset);
    return task->head.intWidthFlag != 0 ? as(int64_t{}) : as(int32_t{});
  }
};

/// A task with functions of one kind, and the same functions as anyone would compute them. All numbers are small
/// multiples of powers of 2, so that nothing is rounded.
template <class T>
class Functions {
 public:
  static constexpr int64_t count = 2;

  /// The nodes are 0, 1, 2, 3, 4 or, uneven, 0, 1, 3, 4, 6, and so on.
  Functions(int64_t order, int64_t type, bool even, bool wide, int64_t nx = 5, bool columns = false,
            bool ownKnots = false)
      : order(order), type(type) {
    for (int64_t i = 0; i < nx; ++i) x.push_back(even ? i : i + i / 2);
    // With 5 nodes, element 7 is function 1 at node 2 when stored by functions, and function 1 at
    // node 3 when stored by columns.
    for (int64_t i = 0; i < count * nx; ++i)
      values_.push_back(columns ? value(i % count, i / count) : value(i / nx, i % nx));
    for (int64_t i = 0; i < count * pieces(); ++i)
      for (int64_t k = 0; k < order; ++k) coefficients_.push_back(coefficient(i / pieces(), i % pieces(), k));
    // There are nx + 1 knots. The outer two are the first and last node, as k / nx is 0 or 1
    // there. Between them a knot lies midway, or 0.25 after a node: for nodes 1 and 3 that is 2 or
    // 1.25.
    for (int64_t k = 0; k <= nx; ++k)
      knots_.push_back(k == 0 || k == nx ? x[k / nx * (nx - 1)]
                       : ownKnots        ? x[k - 1] + T{0.25}
                                         : (x[k - 1] + x[k]) / 2);
    // The vectors have to be complete here, as a later push_back could move the data whose
    // addresses are passed on. Evenly spaced nodes are given by their two ends alone.
    ends_ = {x.front(), x.back()};
    task.emplace(nx, even ? ends_.data() : x.data(), even ? 4 : 0, count, values_.data(), columns ? 0x20 : 0,
                 wide ? 1 : 0);
    // Midway knots aren't handed over. pieceOf still reads them from knots_, so the tests expect
    // the task to use midpoints by default.
    Api<T>::editSpline(*task, order, type, 0, nullptr, ownKnots ? 8 : 0, ownKnots ? knots_.data() : nullptr,
                       order > 0 ? coefficients_.data() : nullptr, 0);
  }

  // A look-up accepts only points that are nodes and gives the value stored there.
  bool isLookUp() const { return order == 0 && type == 6; }

  // Counts the nodes up to t, except that the last node belongs to the last cell. For nodes 0, 1,
  // 3, 4, 6 the point -1 gives 0, 1 gives 2, 6 gives 4 and 7 gives 5.
  int64_t cellOf(T t) const { return t == x.back() ? nx() - 1 : std::upper_bound(x.begin(), x.end(), t) - x.begin(); }

  /// What call-backs are told about a point.
  int64_t pieceOf(T t) const {
    // Cell i lies between nodes i - 1 and i, hence the shift. Points outside get the first or the
    // last piece.
    const int64_t cell = cellOf(t), left = std::clamp<int64_t>(cell - 1, 0, nx() - 2);
    if (isLookUp()) return cell;
    // Here pieces run from knot to knot, so the knot between two nodes decides. With nodes 1 and 3
    // and a knot at 2, the point 2.5 has left 1 but piece 2.
    if (order == 3 && type == 1) return left + (knots_[left + 1] <= t);
    // Step functions have a further piece right of the last node; for type 7 the last node itself
    // belongs to it.
    return order == 0 && (t > x.back() || (t == x.back() && type == 7)) ? nx() - 1 : left;
  }

  // Gives function j or one of its derivatives at t, straight from the definition and without
  // sharing code with what is tested.
  T operator()(int64_t j, T t, int64_t derivative) const {
    if (order == 0) {
      if (derivative > 0) return 0;
      // Type 8 takes the first node at or after t, the others the last one at or before it. For t
      // = 2 between nodes 1 and 3 that is 3 or 1.
      const auto node =
          type == 8 ? std::lower_bound(x.begin(), x.end(), t) : std::upper_bound(x.begin(), x.end(), t) - 1;
      return value(j, std::clamp<int64_t>(node - x.begin(), 0, nx() - 1));
    }
    const int64_t piece = pieceOf(t);
    T sum = 0, power = 1;
    // Sums powers of the distance from the piece's own node. Starting at the derivative drops the
    // terms that vanish, so a derivative of order or more gives 0.
    for (int64_t k = derivative; k < order; ++k, power *= t - x[piece]) {
      T factor = 1;
      // Multiplies up what differentiating leaves in front of a power: the second derivative of
      // the term with k = 3 gets 3 * 2 = 6.
      for (int64_t i = 0; i < derivative; ++i) factor *= k - i;
      sum += factor * coefficient(j, piece, k) * power;
    }
    return sum;
  }

  int64_t nx() const { return x.size(); }

  const int64_t order, type;
  std::vector<T> x;
  // Optional because it can only be made at the end of the constructor, from the finished arrays.
  std::optional<Task<T>> task;

 private:
  static T value(int64_t j, int64_t i) { return 10 * j + i * i + 1; }
  // Neighbouring pieces and the two functions differ, so a wrong piece or function shows. Function
  // 1, piece 4, k = 2 gives 2 * 2 - 2 = 2.
  static T coefficient(int64_t j, int64_t piece, int64_t k) { return (j + 1) * (piece % 3 + 1) - k; }
  // Pieces between knots are as many as the nodes, others one fewer.
  int64_t pieces() const { return type == 1 && order == 3 ? nx() : nx() - 1; }

  std::vector<T> values_, coefficients_, knots_, ends_;
};

template <class T>
struct Interpolation : WithThreads {};
TYPED_TEST_SUITE(Interpolation, Precisions);

/// The same functions in a call-back.
template <class T>
struct Own {
  const Functions<T>& functions;
  const std::vector<int64_t>& orders;

  // Writes function by function, then point by point, then the wanted derivatives. With 3 points
  // and 2 wanted, the last result of function 1 is element (1 * 3 + 2) * 2 + 1 = 11.
  static int call(int64_t* count, const int64_t* pieces, const T* points, T* results, void* params, void* unused) {
    const Own& own = *static_cast<const Own*>(params);
    // Points come in blocks of at most 64, and an empty block must not be passed on.
    EXPECT_TRUE(*count >= 1 && *count <= 64 && unused == nullptr);
    for (int64_t j = 0; j < own.functions.count; ++j)
      for (int64_t i = 0; i < *count; ++i) {
        EXPECT_EQ(pieces[i], own.functions.pieceOf(points[i])) << points[i];
        for (std::size_t order = 0; order < own.orders.size(); ++order)
          if (own.orders[order] != 0) *results++ = own.functions(j, points[i], order);
      }
    return 0;
  }
};

}  // namespace

// Neither the layout, nor threads, cells from and for the caller, hints and call-backs change a result.
TYPED_TEST(Interpolation, EveryWayGivesTheSameResults) {
  using T = TypeParam;
  // The default seed gives the same numbers in each run. Which case they make can still depend on
  // the compiler, as the order in which function arguments are evaluated is open.
  std::mt19937 random;
  // All choices of one call need the same type, as they become elements of one array.
  const auto choose = [&](auto... choices) { return std::array{choices...}[random() % sizeof...(choices)]; };
  for (const auto& [order, type] :
       std::vector<std::array<int64_t, 2>>{{2, 9}, {3, 0}, {3, 1}, {4, 0}, {4, 9}, {5, 3}, {0, 6}, {0, 7}, {0, 8}})
    for (int round = 0; round < 300; ++round) {
      const Functions<T> functions(order, type, choose(false, true), choose(false, true), choose(5, 40),
                                   choose(false, true), choose(false, true));
      const int64_t quarters = 4 * functions.x.back();
      Call<T> call{.points = std::vector<T>(choose(2, 64, 65, 130, 1025, 1400))};
      // Other points are multiples of 0.25 from 1 before the first node to 1 after the last: with
      // a last node of 6 the draw is 0 to 32, the points -1 to 7. The cast comes before the
      // subtraction because the draw is unsigned.
      for (T& t : call.points)
        t = functions.isLookUp() ? functions.x[random() % functions.nx()]
                                 : T(static_cast<int64_t>(random() % (quarters + 9)) - 4) / 4;
      if (choose(false, true)) {
        std::sort(call.points.begin(), call.points.end());
        call.pointHint = 0x40;
      }
      // Look-ups accept no flags or the value alone; other combinations are refused, see NoPoints.
      call.orders = functions.isLookUp()
                        ? choose(std::vector<int64_t>{}, std::vector<int64_t>{1, 0})
                        : choose(std::vector<int64_t>{0, 0}, std::vector<int64_t>{1, 1},
                                 std::vector<int64_t>{1, 0, 1, 0, 1, 1}, std::vector<int64_t>{0, 1, 1, 1});
      call.type = choose(0, 2, 4, 6);
      call.layout = choose(0, 0x10, 0x20, 0x80, 0x100, 0x200);
      // Without a set flag the entry behaves as if only the value were wanted, and both Own and
      // the comparison below need that spelled out.
      const std::vector<int64_t> shown = std::ranges::count(call.orders, 1) > 0 ? call.orders : std::vector<int64_t>{1};
      Own<T> own{functions, shown};
      call.params = &own;
      // Each region is drawn by itself, so one call can mix call-backs with the library's own
      // evaluation.
      for (auto& function : call.functions) function = choose(false, false, true) ? Own<T>::call : nullptr;
      Threads::usable = choose(1, 3);

      std::vector<int64_t> cells;
      for (const T t : call.points) cells.push_back(functions.cellOf(t));
      if (call.type == 4) call.cells = cells;
      SCOPED_TRACE(testing::Message() << "order " << order << " type " << type << " round " << round);
      ASSERT_EQ(call.run(*functions.task), 0);
      // Type 0 must leave the caller's cells alone. For the others they end up as the true cells,
      // which for type 4 were passed in.
      ASSERT_THAT(call.cells, (call.type == 0 ? std::vector<int64_t>(cells.size(), unset) : cells));

      const int64_t points = call.count, wanted = std::ranges::count(shown, 1);
      for (int64_t j = 0; j < functions.count; ++j)
        for (int64_t s = 0; s < points; ++s)
          for (int64_t k = 0, d = 0; k < static_cast<int64_t>(shown.size()); ++k) {
            if (shown[k] == 0) continue;
            // k is the derivative and d its place among the wanted ones. For 130 points, 4 wanted,
            // j = 1, s = 3 and d = 1, the index is 653 for 0x20, 29 for 0x100, 27 for 0x200 and
            // 533 otherwise.
            const int64_t index = call.layout == 0x20    ? (j * wanted + d) * points + s
                                  : call.layout == 0x100 ? (s * functions.count + j) * wanted + d
                                  : call.layout == 0x200 ? (s * wanted + d) * functions.count + j
                                                         : (j * points + s) * wanted + d;
            ASSERT_EQ(call.results[index], functions(j, call.points[s], k)) << call.points[s] << " derivative " << k;
            ++d;
          }
    }
}

// Random coefficients and points make rounding matter here, so a sum done in another order on
// other threads could show as a difference. The result of one thread is the measure.
TYPED_TEST(Interpolation, ThreadsChangeNoBit) {
  using T = TypeParam;
  std::mt19937 random;
  std::uniform_real_distribution<T> real(0, 9);
  const std::vector<T> x = {0, 1, 3, 4, 9};
  std::vector<T> coefficients(16);
  for (T& c : coefficients) c = real(random);
  const Task<T> task(5, x.data(), 0, 1, x.data(), 0, 0);
  Api<T>::editSpline(task, 4, 0, 0, nullptr, 0, nullptr, coefficients.data(), 0);
  for (const int64_t count : {1100, 1600, 5003, 20'000}) {
    Call<T> call{.points = std::vector<T>(count), .orders = {1, 1}};
    for (T& t : call.points) t = real(random);
    Threads::usable = 1;
    EXPECT_EQ(call.run(task), 0);
    const std::vector<T> alone = call.results;
    // The shared setting is itself the counter, so the calls run with 2 to 11 threads; the outer
    // loop sets it back to 1.
    for (Threads::usable = 2; Threads::usable < 12; ++Threads::usable) {
      EXPECT_EQ(call.run(task), 0);
      ASSERT_EQ(call.results, alone) << count << " points on " << Threads::usable << " threads";
    }
  }
}

TYPED_TEST(Interpolation, RefusesWhatItCannotDo) {
  using T = TypeParam;
  const Functions<T> cubic(4, 0, false, false);
  const Task<T>& task = *cubic.task;
  // The last kind has to be one that works with four coefficients per piece, as the task keeps it
  // for the rest of the test.
  const struct {
    int64_t order, type;
    int status;
  } kinds[] = {{-1, 0, DfStatusUnsupportedSpline}, {0, 5, DfStatusUnsupportedSpline},
               {1, 0, DfStatusUnsupportedSpline},  {2, 42, 0},
               {3, 2, DfStatusUnsupportedSpline},  {4, 1, DfStatusUnsupportedSpline},
               {4, 6, DfStatusUnsupportedSpline},  {4, 5, 0}};
  for (const auto& c : kinds) {
    task->order = c.order, task->splineType = c.type;
    EXPECT_EQ((Call<T>{.points = {1, 2}}.run(task)), c.status) << c.order << ' ' << c.type;
  }

  const T badHint[] = {0, 0.5, 0, 0, 0};
  EXPECT_EQ((Call<T>{.points = {1, 2}, .searchHint = badHint}.run(task)), DfStatusBadSearchHint);
  // The same hint does no harm when the caller brings the cells.
  EXPECT_EQ((Call<T>{.points = {1, 2}, .type = 4, .searchHint = badHint, .cells = {2, 2}}.run(task)), 0);
  // Two points are needed here, since a single point is computed without a look at the layout.
  for (const int64_t layout : {1, 0x40, 0x300})
    EXPECT_EQ((Call<T>{.points = {1, 2}, .layout = layout}.run(task)), DfStatusBadInterpLayout);

  // Only the block that is worked on needs memory, and only when it has to be rearranged and has many results.
  Threads::usable = 2;
  for (const auto& [layout, orders, status] : {std::tuple{0, 6, 0}, {0x20, 2, 0}, {0x20, 6, int{DfStatusNoMemory}}}) {
    const int live = Allocations::live;
    // With 0 the allocations counted here fail, and -1 lets them through again. The test's own
    // vectors still get their memory.
    Allocations::failing = 0;
    Call<T> call{.points = std::vector<T>(2000, 1), .orders = std::vector<int64_t>(orders, 1), .layout = layout};
    EXPECT_EQ(call.run(task), status);
    Allocations::failing = -1;
    // A call that gets no memory must not have written anything, and the count of live allocations
    // must be as before.
    EXPECT_EQ(call.results.front(), status == 0 ? cubic(0, 1, 0) : unset);
    EXPECT_EQ(Allocations::live, live);
  }
}

TYPED_TEST(Interpolation, FailingLookUpsKeepTheBlocksBefore) {
  using T = TypeParam;
  const Functions<T> lookUp(0, 6, false, false);
  Call<T> call{.points = std::vector<T>(200, 1)};
  // Point 190 is in the third block of 64, points 128 to 191. The 128 results before it stay, and
  // nothing of the failing block is written.
  call.points[190] = 0.5;
  EXPECT_EQ(call.run(*lookUp.task), DfStatusLookupNotANode);
  EXPECT_EQ(call.results[127], lookUp(0, 1, 0));
  EXPECT_EQ(call.results[128], unset);
}

TYPED_TEST(Interpolation, CallBacksCanEndIt) {
  using T = TypeParam;
  const Functions<T> linear(2, 0, false, true);
  // Answers what the last point says, and writes the number of points.
  const DFInterpolationCallBack<T> answerPoint = [](int64_t* count, const int64_t*, const T* points, T* results, void*,
                                                    void*) {
    std::fill_n(results, 2 * *count, *count);
    // The point 3 lets the call go on, 5 ends it with 2 and 0 ends it with -3.
    return static_cast<int>(points[*count - 1]) - 3;
  };
  for (const int64_t threads : {1, 3})
    for (const int64_t layout : {0, 0x100}) {
      Threads::usable = threads;
      Call<T> call{.points = std::vector<T>(1500, 3), .layout = layout, .functions = {nullptr, answerPoint, nullptr}};
      call.points.back() = 5;
      EXPECT_EQ(call.run(*linear.task), 2);
      // The last block has 28 points. What its call-back wrote arrives although the answer 2 ended
      // the call.
      EXPECT_EQ(call.results.back(), 1500 % 64);
      // The last node is 6, so 9 lies to the right, where no call-back is set and the linear piece
      // is continued.
      call.points.back() = 9;  // not the call-back's
      EXPECT_EQ(call.run(*linear.task), 0);
      EXPECT_EQ(call.results.back(), linear(1, 9, 0));

      // Last point of the third block. Its negative answer ends the call, while the blocks before
      // it keep their results.
      call.points[64 * 3 - 1] = 0;
      EXPECT_EQ(call.run(*linear.task), -3);
      EXPECT_EQ(call.results[127], 64);
      // In this layout a point's two functions are neighbours, so the third block starts at
      // element 2 * 128; a failed block isn't copied there.
      if (layout == 0x100) {
        EXPECT_EQ(call.results[2 * 128], unset);
      }
    }
}

TYPED_TEST(Interpolation, CallersSearchSeesBlocks) {
  using T = TypeParam;
  const Functions<T> linear(2, 0, false, false);
  struct Searches {
    std::vector<int64_t> counts;
    int64_t cell;
    // The number of the search, counted from 1, that answers -7; 0 lets all succeed.
    int failing;
  };
  const DFSearchCallBack<T> search = [](int64_t* count, const T*, int64_t* cells, int32_t*, void* params, int*) {
    auto& [counts, cell, failing] = *static_cast<Searches*>(params);
    counts.push_back(*count);
    std::fill_n(cells, *count, cell);
    return static_cast<int>(counts.size()) == failing ? -7 : int{DfStatusCellsFinal};
  };
  const DFInterpolationCallBack<T> unused = [](auto...) { return 0; };
  Searches searches{{}, 2, 0};
  Call<T> call{.points = std::vector<T>(130, 2), .type = 2, .params = &searches, .search = search};
  // The true cell of -1 is 0, yet 2 is expected below: cells that a search calls final are taken
  // as they are.
  call.points[0] = -1;
  EXPECT_EQ(call.run(*linear.task), 0);
  EXPECT_THAT(searches.counts, ElementsAre(64, 64, 2));
  EXPECT_THAT(call.cells, Each(2));

  // Points outside aren't searched for when regions are looked at.
  call.functions[2] = unused;
  searches = {{}, 2, 2};
  EXPECT_EQ(call.run(*linear.task), -7);
  // The first point lies outside, so the first block has only 63 points to search for. The second
  // search fails, but the results of the first block stay.
  EXPECT_THAT(searches.counts, ElementsAre(63, 64));
  EXPECT_EQ(call.results[0], linear(0, -1, 0));
  EXPECT_EQ(call.results[63], linear(0, 2, 0));
}

// Whatever a caller's cells and points are, only pieces that exist are evaluated.
TYPED_TEST(Interpolation, ForeignCellsAndOddPointsStayInside) {
  using T = TypeParam;
  const T NaN = std::numeric_limits<T>::quiet_NaN(), infinity = std::numeric_limits<T>::infinity();
  const DFInterpolationCallBack<T> unused = [](auto...) { return 0; };
  for (const auto& [order, type] : std::vector<std::array<int64_t, 2>>{{2, 0}, {3, 1}, {4, 0}, {0, 7}, {0, 8}})
    for (const bool even : {false, true})
      for (const auto left : {DFInterpolationCallBack<T>{}, unused})
        for (const std::size_t count : {1, 5}) {
          const Functions<T> functions(order, type, even, true);
          const int64_t low = std::numeric_limits<int64_t>::min(), high = std::numeric_limits<int64_t>::max();
          const std::vector<T> points = {3, 3, 3, 3, 3};
          // With 5 nodes the cells are 0 to 5, so only one of these is real. The extremes would
          // overflow if something were added or subtracted before limiting them.
          const std::vector<int64_t> cells = {low, -1, 0, 6, high};
          // A count of 1 makes five calls with one point each, a count of 5 a single call with all
          // of them.
          for (std::size_t i = 0; i < cells.size(); i += count) {
            Call<T> call{.points = {&points[i], &points[i] + count}, .type = 4, .functions = {left}};
            call.cells = {&cells[i], &cells[i] + count};
            EXPECT_EQ(call.run(*functions.task), 0);
          }
          for (const T odd : {NaN, infinity, -infinity}) {
            Call<T> call{.points = std::vector<T>(count, odd), .functions = {left}};
            EXPECT_EQ(call.run(*functions.task), 0);
            // A polynomial carries NaN or infinity into its result, while a step function still
            // gives a node's value. With the call-back on the left, which writes nothing, the
            // marker may remain.
            if (order > 0 && left == nullptr) {
              EXPECT_FALSE(std::isfinite(call.results[0])) << order << ' ' << odd;
            }
          }
        }
}

TYPED_TEST(Interpolation, EvenlySpacedPoints) {
  using T = TypeParam;
  const Functions<T> linear(2, 0, false, false);
  Threads::usable = 3;
  for (const int64_t count : {1, 2, 65, 1025}) {
    Call<T> call{.points = {1, 5}, .orders = {1, 1}, .count = count, .pointHint = 4};
    EXPECT_EQ(call.run(*linear.task), 0);
    for (int64_t i = 0; i < count; ++i) {
      // A single point is the left end, which also avoids dividing by 0. For 65 points the step is
      // 1/16, for 1025 it is 1/256, so the comparison can be exact.
      const T t = count == 1 ? 1 : 1 + T(4 * i) / (count - 1);
      ASSERT_EQ(call.results[2 * i], linear(0, t, 0)) << i << " of " << count;
      ASSERT_EQ(call.results[2 * i + 1], linear(0, t, 1));
    }
  }
}

// Programs ask for single points in their inner loops: no memory, no threads, no look at the layout.
TYPED_TEST(Interpolation, OnePoint) {
  using T = TypeParam;
  for (const auto& [order, type] : std::vector<std::array<int64_t, 2>>{{2, 0}, {3, 0}, {4, 0}})
    for (const int64_t xHint : {0, 2, 4}) {
      Functions<T> functions(order, type, xHint != 0, true);
      Task<T>& task = *functions.task;
      // Values and coefficients are stored function by function, so the first function can be used
      // alone.
      task->ny = 1;
      for (const T t : {-0.5, 0.0, 0.75, 1.0, 3.5, double(functions.x.back()), 8.0}) {
        Allocations::failing = 0;
        Call<T> call{.points = {t}, .orders = {1, 1, 1, 1}, .layout = 0x33};
        EXPECT_EQ(call.run(task), 0);
        for (int d = 0; d < 4; ++d) EXPECT_EQ(call.results[d], functions(0, t, d)) << order << ' ' << t << ' ' << d;
        // Only wanted derivatives take up room, so the second derivative comes first.
        call.orders = {0, 0, 1};
        EXPECT_EQ(call.run(task), 0);
        EXPECT_THAT(call.results, ElementsAre(functions(0, t, 2)));
        Allocations::failing = -1;

        // Writes the piece it was told and answers 7 for its single point, which shows both that
        // it was called and with what.
        call.functions[1] = [](int64_t* count, const int64_t* piece, const T*, T* results, void*, void*) {
          *results = *piece;
          return static_cast<int>(*count) + 6;
        };
        // Both end nodes count as inside.
        const bool inside = t >= 0 && t <= functions.x.back();
        EXPECT_EQ(call.run(task), inside ? 7 : 0);
        EXPECT_EQ(call.results[0], inside ? functions.pieceOf(t) : functions(0, t, 2));
      }
    }
}

TYPED_TEST(Interpolation, OnePointAmongManyNodes) {
  using T = TypeParam;
  std::mt19937 random;
  for (const int64_t nx : {2, 7, 8, 17, 40, 900}) {
    // Piece p is p, and 0.5 wide at most.
    std::vector<T> x(nx), coefficients(2 * nx);
    // Gaps are 1/2 down to 1/64, so nodes are exact in either precision and unevenly spread, which
    // a search that guesses from the average gap would feel.
    for (int64_t i = 1; i < nx; ++i) x[i] = x[i - 1] + std::ldexp(T{1}, -1 - static_cast<int>(random() % 6));
    for (int64_t p = 0; p < nx; ++p) coefficients[2 * p] = p;
    Task<T> task(nx, x.data(), 0, 1, x.data(), 0, 0);
    Api<T>::editSpline(task, 2, 0, 0, nullptr, 0, nullptr, coefficients.data(), 0);
    for (const bool table : {true, false}) {
      // The second round sets the same nodes again through editPtr; the pieces found must not
      // change.
      if (!table) Api<T>::editPtr(task, DfIdNodes, x.data());
      for (int64_t i = 0; i < nx; ++i)
        for (const T t : {x[i], std::nextafter(x[i], T{-1}), std::nextafter(x[i], T{1000})}) {
          const int64_t right = std::upper_bound(x.begin(), x.end(), t) - x.begin();
          Call<T> call{.points = {t}};
          ASSERT_EQ(call.run(task), 0);
          ASSERT_EQ(call.results[0], std::clamp<int64_t>(right - 1, 0, nx - 2)) << t << " of " << nx;
        }
    }
  }
}

TYPED_TEST(Interpolation, NoPoints) {
  using T = TypeParam;
  const Functions<T> cubic(4, 0, false, false), lookUp(0, 6, false, false);
  for (const int64_t count : {0, -5}) {
    Call<T> call{.orders = {1, 1}, .type = 2, .count = count};
    EXPECT_EQ(call.run(*cubic.task), 0);
    EXPECT_THAT(call.results, Each(unset));
    // Look-ups check their flags even when there is nothing to look up.
    EXPECT_EQ(call.run(*lookUp.task), DfStatusLookupBadResultCount);
    call.orders = {0, 1};
    EXPECT_EQ(call.run(*lookUp.task), DfStatusLookupValueNotRequested);
    call.orders = {1};
    EXPECT_EQ(call.run(*lookUp.task), 0);
  }
}

// Missing values or coefficients end the call; regions with a call-back don't need them.
TYPED_TEST(Interpolation, MissingFunctions) {
  using T = TypeParam;
  const T x[] = {0, 1, 2};
  const DFInterpolationCallBack<T> one = [](int64_t* count, const int64_t*, const T*, T* results, void*, void*) {
    std::fill_n(results, *count, 1);
    return 0;
  };
  Task<T> task(3, x, 0, 0, nullptr, 0, 0);
  for (const auto& [order, type, status] : std::vector<std::array<int64_t, 3>>{
           {2, 0, DfStatusNullCoefficients}, {5, 0, DfStatusNullCoefficients}, {0, 7, DfStatusNullValues}})
    for (const std::size_t count : {1, 3}) {
      task->order = order, task->splineType = type;
      Call<T> call{.points = std::vector<T>(count, 1)};
      EXPECT_EQ(call.run(task), status);
      // The point 1 is inside, so this call-back takes over all points and the missing data is no
      // longer needed.
      call.functions[1] = one;
      EXPECT_EQ(call.run(task), 0);
      EXPECT_THAT(call.results, Each(1));
    }

  // The results of so many functions have a size that overflows to none.
  task->ny = int64_t{1} << 61;
  for (const int64_t layout : {0, 0x100})
    for (const auto own : {one, DFInterpolationCallBack<T>{}}) {
      // Without a call-back the coefficients are missing too, but the size has to be refused
      // first.
      task->order = own == nullptr ? 4 : 0, task->splineType = 0;
      T result;
      // Called directly because Call::run would try to make room for all these results itself. x
      // serves as the two ends, 0 and 1, of evenly spaced points.
      EXPECT_EQ(Api<T>::interpolate(task, 0, 0, 8, x, 4, 0, nullptr, nullptr, &result, layout, nullptr, own, nullptr,
                                    own, nullptr, own, nullptr, nullptr, nullptr, &Threads::services),
                DfStatusNoMemory);
    }
}

// Quantiles, order statistics and sorted observations against full sorts and GSL.
#include <gmock/gmock.h>
#include <gsl/gsl_statistics_double.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <compare>
#include <cstring>
#include <functional>
#include <random>
#include <type_traits>

#include "tests/ss/support/sample.hpp"

namespace {

// Both entry points must share one signature, since the conditional expression yields a single
// function pointer type.
template <class T>
int quantiles(SSTask* task, std::uint64_t estimates, std::uint32_t method, const ThreadingServices* services) {
  return (std::is_same_v<T, double> ? _gakdSSQuantiles : _gaksSSQuantiles)(task, estimates, method, services);
}
// Sorting is asked for through the method alone, so the estimates are passed as 0.
template <class T>
int sortObservations(SSTask* task, std::uint32_t method, const ThreadingServices* services) {
  return (std::is_same_v<T, double> ? _gakdSSSort : _gaksSSSort)(task, 0, method, services);
}

/// The order of bit patterns.
constexpr auto before = [](auto a, auto b) { return std::strong_order(a, b) < 0; };

template <class T>
class OrderStatistics : public testing::Test {};
using Types = testing::Types<double, float>;
TYPED_TEST_SUITE(OrderStatistics, Types);

/// Two of three variables in each layout; more numbers than a sort takes at once, and hardly any.
template <class T, class Integer>
void expectSortedAndQuantiles() {
  // Variables 0 and 2 are selected and variable 1 is skipped, so an implementation that ignores
  // the selection reads the wrong numbers.
  const Integer p = 3, selected[] = {1, 0, 1}, words[] = {SSStorageRows, SSStorageColumns};
  // The orders are neither ascending nor distinct, 0 appears twice, and the first three, used
  // alone when orderCount is 3, are both extremes and the median.
  const T orders[] = {0, 1, T(0.5), T(0.1), T(0.25), T(0.999), T(1 / 3.), 0, T(0.77)};
  std::mt19937 random(7);
  for (const Integer n : {1, 2, 5, 64, 1000, 30001})
    for (const Integer& from : words)
      for (const Integer& to : words)
        for (const Integer orderCount : {3, 9})
          for (const auto* services : {withThreads<1>(), withThreads<8>()}) {
            std::vector<T> x(p * n), sorted[2];
            // Rounding to whole numbers with a spread of 1000 makes ties certain at n = 30001.
            for (T& value : x) value = std::round(std::normal_distribution<T>(0, 1000)(random));
            for (int v = 0; v < 2; ++v) {
              // With SSStorageRows the n values of one variable lie together, otherwise the p
              // values of one observation do. For n = 5, v = 1 (variable 2) and i = 3 the index is
              // 2 * 5 + 3 = 13 or 3 * 3 + 2 = 11.
              for (Integer i = 0; i < n; ++i)
                sorted[v].push_back(x[from == SSStorageRows ? 2 * v * n + i : i * p + 2 * v]);
              std::ranges::sort(sorted[v]);
            }
            // The outputs have room for three variables though only two are selected; the -1 they
            // start with shows later which places were written.
            std::vector<T> statistics(p * n, -1), found(2 * orderCount), alone(2 * orderCount),
                observations = statistics;
            // The task holds pointers only, so the arrays and counts must outlive the calls, and
            // intWidthFlag must tell whether the integers behind the pointers have 64 bits.
            SSTask task{.intWidthFlag = sizeof(Integer) == 8,
                        .dimension = {&p},
                        .observationCount = {&n},
                        .variableIndices = {selected},
                        .observations = {x.data()},
                        .observationStorage = {&from}};
            task.quantileOrders = {const_cast<T*>(orders)};
            task.quantileOrderCount = {&orderCount};
            task.quantiles = {found.data()};
            task.orderStatistics = {statistics.data()};
            task.sortedObservations = {observations.data()};
            task.orderStatisticsStorage = task.sortedObservationsStorage = {&to};
            // This one call must fill both found and statistics. The next one writes quantiles to
            // another array, which must come out equal to the last bit.
            ASSERT_EQ(quantiles<T>(&task, 0x30000, 1, services), 0);
            task.quantiles = {alone.data()};
            ASSERT_EQ(quantiles<T>(&task, 0x10000, 1, services), 0);
            ASSERT_EQ(sortObservations<T>(&task, 0x100000, services), 0);
            ASSERT_EQ(alone, found);
            ASSERT_EQ(observations, statistics);
            for (int v = 0; v < 2; ++v) {
              const std::vector<double> reference(sorted[v].begin(), sorted[v].end());
              // GSL interpolates linearly at the place (n - 1) * order: for n = 5 the order 0.25
              // is element 1 itself, and 0.1 is 0.6 of element 0 plus 0.4 of element 1. Quantiles
              // of one variable lie together.
              for (Integer k = 0; k < orderCount; ++k)
                ASSERT_NEAR(found[v * orderCount + k],
                            gsl_stats_quantile_from_sorted_data(reference.data(), 1, n, orders[k]),
                            sizeof(T) == 8 ? 1e-9 : 0.5)
                    << n << ", order " << orders[k];
              for (Integer i = 0; i < n; ++i) {
                // Results of the selected variables move up, so variable 2 is found as number 1,
                // but the stride by columns stays p = 3. For i = 3 and v = 1 that is place 10.
                T& place = statistics[to == SSStorageRows ? v * n + i : i * p + v];
                ASSERT_EQ(place, sorted[v][i]) << n << ' ' << i;
                // Each checked place is set back to -1, so whatever else was written shows up in
                // the check after the loop.
                place = -1;
              }
            }
            ASSERT_THAT(statistics, testing::Each(-1));
          }
}
TYPED_TEST(OrderStatistics, AreSortedObservationsAndQuantilesBetweenThem) {
  expectSortedAndQuantiles<TypeParam, std::int32_t>();
  expectSortedAndQuantiles<TypeParam, std::int64_t>();
}

/// One variable, sorted in place, with 21 quantiles one by one.
template <class T>
struct Variable {
  // The task points at these members, so a Variable must stay where it is while its task is in
  // use.
  std::int64_t p = 1, n, count = 1, storage = SSStorageColumns;
  std::vector<T> x;
  T order = 0, quantile = 0;

  // n is declared before x and so is set first; it takes the size from the parameter before that
  // is moved from.
  explicit Variable(std::vector<T> x) : n(x.size()), x(std::move(x)) {}
  SSTask task() {
    SSTask task{.intWidthFlag = 1,
                .dimension = {&p},
                .observationCount = {&n},
                .observations = {x.data()},
                .observationStorage = {&storage}};
    task.quantileOrderCount = {&count};
    task.quantileOrders = {&order};
    task.quantiles = {&quantile};
    // Output and input are the same array, so a sort overwrites x, while quantiles must leave it
    // alone.
    task.sortedObservations = {x.data()};
    task.sortedObservationsStorage = {&storage};
    return task;
  }
};

// Whatever the numbers are: NaNs of all kinds, zeros of both signs, few different ones, or in order already.
TYPED_TEST(OrderStatistics, PutEveryBitPatternInItsPlace) {
  using T = TypeParam;
  using Bits = std::conditional_t<sizeof(T) == 8, std::uint64_t, std::uint32_t>;
  std::mt19937_64 random(1);
  // The second pattern puts 0, 1 or 2 into the top two bits, which gives 0, 2 and -0. Small i are
  // subnormal numbers in ascending order, and ~i are negative NaNs.
  const std::function<Bits(Bits)> patterns[] = {
      [&](Bits) { return static_cast<Bits>(random()); },
      [&](Bits) { return static_cast<Bits>(random() % 3 << (8 * sizeof(T) - 2)); },
      [&](Bits) { return Bits(5); },
      [&](Bits) { return std::bit_cast<Bits>(random() % 2 == 0 ? T(0) : T(-0.)); },
      [&](Bits i) { return i; },
      [&](Bits i) { return ~i; },
      [&](Bits i) { return i % 100; }};
  for (const auto& pattern : patterns)
    for (const int n : {3, 129, 700, 2500, 100000}) {
      std::vector<T> x;
      for (int i = 0; i < n; ++i) x.push_back(std::bit_cast<T>(pattern(i)));
      std::vector<T> sorted = x;
      // The usual < is no valid order for a sort once there are NaNs, and it takes -0 and 0 for
      // equal; the total order by bits does neither.
      std::ranges::sort(sorted, before);
      Variable<T> variable(x);
      SSTask task = variable.task();
      for (int k = 0; k <= 20; ++k) {
        // The task points at variable.order, so a new order needs no new task.
        variable.order = k / T(20);
        ASSERT_EQ(quantiles<T>(&task, SSEstimateQuantiles, 1, withThreads<1>()), 0);
        // Only whole places are compared, because between two elements the result is interpolated.
        // For n = 3 the order 0.5 gives place 1, but 0.25 gives 0.5 and is passed over.
        const T place = T(n - 1) * variable.order, lower = sorted[static_cast<int>(place)];
        if (place == std::trunc(place)) {
          ASSERT_EQ(std::bit_cast<Bits>(variable.quantile), std::bit_cast<Bits>(lower));
        }
      }
      // This has to come before the sort, which replaces the observations.
      ASSERT_EQ(std::memcmp(variable.x.data(), x.data(), n * sizeof(T)), 0);
      ASSERT_EQ(sortObservations<T>(&task, 0x100000, withThreads<1>()), 0);
      ASSERT_EQ(std::memcmp(variable.x.data(), sorted.data(), n * sizeof(T)), 0) << &pattern - patterns << ' ' << n;
    }
}

TYPED_TEST(OrderStatistics, HaveMediansBesideInfinityAndHugeNumbers) {
  using T = TypeParam;
  // Interpolating as lower + t * (upper - lower) would give NaN between two infinities or from
  // -infinity to 3, and the difference of -huge and huge overflows.
  const T infinity = INFINITY, huge = std::numeric_limits<T>::max();
  const std::pair<std::vector<T>, T> cases[] = {{{infinity, 1, 2}, 2},
                                                {{infinity, infinity}, infinity},
                                                {{-infinity, 3}, -infinity},
                                                {{-huge, huge}, 0},
                                                {{1, 4, 2, 3}, 2.5}};
  for (const auto& [x, median] : cases) {
    Variable<T> variable(x);
    variable.order = 0.5;
    SSTask task = variable.task();
    ASSERT_EQ(quantiles<T>(&task, SSEstimateQuantiles, 1, withThreads<1>()), 0);
    EXPECT_EQ(variable.quantile, median);
  }
}

// Single precision hasn't got the last of these ranks, nor that between the halves.
TYPED_TEST(OrderStatistics, HaveTheirRanksInLongData) {
  using T = TypeParam;
  // The last rank is 2^24 + 1, which float rounds to 2^24, where a 3 stands instead of the 7. The
  // median lies at 8388608.5, between the last 1 and the first 3, hence 2.
  const std::int64_t n = (1 << 24) + 2;
  std::vector<T> x(n, T(1));
  std::fill(x.begin(), x.begin() + n / 2, T(3));
  x[0] = 7;
  Variable<T> variable(std::move(x));
  SSTask task = variable.task();
  for (const auto& [order, quantile] : {std::pair(T(0.5), T(2)), std::pair(T(1), T(7))}) {
    variable.order = order;
    ASSERT_EQ(quantiles<T>(&task, SSEstimateQuantiles, 1, withThreads<1>()), 0);
    EXPECT_EQ(variable.quantile, quantile);
  }
}

TYPED_TEST(OrderStatistics, AreRefusedWithTheFirstFault) {
  using T = TypeParam;
  // These are static because the lambdas below must capture nothing to become plain function
  // pointers.
  static constexpr std::int64_t none = 0, minus = -1, rows = SSStorageRows;
  static T outside = T(1.5), nan = NAN;
  // Each case spoils one task and gives the status of both calls; 0 means that the call doesn't
  // mind. The third case lacks two fields and expects the status of the missing quantiles, not
  // that of the orders.
  const struct {
    int quantiles, sorted;
    void (*spoil)(SSTask&);
  } cases[] = {
      {-4044, -4044, [](SSTask& t) { t.observationStorage = {}; }},
      {-4003, -4003, [](SSTask& t) { t.observationStorage = {&none}; }},
      {-4023, 0, [](SSTask& t) { t.quantiles = t.quantileOrders = {}; }},
      {-4021, 0, [](SSTask& t) { t.quantileOrders = {}; }},
      {-4022, 0, [](SSTask& t) { t.quantileOrderCount = {}; }},
      {-4022, 0, [](SSTask& t) { t.quantileOrderCount = {&minus}; }},
      {-4022, 0, [](SSTask& t) { t.quantileOrders = {&outside}; }},
      {-4022, 0, [](SSTask& t) { t.quantileOrders = {&nan}; }},
      {-4024, 0, [](SSTask& t) { t.orderStatistics = {}; }},
      {-4044, 0, [](SSTask& t) { t.orderStatisticsStorage = {}; }},
      {-4003, 0, [](SSTask& t) { t.orderStatisticsStorage = {&none}; }},
      {0, -4084, [](SSTask& t) { t.sortedObservations = {}; }},
      {0, -4044, [](SSTask& t) { t.sortedObservationsStorage = {}; }},
      {0, -4044, [](SSTask& t) { t.sortedObservationsStorage = {&rows}; }},
      {0, -4085, [](SSTask& t) { t.variableIndices = {&rows}; }},
      {-4001, -4001, [](SSTask& t) { t.dimension = {}; }},
      {-4002, -4002, [](SSTask& t) { t.observationCount = {&none}; }},
      {-4032, -4032, [](SSTask& t) { t.observations = {}; }},
  };
  for (const auto& c : cases) {
    // A new variable for each case, as a sort that succeeds changes the observations.
    Variable<T> variable({2, 1});
    T statistics[2];
    SSTask task = variable.task();
    task.orderStatistics = {statistics};
    task.orderStatisticsStorage = {&variable.storage};
    c.spoil(task);
    EXPECT_EQ(quantiles<T>(&task, 0x30000, 1, withThreads<1>()), c.quantiles) << &c - cases;
    EXPECT_EQ(sortObservations<T>(&task, 0x100000, withThreads<1>()), c.sorted) << &c - cases;
  }
  Variable<T> variable({2, 1});
  SSTask task = variable.task();
  // Each call refuses a method other than its own: quantiles were taken with 1 above, and sorting
  // with 0x100000.
  EXPECT_EQ(quantiles<T>(&task, SSEstimateQuantiles, 2, withThreads<1>()), -4029);
  EXPECT_EQ(sortObservations<T>(&task, 1, withThreads<1>()), -4029);
}
}  // namespace

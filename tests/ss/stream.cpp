// Quantiles of streams against a full sort of what has come so far.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numeric>
#include <random>
#include <type_traits>

#include "tests/ss/support/sample.hpp"
#include "tests/support/allocations.hpp"

namespace {

/// A task whose observations come part by part, and its quantiles.
template <class T>
struct Stream {
  // The task holds the addresses of these, so changing p, n, storage or accuracy takes effect at
  // the next call. Members are initialised in the order they are declared: count must come before
  // orders, because it asks the parameter for its size before that is moved from, and before
  // quantiles, which needs count.
  std::int64_t p, n = 0, storage = SSStorageColumns, one = 1, count;
  std::vector<T> orders, quantiles;
  T accuracy;
  SSTask task;

  Stream(std::int64_t p, T accuracy, std::vector<T> orders)
      : p(p), count(orders.size()), orders(std::move(orders)), quantiles(p * count, -77), accuracy(accuracy) {
    // The 1 marks the integers as 64 bits wide, as the members are. Since the task points into
    // this object and the destructor frees the stream's state, a Stream must not be copied.
    task = {.intWidthFlag = 1, .dimension = {&this->p}, .observationCount = {&n}, .observationStorage = {&storage}};
    task.streamQuantileOrderCount = {&count};
    task.streamQuantileOrders = {this->orders.data()};
    task.streamQuantiles = {quantiles.data()};
    task.streamQuantileParamCount = {&one};
    task.streamQuantileParams = {&this->accuracy};
  }
  ~Stream() { __gakSQuantilesFreeBuffers(&task); }

  /// From column observations.
  int add(std::vector<T> x, std::uint32_t method, const ThreadingServices* services = withThreads<1>()) {
    // An empty x makes n zero, which is how the tests read the quantiles without adding anything.
    n = x.size() / p;
    if (storage == SSStorageRows) x = byRows(x, p);
    // x ends with this call, so the address is good for this call alone, and every add sets it
    // anew.
    task.observations = {x.data()};
    return (std::is_same_v<T, double> ? _gakdSSStreamQuantiles : _gaksSSStreamQuantiles)(&task, 0, method, services);
  }
};

template <class T>
class StreamQuantiles : public testing::Test {};
using Types = testing::Types<double, float>;
TYPED_TEST_SUITE(StreamQuantiles, Types);

TYPED_TEST(StreamQuantiles, AreAsKnown) {
  Stream<TypeParam> stream(1, 0.5, {0, 0.25, 0.5, 0.75, 1});
  ASSERT_EQ(stream.add({7, 3, 9, 1, 12, 5, 11, 2, 8, 6, 10, 4}, SSMethodReadStream), 0);
  // These are the numbers 1 to 12, and an accuracy of 0.5 allows errors of up to 6 ranks. The
  // order 1 may therefore give 8 where the true maximum is 12.
  EXPECT_THAT(stream.quantiles, testing::ElementsAre(1, 2, 8, 8, 8));
}

/// The numbers 0 to n - 1 of several variables, each in an order of its own.
template <class T>
std::vector<T> shuffled(std::int64_t p, std::int64_t n) {
  // By columns, with the variables taking turns: the first ascends, the second descends, the third
  // is shuffled, and so on. A number v has rank v + 1 in its column, which lets the test below
  // check ranks without sorting.
  std::vector<T> x(p * n), column(n);
  std::mt19937 random(static_cast<unsigned>(n));
  for (std::int64_t j = 0; j < p; ++j) {
    std::iota(column.begin(), column.end(), T(0));
    if (j % 3 == 1) std::ranges::reverse(column);
    if (j % 3 == 2) std::ranges::shuffle(column, random);
    for (std::int64_t i = 0; i < n; ++i) x[i * p + j] = column[i];
  }
  return x;
}

TYPED_TEST(StreamQuantiles, HaveTheirRanksHoweverTheObservationsCome) {
  using T = TypeParam;
  std::vector<T> orders;
  for (int k = 0; k <= 20; ++k) orders.push_back(k / T(20));
  const std::int64_t p = 11;
  for (const T accuracy : {T(0.9), T(0.45), T(0.1), T(0.01)})
    for (const std::int64_t n : {1, 20, 3001, 40000}) {
      const auto x = shuffled<T>(p, n);
      Stream<T> whole(p, accuracy, orders);
      ASSERT_EQ(whole.add(x, SSMethodReadStream), 0);
      // The error allowed is accuracy * n ranks, but at least 6 where that product is below 15.
      // For 3001 observations at 0.01 it is about 30 ranks; for 20 at 0.1 it is 6 and not 2.
      const double allowed = std::max<double>(accuracy * n, accuracy * n < 15 ? 6 : 0);
      for (std::int64_t j = 0; j < p; ++j)
        for (std::size_t k = 0; k < orders.size(); ++k)
          ASSERT_LE(std::abs(whole.quantiles[j * orders.size() + k] + 1 - std::max<double>(orders[k] * n, 1)), allowed)
              << accuracy << ", order " << orders[k] << " of " << n;

      Stream<T> parts(p, accuracy, orders);
      std::mt19937 random(3);
      for (std::int64_t first = 0, length; first < n; first += length) {
        // The length may be 0, so empty parts are tried as well. The last part is cut to what is
        // left.
        length = std::min<std::int64_t>(n - first, random() % (n / 10 + 2));
        parts.storage = random() % 2 == 0 ? SSStorageRows : SSStorageColumns;
        const std::vector<T> part(x.begin() + first * p, x.begin() + (first + length) * p);
        // Some parts are merely added and others also read the quantiles midway, which must not
        // change what comes later.
        ASSERT_EQ(parts.add(part, random() % 2 == 0 ? SSMethodReadStream : SSMethodAddToStream, withThreads<4>()), 0);
      }
      ASSERT_EQ(parts.add({}, SSMethodReadStream), 0);
      // The results must be equal, not just near: neither the parts, their layout, the early reads
      // nor the four threads may influence them.
      ASSERT_EQ(parts.quantiles, whole.quantiles) << accuracy << ' ' << n;
    }
}

TYPED_TEST(StreamQuantiles, BelongToTheVariablesOfTheFirstCall) {
  using T = TypeParam;
  Stream<T> stream(3, 0.1, {1});
  std::int64_t selected[] = {1, 0, 1};
  stream.task.variableIndices = {selected};
  ASSERT_EQ(stream.add({1, 2, 3}, SSMethodReadStream), 0);
  // Results are packed, so the third variable's quantile comes second and the last place keeps its
  // -77.
  EXPECT_THAT(stream.quantiles, testing::ElementsAre(1, 3, -77));
  // The stream still follows variables 0 and 2 of the first call, so taking one away later changes
  // nothing. Variable 1, selected next, has no earlier observations in the stream and is refused.
  selected[0] = 0;
  ASSERT_EQ(stream.add({5, 5, 5, 6, 6, 6}, SSMethodReadStream), 0);
  EXPECT_THAT(stream.quantiles, testing::ElementsAre(6, 6, -77));
  selected[1] = 1;
  EXPECT_EQ(stream.add({1, 1, 1}, SSMethodReadStream), -4004);
  stream.task.variableIndices = {};
  stream.p = 2;
  EXPECT_EQ(stream.add({1, 1}, SSMethodReadStream), -4001);

  // Nor has it room for numbers of the other precision.
  Stream<std::conditional_t<std::is_same_v<T, double>, float, double>> other(3, 0.1, {1});
  // Both tasks now hold one state. The pointer is cleared again before the end, or both
  // destructors would free it.
  other.task.streamQuantileState = stream.task.streamQuantileState;
  EXPECT_EQ(other.add({1, 2, 3}, SSMethodReadStream), -4001);
  other.task.streamQuantileState = nullptr;

  Stream<T> none(1, 0.1, {0.5});
  // The first flag is 0 by now and p is 1, so no variable is selected. The first call accepts that
  // and the second does not; the quantile stays unwritten.
  none.task.variableIndices = {selected};
  EXPECT_EQ(none.add({1}, SSMethodReadStream), 0);
  EXPECT_EQ(none.add({1}, SSMethodReadStream), -4004);
  EXPECT_EQ(none.quantiles[0], -77);
}

TYPED_TEST(StreamQuantiles, TakeAnotherAccuracyOnTheirWay) {
  using T = TypeParam;
  const std::int64_t n = 3000;
  const auto x = shuffled<T>(1, n);
  Stream<T> stream(1, 0.5, {0.1, 0.5, 0.9});
  for (std::int64_t i = 0; i < n; ++i) {
    // The accuracy runs from 0.5 down to 0.00125 and jumps back every 400 observations. The task
    // reads it through its address, so each call has another one.
    stream.accuracy = T(0.5) / (i % 400 + 1);
    ASSERT_EQ(stream.add({x[i]}, SSMethodAddToStream), 0);
  }
  ASSERT_EQ(stream.add({}, SSMethodReadStream), 0);
  EXPECT_NEAR(stream.quantiles[1], n / 2, n / 10);
}

TYPED_TEST(StreamQuantiles, LoseNothingWhereMemoryEnds) {
  using T = TypeParam;
  const auto x = shuffled<T>(3, 5000);
  const std::vector<T> first(x.begin(), x.begin() + 300), rest(x.begin() + 300, x.end());
  Stream<T> stream(3, 0.05, {0.1, 0.5, 0.9}), undisturbed = {3, 0.05, {0.1, 0.5, 0.9}};
  ASSERT_EQ(undisturbed.add(x, SSMethodReadStream), 0);
  for (const auto& part : {first, rest}) {
    // Taken anew for each part, since the state kept after the first part is itself live memory.
    const int live = Allocations::live;
    int status = SSStatusNoMemory, failing = 0;
    // The same part is offered again, with Allocations::failing one higher each time, until the
    // call succeeds. Every try that fails must report the lack of memory and leave as much
    // allocated as before. Had it kept some observations, they would be counted twice and the
    // quantiles would differ from the undisturbed ones.
    for (; status != 0; ++failing) {
      Allocations::failing = failing;
      status = stream.add(part, SSMethodReadStream);
      Allocations::failing = -1;
      ASSERT_TRUE(status == 0 || (status == SSStatusNoMemory && Allocations::live == live));
    }
    // At least three tries means at least two that failed, so the loop has really tested
    // something.
    EXPECT_GT(failing, 2);
  }
  EXPECT_EQ(stream.quantiles, undisturbed.quantiles);
}

TYPED_TEST(StreamQuantiles, AreRefusedWithTheFirstFault) {
  using T = TypeParam;
  static constexpr std::int64_t zero = 0, minus = -1;
  // Static, so that the lambdas need no capture. The last one, tiny, is greater than 0 and below
  // 1, yet it is refused too, with a code other than the -4067 for an accuracy out of range.
  static T outside = T(1.5), nothing = 0, nan = NAN, tiny = std::numeric_limits<T>::min();
  const struct {
    int status;
    void (*spoil)(SSTask&);
  } cases[] = {
      {-4002, [](SSTask& t) { t.observationCount = {}; }},
      {-4002, [](SSTask& t) { t.observationCount = {&minus}; }},
      {-4032, [](SSTask& t) { t.observations = {}; }},
      {-4044, [](SSTask& t) { t.observationStorage = {}; }},
      {-4003, [](SSTask& t) { t.observationStorage = {&zero}; }},
      {-4070, [](SSTask& t) { t.streamQuantiles = t.streamQuantileOrders = {}; }},
      {-4068, [](SSTask& t) { t.streamQuantileOrders = {}; }},
      {-4069, [](SSTask& t) { t.streamQuantileOrderCount = {&minus}; }},
      {-4064, [](SSTask& t) { t.streamQuantileParamCount = {}; }},
      {-4066, [](SSTask& t) { t.streamQuantileParamCount = {&zero}; }},
      {-4069, [](SSTask& t) { t.streamQuantileOrders = {&outside}; }},
      {-4065, [](SSTask& t) { t.streamQuantileParams = {}; }},
      {-4001, [](SSTask& t) { t.dimension = {}; }},
      {-4067, [](SSTask& t) { t.streamQuantileParams = {&nothing}; }},
      {-4067, [](SSTask& t) { t.streamQuantileParams = {&outside}; }},
      {-4067, [](SSTask& t) { t.streamQuantileParams = {&nan}; }},
      {-4000, [](SSTask& t) { t.streamQuantileParams = {&tiny}; }},
  };
  for (const auto& c : cases) {
    Stream<T> stream(1, 1, {0.5});
    T x = 1;
    // The function is called directly because add() would set task.observations again and so undo
    // one of the cases.
    stream.n = 1;
    stream.task.observations = {&x};
    c.spoil(stream.task);
    const auto call = std::is_same_v<T, double> ? _gakdSSStreamQuantiles : _gaksSSStreamQuantiles;
    EXPECT_EQ(call(&stream.task, 0, SSMethodAddToStream, withThreads<1>()), c.status) << &c - cases;
    // A refused first call must leave no state behind.
    EXPECT_EQ(stream.task.streamQuantileState, nullptr);
  }
  Stream<T> stream(1, 1, {0.5});
  EXPECT_EQ(stream.add({1}, 1), -4029);
}

// The task's deletion gives the stream back.
TEST(StreamQuantilesOfATask, EndWithIt) {
  const int live = Allocations::live, nulls = Allocations::nulls;
  // The integers are 32 bits wide here, as the final 0 of __gakdSSNewTask says.
  const std::int32_t p = 2, n = 2, storage = SSStorageRows, one = 1;
  const double x[] = {1, 2, 3, 4};
  double accuracy = 0.1, order = 1, quantiles[2];
  SSTask* task = nullptr;
  ASSERT_EQ(__gakdSSNewTask(&task, &p, &n, &storage, x, nullptr, nullptr, 0), 0);
  ASSERT_EQ(__gakdSSEditStreamQuantiles(task, &one, &order, quantiles, &one, &accuracy), 0);
  ASSERT_EQ(_gakdSSStreamQuantiles(task, 0, SSMethodReadStream, withThreads<1>()), 0);
  // By rows the second variable is 3 and 4, and the order 1 asks for its greatest number.
  EXPECT_EQ(quantiles[1], 4);
  ASSERT_EQ(__gakSSDeleteTask(&task), 0);
  EXPECT_EQ(Allocations::live, live);
  EXPECT_EQ(Allocations::nulls, nulls);
}
}  // namespace

// Extremes, absolute deviations and weighted medians, against GSL and by hand.
#include <gsl/gsl_statistics_double.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <random>

#include "tests/ss/support/sample.hpp"

namespace {

// The _gakd function works in double and the _gaks one in float; the tests call the pair by a
// single name and T picks between them.
template <class T>
const auto minmax = of<T>(_gakdSSMinmax, _gaksSSMinmax);
template <class T>
const auto deviations = of<T>(_gakdSSMAD, _gaksSSMAD);
template <class T>
const auto weightedMedian = of<T>(_gakdSSWMedian, _gaksSSWMedian);

constexpr std::uint64_t bothExtremes = SSEstimateMinimum | SSEstimateMaximum,
                        bothDeviations = SSEstimateMedianAbsDeviation | SSEstimateMeanAbsDeviation;

/// p variables of n normal numbers by columns, with results for the estimates here.
template <class T>
struct Spread : Sample<T> {
  std::vector<T> minimum, maximum, medianDeviation, meanDeviation, weightedMedian;
  // There is room for 20 flags, which is the largest p used below. The task gets this array
  // whatever p is, so a Spread of more variables would have flags read past its end.
  std::int64_t selected[20];
  T half = T(0.5);

  // The extremes begin at infinity and -infinity because minmax goes on from the numbers it finds,
  // and these give way to whatever is observed. Elsewhere -77 marks a place that nothing has
  // written, which no deviation can equal because deviations are never negative.
  Spread(std::int64_t p, std::int64_t n)
      : Sample<T>(p, n),
        minimum(p, INFINITY),
        maximum(p, -INFINITY),
        medianDeviation(p, -77),
        meanDeviation(p, -77),
        weightedMedian(p, -77) {
    // The seed depends on the shape alone, so a failure for some p and n comes back with the same
    // numbers.
    std::mt19937 random(static_cast<unsigned>(p * n));
    for (T& x : this->x) x = std::normal_distribution<T>(-3, 2)(random);
    // Variables 1, 4, 7 and so on are left out. Variable 0 is selected, which the tests with a
    // single variable rely on.
    for (int j = 0; j < 20; ++j) selected[j] = j % 3 == 1 ? 0 : 1;
  }
  // Hides the task of Sample and adds the fields for the estimates here. The task holds addresses
  // inside this object, so fill or resize the vectors first and keep the Spread alive while the
  // task is in use. Later changes to numbers such as n or half are seen through those addresses.
  SSTask task() {
    SSTask task = Sample<T>::task();
    task.variableIndices = {selected};
    task.minimum = {minimum.data()};
    task.maximum = {maximum.data()};
    task.medianAbsDeviation = {medianDeviation.data()};
    task.meanAbsDeviation = {meanDeviation.data()};
    task.quantileOrders = {&half};
    task.quantiles = {weightedMedian.data()};
    return task;
  }
  // Gathers one variable as doubles, the type that the GSL functions take. It reads x by columns
  // whatever storage says, so x itself must not have been rearranged.
  std::vector<double> variable(std::int64_t j) const {
    std::vector<double> x;
    for (std::int64_t i = 0; i < this->n; ++i) x.push_back(this->x[i * this->p + j]);
    return x;
  }
};

template <class T>
class SpreadOfVariables : public testing::Test {};
using Types = testing::Types<double, float>;
TYPED_TEST_SUITE(SpreadOfVariables, Types);

TYPED_TEST(SpreadOfVariables, IsThatOfGsl) {
  using T = TypeParam;
  const double tolerance = sizeof(T) == 8 ? 1e-12 : 1e-5;
  for (const std::int64_t p : {1, 2, 7, 20})
    for (const std::int64_t n : {1, 4, 333, 5000})
      for (const bool rows : {false, true})
        for (const auto* services : {withThreads<1>(), withThreads<8>()}) {
          Spread<T> s(p, n);
          // The rearranged numbers go into a copy, because variable() still needs s.x by columns
          // for the reference values.
          const std::vector<T> x = rows ? byRows(s.x, p) : s.x;
          s.storage = rows ? SSStorageRows : SSStorageColumns;
          SSTask task = s.task();
          task.observations = {const_cast<T*>(x.data())};
          ASSERT_EQ(minmax<T>(&task, bothExtremes, 1, services), 0);
          ASSERT_EQ(deviations<T>(&task, bothDeviations, 1, services), 0);
          for (std::int64_t j = 0; j < p; ++j) {
            const auto variable = s.variable(j);
            std::vector<double> work(n);
            // A variable that is not selected must keep the numbers its results began with.
            if (s.selected[j] == 0) {
              ASSERT_EQ(s.minimum[j], INFINITY);
              ASSERT_EQ(s.maximum[j], -INFINITY);
              ASSERT_EQ(s.medianDeviation[j], -77);
              ASSERT_EQ(s.meanDeviation[j], -77);
              continue;
            }
            // An extreme is one of the observations, and float converts to double without loss, so
            // equality can be exact here while the deviations need a tolerance.
            ASSERT_EQ(s.minimum[j], std::ranges::min(variable)) << p << ' ' << n;
            ASSERT_EQ(s.maximum[j], std::ranges::max(variable)) << p << ' ' << n;
            // gsl_stats_mad0 gives the plain median of the distances from the median, without the
            // factor that gsl_stats_mad applies for normal data. It needs work space for n
            // numbers.
            ASSERT_NEAR(s.medianDeviation[j], gsl_stats_mad0(variable.data(), 1, n, work.data()), tolerance);
            ASSERT_NEAR(s.meanDeviation[j], gsl_stats_absdev(variable.data(), 1, n), tolerance);
          }
        }
}

TYPED_TEST(SpreadOfVariables, GoesOnFromEarlierExtremesAndPassesOverNaNs) {
  using T = TypeParam;
  for (const bool rows : {false, true}) {
    Spread<T> s(3, 50);
    s.storage = rows ? SSStorageRows : SSStorageColumns;
    // Finds observation i of variable j in either layout, so the same data can be written straight
    // into s.x.
    const auto at = [&](int i, int j) -> T& { return s.x[rows ? j * s.n + i : i * s.p + j]; };
    // Variables 0 and 2 get NaN at even places and 1, 3, ... 49 at odd ones. Variable 1 is not
    // selected.
    for (int i = 0; i < 50; ++i) at(i, 0) = at(i, 2) = i % 2 == 0 ? NAN : T(i);
    // The least number, 1, does not pass below -5, while 49 passes 7 and replaces it. A NaN found
    // as the earlier minimum stays, and the earlier maximum of 100 stays because it is greater
    // than 49.
    s.minimum = {-5, -5, NAN};
    s.maximum = {7, 7, 100};
    SSTask task = s.task();
    ASSERT_EQ(minmax<T>(&task, bothExtremes, 2, nullptr), 0);
    EXPECT_EQ(s.minimum[0], -5);
    EXPECT_EQ(s.maximum[0], 49);
    EXPECT_TRUE(std::isnan(s.minimum[2]));
    EXPECT_EQ(s.maximum[2], 100);
    // None of the next three calls may move this 0: the first two do not ask for the maximum, and
    // the third has no observations. The task sees n become 0 because it holds the address of s.n.
    s.maximum[0] = 0;
    ASSERT_EQ(minmax<T>(&task, SSEstimateMinimum | 1, 1, nullptr), 0);
    ASSERT_EQ(minmax<T>(&task, 1, 1, nullptr), 0);
    s.n = 0;
    ASSERT_EQ(minmax<T>(&task, SSEstimateMaximum, 1, nullptr), 0);
    EXPECT_EQ(s.maximum[0], 0);
  }
}

TYPED_TEST(SpreadOfVariables, HasWeightsAndGivenMeans) {
  using T = TypeParam;
  Spread<T> s(1, 4);
  s.x = {1, 3, 3, 8};
  s.weights = {2, 0, 1, 1};
  SSTask task = s.task();
  ASSERT_EQ(deviations<T>(&task, bothDeviations, 1, withThreads<1>()), 0);
  EXPECT_EQ(s.medianDeviation[0], 1);
  // The weighted mean is (2 * 1 + 0 * 3 + 3 + 8) / 4 = 3.25, so the distances are 2.25, 0.25 and
  // 4.75, and their sum is divided by the total weight of 4. The mean's place still held -77
  // before the call, so this method does not take its mean from there.
  EXPECT_NEAR(s.meanDeviation[0], (2 * 2.25 + 0.25 + 4.75) / 4, 1e-6);
  // results[0] is the array behind task.mean. With the mean given as 2 the distances become 1, 1
  // and 6, and the expected result is 9 / 4 = 2.25.
  s.results[0][0] = 2;
  // The median's method is missing, but the mean comes.
  EXPECT_EQ(deviations<T>(&task, bothDeviations, SSMethodTwoPass, withThreads<1>()), SSStatusBadMethod);
  EXPECT_NEAR(s.meanDeviation[0], (2 * 1 + 1 + 6) / 4., 1e-6);
}

// Sums about zero would lose what deviations are made of. What has no weight may be huge or infinite.
TYPED_TEST(SpreadOfVariables, IsTheSameFarFromZero) {
  using T = TypeParam;
  Spread<T> s(1, 60001);
  const T centre = sizeof(T) == 8 ? T(1e13) : T(1e4);
  // Adding the centre rounds the numbers. The reference is therefore made from the rounded ones
  // with the centre taken off again, not from those first drawn.
  for (T& x : s.x) x += centre;
  auto others = s.variable(0);
  for (double& x : others) x -= centre;
  // The first and last observations get weight 0 below, so the reference leaves them out. The
  // others share the weight 3, which cancels, and an unweighted GSL function can serve.
  others.pop_back();
  others.erase(others.begin());
  s.x.front() = std::numeric_limits<T>::max();
  s.x.back() = INFINITY;
  s.weights.assign(60001, 3);
  // Zero times infinity is NaN, so it would not be enough to multiply these two by their weight.
  s.weights.front() = s.weights.back() = 0;
  SSTask task = s.task();
  ASSERT_EQ(deviations<T>(&task, SSEstimateMeanAbsDeviation, 1, withThreads<1>()), 0);
  EXPECT_NEAR(s.meanDeviation[0], gsl_stats_absdev(others.data(), 1, others.size()), sizeof(T) == 8 ? 1e-12 : 1e-6);
}

TYPED_TEST(SpreadOfVariables, HasWeightedMedians) {
  using T = TypeParam;
  constexpr T infinity = INFINITY, greatest = std::numeric_limits<T>::max();
  // Where weights differ, the quantile is interpolated along the running sum of the weights. For
  // {4, 1} with {3, 1} the sorted numbers 1 and 4 have sums 1 and 4; half the total is 2, a third
  // of the way, which gives 2. For {-greatest, greatest} with {1, 2} the aim is 1.5 between 1 and
  // 3, a quarter of the way, and the distance between the two numbers would overflow if it were
  // taken directly.
  const struct {
    std::vector<T> x, weights;
    T order, quantile;
  } cases[] = {
      {{5}, {2}, 0.5, 5},
      {{4, 1}, {3, 1}, 0.5, 2},
      {{3, 1, 2}, {2, 1, 1}, 0.5, 2},
      {{1, 2, 3}, {0, 0, 0}, 0.5, 1},
      {{1, 2, 3, 5}, {0, 0, 0, 0}, 0.5, 3},
      {{1, 2, 3, 4}, {1, 0, 0, 1}, 0.5, 2.5},
      {{0, 10}, {1, 1}, 0.5, 5},
      {{0, 10, 11, 12, 13, 14, 15, 16, 17, 18, 19, 20, 21}, {1, 1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}, 0.5, 0},
      {{0, 100, 200}, {T(0.1), T(0.1), T(0.1)}, 0.5, 100},
      {{7, 8, 9}, {1, 1, 1}, 2, 9},
      {{7, 8, 9, 10}, {1, 1, 1, 1}, 0.25, 7.5},
      {{-infinity, -infinity, -infinity, 1}, {1, 1.5, 1, 1}, 0.5, -infinity},
      {{-infinity, 1, 2, 3}, {1, 2, 0, 0}, 0.5, -infinity},
      {{greatest, greatest, greatest, greatest}, {1, 1, 1, 1}, 0.5, greatest},
      {{-greatest, greatest}, {1, 2}, 0.5, -greatest / 2},
  };
  for (const auto& c : cases) {
    Spread<T> s(1, c.x.size());
    s.x = c.x;
    s.weights = c.weights;
    s.half = c.order;
    SSTask task = s.task();
    ASSERT_EQ(weightedMedian<T>(&task, 0, 0, nullptr), 0);
    // Equality comes first for the sake of the infinite results, whose difference from themselves
    // is NaN and would fail any tolerance. The index of the case is printed on failure.
    if (s.weightedMedian[0] != c.quantile) {
      EXPECT_NEAR(s.weightedMedian[0], c.quantile, std::max(std::abs(c.quantile) * T(1e-6), T(1e-6))) << &c - cases;
    }
  }
}

// Equal weights that add up to rounded sums, and numbers that all begin with the same bits.
TYPED_TEST(SpreadOfVariables, HasThePlainMedianForEqualWeights) {
  using T = TypeParam;
  for (const std::int64_t n : {3, 10, 11, 97, 98, 30001, 200000})
    for (const T weight : {T(0.1), T(1 / 3.), T(1e-5)})
      for (const bool rows : {false, true}) {
        Spread<T> s(2, n);
        s.storage = rows ? SSStorageRows : SSStorageColumns;
        for (T& x : s.x) x = 1 + x * (sizeof(T) == 8 ? 1e-13 : 1e-5);
        // The step is even, so by columns these outliers all belong to variable 0. By rows the
        // same array is read as two runs of n numbers, and for large n both variables get some.
        for (std::int64_t i = 0; i < 2 * n; i += 5000) s.x[i] = i % 3 == 0 ? 1e30 : -1e30;
        s.weights.assign(n, weight);
        SSTask task = s.task();
        // Both variables are wanted here, so the selection that leaves out variable 1 is taken
        // away.
        task.variableIndices = {};
        ASSERT_EQ(weightedMedian<T>(&task, 0, 0, nullptr), 0);
        const std::int64_t count = 1;
        // A second array keeps the first results from being overwritten. It begins at 0 and the
        // other at -77, so a median left unwritten by both functions would show as a difference.
        std::vector<T> medians(2);
        task.quantileOrderCount = {&count};
        task.quantiles = {medians.data()};
        ASSERT_EQ(of<T>(_gakdSSQuantiles, _gaksSSQuantiles)(&task, SSEstimateQuantiles, 1, withThreads<1>()), 0);
        ASSERT_EQ(s.weightedMedian, medians) << n << ' ' << weight;
      }
}

TYPED_TEST(SpreadOfVariables, IsRefusedWithTheFirstFault) {
  using T = TypeParam;
  // These are static so that the lambdas below can take their addresses without a capture, which
  // they need to convert to plain function pointers.
  static constexpr std::int64_t zero = 0, both = 0x30000;
  constexpr int none = 0;
  // The status expected from each function once spoil has damaged an otherwise good task. Where
  // two fields are missing at once, the code must be that of the first: -4015 without both
  // extremes, but -4016 when the minimum is there.
  const struct {
    int minmax, deviations, weightedMedian;
    void (*spoil)(SSTask&);
  } cases[] = {
      {-4044, -4044, -4044, [](SSTask& t) { t.observationStorage = {}; }},
      {-4003, -4003, none, [](SSTask& t) { t.observationStorage = {&zero}; }},
      {none, -4003, none, [](SSTask& t) { t.observationStorage = {&both}; }},
      {-4015, none, none, [](SSTask& t) { t.minimum = t.maximum = {}; }},
      {-4016, none, none, [](SSTask& t) { t.maximum = {}; }},
      {none, -4082, none, [](SSTask& t) { t.medianAbsDeviation = t.meanAbsDeviation = {}; }},
      {none, -4083, none, [](SSTask& t) { t.meanAbsDeviation = {}; }},
      {none, none, -4005, [](SSTask& t) { t.weights = {}; }},
      {none, none, -4021, [](SSTask& t) { t.quantileOrders = {}; }},
      {none, none, -4023, [](SSTask& t) { t.quantiles = {}; }},
      {-4001, -4001, -4001, [](SSTask& t) { t.dimension = {}; }},
      {-4002, -4002, -4002, [](SSTask& t) { t.observationCount = {}; }},
      {-4032, -4032, -4032, [](SSTask& t) { t.observations = {}; }},
  };
  for (const auto& c : cases) {
    Spread<T> s(2, 3);
    // The weighted median insists on weights, while the other two functions do without them.
    s.weights.assign(3, 1);
    SSTask task = s.task();
    c.spoil(task);
    EXPECT_EQ(minmax<T>(&task, bothExtremes, 1, nullptr), c.minmax) << &c - cases;
    EXPECT_EQ(deviations<T>(&task, bothDeviations, 1, withThreads<1>()), c.deviations) << &c - cases;
    EXPECT_EQ(weightedMedian<T>(&task, 0, 0, nullptr), c.weightedMedian) << &c - cases;
  }
  Spread<T> s(2, 3);
  SSTask task = s.task();
  EXPECT_EQ(minmax<T>(&task, bothExtremes, 0x100, nullptr), -4029);
  EXPECT_EQ(deviations<T>(&task, SSEstimateMeanAbsDeviation, 2, withThreads<1>()), -4029);
  // With the mean gone, the status is -4006 and no longer the -4029 of a method that is turned
  // down.
  task.mean = {};
  EXPECT_EQ(deviations<T>(&task, SSEstimateMeanAbsDeviation, 0x101, withThreads<1>()), -4006);
}
}  // namespace

// Covariances of groups and of all together: certified data sets, and sums in long double.
#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "tests/ss/support/sample.hpp"

namespace {

// The entry point for T, called with task, estimates, method and services.
template <class T>
const auto pool = of<T>(_gakdSSPooledCovariance, _gaksSSPooledCovariance);
constexpr std::uint64_t means = SSEstimatePooledMean | SSEstimateGroupMeans,
                        covariances = SSEstimatePooledCovariance | SSEstimateGroupCovariances;

// A sample with a group number for each observation and room for all results. They start as -77,
// so what the library leaves alone can be told from what it writes.
template <class T>
struct Pooled : Sample<T> {
  std::vector<std::int64_t> groups, flags;
  std::vector<T> mean, covariance, groupMeans, groupCovariances;

  Pooled(std::int64_t p, std::int64_t n, std::int64_t groupCount)
      : Sample<T>(p, n),
        groups(n),
        flags(groupCount, 1),
        mean(p, T(-77)),
        covariance(p * p, T(-77)),
        groupMeans(p * groupCount, T(-77)),
        groupCovariances(p * p * groupCount, T(-77)) {}
  // The task points into this object, so later changes to flags or matrixStorage are seen without
  // a new task, but the vectors must not be reallocated.
  SSTask task() {
    SSTask task = Sample<T>::task();
    task.groupIndices = {groups.data()};
    task.groupEstimateFlags = {flags.data()};
    task.pooledMean = {mean.data()};
    task.pooledCovariance = {covariance.data()};
    task.groupMeans = {groupMeans.data()};
    task.groupCovariances = {groupCovariances.data()};
    // One storage setting serves both the pooled and the group covariances.
    task.pooledCovarianceStorage = task.groupCovarianceStorage = {&this->matrixStorage};
    return task;
  }
};

// NIST's sets SmLs04 to SmLs09 for the analysis of variance: nine treatments with the variance 0.01 in each.
TEST(CertifiedTreatments, HaveTheirVariance) {
  const double middles[] = {0.4, 0.3, 0.5, 0.3, 0.5, 0.3, 0.5, 0.3, 0.5};
  for (const double large : {1e6, 1e12})
    for (const int size : {21, 201, 2001}) {
      Pooled<double> s(1, 9 * size, 9);
      for (int i = 0; i < 9 * size; ++i) {
        const int treatment = s.groups[i] = i % 9, place = i / 9;
        // The first observation of a treatment is its middle and the others alternate around it by
        // 0.1. With 21 of them the squares sum to 20 * 0.01 = 0.2, and over 20 degrees of freedom
        // that is 0.01. Sizes are odd, so the mean is the middle.
        s.x[i] = large + (middles[treatment] + (place == 0 ? 0 : place % 2 == 0 ? 0.1 : -0.1));
      }
      SSTask task = s.task();
      ASSERT_EQ(pool<double>(&task, SSEstimatePooledCovariance, SSMethodOnePass, withThreads<1>()), 0);
      // Near 1e12 the data themselves are off by up to 6e-5.
      EXPECT_NEAR(s.covariance[0], 0.01, large == 1e6 ? 1e-10 : 1e-5) << size;
    }
}

template <class T>
class PooledCovariance : public testing::Test {};
using Types = testing::Types<double, float>;
TYPED_TEST_SUITE(PooledCovariance, Types);

TYPED_TEST(PooledCovariance, IsThatOfItsDefinition) {
  using T = TypeParam;
  const std::int64_t n = 30000, groupCount = 5;
  std::mt19937 random;
  for (const std::int64_t p : {1, 3, 20})
    for (const bool rows : {false, true})
      for (const bool weighted : {false, true})
        for (const bool sorted : {false, true}) {
          Pooled<T> s(p, n, groupCount);
          // Nobody carries group 1, and group 3 has but one observation.
          for (std::int64_t i = 0; i < n; ++i) {
            // Unsorted, of seven neighbours three go to group 0, one to group 2 and three to group
            // 4, so the group changes often; sorted, there are two long runs with the one
            // observation of group 3 between them.
            s.groups[i] = i == 20000 ? 3 : sorted ? (i < 20000 ? 0 : 4) : (i % 7 < 3 ? 0 : i % 7 < 4 ? 2 : 4);
            // Groups lie 1000 apart while the spread within them is small, so a deviation from the
            // wrong mean would swamp the result. Each variable adds noise to the deviation of the
            // one before it, which makes them correlated.
            for (std::int64_t j = 0; j < p; ++j)
              s.x[i * p + j] = static_cast<T>(1000 * s.groups[i] + std::normal_distribution()(random) +
                                              (j > 0 ? s.x[i * p + j - 1] - 1000 * s.groups[i] : 0));
            // The weights include 0. Observation 20000 gets it, as 20000 % 4 is 0, so group 3 has
            // no weight at all in the weighted runs.
            if (weighted) s.weights.push_back(T(i % 4));
          }
          struct Group {
            // These are the sum of the weights and the sum of their squares; both are needed for
            // the degrees of freedom.
            long double weight = 0, squares = 0;
            std::vector<long double> mean, products;
          };
          std::vector<Group> exact(groupCount, {0, 0, std::vector<long double>(p), std::vector<long double>(p * p)});
          const auto weight = [&](std::int64_t i) { return weighted ? s.weights[i] : T(1); };
          for (std::int64_t i = 0; i < n; ++i) {
            Group& g = exact[s.groups[i]];
            g.weight += weight(i), g.squares += weight(i) * weight(i);
            for (std::int64_t j = 0; j < p; ++j) g.mean[j] += weight(i) * s.x[i * p + j];
          }
          for (Group& g : exact)
            for (long double& m : g.mean) m /= g.weight;
          // A second pass, as deviations can only be taken once the means are finished.
          for (std::int64_t i = 0; i < n; ++i)
            for (std::int64_t a = 0; a < p; ++a)
              for (std::int64_t b = 0; b < p; ++b)
                exact[s.groups[i]].products[a * p + b] += weight(i) * (s.x[i * p + a] - exact[s.groups[i]].mean[a]) *
                                                          (s.x[i * p + b] - exact[s.groups[i]].mean[b]);
          // The reference sums above index the data by observation, so the layout may change only
          // after them.
          if (rows) s.x = byRows(s.x, p), s.storage = SSStorageRows;
          // Groups 0, 1 and 4 get estimates of their own; groups 2 and 3 still count in the pooled
          // ones.
          s.flags = {1, 1, 0, 0, 1};

          SSTask task = s.task();
          // Only covariances are asked for, yet the means are expected as well.
          ASSERT_EQ(pool<T>(&task, covariances, SSMethodOnePass, withThreads<4>()), 0);
          const double tolerance = sizeof(T) == sizeof(double) ? 1e-11 : 2e-3;
          // Here squares collects the degrees of freedom of the groups, not squared weights.
          Group all{0, 0, std::vector<long double>(p), std::vector<long double>(p * p)};
          // Estimates are packed in the order of the flagged groups, so group 4 is found in slot
          // 2.
          int slot = 0;
          for (std::int64_t k = 0; k < groupCount; ++k) {
            const Group& g = exact[k];
            // With weights of 1 this is the count less one: 10 observations give 10 - 10 / 10 = 9.
            const long double degrees = g.weight - g.squares / g.weight;
            for (std::int64_t j = 0; j < p && s.flags[k] == 1; ++j) {
              const T mean = s.groupMeans[slot * p + j], variance = s.groupCovariances[(slot * p + j) * p + j];
              // Group 1 is asked for but empty. It keeps its slot, which is filled with NaN.
              if (k == 1) {
                ASSERT_TRUE(std::isnan(mean) && std::isnan(variance));
              } else {
                // The means reach 4000, so their absolute tolerance is wider than the relative one
                // of the variances.
                ASSERT_NEAR(mean, double(g.mean[j]), tolerance * 30);
                ASSERT_NEAR(variance / double(g.products[j * p + j] / degrees), 1, tolerance) << p << rows << weighted;
              }
            }
            slot += s.flags[k] == 1;
            // The mean of a group without weight is 0 / 0, and adding it would turn the totals
            // into NaN.
            if (g.weight == 0) continue;
            all.weight += g.weight, all.squares += degrees;
            for (std::int64_t j = 0; j < p; ++j) all.mean[j] += g.weight * g.mean[j];
            for (std::int64_t j = 0; j < p * p; ++j) all.products[j] += g.products[j];
          }
          for (std::int64_t j = 0; j < p; ++j) ASSERT_NEAR(s.mean[j] / double(all.mean[j] / all.weight), 1, tolerance);
          // The pooled covariance is the sum of the products over the sum of the degrees, with
          // each group measured from its own mean.
          for (std::int64_t j = 0; j < p * p; ++j)
            ASSERT_NEAR(s.covariance[j] / double(all.products[j] / all.squares), 1, tolerance * 5) << j;

          const auto covariance = s.covariance;
          ASSERT_EQ(pool<T>(&task, covariances, SSMethodOnePass, withThreads<1>()), 0);
          // The result must not depend on the number of threads, not even in the last bit.
          EXPECT_EQ(s.covariance, covariance);
        }
}

TYPED_TEST(PooledCovariance, HasManySmallGroups) {
  using T = TypeParam;
  // Groups of two observations: the variance is half of the square of their difference.
  const std::int64_t p = 12, groupCount = 3000;
  Pooled<T> s(p, 2 * groupCount, groupCount);
  for (std::int64_t i = 0; i < 2 * groupCount; ++i) {
    // The two members of a group are 3000 observations apart.
    s.groups[i] = i % groupCount;
    // Within a group variable j differs by j, so the covariance of i and j is i * j / 2: for 3 and
    // 4 the deviations are 1.5 and 2 on either side, and 2 * 1.5 * 2 = 6 over one degree of
    // freedom.
    for (std::int64_t j = 0; j < p; ++j) s.x[i * p + j] = T(s.groups[i] + (i < groupCount ? 0 : j));
  }
  SSTask task = s.task();
  for (const auto* services : {withThreads<1>(), withThreads<4>()}) {
    // Reset, so the run with four threads can't pass on the numbers left by the first.
    std::ranges::fill(s.groupCovariances, T(-77));
    ASSERT_EQ(pool<T>(&task, covariances, SSMethodOnePass, services), 0);
    for (std::int64_t i = 0; i < p; ++i)
      for (std::int64_t j = 0; j < p; ++j) {
        EXPECT_NEAR(s.covariance[i * p + j], i * j / 2., 1e-2);
        for (const std::int64_t g : {std::int64_t{0}, groupCount - 1})
          EXPECT_NEAR(s.groupCovariances[(g * p + i) * p + j], i * j / 2., 1e-2);
      }
  }
}

TYPED_TEST(PooledCovariance, TakesSelectedVariablesOnly) {
  using T = TypeParam;
  Pooled<T> s(3, 4, 2);
  // Variables 0 and 2 are (1, 1) and (3, 5) in group 0, (0, 0) and (2, 4) in group 1. The means
  // are (2, 3) and (1, 2), together (1.5, 2.5), and both groups have the covariances 2, 4 and 8.
  s.x = {1, 0, 1, 3, 5, 5, 0, 9, 0, 2, 7, 4};
  s.groups = {0, 0, 1, 1};
  s.flags = {0, 1};
  const std::int64_t selected[] = {1, 0, 1};
  SSTask task = s.task();
  task.variableIndices = {selected};
  const T none = -77;
  ASSERT_EQ(pool<T>(&task, covariances, SSMethodOnePass, withThreads<1>()), 0);
  EXPECT_EQ(s.mean, (std::vector<T>{1.5, none, 2.5}));
  // In full storage the selected variables keep their own rows and columns, and the places of
  // variable 1 aren't written.
  EXPECT_EQ(s.covariance, (std::vector<T>{2, none, 4, none, none, none, 4, none, 8}));
  // Only group 1 is flagged, so its means take the first slot and the second stays untouched.
  EXPECT_EQ(s.groupMeans, (std::vector<T>{1, none, 2, none, none, none}));
  std::ranges::fill(s.covariance, none);
  s.matrixStorage = SSMatrixUpperPacked;
  ASSERT_EQ(pool<T>(&task, covariances, SSMethodOnePass, withThreads<1>()), 0);
  // Packed storage has no gaps for variable 1: the three numbers follow one another and the fourth
  // place is left alone.
  EXPECT_EQ(std::vector<T>(s.covariance.begin(), s.covariance.begin() + 4), (std::vector<T>{2, 4, 8, none}));
}

TYPED_TEST(PooledCovariance, NeedsAWholeTask) {
  using T = TypeParam;
  Pooled<T> s(2, 10, 1);
  const std::int64_t neither = 3, zero = 0, two = 2, negative[] = {0, 0, -1, 0, 0, 0, 0, 0, 0, 0};
  // Replaces one field of a complete task; unless told otherwise it asks for all four estimates,
  // so that each output is required.
  const auto with = [&](auto field, auto value, std::uint64_t estimates = means | covariances) {
    SSTask task = s.task();
    task.*field = {value};
    return pool<T>(&task, estimates, SSMethodOnePass, withThreads<1>());
  };
  EXPECT_EQ(with(&SSTask::observationStorage, &neither), SSStatusBadStorage);
  EXPECT_EQ(with(&SSTask::groupIndices, nullptr), SSStatusNoGroupIndices);
  EXPECT_EQ(with(&SSTask::pooledMean, nullptr), SSStatusNoPooledMean);
  EXPECT_EQ(with(&SSTask::pooledCovarianceStorage, nullptr), SSStatusNoIntegerParameter);
  EXPECT_EQ(with(&SSTask::pooledCovariance, nullptr), SSStatusNoPooledCovariance);
  EXPECT_EQ(with(&SSTask::groupEstimateFlags, nullptr), SSStatusNoGroupIndices);
  EXPECT_EQ(with(&SSTask::groupMeans, nullptr), SSStatusNoGroupMeans);
  EXPECT_EQ(with(&SSTask::groupCovarianceStorage, nullptr), SSStatusNoIntegerParameter);
  EXPECT_EQ(with(&SSTask::groupCovariances, nullptr), SSStatusNoGroupCovariances);
  EXPECT_EQ(with(&SSTask::groupIndices, negative), SSStatusBadGroupIndices);
  // A flag other than 0 or 1 is refused even when no estimate is asked for.
  EXPECT_EQ(with(&SSTask::groupEstimateFlags, &two, 0), SSStatusBadGroupIndices);
  EXPECT_EQ(with(&SSTask::observationCount, &zero), SSStatusBadObservationCount);
  // An output that isn't asked for may be missing.
  EXPECT_EQ(with(&SSTask::groupMeans, nullptr, SSEstimatePooledMean), 0);
  SSTask task = s.task();
  EXPECT_EQ(pool<T>(&task, means, SSMethodFast, withThreads<1>()), SSStatusBadMethod);
}

}  // namespace

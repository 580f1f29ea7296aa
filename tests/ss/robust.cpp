// Robust mean and covariance, against NumPy and SciPy doing the same steps.
#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <random>

#include "tests/ss/support/hawkins.hpp"
#include "tests/ss/support/sample.hpp"

namespace {

// The entry point for T, called with task, estimates, method and services.
template <class T>
const auto estimate = of<T>(_gakdSSRobustCovariance, _gaksSSRobustCovariance);

// A sample with room for the robust mean and covariance, filled with -77 to show whether a call
// wrote them.
template <class T>
struct Robust : Sample<T> {
  std::vector<T> mean, covariance, parameters;
  // The number of parameters passed on, kept apart from the vector's size so that a test can claim
  // fewer than there are.
  std::int64_t count = 4;

  Robust(std::int64_t p, std::int64_t n) : Sample<T>(p, n), mean(p, T(-77)), covariance(p * p, T(-77)) {}
  SSTask task() {
    SSTask task = Sample<T>::task();
    task.robustMean = {mean.data()};
    task.robustCovariance = {covariance.data()};
    task.robustCovarianceStorage = {&this->matrixStorage};
    // Without parameters both pointers stay unset and the library uses its own.
    if (!parameters.empty()) {
      task.robustParamCount = {&count};
      task.robustParams = {parameters.data()};
    }
    return task;
  }
  // Builds the task anew each time, so changes to the parameters, count or storage since the last
  // run take effect.
  int run(const ThreadingServices* services = withThreads<1>()) {
    SSTask task = this->task();
    return estimate<T>(&task, 0, SSMethodBiweight, services);
  }
};

template <class T>
class RobustCovariance : public testing::Test {
 protected:
  static constexpr double tolerance = sizeof(T) == sizeof(double) ? 1e-8 : 1e-4;

  static Robust<T> hawkinsData(bool rows) {
    Robust<T> s(3, 75);
    for (int i = 0; i < 75; ++i)
      for (int j = 0; j < 3; ++j) s.x[rows ? j * 75 + i : i * 3 + j] = static_cast<T>(hawkins[i][j]);
    if (rows) s.storage = SSStorageRows;
    return s;
  }
};
using Types = testing::Types<double, float>;
TYPED_TEST_SUITE(RobustCovariance, Types);

TYPED_TEST(RobustCovariance, LeavesOutliersOut) {
  using T = TypeParam;
  // The 14 outliers leave 61 of the 75 observations.
  const double mean[] = {93.8 / 61, 108.6 / 61, 102.9 / 61};  // of all others
  // The lower triangle row by row: 00, 10, 11, 20, 21, 22.
  const double covariance[] = {1.648510656, 0.07390868663, 1.677953178, 0.1708660932, 0.2049438226, 1.558376753};
  // Finds each number of the packed upper triangle, 00, 01, 02, 11, 12, 22, in the list above: its
  // third one, 02, is number 3 there.
  const int upper[] = {0, 1, 3, 2, 4, 5};
  for (const bool rows : {false, true}) {
    auto s = this->hawkinsData(rows);
    for (const std::int64_t storage : {SSMatrixFull, SSMatrixLowerPacked, SSMatrixUpperPacked}) {
      s.matrixStorage = storage;
      // They may be as far out as can be.
      for (int i = 0; i < 3 && storage == SSMatrixUpperPacked; ++i)
        s.x[rows ? 75 * i + i : 4 * i] = i == 0 ? T(NAN) : i == 1 ? T(-INFINITY) : std::numeric_limits<T>::max();
      ASSERT_EQ(s.run(), 0);
      for (int j = 0; j < 3; ++j) EXPECT_NEAR(s.mean[j], mean[j], this->tolerance);
      for (int i = 0, k = 0; i < 3; ++i)
        for (int j = 0; j <= i; ++j, ++k) {
          if (storage != SSMatrixFull) {
            EXPECT_NEAR(s.covariance[k], covariance[storage == SSMatrixLowerPacked ? k : upper[k]], this->tolerance);
            continue;
          }
          EXPECT_NEAR(s.covariance[i * 3 + j], covariance[k], this->tolerance);
          // Both halves of the full matrix must agree exactly, not just within the tolerance.
          EXPECT_EQ(s.covariance[j * 3 + i], s.covariance[i * 3 + j]);
        }
    }
  }
}

// With five variables some observations count in part.
TYPED_TEST(RobustCovariance, IsTheSameFarFromZeroInEveryUnitAndOnAllThreads) {
  using T = TypeParam;
  std::mt19937 random(1);
  std::normal_distribution<double> normal;
  std::vector<double> x;
  for (int i = 0; i < 1000; ++i) {
    const double common = normal(random);
    // The first 200 form a tight cluster around 8, far from the rest, whose variables share a
    // common part and so have covariance 1 and variance 2.
    for (int j = 0; j < 5; ++j) x.push_back(i < 200 ? 8 + 0.1 * (common + normal(random)) : common + normal(random));
  }
  for (const auto& [centre, unit] : {std::pair(0., 1.), {1000., 1.}, {0., 0x1p-30}})
    for (const auto* services : {withThreads<1>(), withThreads<4>()}) {
      Robust<T> s(5, 1000);
      // The centre moves all five variables, but the unit scales variable 1 only.
      for (int i = 0; i < 5000; ++i) s.x[i] = static_cast<T>((x[i] + centre) * (i % 5 == 1 ? unit : 1));
      ASSERT_EQ(s.run(services), 0);
      // Wider in float than the fixture's, since numbers near 1000 are held only to about 6e-5.
      const double tolerance = sizeof(T) == sizeof(double) ? 1e-8 : 3e-3;
      EXPECT_NEAR(s.mean[0] - centre, 0.055659, std::max(tolerance, 1e-6));
      EXPECT_NEAR(s.covariance[0], 2.420375498, tolerance);
      // Of the two variables only the second was scaled, so dividing by the unit once undoes it.
      EXPECT_NEAR(s.covariance[1] / unit, 1.32308674, tolerance);
    }
}

// Their covariance has no inverse, but rounding may hide that.
TYPED_TEST(RobustCovariance, TakesVariablesThatAreEqual) {
  using T = TypeParam;
  std::mt19937 random;
  for (int p = 4; p <= 40; ++p) {
    Robust<T> s(p, 300);
    for (T& x : s.x) x = std::normal_distribution<T>()(random);
    // The last variable is a copy of the first, which makes the covariance singular for each p.
    for (int i = 0; i < 300; ++i) s.x[p * i + p - 1] = s.x[p * i];
    EXPECT_EQ(s.run(), 0) << p;
    EXPECT_NEAR(s.covariance[0], 1, 0.5);
  }
}

TYPED_TEST(RobustCovariance, HasParameters) {
  using T = TypeParam;
  auto s = this->hawkinsData(false);
  ASSERT_EQ(s.run(), 0);
  const auto usual = s.covariance;
  // Values that make no sense are the usual ones, and so are all where there aren't four.
  s.parameters = {1, 1, 0, -1};
  ASSERT_EQ(s.run(), 0);
  EXPECT_EQ(s.covariance, usual);
  // These would be valid and change the result, but a count of 3 makes the library take its usual
  // ones.
  s.parameters = {T(0.1), T(0.2), T(0.1), 0};
  s.count = 3;
  ASSERT_EQ(s.run(), 0);
  EXPECT_EQ(s.covariance, usual);
  // No step: where the search begins.
  s.count = 4;
  // Now the same numbers count, and the last of them, 0, allows no step. The start must differ
  // from the final estimate yet be near it.
  ASSERT_EQ(s.run(), 0);
  EXPECT_NE(s.covariance, usual);
  EXPECT_NEAR(s.covariance[0] / usual[0], 1, 0.5);
  // However many steps: the weights never stay the same to the last digit.
  s.parameters = {T(0.4), T(0.001), T(1e-17), INFINITY};
  EXPECT_EQ(s.run(), 0);
}

TYPED_TEST(RobustCovariance, NeedsAWholeTask) {
  using T = TypeParam;
  auto s = this->hawkinsData(false);
  // For three variables 6 observations are too few.
  const std::int64_t zero = 0, few = 6, three = 3, both = 0x30000;
  const auto with = [&](auto field, auto value) {
    SSTask task = s.task();
    task.*field = {value};
    return estimate<T>(&task, 0, SSMethodBiweight, withThreads<1>());
  };
  EXPECT_EQ(with(&SSTask::dimension, &zero), SSStatusBadDimension);
  EXPECT_EQ(with(&SSTask::observationCount, &few), SSStatusBadObservationCount);
  EXPECT_EQ(with(&SSTask::observationStorage, nullptr), SSStatusNoIntegerParameter);
  EXPECT_EQ(with(&SSTask::observationStorage, &both), SSStatusBadStorage);
  EXPECT_EQ(with(&SSTask::robustMean, nullptr), SSStatusNoRobustMean);
  EXPECT_EQ(with(&SSTask::robustCovariance, nullptr), SSStatusNoRobustCovariance);
  EXPECT_EQ(with(&SSTask::robustCovarianceStorage, nullptr), SSStatusNoIntegerParameter);
  EXPECT_EQ(with(&SSTask::robustCovarianceStorage, &three), SSStatusBadStorage);
  EXPECT_EQ(with(&SSTask::observations, nullptr), SSStatusNoObservations);
  SSTask task = s.task();
  EXPECT_EQ(estimate<T>(&task, 0, SSMethodFast, withThreads<1>()), SSStatusBadMethod);
  // Most observations are the same one.
  std::fill(s.x.begin() + 60, s.x.end(), T(1));
  EXPECT_EQ(s.run(), SSStatusSubsetTooSmall);
  // Neither this failure nor the refused tasks before it wrote to the mean.
  EXPECT_EQ(s.mean, std::vector<T>(3, T(-77)));
}

}  // namespace

/*
 * Runs the BACON outlier detection on samples whose outliers are known and looks at the weights it
 * returns: 0 for an outlier, otherwise the observation's own weight, or 1 without weights. Most
 * tests fill a Sample, pass it to the fixture's find, which builds the task and calls the
 * detection, and then count or compare the zeros. The samples range from a known data set to
 * variables that are nearly dependent, nearly constant or in very different units, where rounding
 * could make outliers up or hide them. The last test builds its tasks itself, to see what is
 * refused and that a refused call writes nothing.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <random>

#include "tests/ss/support/hawkins.hpp"
#include "tests/ss/support/sample.hpp"

namespace {

// The entry point for T, called like a function with task, estimates, method and services.
template <class T>
const auto detect = of<T>(_gakdSSOutliersDetection, _gaksSSOutliersDetection);

template <class T>
class Outliers : public testing::Test {
 protected:
  /// The weights that are found; `from` 1 is the mean, 2 the median.
  static std::vector<T> find(Sample<T>& s, T from, const ThreadingServices* services = withThreads<1>(),
                             T significance = T(0.05), T tolerance = T(0.005)) {
    // The order of the three parameters matters. The weights start as -77, which is no possible
    // result here, so a place left unwritten fails the checks.
    std::vector<T> parameters{from, significance, tolerance}, weights(s.n, T(-77));
    const std::int64_t three = 3;
    SSTask task = s.task();
    task.outlierParamCount = {&three};
    task.outlierParams = {parameters.data()};
    task.outlierWeights = {weights.data()};
    // ASSERT_EQ can't be used here, since it returns without a value and this function returns the
    // weights.
    EXPECT_EQ(detect<T>(&task, 0, SSMethodBacon, services), 0);
    return weights;
  }
};
using Types = testing::Types<double, float>;
TYPED_TEST_SUITE(Outliers, Types);

TYPED_TEST(Outliers, DontHideEachOther) {
  using T = TypeParam;
  for (const T from : {T(1), T(2)})
    for (const bool rows : {false, true})
      for (const bool weighted : {false, true}) {
        Sample<T> s(3, 75);
        // By rows the 75 values of one variable lie together, otherwise the 3 values of one
        // observation do.
        for (int i = 0; i < 75; ++i)
          for (int j = 0; j < 3; ++j) s.x[rows ? j * 75 + i : i * 3 + j] = static_cast<T>(hawkins[i][j]);
        if (rows) s.storage = SSStorageRows;
        // An observation that is kept must come back with its own weight, 2, and not with 1.
        if (weighted) s.weights.assign(75, T(2));
        const auto weights = this->find(s, from);
        // The first 14 observations of this set are the outliers.
        for (int i = 0; i < 75; ++i) EXPECT_EQ(weights[i], i < 14 ? 0 : weighted ? 2 : 1) << i << ' ' << from;
      }
}

TYPED_TEST(Outliers, AreNumbersThatHaveNoDistance) {
  using T = TypeParam;
  for (const bool rows : {false, true}) {
    Sample<T> s(3, 75);
    for (int i = 0; i < 75; ++i)
      for (int j = 0; j < 3; ++j) s.x[rows ? j * 75 + i : i * 3 + j] = static_cast<T>(hawkins[i][j]);
    if (rows) s.storage = SSStorageRows;
    const auto at = [&](int i, int j) -> T& { return s.x[rows ? j * 75 + i : i * 3 + j]; };
    // Observations 0, 2 and 13 are among the 14 outliers anyway, so the expected weights stay as
    // they were. The largest finite number overflows as soon as it is squared.
    at(0, 1) = NAN;
    at(2, 0) = at(2, 1) = -INFINITY;
    at(13, 2) = std::numeric_limits<T>::max();
    const auto weights = this->find(s, 2);
    for (int i = 0; i < 75; ++i) EXPECT_EQ(weights[i], i >= 14) << i;
  }
}

// The last variable differs from the first one by 0.2 %, and outliers differ only in this. Nothing else is one.
TYPED_TEST(Outliers, AreFoundInVariablesThatAreAlmostEqual) {
  using T = TypeParam;
  std::mt19937 random;
  for (const int p : {2, 4, 8}) {
    Sample<T> s(p, 1000);
    std::normal_distribution<T> normal;
    for (T& x : s.x) x = normal(random);
    // The first 20 differ from their first variable by 0.03, which is 15 standard deviations of
    // that difference, but each variable taken alone looks ordinary.
    for (int i = 0; i < 1000; ++i) s.x[p * i + p - 1] = s.x[p * i] + T(0.002) * (i < 20 ? 15 : normal(random));
    const auto weights = this->find(s, 2, withThreads<1>(), T(0.001));
    EXPECT_EQ(std::count(weights.begin(), weights.begin() + 20, T(0)), 20) << p;
    // The 20 real ones leave room for at most 9 false ones among the other 980.
    EXPECT_LT(std::ranges::count(weights, T(0)), 30) << p;
  }
}

// Their covariance has few eigenvalues that aren't lost in rounding, or some that nearly are.
TYPED_TEST(Outliers, AreFewInVariablesThatDependOnOneAnother) {
  using T = TypeParam;
  std::mt19937 random;
  std::normal_distribution<double> normal;
  for (const int n : {300, 3000})
    for (const double noise : {0., 0.0005, 0.001, 0.002}) {
      // Without noise the 40 curves depend on the three numbers a, b and c only, so their
      // covariance has rank 3, and the 10 walks are equal, which leaves rank 1.
      Sample<T> curves(40, n), walks(10, n);
      for (int i = 0; i < n; ++i) {
        const double a = normal(random), b = normal(random), c = normal(random);
        for (int j = 0; j < 40; ++j) {
          const double curve = a * std::sin(0.1 * j) + b * std::cos(0.1 * j) + c * std::sin(0.2 * j);
          curves.x[40 * i + j] = static_cast<T>(2 + curve + noise * normal(random));
        }
        double walk = 4 + a;
        // Each variable is the one before it plus fresh noise, as walk keeps its value through the
        // loop.
        for (int j = 0; j < 10; ++j) walks.x[10 * i + j] = static_cast<T>(walk += noise * normal(random));
      }
      // Fewer than 10 of 300 or 100 of 3000 may be called outliers.
      for (Sample<T>* s : {&curves, &walks})
        EXPECT_LT(std::ranges::count(this->find(*s, 2, withThreads<1>(), T(0.001)), T(0)), n / 30) << n << ' ' << noise;
    }
}

TYPED_TEST(Outliers, AreFewInOneLengthInThreeUnits) {
  using T = TypeParam;
  std::mt19937 random;
  for (int set = 0; set < 10; ++set) {
    Sample<T> s(3, 300);
    for (int i = 0; i < 300; ++i) {
      const double metres = std::normal_distribution(10., 1.)(random);
      int j = 0;
      // The three columns are proportional except for rounding to five places: 10 metres become
      // 10, 32.8084 and 10.93613. That rounding must not pass for real variation.
      for (const double unit : {1., 0.3048, 0.9144}) s.x[3 * i + j++] = T(std::round(metres / unit * 1e5) / 1e5);
    }
    EXPECT_LT(std::ranges::count(this->find(s, 2, withThreads<1>(), T(0.001)), T(0)), 10) << set;
  }
}

TYPED_TEST(Outliers, AreTheSameInEveryUnit) {
  using T = TypeParam;
  // Off the line of two variables whose correlation is 0.999.
  const std::int64_t n = 20000;
  std::mt19937 random;
  std::normal_distribution<double> normal;
  std::vector<double> x;
  for (int i = 0; i < n; ++i) {
    // The variances are 1.0005 and the covariance is 0.9995, hence the correlation 0.999. One
    // observation in 400, 50 in all, lies 8 standard deviations across the line, about 0.18.
    const double along = normal(random), across = (i % 400 == 0 ? 8 : normal(random)) * std::sqrt(0.0005);
    x.insert(x.end(), {along + across, along - across});
  }
  std::vector<T> first;
  // Powers of two change only the exponent, so scaling adds no rounding and the weights can be
  // compared exactly. The last pair scales just the first variable.
  for (const auto& [unit, other] :
       {std::pair(1., 1.), {0x1p-7, 0x1p-7}, {0x1p-20, 0x1p-20}, {0x1p20, 0x1p20}, {0x1p-30, 1.}}) {
    Sample<T> s(2, n);
    for (int i = 0; i < 2 * n; ++i) s.x[i] = static_cast<T>(x[i] * (i % 2 == 0 ? unit : other));
    const auto weights = this->find(s, T(1), withThreads<4>());
    for (int i = 0; i < n; i += 400) ASSERT_EQ(weights[i], 0) << unit;
    // The unscaled run comes first and is the reference for the others.
    if (first.empty()) first = weights;
    EXPECT_EQ(weights, first);
  }
}

// A constant has no distance from its mean, however far from zero it is.
TYPED_TEST(Outliers, AreFewBesideAConstant) {
  using T = TypeParam;
  std::mt19937 random;
  for (const int n : {300, 3000}) {
    Sample<T> s(3, n);
    for (T& x : s.x) x = std::normal_distribution<T>()(random);
    // Most of these have no exact binary form, and sums of the large ones are rounded, so a
    // computed mean may miss the constant by a little.
    for (const double constant : {4., 1000.1, 1e9 / 7, 1e18 / 7, 1e18 / 3}) {
      for (int i = 0; i < n; ++i) s.x[3 * i + 1] = static_cast<T>(constant);
      for (const T from : {T(1), T(2)})
        EXPECT_LT(std::ranges::count(this->find(s, from, withThreads<3>()), T(0)), n / 12) << n << ' ' << constant;
    }
  }
}

TYPED_TEST(Outliers, AreFoundInAVariableThatIsAlmostConstant) {
  using T = TypeParam;
  Sample<T> s(5, 300);
  std::mt19937 random;
  for (T& x : s.x) x = std::normal_distribution<T>()(random);
  for (int i = 0; i < 300; ++i) {
    T& x = s.x[5 * i + 1];
    // One standard deviation is 4096 steps of the precision at 1, in float about 0.0005. The
    // variable is thus nearly constant but still resolved, and the first 15 are 40 deviations off.
    x = 1 + 4096 * std::numeric_limits<T>::epsilon() * (x + (i < 15 ? 40 : 0));
  }
  for (const T from : {T(1), T(2)}) {
    const auto weights = this->find(s, from);
    EXPECT_EQ(std::count(weights.begin(), weights.begin() + 15, T(0)), 15) << from;
  }
}

TYPED_TEST(Outliers, TakeTheUsualForParametersThatMakeNoSense) {
  using T = TypeParam;
  Sample<T> s(3, 200);
  std::mt19937 random;
  for (T& x : s.x) x = std::normal_distribution<T>()(random);
  const auto usual = this->find(s, 2);
  // A sensible significance must change the weights; otherwise the equalities below would hold
  // even if the parameters were ignored.
  EXPECT_NE(this->find(s, 2, withThreads<1>(), T(0.5)), usual);
  // Each pair has at least one value out of range or NaN, and the result must be that of 0.05 and
  // 0.005, the defaults of find.
  for (const auto& [significance, tolerance] : {std::pair(-1., 0.), {1.1, -1.}, {0.05, NAN}, {NAN, 0.005}})
    EXPECT_EQ(this->find(s, 2, withThreads<1>(), T(significance), T(tolerance)), usual) << significance;
}

TYPED_TEST(Outliers, NeedAWholeTask) {
  using T = TypeParam;
  Sample<T> s(3, 15);
  std::vector<T> weights(15, T(-77));
  for (T& x : s.x) x = T(&x - s.x.data()) * T(&x - s.x.data()) / 7;
  // For three variables 15 observations are just enough, and 14 are one too few.
  const std::int64_t zero = 0, few = 14, neither = 3;
  // Replaces a single field of an otherwise complete task, so the status can only come from that
  // field.
  const auto with = [&](auto field, auto value) {
    SSTask task = s.task();
    task.outlierWeights = {weights.data()};
    task.*field = {value};
    return detect<T>(&task, 0, SSMethodBacon, withThreads<1>());
  };
  EXPECT_EQ(with(&SSTask::dimension, nullptr), SSStatusBadDimension);
  EXPECT_EQ(with(&SSTask::dimension, &zero), SSStatusBadDimension);
  EXPECT_EQ(with(&SSTask::observationCount, nullptr), SSStatusBadObservationCount);
  EXPECT_EQ(with(&SSTask::observationCount, &few), SSStatusBadObservationCount);
  EXPECT_EQ(with(&SSTask::observationStorage, nullptr), SSStatusBadStorage);
  EXPECT_EQ(with(&SSTask::observationStorage, &neither), SSStatusBadStorage);
  EXPECT_EQ(with(&SSTask::observations, nullptr), SSStatusNoObservations);
  EXPECT_EQ(with(&SSTask::outlierWeights, nullptr), SSStatusNoOutlierWeights);
  SSTask task = s.task();
  task.outlierWeights = {weights.data()};
  EXPECT_EQ(detect<T>(&task, 0, SSMethodFast, withThreads<1>()), SSStatusBadMethod);
  // None of the refused calls above has touched the weights.
  EXPECT_EQ(weights, std::vector<T>(15, T(-77)));
  // As few observations as can be: the first subset has them all.
  EXPECT_EQ(detect<T>(&task, 0, SSMethodBacon, withThreads<1>()), 0);
  // The task still points at this array, so it sees the zeros. With no variation in any variable
  // there is no distance to measure.
  std::ranges::fill(s.x, T(0));
  EXPECT_EQ(detect<T>(&task, 0, SSMethodBacon, withThreads<1>()), SSStatusSingularCovariance);
}

}  // namespace

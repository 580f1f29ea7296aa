// Inverses of covariance matrices, and the distances that they give.
#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "tests/ss/support/sample.hpp"
#include "vs/ss/covariance/inverse.hpp"

namespace {

// One name stands for the double and the float entry point, so that a typed test calls the one
// that fits T. The two below do the same.
template <class T>
const auto repair = of<T>(__gakdTestCovRank, __gaksTestCovRank);
template <class T>
const auto invert = of<T>(__gakdInvCov, __gaksInvCov);
template <class T>
const auto distances = of<T>(_gakdSSMahDistance, _gaksSSMahDistance);

template <class T>
class Distances : public testing::Test {};
using Types = testing::Types<double, float>;
TYPED_TEST_SUITE(Distances, Types);

TYPED_TEST(Distances, ComeFromTheInverse) {
  using T = TypeParam;
  std::mt19937 random;
  // In units that square to what a float can hold, but whose determinant no float can.
  for (const double unit : {1., 1e-13, 1e13})
    for (const std::int64_t p : {1, 2, 3, 4, 7, 40}) {
      const std::int64_t n = 300;
      std::vector<T> a(p * p), centre(p, T(unit));
      // The diagonal is 1.5 and the rest 0.5, times the square of the unit, so that the inverse is
      // known in closed form: for p = 3 it has 0.8 on the diagonal and -0.2 elsewhere.
      for (std::int64_t i = 0; i < p; ++i)
        for (std::int64_t j = 0; j < p; ++j) a[i * p + j] = static_cast<T>(((i == j) + 0.5) * unit * unit);
      // Repair and inversion both work in place, hence the copy. Of the result, only the upper
      // triangle, row by row, is compared.
      std::vector<T> inverse = a;
      ASSERT_EQ(repair<T>(p, inverse.data()), 0);
      ASSERT_EQ(invert<T>(p, inverse.data()), 0);
      // (1 + J/2)^-1 = 1 - J/(2 + p), J being full of ones
      for (std::int64_t i = 0; i < p; ++i)
        for (std::int64_t j = 0; j <= i; ++j)
          ASSERT_NEAR(inverse[j * p + i] * unit * unit, (i == j) - 1. / (p + 2), sizeof(T) == 8 ? 1e-14 : 2e-6) << p;

      std::vector<T> x(p * n);
      for (T& value : x) value = static_cast<T>(std::normal_distribution()(random) * unit);
      for (const bool rows : {false, true}) {
        const std::vector<T> data = rows ? byRows(x, p) : x;
        // Distances are asked for observations 3 to 289 and stand from found[0] on. The 287 of
        // them must leave found[287] at -77.
        const std::int64_t storage = rows ? SSStorageRows : SSStorageColumns, first = 3, end = 290;
        std::vector<T> found(n, T(-77));
        SSTask task{.intWidthFlag = 1,
                    .dimension = {&p},
                    .observationCount = {&n},
                    .observations = {const_cast<T*>(data.data())},
                    .observationStorage = {&storage}};
        task.mahStart = {&first};
        task.mahEnd = {&end};
        task.mahCenter = {centre.data()};
        task.mahInverseCov = {inverse.data()};
        task.mahDistances = {found.data()};
        ASSERT_EQ(distances<T>(&task, 0, 1, nullptr), 0);
        for (std::int64_t i = first; i < end; ++i) {
          double sum = 0, squares = 0;
          for (std::int64_t j = 0; j < p; ++j) {
            // The inverse carries one over the square of the unit, so deviations counted in units
            // make it cancel.
            const double d = (x[i * p + j] - double(centre[j])) / unit;
            sum += d;
            squares += d * d;
          }
          // With the inverse 1 - J/(p + 2), the quadratic form is the sum of squares less the
          // squared sum over p + 2. For p = 1 and d = 2 that is 4 - 4/3, whose root 1.633 is 2
          // over the root of the variance 1.5.
          const double exact = std::sqrt(squares - sum * sum / (p + 2));
          ASSERT_NEAR(found[i - first] / exact, 1, sizeof(T) == 8 ? 1e-13 : 1e-5) << p << ' ' << i << ' ' << rows;
        }
        EXPECT_EQ(found[end - first], -77);
      }
    }
}

TYPED_TEST(Distances, NeedAMatrixOfFullRank) {
  using T = TypeParam;
  // With the smaller unit v is about 1e-10: what counts as full rank has to depend on the
  // proportions in the matrix, not on its size.
  for (const T unit : {T(1), T(1e-5)}) {
    // Two copies of one variable, and of another one.
    const T v = unit * unit, zero = 0;
    std::vector<T> twins{v, v, zero, zero, v, v, zero, zero, zero, zero, v, v, zero, zero, v, v};
    ASSERT_EQ(repair<T>(4, twins.data()), 0);
    EXPECT_NEAR(twins[0] / v, 1.02, 1e-5);
    EXPECT_EQ(invert<T>(4, twins.data()), 0);
    // Close to each other, but not the same.
    std::vector<T> close{v, T(0.999) * v, T(0.999) * v, v};
    ASSERT_EQ(repair<T>(2, close.data()), 0);
    EXPECT_EQ(close[0], v);
  }
  // Zeros throughout are refused, but a single variance of zero becomes a tiny positive one. A
  // negative variance is refused however small it is.
  std::vector<T> none(9);
  EXPECT_EQ(repair<T>(3, none.data()), SSStatusSingularCovariance);
  T least = 0, negative = T(-1e-30);
  EXPECT_EQ(repair<T>(1, &least), 0);
  EXPECT_EQ(least, 1000 * std::numeric_limits<T>::denorm_min());
  EXPECT_EQ(repair<T>(1, &negative), SSStatusSingularCovariance);
  // The leading block has the determinant 1 - 4 = -3, so there is no real triangular root.
  std::vector<T> indefinite{1, 2, 0, 0, 2, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};
  EXPECT_EQ(invert<T>(4, indefinite.data()), SSStatusRootFailed);
  // Comparisons with NaN are false, so a check for pivots that are zero or less wouldn't notice
  // this one.
  std::vector<T> unknown{NAN, 1, 0, 0, 1, 2, 0, 0, 0, 0, 2, 1, 0, 0, 1, 2};
  EXPECT_EQ(invert<T>(4, unknown.data()), SSStatusRootFailed);
}

}  // namespace

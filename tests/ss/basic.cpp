// Moments, sums, covariances: every method and layout against sums in long double, and what callers may do wrong.
#include <gtest/gtest.h>

#include <cfenv>
#include <cmath>
#include <numeric>
#include <random>
#include <vector>

#include "platform/core.hpp"
#include "tests/ss/support/sample.hpp"
#include "tests/support/allocations.hpp"
#include "tests/support/guarded_array.hpp"

namespace {

// Bits for 7, 3, 2, 7 and 1 estimates, 20 in all, as many as the arrays that reference fills.
constexpr std::uint64_t moments = 0x7f, shapes = 0x380, matrices = 0x3000, sums = 0xfe000000, products = 0x100000000;
constexpr std::uint64_t everything = moments | shapes | matrices | sums | products;
/// The same estimates, straight from their definitions.
template <class T>
std::vector<std::vector<long double>> reference(const Sample<T>& s) {
  // The index of an array tells its estimate, here and in the results of a sample: 0 to 3 are the
  // mean and the averages of powers 2 to 4, 4 to 6 the central moments, 7 covariance, 8
  // correlation, 9 kurtosis, 10 skewness, 11 variation, 12 to 15 sums of powers, 16 to 18 central
  // sums and 19 cross products. All have room for a matrix, but those for single variables use the
  // first p places.
  std::vector<std::vector<long double>> r(arrayCount, std::vector<long double>(s.p * s.p));
  auto w = [&](std::int64_t i) { return s.weights.empty() ? 1.0L : static_cast<long double>(s.weights[i]); };
  long double total = 0, squares = 0;
  for (std::int64_t i = 0; i < s.n; ++i) total += w(i), squares += w(i) * w(i);
  // What weighs nothing may be no number.
  auto x = [&](std::int64_t i, std::int64_t j) { return w(i) != 0 ? static_cast<long double>(s.x[i * s.p + j]) : 0; };
  for (std::int64_t j = 0; j < s.p; ++j) {
    for (std::int64_t i = 0; i < s.n; ++i)
      for (long double k = 0, power = w(i); k < 4; ++k) r[12 + int(k)][j] += power *= x(i, j);
    for (int k = 0; k < 4; ++k) r[k][j] = r[12 + k][j] / total;
    // power starts as w * d and is multiplied by d before each addition, so k = 0 adds w * d^2,
    // then come the third and fourth powers. The mean must be known by now, hence a second loop
    // over the observations.
    for (std::int64_t i = 0; i < s.n; ++i)
      for (long double k = 0, d = x(i, j) - r[0][j], power = w(i) * d; k < 3; ++k) r[16 + int(k)][j] += power *= d;
    // The divisor of the variance is W - (sum of w^2) / W: with 4 weights of 1 it is 4 - 4 / 4 =
    // 3, the usual n - 1. The third and fourth moments are divided by W alone.
    const long double c2 = r[4][j] = r[16][j] / (total - squares / total);
    const long double c3 = r[5][j] = r[17][j] / total, c4 = r[6][j] = r[18][j] / total;
    r[9][j] = c4 / (c2 * c2) - 3;
    r[10][j] = c3 / std::pow(c2, 1.5L);
    r[11][j] = std::sqrt(c2) / r[0][j];
  }
  for (std::int64_t a = 0; a < s.p; ++a)
    for (std::int64_t b = 0; b < s.p; ++b) {
      long double sum = 0;
      for (std::int64_t i = 0; i < s.n; ++i) sum += w(i) * (x(i, a) - r[0][a]) * (x(i, b) - r[0][b]);
      r[19][a * s.p + b] = sum;
      r[7][a * s.p + b] = sum / (total - squares / total);
    }
  // A loop of its own, because an element needs the variances of both its variables, and the later
  // one is not there before the covariance is complete. The diagonal of the correlation matrix
  // holds the variances, not ones.
  for (std::int64_t a = 0; a < s.p; ++a)
    for (std::int64_t b = 0; b < s.p; ++b)
      r[8][a * s.p + b] = r[7][a * s.p + b] / (a == b ? 1 : std::sqrt(r[7][a * s.p + a] * r[7][b * s.p + b]));
  return r;
}

template <class T>
class BasicStatistics : public testing::Test {
 protected:
  // Skewed data, the same for the same p * n. A variable behind the first adds half of its
  // predecessor in the observation, so that neighbours are correlated and no covariance is just
  // noise.
  static Sample<T> sample(std::int64_t p, std::int64_t n, bool weighted) {
    std::mt19937 random(static_cast<unsigned>(p * n));
    Sample<T> s(p, n);
    for (std::int64_t i = 0; i < p * n; ++i)
      s.x[i] = std::gamma_distribution<T>(2, 1)(random) + (i % p > 0 ? s.x[i - 1] / 2 : 1);
    if (weighted)
      for (std::int64_t i = 0; i < n; ++i) {
        // The first 20 observations weigh nothing and are NaN, and later ones without weight are
        // huge. An implementation that multiplies by the weight instead of leaving them out would
        // get NaN, or overflow when it forms powers.
        s.weights.push_back(static_cast<T>(i < 20 ? 0 : random() % 4));
        if (s.weights[i] == 0) std::fill_n(&s.x[i * p], p, i < 20 ? T(NAN) : std::numeric_limits<T>::max() / 4);
      }
    return s;
  }
  static void expectClose(const Sample<T>& s, const std::vector<std::vector<long double>>& expected, double tolerance,
                          const std::string& where) {
    for (std::size_t k = 0; k < arrayCount; ++k) {
      const bool matrix = k == 7 || k == 8 || k == 19;
      for (std::int64_t j = 0; j < (matrix ? s.p * s.p : s.p); ++j) {
        // An element of a matrix is as exact as its variables' own.
        const long double scale = matrix ? std::max(expected[k][j / s.p * (s.p + 1)], expected[k][j % s.p * (s.p + 1)])
                                         : std::abs(expected[k][j]);
        // Relative for large values and absolute for small ones. A NaN makes the comparison false,
        // so it fails the check.
        const bool close = std::abs(s.results[k][j] - expected[k][j]) <= tolerance * (1 + scale);
        ASSERT_TRUE(close) << where << ", result " << k << " [" << j << "] is " << s.results[k][j] << " for "
                           << expected[k][j];
      }
    }
  }
};
using Types = testing::Types<double, float>;
// Runs each typed test below in both precisions; TypeParam is the type at hand.
TYPED_TEST_SUITE(BasicStatistics, Types);

TYPED_TEST(BasicStatistics, EveryMethodLayoutAndSplitAgreesWithTheDefinitions) {
  using T = TypeParam;
  const double tolerance = std::is_same_v<T, double> ? 1e-11 : 5e-4;
  for (const bool weighted : {false, true})
    for (const auto& [p, n] : {std::pair{1, 3000}, {5, 4000}, {19, 700}, {40, 250}}) {
      const Sample<T> original = this->sample(p, n, weighted);
      const auto expected = reference(original);
      for (const std::uint64_t method : {SSMethodFast, SSMethodOnePass, SSMethodTwoPass})
        for (const bool rows : {false, true})
          for (const auto* services : {withThreads<1>(), withThreads<3>()})
            for (const int calls : {1, 3}) {
              // A fresh copy for each combination, so that no sums or weights of the one before
              // are carried on.
              Sample<T> s = original;
              SSTask task = s.task();
              // Two passes take the means as input. Here they are the means of the whole data from
              // the first call on, although that call sees just a part.
              if (method == SSMethodTwoPass) std::copy_n(expected[0].begin(), p, s.results[0].begin());
              s.storage = rows ? SSStorageRows : SSStorageColumns;
              for (int call = 0; call < calls; ++call) {
                // Neighbouring parts share their bounds, so nothing is lost or counted twice: 700
                // observations in 3 calls split at 233 and 466.
                const std::int64_t first = n * call / calls, end = n * (call + 1) / calls;
                const std::vector<T> part(original.x.begin() + first * p, original.x.begin() + end * p);
                s.n = end - first;
                // These arrays live for one call. The next one can't go back to earlier
                // observations and has to go on from the results and what the task keeps.
                GuardedArray<T> x(part.size()), weights(s.n);
                std::ranges::copy(rows ? byRows(part, p) : part, x.begin());
                task.observations = {x.data()};
                if (weighted) std::copy_n(s.weights.begin() + first, s.n, weights.begin());
                if (weighted) task.weights = {weights.data()};
                ASSERT_EQ(basic(&task, everything, method, services, T()), 0);
              }
              // The calls leave a work buffer in the task for later ones, and whoever made the
              // task has to free it.
              ozt_serv_deallocate(task.basicWorkBuffer);
              s.n = n;
              this->expectClose(s, expected, tolerance,
                                "p " + std::to_string(p) + " method " + std::to_string(method) + (rows ? " rows" : "") +
                                    (weighted ? " weighted" : "") + " calls " + std::to_string(calls) + " threads " +
                                    std::to_string(services->maxThreads()));
            }
    }
}

// Observations are added in the same order, a run at a time.
TYPED_TEST(BasicStatistics, LongDataHaveTheSameBitsInBothLayouts) {
  using T = TypeParam;
  for (const std::int64_t p : {3, 4, 7, 20, 150})
    for (const std::uint64_t estimates : {moments, moments | matrices})
      for (const std::uint64_t method : {SSMethodFast, SSMethodOnePass, SSMethodTwoPass}) {
        // Weights come with the one-pass method alone. The copy is taken before the layout
        // changes, so both samples start from the same results, which also gives two passes the
        // same means.
        Sample<T> columns = this->sample(p, 1102, method == SSMethodOnePass), rows = columns;
        rows.storage = SSStorageRows;
        rows.x = byRows(columns.x, p);
        for (Sample<T>* s : {&columns, &rows}) {
          SSTask task = s->task();
          ASSERT_EQ(basic(&task, estimates, method, withThreads<1>(), T()), 0);
          ozt_serv_deallocate(task.basicWorkBuffer);
        }
        // Compared with ==, without a tolerance. Arrays that weren't asked for are compared too
        // and still hold equal values.
        for (std::size_t k = 0; k < arrayCount; ++k)
          EXPECT_TRUE(columns.results[k] == rows.results[k])
              << "result " << k << ", p " << p << ", estimates " << estimates << ", method " << method;
      }
}

TYPED_TEST(BasicStatistics, SumsOfATaskGiveTheSameEstimates) {
  using T = TypeParam;
  Sample<T> s = this->sample(4, 500, true);
  SSTask task = s.task();
  // First the sums alone. The twelve estimates are then overwritten with -1, so that the right
  // values can come from nowhere but arrays 12 to 19.
  ASSERT_EQ(basic(&task, sums | products, SSMethodOnePass, withThreads<1>(), T()), 0);
  for (int k = 0; k < 12; ++k) std::fill(s.results[k].begin(), s.results[k].end(), T(-1));
  // No observations need to be gone through here, so it works without threading services.
  ASSERT_EQ(basic(&task, moments | shapes | matrices, SSMethodFromSumsMask, nullptr, T()), 0);
  this->expectClose(s, reference(s), std::is_same_v<T, double> ? 1e-12 : 1e-5, "from sums");
  // In double precision the sums count even beside a method, and even for the means, which two passes would be given.
  if (std::is_same_v<T, float>) return;
  for (int k = 0; k < 12; ++k) std::fill(s.results[k].begin(), s.results[k].end(), T(-1));
  // The means are -1 now and would spoil everything if two passes used them. The sums are checked
  // as well: adding the observations once more would double them.
  ASSERT_EQ(basic(&task, everything, SSMethodFromSumsMask | SSMethodTwoPass, nullptr, T()), 0);
  this->expectClose(s, reference(s), 1e-12, "from sums beside a method");
}

// Only what is asked for is written: selected variables, requested arrays, one triangle of a packed matrix.
TYPED_TEST(BasicStatistics, LeavesTheRestOfTheTaskAlone) {
  using T = TypeParam;
  const T untouched = -77;
  // The lower 32 bits of an index decide: 2^32 has none of them set, so variable 1 is left out.
  const std::int64_t selected[] = {1, std::int64_t{1} << 32, 1};
  // Where the elements of variables 0 and 2 go, and where the whole matrix has them.
  const std::pair<SSMatrixStorage, std::vector<std::pair<int, int>>> cases[] = {
      {SSMatrixFull, {{0, 0}, {2, 2}, {6, 6}, {8, 8}}},
      {SSMatrixLowerPacked, {{0, 0}, {3, 2}, {5, 8}}},
      {SSMatrixUpperPacked, {{0, 0}, {2, 2}, {5, 8}}}};
  // Of the full matrix, places 0, 2, 6 and 8 belong to variables 0 and 2. Packed by rows, the
  // lower triangle has row 2 at 3 to 5, so its elements are at 3 and 5; the upper one has them at
  // 2 and 5.
  for (const auto& [storage, elements] : cases) {
    Sample<T> s = this->sample(3, 100, false);
    s.matrixStorage = storage;
    SSTask task = s.task();
    task.variableIndices = {selected};
    ASSERT_EQ(basic(&task, SSEstimateCovariance | SSEstimateKurtosis, SSMethodOnePass, withThreads<1>(), T()), 0);
    const auto expected = reference(s);
    // Arrays 0 to 4 and 6 are not in this list although nobody asked for them: a call may use them
    // on the way to the covariance and the kurtosis.
    for (int k : {5, 8, 10, 11, 12, 13, 14, 15, 16, 17, 18, 19})
      EXPECT_EQ(s.results[k], std::vector<T>(9, untouched)) << k;
    EXPECT_EQ(s.results[0][1], untouched);
    EXPECT_NEAR(s.results[9][2], expected[9][2], 1e-3);
    // Each element that was checked is set back, so that afterwards the whole array must be
    // untouched. That finds writes to any other place.
    for (const auto& [position, element] : elements) {
      EXPECT_NEAR(s.results[7][position], expected[7][element], 1e-4);
      s.results[7][position] = untouched;
    }
    EXPECT_EQ(s.results[7], std::vector<T>(9, untouched));
    ozt_serv_deallocate(task.basicWorkBuffer);
  }
}

TYPED_TEST(BasicStatistics, TakeUnknownEstimatesAndNoThreads) {
  using T = TypeParam;
  Sample<T> s = this->sample(3, 100, false);
  SSTask task = s.task();
  for (const std::uint64_t method : {SSMethodFast, SSMethodOnePass}) {
    // This bit belongs to none of the estimates above. The call must succeed, write no result and
    // get along with services that offer no threads.
    ASSERT_EQ(basic(&task, 0x400, method, withThreads<0>(), T()), 0);
    for (const auto& result : s.results) EXPECT_EQ(result, std::vector<T>(9, -77));
  }
}

// Callers may trap what has no value. One observation has a mean, but no variance and no correlation.
TYPED_TEST(BasicStatistics, RaiseNoFlagsForWhatNobodyAskedFor) {
  using T = TypeParam;
  Sample<T> s = this->sample(3, 1, false);
  SSTask task = s.task();
  for (const std::uint64_t method : {SSMethodFast, SSMethodOnePass, SSMethodTwoPass}) {
    // Starts anew; otherwise the second method would see two observations, which do have a
    // variance.
    s.accumulated[0] = 0;
    std::feclearexcept(FE_ALL_EXCEPT);
    // With one observation of weight 1 the divisor of the variance is 1 - 1 / 1 = 0. Working it
    // out regardless would raise a flag, and none of the estimates asked for needs it.
    ASSERT_EQ(basic(&task, SSEstimateMean | sums | products, method, withThreads<1>(), T()), 0);
    EXPECT_EQ(std::fetestexcept(FE_DIVBYZERO | FE_INVALID), 0) << method;
  }
  ozt_serv_deallocate(task.basicWorkBuffer);
}

TYPED_TEST(BasicStatistics, HaveShapesOfAnyScale) {
  using T = TypeParam;
  Sample<T> s = this->sample(2, 100, false), scaled = s;
  for (const int exponent : {-36, 0, 36}) {  // 0.00000000001 and 70,000,000,000
    // Scaling by a power of two changes no digits, and skewness and correlation don't depend on
    // scale, so the unscaled sample gives the expected values. At 2^36 a variance is near 2^72: it
    // fits into a float, but its square or the product of two doesn't, and at 2^-36 they vanish.
    std::ranges::transform(s.x, scaled.x.begin(), [&](T x) { return std::ldexp(x, exponent); });
    SSTask task = scaled.task();
    ASSERT_EQ(basic(&task, SSEstimateSkewness | SSEstimateCorrelation, SSMethodOnePass, withThreads<1>(), T()), 0);
    const auto expected = reference(s);
    EXPECT_NEAR(scaled.results[10][1], expected[10][1], 1e-4);
    EXPECT_NEAR(scaled.results[8][1], expected[8][1], 1e-4);
    scaled.accumulated[0] = 0;
  }
}

// The products of earlier observations come back out of whatever matrix the task has. One variable was constant so far.
TYPED_TEST(BasicStatistics, GoOnFromEveryMatrix) {
  using T = TypeParam;
  Sample<T> original = this->sample(3, 90, true);
  // Variable 0 has no variance in the first half, so its correlations have no value after the
  // first call. The second call must still find that its products so far are zero.
  for (int i = 0; i < 45; ++i) original.x[i * 3] = 0;
  Sample<T> half = original;
  half.n = 45;
  const auto firstHalf = reference(half), expected = reference(original);
  // One estimate at a time, so the second call has just this matrix to get the products back from.
  // Correlations are enough, since their diagonal keeps the variances.
  for (const std::uint64_t estimate : {SSEstimateCovariance, SSEstimateCorrelation, SSEstimateCrossProduct})
    for (const std::uint64_t method : {SSMethodFast, SSMethodOnePass, SSMethodTwoPass})
      for (const SSMatrixStorage storage : {SSMatrixFull, SSMatrixLowerPacked, SSMatrixUpperPacked}) {
        Sample<T> s = original;
        s.matrixStorage = storage;
        // The task covers 45 observations per call; the loop moves the pointers to observations
        // and weights on by as many.
        s.n = 45;
        SSTask task = s.task();
        for (int call = 0; call < 2; ++call) {
          // A two-pass call goes on about other means than the last one's.
          if (method == SSMethodTwoPass)
            std::copy_n((call == 0 ? firstHalf : expected)[0].begin(), 3, s.results[0].begin());
          task.observations = {s.x.data() + call * 45 * 3};
          task.weights = {s.weights.data() + call * 45};
          ASSERT_EQ(basic(&task, estimate, method, withThreads<1>(), T()), 0);
        }
        ozt_serv_deallocate(task.basicWorkBuffer);
        const int result = estimate == SSEstimateCovariance ? 7 : estimate == SSEstimateCorrelation ? 8 : 19;
        // The places of elements (2, 2) and (0, 2): 8 and 2 in a full matrix, 5 and 2 in a packed
        // upper triangle, 5 and 3 in a lower one.
        const int last = storage == SSMatrixFull ? 8 : 5, middle = storage == SSMatrixLowerPacked ? 3 : 2;
        EXPECT_NEAR(s.results[result][last] / expected[result][8], 1, 1e-4) << estimate << ' ' << method;
        EXPECT_NEAR(s.results[result][middle] / expected[result][2], 1, 1e-3) << estimate << ' ' << method;
      }
}

// They don't get a matrix each.
TYPED_TEST(BasicStatistics, ThreadsShareOutALargeMatrix) {
  using T = TypeParam;
  // 1025 doubles or 2050 floats per observation, so even a packed matrix takes megabytes: 1025 *
  // 1026 / 2 = 525,825 elements in double precision.
  const std::int64_t p = 8200 / sizeof(T), n = 530, storage = SSStorageRows, lower = SSMatrixLowerPacked;
  std::vector<T> x(p * n), weights(n), mean(p), one(p * (p + 1) / 2), several = one;
  std::mt19937 random(3);
  for (T& value : x) value = 100 + std::normal_distribution<T>()(random);
  for (T& weight : weights) weight = random() % 4;
  for (const std::uint64_t method : {SSMethodFast, SSMethodOnePass}) {
    for (const auto& [services, covariance] : {std::pair{withThreads<1>(), &one}, {withThreads<3>(), &several}}) {
      T accumulated[2] = {};
      // The task keeps a pointer to this count, so changing it between the calls is enough. It has
      // to live as long as the task is used.
      std::int64_t part = 10;
      SSTask task{.intWidthFlag = 1,
                  .dimension = {&p},
                  .observationCount = {&part},
                  .weights = {weights.data()},
                  .accumulatedWeights = {accumulated},
                  .observationStorage = {&storage}};
      task.mean = {mean.data()};
      task.covariance = {covariance->data()};
      task.covarianceStorage = {&lower};
      // 520 observations, then the last 10, which go on from the covariance of the first call.
      // Both runs split alike, so they differ in nothing but the number of threads.
      for (const std::int64_t first : {std::int64_t{0}, n - 10}) {
        task.observations = {x.data() + first * p};
        part = first == 0 ? n - 10 : 10;  // long data, and short
        ASSERT_EQ(basic(&task, SSEstimateCovariance, method, services, T()), 0);
      }
    }
    // Threads add in another order, so the results agree within a bound and not bit by bit. Single
    // precision with the fast method gets the widest one.
    const double bound = sizeof(T) == 8 ? 1e-10 : method == SSMethodFast ? 0.1 : 1e-4;
    for (std::size_t i = 0; i < one.size(); ++i) ASSERT_NEAR(one[i], several[i], bound) << i;
  }
}

// A single-precision sum of equal terms stops growing at 2^24 of them, and loses digits long before.
TEST(BasicStatisticsOfLongData, SinglePrecisionKeepsCounting) {
  const std::int64_t n = 2'000'000;
  Sample<float> s(2, n);
  // An even number, and its square: skewed, and correlated.
  for (std::int64_t i = 0; i < n; ++i) {
    // The fractional parts of multiples of the golden ratio spread evenly over [0, 1), so the
    // averages come near the integrals without random noise.
    const double even = std::fmod(i * 0.6180339887498949, 1);
    s.x[2 * i] = static_cast<float>(even * even);
    s.x[2 * i + 1] = static_cast<float>(even);
  }
  for (const std::uint64_t method : {SSMethodFast, SSMethodOnePass}) {
    s.accumulated[0] = 0;
    s.n = n;
    SSTask task = s.task();
    ASSERT_EQ(_gaksSSBasic(&task, moments | SSEstimateCovariance, method, withThreads<1>()), 0);
    // For u uniform on [0, 1] and x = u^2 the averages of powers are 1/3, 1/5, 1/7 and 1/9. The
    // variance is 1/5 - 1/9 = 4/45, and the third and fourth central moments happen to be both
    // 16/945. The covariance of u and u^2 is 1/4 - 1/6 = 1/12, hence the factor 12 below.
    const double expected[] = {1 / 3., 1 / 5., 1 / 7., 1 / 9., 4 / 45., 16 / 945., 16 / 945.};
    for (int k = 0; k < 7; ++k) EXPECT_NEAR(s.results[k][0] / expected[k], 1, 3e-4) << k;
    EXPECT_NEAR(s.results[7][2] * 12, 1, 3e-4);
    // As if 2^24 observations had gone before. In a float 2^24 + 1 rounds back to 2^24, so adding
    // weights of 1 one after the other would get nowhere; added up first, 1000 fits exactly.
    s.accumulated[0] = s.accumulated[1] = 0x1p24f;
    s.n = 1000;
    ASSERT_EQ(_gaksSSBasic(&task, SSEstimateCentralMoment2, method, withThreads<1>()), 0);
    EXPECT_EQ(s.accumulated[0], 0x1p24f + 1000);
  }
}

TEST(BasicStatisticsOfLongData, CovariancesKeepTheirDigits) {
  Sample<float> s(12, 50'000);
  Sample<double> wide(12, 50'000);
  std::mt19937 random;
  for (std::size_t i = 0; i < s.x.size(); ++i)
    wide.x[i] = s.x[i] = std::normal_distribution<float>()(random) + (i > 0 ? s.x[i - 1] / 2 : 0);
  SSTask task = s.task(), wideTask = wide.task();
  ASSERT_EQ(basic(&task, SSEstimateCovariance, SSMethodOnePass, withThreads<1>(), 0.f), 0);
  ASSERT_EQ(basic(&wideTask, SSEstimateCovariance, SSMethodOnePass, withThreads<1>(), 0.), 0);
  for (int i = 0; i < 12 * 12; ++i) ASSERT_NEAR(s.results[7][i], wide.results[7][i], 3e-6) << i;
}

// However far from zero they are. What weighs nothing is nothing, however huge, and the first observations say little
// if they weigh little. An infinite observation makes the mean and the averages of powers infinite, and no NaN.
TEST(BasicStatisticsOfLongData, MeansDontDrift) {
  const std::int64_t n = 100'000;
  for (const std::int64_t p : {1, 3, 21})
    for (const bool rows : {false, true})
      for (const std::uint64_t method : {SSMethodFast, SSMethodOnePass}) {
        Sample<float> s(p, n);
        s.storage = rows ? SSStorageRows : SSStorageColumns;
        // Each variable runs through 999,999 to 1,000,003: the mean is 1,000,001, the variance (4
        // + 1 + 0 + 1 + 4) / 5 = 2 and the fourth central moment (16 + 1 + 0 + 1 + 16) / 5 = 6.8.
        // Floats are 1/16 apart there, so the mean can be compared exactly.
        for (std::int64_t i = 0; i < n * p; ++i) s.x[i] = 999'999.f + static_cast<float>((rows ? i : i / p) % 5);
        if (rows) {
          s.weights.assign(n, 1);
          s.weights[60'000] = 0;
          // Eight zeros with hardly any weight come first, so a running mean starts a million away
          // from where it must end. The square of 1e30 is no finite float, so the observation
          // without weight must not be squared into a sum.
          std::fill_n(s.weights.begin(), 8, 1e-30f);
          for (std::int64_t j = 0; j < p; ++j) {
            s.x[j * n + 60'000] = 1e30f;
            std::fill_n(&s.x[j * n], 8, 0.f);
          }
        }
        SSTask task = s.task();
        // The first round is finite. At its end one observation of each variable becomes infinite,
        // and the second round goes through the data again from zero accumulated weight.
        for (const float mean : {1'000'001.f, INFINITY}) {
          s.accumulated[0] = 0;
          ASSERT_EQ(_gaksSSBasic(&task, moments | matrices, method, withThreads<2>()), 0);
          for (std::int64_t j = 0; j < p; ++j) {
            ASSERT_EQ(s.results[0][j], mean) << p << ' ' << rows << ' ' << method << ' ' << j;
            if (mean == INFINITY) {
              ASSERT_EQ(s.results[3][j], mean) << p << ' ' << rows << ' ' << method << ' ' << j;
              continue;
            }
            if (method == SSMethodFast) continue;
            ASSERT_NEAR(s.results[4][j], 2, 1e-4);
            ASSERT_NEAR(s.results[6][j], 6.8, 1e-3);
            // The first row of the covariance matrix. The variables are equal, so each element is
            // the variance.
            ASSERT_NEAR(s.results[7][j], 2, 1e-4);
          }
          for (std::int64_t j = 0; j < p; ++j) s.x[rows ? j * n + 70'000 : 70'000 * p + j] = INFINITY;
        }
      }
}

TEST(BasicStatisticsOfLongData, TakeWeightsThatAreTinyOrCancelOut) {
  Sample<double> s(2, 5000);
  std::iota(s.x.begin(), s.x.end(), 0.);
  for (const bool tiny : {false, true}) {
    s.weights.clear();
    // Among the first 4096 weights 1 and -1 take turns, so their running sum is 0 after each pair
    // and a mean so far doesn't exist; 904 remain at the end. The square of a tiny weight, 1e-400,
    // is 0 in double precision, and the averages must not depend on it.
    for (int i = 0; i < s.n; ++i) s.weights.push_back(tiny ? 1e-200 : i < 4096 && i % 2 != 0 ? -1 : 1);
    const auto expected = reference(s);
    SSTask task = s.task();
    for (const std::uint64_t method : {SSMethodFast, SSMethodOnePass}) {
      s.accumulated[0] = 0;
      ASSERT_EQ(_gakdSSBasic(&task, moments, method, withThreads<1>()), 0);
      for (int k = 0; k < 4; ++k) EXPECT_NEAR(s.results[k][1] / expected[k][1], 1, 1e-12) << k << ' ' << tiny;
    }
  }
}

// Each estimate alone, of data a million deviations from zero that come in several calls, the first with but one that
// has a weight. Registered arrays that nobody asked for say nothing. Two passes are given the means so far.
TEST(BasicStatisticsGoneOnWith, KeepSumsThatNobodyAskedFor) {
  const std::int64_t p = 2, n = 600;
  Sample<double> whole(p, n);
  std::mt19937 random(5);
  // Near a million a fourth power is about 1e24, where doubles are some 1e8 apart. Central moments
  // of about 1 can't be had from sums of such powers, so the calls must carry on central sums.
  for (double& x : whole.x) x = 1e6 + std::gamma_distribution<double>(1, 1)(random);
  whole.weights.assign(n, 1);
  // This leaves one weight in the first call, of observations 0 to 2. The variance has no value
  // there, yet the later calls have to end with the right one.
  whole.weights[0] = whole.weights[2] = 0;
  const auto expected = reference(whole);
  const std::pair<std::uint64_t, int> estimates[] = {{SSEstimateCentralMoment2, 4}, {SSEstimateCentralMoment3, 5},
                                                     {SSEstimateCentralMoment4, 6}, {SSEstimateCovariance, 7},
                                                     {SSEstimateKurtosis, 9},       {SSEstimateSkewness, 10},
                                                     {SSEstimateCentralSum3, 17},   {SSEstimateCentralSum4, 18}};
  for (const std::uint64_t method : {SSMethodOnePass, SSMethodTwoPass})
    for (const auto& [estimate, result] : estimates) {
      Sample<double> s(p, 0);
      // An array that wasn't asked for is NaN, so a call that went on from it would spoil the
      // result.
      for (auto& array : s.results) array.assign(p * p, NAN);
      SSTask task = s.task();
      for (const auto& [first, end] : {std::pair{0, 3}, {3, 7}, {7, 300}, {300, 600}}) {
        if (method == SSMethodTwoPass) {
          // Shortens the sample to what the calls have seen by then, so that reference gives the
          // means so far. The last part ends at 600, which restores the full length for the next
          // round.
          whole.n = end;
          std::ranges::copy(reference(whole)[0], s.results[0].begin());
        }
        task.observations = {whole.x.data() + first * p};
        task.weights = {whole.weights.data() + first};
        s.n = end - first;
        ASSERT_EQ(_gakdSSBasic(&task, estimate, method, withThreads<1>()), 0);
      }
      for (int j = 0; j < p; ++j)
        EXPECT_NEAR(s.results[result][j] / expected[result][j], 1, 1e-8) << result << ", method " << method;
      ozt_serv_deallocate(task.basicWorkBuffer);
    }
}

// Nothing is known of data with such a weight, and nothing of a variable with such an observation, also from then on.
TYPED_TEST(BasicStatistics, KeepNaNsInMind) {
  using T = TypeParam;
  for (const std::uint64_t method : {SSMethodFast, SSMethodOnePass, SSMethodTwoPass})
    for (const auto& [estimate, result] : {std::pair{SSEstimateCentralSum4, 18}, {SSEstimateCovariance, 7}})
      for (const bool inWeight : {false, true}) {
        Sample<T> s = this->sample(1, 3, false);
        s.weights = {1, 1, 1};
        // Refers into the sample itself, where the task points too, so that setting it changes
        // what the next call reads.
        T& spoiled = (inWeight ? s.weights : s.x)[1];
        spoiled = NAN;
        SSTask task = s.task();
        if (method == SSMethodTwoPass) s.results[0][0] = 2;
        // The NaN is there for the first call only; the step of the loop replaces it by 1. The two
        // later calls see ordinary data, and their result must be NaN all the same.
        for (int call = 0; call < 3; ++call, spoiled = 1) {
          ASSERT_EQ(basic(&task, estimate, method, withThreads<1>(), T()), 0) << method << ' ' << call;
          EXPECT_TRUE(std::isnan(s.results[result][0])) << method << ' ' << estimate << ' ' << inWeight << ' ' << call;
        }
        ozt_serv_deallocate(task.basicWorkBuffer);
      }
}

// The arrays decide what a call goes on from: here they get the estimates of other data, of the same mean and variance,
// since the task's last call.
TEST(BasicStatisticsGoneOnWith, BelieveTheArrays) {
  Sample<double> s(1, 4), other(1, 4), both(1, 8);
  // Both have mean 1 and squared deviations that add up to 12, but cubes that add up to 24 and
  // -24. Going on with the wrong third sum would therefore change the fourth moment of all eight.
  s.x = {0, 0, 0, 4};
  other.x = {2, 2, 2, -2};
  both.x = {2, 2, 2, -2, 0, 0, 0, 4};
  SSTask task = s.task(), otherTask = other.task();
  for (const std::uint64_t estimate : {SSEstimateCentralMoment4, SSEstimateCentralSum4}) {
    s.accumulated[0] = other.accumulated[0] = 0;
    ASSERT_EQ(_gakdSSBasic(&task, estimate, SSMethodOnePass, withThreads<1>()), 0);
    ASSERT_EQ(_gakdSSBasic(&otherTask, moments | sums, SSMethodOnePass, withThreads<1>()), 0);
    std::ranges::copy(other.results, s.results);
    // The fourth central sums are equal, 1 + 1 + 1 + 81 = 84, so without this the array would look
    // just as the task's own last call left it.
    s.results[18][0] += 1;
    // Averages of powers give the lower sums; without them there is nothing to go on from.
    const int status = _gakdSSBasic(&task, estimate, SSMethodOnePass, withThreads<1>());
    EXPECT_EQ(status, estimate == SSEstimateCentralSum4 ? SSStatusNoCentralSum2 : 0);
    if (status == 0) {
      EXPECT_NEAR(s.results[6][0], reference(both)[6][0], 1e-12);
    }
  }
  ozt_serv_deallocate(task.basicWorkBuffer);
  ozt_serv_deallocate(otherTask.basicWorkBuffer);
}

TEST(BasicStatisticsCall, IsRefusedWithTheFirstFault) {
  Sample<double> s(2, 10);
  const std::int64_t zero = 0, odd = 0x40000;
  const struct {
    int status;
    std::uint64_t estimates, method;
    // Breaks one thing in a good task. The two numbers are handed in because a function pointer
    // can't capture them, and by reference because the task keeps their addresses until the call.
    void (*spoil)(SSTask&, const std::int64_t&, const std::int64_t&);
  } cases[] = {
      {-4029, 1, 3, [](SSTask&, auto&, auto&) {}},
      {-4029, 1, 0, [](SSTask&, auto&, auto&) {}},
      {-4029, SSEstimateSum, 0x200, [](SSTask&, auto&, auto&) {}},
      {-4006, SSEstimateCentralMoment2, 2, [](SSTask& t, auto&, auto&) { t.mean = t.centralMoment2 = {}; }},
      {-4006, SSEstimateSum, 0x100, [](SSTask& t, auto&, auto&) { t.mean = {}; }},
      {-4018, SSEstimateCovariance | SSEstimateCorrelation, 1,
       [](SSTask& t, auto&, auto&) { t.covariance = t.correlation = {}; }},
      {-4081, SSEstimateCovariance, 0x400, [](SSTask& t, auto&, auto&) { t.crossProduct = {}; }},
      {-4078, SSEstimateVariation, 0x400, [](SSTask& t, auto&, auto&) { t.centralSum2 = {}; }},
      {-4002, 1, 1, [](SSTask& t, auto& zero, auto&) { t.observationCount = {&zero}; }},
      {-4032, 1, 1, [](SSTask& t, auto&, auto&) { t.observations = {}; }},
      {-4044, 1, 1, [](SSTask& t, auto&, auto&) { t.observationStorage = {}; }},
      {-4003, 1, 1, [](SSTask& t, auto&, auto& odd) { t.observationStorage = {&odd}; }},
      {-4044, SSEstimateCovariance, 1, [](SSTask& t, auto&, auto&) { t.covarianceStorage = {}; }},
      {-4001, 1, 1, [](SSTask& t, auto& zero, auto&) { t.dimension = {&zero}; }},
      {-4001, 1, 1, [](SSTask& t, auto&, auto&) { t.dimension = {}; }},
      {-4020, 1, 0x200, [](SSTask& t, auto&, auto&) { t.accumulatedWeights = {}, t.weights = t.observations; }},
  };
  for (const auto& c : cases) {
    // A new task for each case, so the faults don't add up.
    SSTask task = s.task();
    c.spoil(task, zero, odd);
    EXPECT_EQ(_gakdSSBasic(&task, c.estimates, c.method, withThreads<1>()), c.status) << &c - cases;
    // The arrays hold doubles, but the single-precision call must refuse the task before it reads
    // one, and with the same status.
    EXPECT_EQ(_gaksSSBasic(&task, c.estimates, c.method, withThreads<1>()), c.status) << &c - cases;
  }
}

TEST(BasicStatisticsCall, LeavesTheTaskWholeWhereMemoryEnds) {
  for (const std::uint64_t method : {SSMethodFast, SSMethodOnePass, SSMethodTwoPass}) {
    Sample<double> s(3, 4000);
    std::iota(s.x.begin(), s.x.end(), 0.);
    s.results[0] = {6000, 6001, 6002};
    SSTask task = s.task();
    // One good call first, so that there are results to lose and a work buffer to go on with.
    ASSERT_EQ(_gakdSSBasic(&task, SSEstimateCovariance, method, withThreads<1>()), 0);
    const std::vector<double> covariance = s.results[7];
    const int live = Allocations::live, nulls = Allocations::nulls;
    int failing = 0;
    // Lets the first allocation fail, then the second and so on, until a call gets through because
    // it makes fewer than that. Each failure must leave the covariance and the accumulated weight
    // as they were, so that the next try goes on from the same 4000 observations.
    for (int status = SSStatusNoMemory; status != 0; ++failing) {
      Allocations::failing = failing;
      status = _gakdSSBasic(&task, SSEstimateCovariance, method, withThreads<3>());
      // The call that gets through doesn't use up the countdown, which would then hit a later
      // allocation.
      Allocations::failing = -1;
      EXPECT_EQ(Allocations::live, live);
      if (status == 0) break;
      ASSERT_EQ(status, SSStatusNoMemory);
      EXPECT_EQ(s.results[7], covariance);
      EXPECT_EQ(s.accumulated[0], 4000);
    }
    // At least two different allocations must have failed, or the loop showed little.
    EXPECT_GT(failing, 1);
    EXPECT_EQ(Allocations::nulls, nulls);
    ozt_serv_deallocate(task.basicWorkBuffer);
  }
}

// The means that a two-pass call leaves behind are of its own dimension and precision.
TEST(BasicStatisticsCall, TakesATaskThatHasGrown) {
  const std::int32_t n = 30, storage = SSStorageRows, full = SSMatrixFull;
  std::vector<double> x(40 * n), mean(40), matrix(40 * 40);
  std::iota(x.begin(), x.end(), 0.);
  SSTask* task = nullptr;
  // The task gets the address of p, so the loop below makes it grow from 2 variables to 40 without
  // an edit.
  std::int32_t p = 2;
  double accumulated[2] = {};
  ASSERT_EQ(__gakdSSNewTask(&task, &p, &n, &storage, x.data(), nullptr, nullptr, 0), 0);
  __gakdSSEditCovCor(task, mean.data(), matrix.data(), &full, nullptr, nullptr);
  __gakdSSEditTask(task, SSParamAccumulatedWeights, accumulated);
  for (p = 2; p <= 40; p += 38) {
    // Row j holds j * n to j * n + n - 1, so its mean is j * n + 14.5. Two passes need it
    // beforehand.
    for (int j = 0; j < p; ++j) mean[j] = j * n + (n - 1) / 2.;
    // Begins again with the new dimension, while the task still has what the call for 2 variables
    // left in it.
    accumulated[0] = 0;
    ASSERT_EQ(_gakdSSBasic(task, SSEstimateCovariance, SSMethodTwoPass, ozt_serv_threading_services()), 0);
    // The rows differ by constants, so all covariances are the variance of 0 to 29, which is 30 *
    // 31 / 12 = 77.5.
    for (int i = 0; i < p * p; ++i) ASSERT_NEAR(matrix[i], n * (n + 1) / 12., 1e-7);
  }
  __gakSSDeleteTask(&task);
}
}  // namespace

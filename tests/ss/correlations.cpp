// Partial covariances and repaired correlation matrices.
#include <gtest/gtest.h>

#include <cmath>
#include <limits>

#include "tests/ss/support/sample.hpp"

namespace {

// Picks the double or the float entry point by T, so that one typed test body serves both.
template <class T>
const auto partial = of<T>(_gakdSSPartialCovariance, _gaksSSPartialCovariance);
template <class T>
const auto parametrize = of<T>(_gakdSSCorParametrization, _gaksSSCorParametrization);

/// Longley's data (1967): employment, and six variables that nearly depend on each other.
constexpr double longley[16][7] = {
    {60323, 83.0, 234289, 2356, 1590, 107608, 1947},  {61122, 88.5, 259426, 2325, 1456, 108632, 1948},
    {60171, 88.2, 258054, 3682, 1616, 109773, 1949},  {61187, 89.5, 284599, 3351, 1650, 110929, 1950},
    {63221, 96.2, 328975, 2099, 3099, 112075, 1951},  {63639, 98.1, 346999, 1932, 3594, 113270, 1952},
    {64989, 99.0, 365385, 1870, 3547, 115094, 1953},  {63761, 100.0, 363112, 3578, 3350, 116219, 1954},
    {66019, 101.2, 397469, 2904, 3048, 117388, 1955}, {67857, 104.6, 419180, 2822, 2857, 118734, 1956},
    {68169, 108.4, 442769, 2936, 2798, 120445, 1957}, {66513, 110.8, 444546, 4681, 2637, 121950, 1958},
    {68655, 112.6, 482704, 3813, 2552, 123366, 1959}, {69564, 114.2, 502601, 3931, 2514, 125368, 1960},
    {69331, 115.7, 518173, 4806, 2572, 127852, 1961}, {70551, 116.9, 554894, 4007, 2827, 130081, 1962}};
/// The coefficients of a linear model of employment, as NIST certifies them.
constexpr double coefficients[] = {15.0618722713733,  -0.358191792925910e-1, -2.02022980381683,
                                   -1.03322686717359, -0.511041056535807e-1, 1829.15146461355};

// The slope of employment on variable j in the linear model equals their partial covariance, with
// the other five variables held fixed, divided by the partial variance of j. The divisor of the
// covariance estimate cancels in that ratio, so the certified coefficients can be compared
// directly.
TEST(PartialCovariance, GivesTheCertifiedCoefficients) {
  Sample<double> s(7, 16);
  for (int i = 0; i < 16; ++i)
    for (int j = 0; j < 7; ++j) s.x[i * 7 + j] = longley[i][j];
  for (const std::int64_t storage : {SSMatrixFull, SSMatrixLowerPacked, SSMatrixUpperPacked})
    for (const bool fromCorrelation : {false, true}) {
      s.matrixStorage = storage;
      SSTask task = s.task();
      task.accumulatedWeights = {nullptr};
      ASSERT_EQ(basic(&task, SSEstimateCovariance | SSEstimateCorrelation, SSMethodOnePass, withThreads<1>(), double()),
                0);
      // Cleared only after basic has filled both matrices, which leaves the correlations as the
      // sole source. They must carry the variances on their diagonal, or the slopes would come out
      // without their units.
      if (fromCorrelation) task.covariance = {nullptr};
      for (int j = 1; j < 7; ++j) {
        // 1 keeps a variable and -1 holds it fixed. Employment, variable 0, is kept throughout;
        // for j = 2 the indices are 1, -1, 1, -1, -1, -1, -1.
        std::int64_t indices[7] = {1, -1, -1, -1, -1, -1, -1};
        indices[j] = 1;
        double covariance[4], correlation[4];
        const std::int64_t full = SSMatrixFull;
        task.partialCovIndices = {indices};
        task.partialCovariance = {covariance};
        task.partialCorrelation = {correlation};
        task.partialCovarianceStorage = task.partialCorrelationStorage = {&full};
        ASSERT_EQ(_gakdSSPartialCovariance(&task, SSEstimatePartialCovariance | SSEstimatePartialCorrelation,
                                           SSMethodFast, nullptr),
                  0);
        // The kept variables stay in their order, so element 3 is the partial variance of j and
        // element 1 its partial covariance with employment. The tolerance is wide because nearly
        // dependent variables cost digits.
        EXPECT_NEAR(covariance[1] / covariance[3] / coefficients[j - 1], 1, 1e-8) << j;
        EXPECT_EQ(covariance[1], covariance[2]);
        // The partial correlation matrix, too, has variances rather than ones on its diagonal.
        EXPECT_EQ(correlation[3], covariance[3]);
        EXPECT_NEAR(correlation[1], covariance[1] / std::sqrt(covariance[0] * covariance[3]), 1e-15);
      }
    }
}

template <class T>
class Correlations : public testing::Test {};
using Types = testing::Types<double, float>;
TYPED_TEST_SUITE(Correlations, Types);

TYPED_TEST(Correlations, RemainWhereVariablesAreHeldFixed) {
  using T = TypeParam;
  // Variables 0 and 3 are kept, 1 is held fixed. The lower triangle of the whole matrix is nobody's business, and the
  // products of variances in such units vanish.
  const T v = sizeof(T) == 8 ? T(1e-200) : T(1e-25), no = std::numeric_limits<T>::quiet_NaN();
  const std::int64_t p = 4, full = SSMatrixFull, packed = SSMatrixLowerPacked, indices[] = {1, -1, 2, 1};
  // Every element of variable 2 is NaN as well. Its index, 2, neither keeps it nor holds it fixed,
  // so reading any of its covariances would spoil the results.
  T matrix[] = {4 * v, 2 * v, no, 1 * v, no, 2 * v, no, 3 * v, no, no, no, no, no, no, no, 9 * v};
  T covariance[3], correlation[4];
  SSTask task{.intWidthFlag = 1, .dimension = {&p}};
  task.covariance = {matrix};
  task.covarianceStorage = task.partialCorrelationStorage = {&full};
  task.partialCovIndices = {indices};
  task.partialCovariance = {covariance};
  task.partialCovarianceStorage = {&packed};
  task.partialCorrelation = {correlation};
  const auto run = [&](std::uint64_t estimates) { return partial<T>(&task, estimates, SSMethodFast, nullptr); };
  ASSERT_EQ(run(SSEstimatePartialCovariance | SSEstimatePartialCorrelation), 0);
  // In units of v, each is the covariance less the product of the two covariances with variable 1
  // over its variance 2: 4 - 2 * 2 / 2 = 2, 1 - 2 * 3 / 2 = -2 and 9 - 3 * 3 / 2 = 4.5. The
  // correlation is then -2 / sqrt(2 * 4.5) = -2/3.
  const double expected[] = {4 - 2, 1 - 3, 9 - 4.5};
  for (int k = 0; k < 3; ++k) EXPECT_NEAR(covariance[k] / v, expected[k], 1e-5);
  EXPECT_NEAR(correlation[1], -2 / 3., 1e-6);
  EXPECT_EQ(run(0), 0);

  for (const T variance : {T(0), no}) {
    // Element 5 is the variance of the variable held fixed, which must be positive to be divided
    // out. It remains NaN below, so the statuses expected there must be found before any
    // factoring.
    matrix[5] = variance;
    EXPECT_EQ(run(SSEstimatePartialCovariance), SSStatusPartialRootFailed);
  }
  // Two variables are kept but none is held fixed. These indices also stay in place for the last
  // call, where the missing covariance has to be reported ahead of them.
  const std::int64_t nobody[] = {1, 0, 0, 1};
  task.partialCovIndices = {nobody};
  EXPECT_EQ(run(SSEstimatePartialCovariance), SSStatusBadPartialCovIndices);
  task.covariance = {nullptr};
  EXPECT_EQ(run(SSEstimatePartialCovariance), SSStatusNoCovariance);
}

// Runs the repair over each pair of storages, in place and into separate room, for a matrix that
// needs it and one that doesn't. Inputs that can't be repaired follow.
TYPED_TEST(Correlations, AreRepaired) {
  using T = TypeParam;
  const std::int64_t p = 3, full = 0, upper = 2, three = 3;
  const auto repair = [&](std::vector<T>& from, const std::int64_t& storage, T* to, const std::int64_t& toStorage) {
    SSTask task{.intWidthFlag = 1, .dimension = {&p}};
    task.correlation = {from.data()};
    task.correlationStorage = {&storage};
    task.parametrizedCorrelation = {to};
    task.parametrizedCorrelationStorage = {&toStorage};
    return parametrize<T>(&task, 0, SSMethodSpectral, nullptr);
  };
  // Correlations of -0.9 between three variables can't be: the eigenvalues are -0.8, 1.9 and 1.9. The matrix next to
  // that has -1/2. What isn't read is `none`.
  const T none = -77;
  for (const bool isFine : {false, true})
    for (const std::int64_t from : {0, 1, 2})
      for (const std::int64_t to : {0, 1, 2})
        for (const bool inPlace : {false, true}) {
          const T c = isFine ? T(0.25) : T(-0.9);
          // Full and lower packed input hold only the elements below the diagonal, so the diagonal
          // must be taken as ones there. Upper packed input brings its own.
          std::vector<T> matrix = from == 0   ? std::vector<T>{none, none, none, c, none, none, c, c, none}
                                  : from == 1 ? std::vector<T>{none, c, none, c, c, none}
                                              : std::vector<T>{1, c, c, 1, c, 1};
          std::vector<T> room(9, none), before = matrix;
          T* const result = inPlace ? matrix.data() : room.data();
          const int status = repair(matrix, from, result, to);
          // A packed matrix of three variables has 6 elements and a full one 9, so the result
          // can't take the place of its source.
          if (inPlace && from != 0 && to == 0) {
            EXPECT_EQ(status, SSStatusBadStorage);
            continue;
          }
          ASSERT_EQ(status, isFine ? SSStatusCorrelationIsFine : 0);
          // A fine matrix is still copied into another place or storage, with ones on the
          // diagonal. Here there's nothing to convert and the input stays as it was, including a
          // diagonal of `none` that the checks below would reject.
          if (isFine && inPlace && from == to) {
            EXPECT_EQ(matrix, before);
            continue;
          }
          for (int i = 0; i < 3; ++i)
            for (int j = 0; j < 3; ++j) {
              const T found = ss::SymmetricMatrix<T>{result, p, to}.get(i, j);
              // The -0.5 follows from replacing the eigenvalue -0.8 by 0: that leaves 1.9 * 2 / 3
              // = 1.267 on the diagonal and -1.9 / 3 = -0.633 beside it, and scaling the diagonal
              // back to 1 gives -1/2.
              if (i == j)
                EXPECT_EQ(found, 1);
              else
                EXPECT_NEAR(found, isFine ? 0.25 : -0.5, 2e-6) << from << ' ' << to;
            }
        }
  std::vector<T> nothing(6), room(9, none);
  // All eigenvalues are zero, so no positive part is left to scale to a unit diagonal. This takes
  // upper packed storage, as the diagonal isn't read from the other two.
  EXPECT_EQ(repair(nothing, upper, room.data(), full), SSStatusCorrelationNotRepairable);
  EXPECT_EQ(repair(nothing, three, room.data(), full), SSStatusBadStorage);
  for (const T x : {T(NAN), T(INFINITY)}) {
    std::vector<T> broken = {1, x, 0, 1, 0, 1};
    EXPECT_EQ(repair(broken, upper, room.data(), full), SSStatusCorrelationEigenvaluesFailed);
  }
  // None of the failed calls above may have written to the start of the result.
  EXPECT_EQ(room[0], none);
}

}  // namespace

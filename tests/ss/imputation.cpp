// Imputations against the same chain of draws in plain steps, one observation at a time.
#include <gmock/gmock.h>
#include <gsl/gsl_fit.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <functional>
#include <numeric>
#include <random>
#include <vector>

#include "tests/ss/support/sample.hpp"
#include "vs/rng/distributions.hpp"

namespace {

// Takes the double function for double and the float one for any other T. The conditional needs
// both to have the same signature.
template <class T>
int impute(SSTask* task, std::uint32_t method = SSMethodMultipleImputation) {
  return (std::is_same_v<T, double> ? _gakdSSMissingValues : _gaksSSMissingValues)(task, 0, method, nullptr);
}
// A missing value is a NaN with its sign bit set. The sign is what tells it from an ordinary NaN,
// which counts as a value.
template <class T>
const T missing = std::copysign(std::numeric_limits<T>::quiet_NaN(), T(-1));

template <class T>
bool isMissing(T x) {
  // NaN is unequal even to itself, so the mark can't be found with ==.
  return std::isnan(x) && std::signbit(x);
}

/// A data set by columns, and a task for its missing values.
template <class T, class Integer = std::int64_t>
struct Incomplete {
  // The task points at these members and into these vectors. The object therefore has to outlive
  // the task, and after task() the vectors may be changed in place but not resized. A value
  // changed later, such as p or a count, is still seen by the call.
  Integer p, n, storage = SSStorageColumns;
  // The five parameters are the most iterations for the starting estimate, the draws per
  // imputation, the threshold that ends the first iterations early, the number of imputations and
  // the number of missing values.
  std::vector<T> x, parameters, start, prior, simulated, estimates;
  Integer parameterCount = 5, priorCount = 0, simulatedCount = 0, estimatesCount = 0;

  // n is declared before x and so initialised first, while data still has its size; only then is
  // data moved away.
  Incomplete(Integer p, std::vector<T> data) : p(p), n(data.size() / p), x(std::move(data)) {
    parameters = {50, 1, T(0.001), 1, T(std::ranges::count_if(x, isMissing<T>))};
  }
  /// Room for all results.
  SSTask task() {
    // One value for each missing one, in each imputation. The -77 shows later whether a call has
    // written anything.
    simulated.assign(parameters[3] * parameters[4], -77);
    // Each draw of each imputation leaves p means and p (p + 1) / 2 covariances, together p (p +
    // 3) / 2 numbers: 9 for p = 3.
    estimates.assign(parameters[3] * parameters[1] * p * (p + 3) / 2, -77);
    priorCount = prior.size();
    simulatedCount = simulated.size();
    estimatesCount = estimates.size();
    // The flag tells whether the integers behind the pointers have 64 bits or 32, so it has to
    // follow Integer.
    SSTask task{.intWidthFlag = sizeof(Integer) == 8,
                .dimension = {&p},
                .observationCount = {&n},
                .observations = {x.data()},
                .observationStorage = {&storage}};
    task.missingValuesParamCount = {&parameterCount};
    task.missingValuesParams = {parameters.data()};
    // Without a start or a prior the pointer is null, whatever data() of an empty vector would
    // give.
    task.imputationStart = {start.empty() ? nullptr : start.data()};
    task.imputationPriorCount = {&priorCount};
    task.imputationPrior = {prior.empty() ? nullptr : prior.data()};
    task.simulatedValuesCount = {&simulatedCount};
    task.simulatedValues = {simulated.data()};
    task.imputationEstimatesCount = {&estimatesCount};
    task.imputationEstimates = {estimates.data()};
    return task;
  }
};

/// Correlated variables with means 0, 1, 2 ..., the part `rate` of which is missing.
template <class T>
std::vector<T> correlated(std::int64_t p, std::int64_t n, double rate, double shift = 0) {
  // The seed is fixed, and every value takes its draws whether it ends up missing or not. Calls
  // with the same p, n and rate thus give the same data but for the shift, with the same gaps.
  std::mt19937 random(3);
  std::normal_distribution<double> normal;
  std::vector<T> x;
  for (std::int64_t i = 0; i < n; ++i) {
    const double common = normal(random);
    for (std::int64_t j = 0; j < p; ++j) {
      // The shared term gives each pair of variables the covariance 1, and each variable the
      // variance 2.
      const T value = static_cast<T>(common + normal(random) + j + shift);
      x.push_back(std::uniform_real_distribution<double>()(random) < rate ? missing<T> : value);
    }
  }
  return x;
}

/// The stream that every imputation draws from.
template <class T>
class Gaussians {
 public:
  // The generator and the seeds have to be those of the imputation, or none of the draws would
  // match.
  Gaussians() {
    const std::uint32_t seeds[] = {0x85a308d3, 0x243f6a8};
    __gakNewStreamEx(&stream, rng::id::MCG59, 2, seeds);
  }
  // The object owns its stream, and a copy would delete it a second time.
  Gaussians(const Gaussians&) = delete;
  ~Gaussians() { __gakDeleteStream(&stream); }
  // Each call goes on where the last one stopped, so both the order of the calls and their lengths
  // decide which numbers come out. They are drawn as T and widened afterwards, to have the
  // rounding of the tested function.
  std::vector<double> draw(int n) {
    std::vector<T> z(n);
    if constexpr (std::is_same_v<T, double>)
      _gakdRngGaussian(GaussianInverse, stream, n, z.data(), 0, 1);
    else
      _gaksRngGaussian(GaussianInverse, stream, n, z.data(), 0, 1);
    return {z.begin(), z.end()};
  }

 private:
  Stream* stream;
};

using Vector = std::vector<double>;
using Matrix = std::vector<Vector>;

// Returns the lower triangle L with L L' = a, and zeros above it. It works row by row on its own
// copy, so that the entries on the right of the subtraction are already final. {{4, 2}, {2, 5}}
// gives {{2, 0}, {1, 2}}. A negative pivot yields NaN, not an error.
Matrix choleskyFactor(Matrix a) {
  for (std::size_t i = 0; i < a.size(); ++i)
    for (std::size_t j = 0; j < a.size(); ++j) {
      for (std::size_t k = 0; k < std::min(i, j); ++k) a[i][j] -= a[i][k] * a[j][k];
      a[i][j] = j > i ? 0 : j == i ? std::sqrt(a[i][i]) : a[i][j] / a[j][j];
    }
  return a;
}
/// Divides a vector by a lower triangle.
Vector divide(Vector b, const Matrix& l) {
  // Forward substitution: entry i needs the solved entries before it, which have already replaced
  // those of b. {2, 5} by {{2, 0}, {1, 2}} gives {1, (5 - 1) / 2} = {1, 2}.
  for (std::size_t i = 0; i < b.size(); ++i) {
    for (std::size_t k = 0; k < i; ++k) b[i] -= l[i][k] * b[k];
    b[i] /= l[i][i];
  }
  return b;
}
// The length of a decides, so b must be at least as long. The start value 0.0 keeps the sum in
// double.
double dot(const Vector& a, const Vector& b) { return std::inner_product(a.begin(), a.end(), b.begin(), 0.0); }

// The chain in double precision. First maximise() is repeated to find a starting distribution,
// then draw() goes on from it. Both read mean and covariance and replace them, so each step
// depends on all the earlier ones.
template <class T>
struct Reference {
  int p, n;
  std::vector<T> x;
  // simulated holds the last draw only, while estimates grows with every draw.
  Vector mean, priorMean, simulated, estimates;
  Matrix covariance, scale;
  // Together with priorMean, scale and freedom this describes the prior. Each draw adds the n
  // completed observations to it, and the next draw starts from the result.
  double weight = 0;
  int freedom;
  Gaussians<T> gaussians;

  /// Calls visit(observation, missing variables, their means, their covariance) in the order of the patterns.
  template <class Visit>
  void overPatterns(Visit visit) {
    // Patterns are numbered as they first appear, and their members stay in ascending order. Since
    // draw() takes random numbers at each visit, any other order would give other values.
    std::vector<std::vector<bool>> patterns;
    std::vector<std::vector<int>> members;
    for (int i = 0; i < n; ++i) {
      std::vector<bool> pattern(p);
      for (int j = 0; j < p; ++j) pattern[j] = isMissing(x[i * p + j]);
      // A pattern not yet known is found at the end, so k is then the index it gets when it is
      // added.
      const std::size_t k = std::ranges::find(patterns, pattern) - patterns.begin();
      if (k == patterns.size()) patterns.push_back(pattern), members.emplace_back();
      members[k].push_back(i);
    }
    for (std::size_t k = 0; k < patterns.size(); ++k) {
      std::vector<int> there, absent;
      for (int j = 0; j < p; ++j) (patterns[k][j] ? absent : there).push_back(j);
      Matrix known, rest;
      for (int j : there) {
        known.emplace_back();
        for (int l : there) known.back().push_back(covariance[j][l]);
      }
      // With L the root of the covariance of the present variables, each share is L^-1 times their
      // covariances with one absent variable. Products of shares then stand for the product with
      // the inverse matrix, which is never formed. If no variable is present, the shares are empty
      // and mean and covariance stay as they are.
      known = choleskyFactor(known);
      Matrix shares;
      for (int j : absent) {
        Vector with;
        for (int l : there) with.push_back(covariance[j][l]);
        shares.push_back(divide(with, known));
      }
      // What the present variables leave unexplained. With variances 2 and covariance 1, one
      // present and one absent variable give 2 - 1/2 = 1.5.
      for (std::size_t a = 0; a < absent.size(); ++a) {
        rest.emplace_back();
        for (std::size_t b = 0; b < absent.size(); ++b)
          rest.back().push_back(covariance[absent[a]][absent[b]] - dot(shares[a], shares[b]));
      }
      for (int i : members[k]) {
        Vector deviations, means;
        for (int j : there) deviations.push_back(x[i * p + j] - mean[j]);
        // The deviations are divided by the same root, so that their product with a share is the
        // regression on the present variables. In the example above, a deviation of 2 moves the
        // expected value by 1.
        deviations = divide(deviations, known);
        for (std::size_t a = 0; a < absent.size(); ++a) means.push_back(mean[absent[a]] + dot(shares[a], deviations));
        visit(i, absent, means, rest);
      }
    }
  }

  /// The distribution of completed observations, and of what their products have beyond.
  void fit(const std::vector<double>& completed, const Matrix& beyond) {
    // The means have to be finished before the covariances, which are taken about them. Dividing
    // by n, not by n - 1, gives the most likely estimate.
    for (int j = 0; j < p; ++j) {
      mean[j] = 0;
      for (int i = 0; i < n; ++i) mean[j] += completed[i * p + j] / n;
    }
    for (int j = 0; j < p; ++j)
      for (int l = 0; l < p; ++l) {
        covariance[j][l] = beyond[j][l] / n;
        for (int i = 0; i < n; ++i)
          covariance[j][l] += (completed[i * p + j] - mean[j]) * (completed[i * p + l] - mean[l]) / n;
      }
  }

  void maximise() {
    Vector completed(x.begin(), x.end());
    Matrix beyond(p, Vector(p));
    // One step of expectation and maximisation. Every gap gets its expected value, and beyond
    // collects the conditional covariances; without them the filled-in values would make the
    // variances too small. The new fit waits until all patterns are done, as overPatterns() still
    // reads the old one.
    overPatterns([&](int i, const std::vector<int>& absent, const Vector& means, const Matrix& rest) {
      for (std::size_t a = 0; a < absent.size(); ++a) {
        completed[i * p + absent[a]] = means[a];
        for (std::size_t b = 0; b < absent.size(); ++b) beyond[absent[a]][absent[b]] += rest[a][b];
      }
    });
    fit(completed, beyond);
  }

  void draw() {
    Vector completed(x.begin(), x.end());
    overPatterns([&](int i, const std::vector<int>& absent, const Vector& means, const Matrix& rest) {
      // One number for each absent variable, taken per observation. The root of the conditional
      // covariance gives them their spread and correlation.
      const Vector z = gaussians.draw(absent.size());
      const Matrix root = choleskyFactor(rest);
      for (std::size_t a = 0; a < absent.size(); ++a) completed[i * p + absent[a]] = means[a] + dot(root[a], z);
    });
    // Emptied first, so that only the last draw before an imputation is kept. The values are in
    // the order of the observations, not of the patterns.
    simulated.clear();
    for (int i = 0; i < n * p; ++i)
      if (isMissing(x[i])) simulated.push_back(completed[i]);
    fit(completed, Matrix(p, Vector(p)));

    // The scatter about the mean of the data, and what the distance of that mean from the prior
    // one adds. This needs the old priorMean and weight, so it comes before their update. With n =
    // 200 and weight 7 the factor is 1400 / 207, about 6.76; with weight 0 the term vanishes.
    for (int j = 0; j < p; ++j)
      for (int l = 0; l < p; ++l)
        scale[j][l] +=
            n * covariance[j][l] + n * weight / (n + weight) * (mean[j] - priorMean[j]) * (mean[l] - priorMean[l]);
    // Still the old weight. If that is 0, the mean of the data simply takes the place of the prior
    // one.
    for (int j = 0; j < p; ++j) priorMean[j] = (n * mean[j] + weight * priorMean[j]) / (n + weight);
    weight += n;
    freedom += n;
    // A random triangle whose product with its transpose has a Wishart distribution. On the
    // diagonal stand roots of chi-squared values with freedom - j degrees, each made of that many
    // squared normal ones. The whole diagonal is drawn before the entries below it, and that order
    // belongs to the sequence to be matched.
    Matrix triangle(p, Vector(p)), factor;  // the lower one
    for (int j = 0; j < p; ++j) {
      const Vector z = gaussians.draw(freedom - j);
      triangle[j][j] = std::sqrt(dot(z, z));
    }
    for (int j = 1; j < p; ++j) std::ranges::copy(gaussians.draw(j), triangle[j].begin());
    for (const Vector& row : choleskyFactor(scale)) factor.push_back(row);
    // factor / triangle', row by row: r U = l, that is, U' r' = l'.
    for (Vector& row : factor) row = divide(row, triangle);
    // The mean varies with the drawn covariance over the weight, so its numbers come after those
    // of the triangle. factor times its transpose is that covariance.
    const Vector z = gaussians.draw(p);
    for (int j = 0; j < p; ++j) {
      mean[j] = priorMean[j] + dot(factor[j], z) / std::sqrt(weight);
      for (int l = 0; l < p; ++l) covariance[j][l] = dot(factor[j], factor[l]);
    }
    // The mean, then the upper triangle row by row, as the results of the task are laid out.
    estimates.insert(estimates.end(), mean.begin(), mean.end());
    for (int j = 0; j < p; ++j) estimates.insert(estimates.end(), covariance[j].begin() + j, covariance[j].end());
  }
};

// Reads p (p + 1) / 2 values of an upper triangle, row by row, and mirrors them: {3, 1, 3} becomes
// {{3, 1}, {1, 3}}.
Matrix unpack(int p, const auto* upper) {
  Matrix full(p, Vector(p));
  for (int j = 0; j < p; ++j)
    for (int l = j; l < p; ++l) full[j][l] = full[l][j] = *upper++;
  return full;
}

template <class T>
void expectNear(const std::vector<T>& found, const Vector& expected, double tolerance) {
  // Sizes first, since the loop indexes both. The tolerance is relative for expected values beyond
  // 1 and absolute below. A failure ends this function, not the test that calls it.
  ASSERT_EQ(found.size(), expected.size());
  for (std::size_t i = 0; i < found.size(); ++i)
    ASSERT_NEAR(found[i], expected[i], tolerance * std::max(1.0, std::abs(expected[i]))) << i;
}

template <class T>
class Imputation : public testing::Test {};
using Types = testing::Types<double, float>;
TYPED_TEST_SUITE(Imputation, Types);

template <class T, class Integer>
void expectChain(Integer p, Integer n, double rate, bool informed) {
  const double tolerance = sizeof(T) == 8 ? 1e-10 : 1e-4;
  Incomplete<T, Integer> data(p, correlated<T>(p, n, rate));
  const int emIterations = 4, iterations = 2, imputations = 2;
  // The threshold is so small that the first iterations don't end early: the reference always
  // makes all of them.
  data.parameters = {emIterations, iterations, T(1e-30), imputations, data.parameters[4]};
  Reference<T> reference{.p = int(p),
                         .n = int(n),
                         .x = data.x,
                         .mean = Vector(p),
                         .priorMean = Vector(p),
                         .simulated = {},
                         .estimates = {},
                         .covariance = Matrix(p, Vector(p)),
                         .scale = Matrix(p, Vector(p)),
                         .freedom = int(p),
                         .gaussians = {}};
  // Without a start the iterations begin at means of 0 and the unit matrix.
  for (int j = 0; j < p; ++j) reference.covariance[j][j] = 1;
  // A start has p means and an upper triangle. A prior has p means, the weight, a number for the
  // degrees of freedom, and an upper triangle, which makes 11 values for p = 3. The fraction in p
  // + 5.9 is dropped, so the reference gets p + 5.
  if (informed) {
    for (int j = 0; j < p; ++j) data.start.push_back(j), data.prior.push_back(j + T(0.5));
    data.prior.push_back(7);
    data.prior.push_back(p + T(5.9));
    for (int j = 0; j < p; ++j)
      for (int l = j; l < p; ++l) {
        data.start.push_back(j == l ? 3 : 1);
        data.prior.push_back(j == l ? 50 : 10);
      }
    reference.mean.assign(data.start.begin(), data.start.begin() + p);
    reference.covariance = unpack(p, &data.start[p]);
    reference.priorMean.assign(data.prior.begin(), data.prior.begin() + p);
    reference.weight = 7;
    reference.freedom = p + 5;
    reference.scale = unpack(p, &data.prior[p + 2]);
  }
  for (int i = 0; i < emIterations; ++i) reference.maximise();
  Vector simulated;
  // The chain isn't started anew for the next imputation. Of each pair of draws, the values of the
  // second one are kept.
  for (int k = 0; k < imputations; ++k) {
    for (int i = 0; i < iterations; ++i) reference.draw();
    simulated.insert(simulated.end(), reference.simulated.begin(), reference.simulated.end());
  }

  const std::vector<T> x = data.x;
  for (const bool rows : {false, true}) {
    // The call fills the gaps in data.x, so each layout begins with the untouched data again. This
    // comes before task(), which takes the address.
    data.x = rows ? byRows(x, p) : x;
    data.storage = rows ? SSStorageRows : SSStorageColumns;
    SSTask task = data.task();
    ASSERT_EQ(impute<T>(&task), 0);
    expectNear(data.simulated, simulated, tolerance);
    expectNear(data.estimates, reference.estimates, tolerance);
    // The last imputation stands in the observations, and all else is as it was.
    std::vector<T> completed = x;
    auto next = data.simulated.end() - static_cast<std::int64_t>(data.parameters[4]);
    for (T& value : completed)
      if (isMissing(value)) value = *next++;
    ASSERT_EQ(data.x, rows ? byRows(completed, p) : completed);
  }
}

TYPED_TEST(Imputation, DrawsWhatPlainStepsDraw) {
  using T = TypeParam;
  expectChain<T, std::int64_t>(1, 30, 0.3, false);
  expectChain<T, std::int32_t>(3, 200, 0.5, true);     // some observations have no value at all
  expectChain<T, std::int64_t>(2, 20000, 0.2, false);  // more than are worked on at a time
  expectChain<T, std::int64_t>(66, 300, 0.02, true);
}

// Two variables, the second of which isn't always there: its regression on the first one, where both are, is the most
// likely one for all.
TEST(ImputationOfDoubles, StartsFromTheMostLikelyDistribution) {
  Incomplete<double> data(2, correlated<double>(2, 500, 0));
  // Every third observation, from 0 to 498, lacks its second variable: 167 gaps, and 333 complete
  // pairs for the regression.
  std::vector<double> both[2];
  for (int i = 0; i < 500; ++i)
    if (i % 3 == 0)
      data.x[2 * i + 1] = missing<double>;
    else
      for (int j = 0; j < 2; ++j) both[j].push_back(data.x[2 * i + j]);
  const std::size_t n = both[0].size();
  double c0, c1, c00, c01, c11, squares;
  gsl_fit_linear(both[0].data(), 1, both[1].data(), 1, n, &c0, &c1, &c00, &c01, &c11, &squares);

  data.parameters = {1000, 1, 1e-15, 1, 167};
  const std::vector<double> x = data.x;
  SSTask task = data.task();
  ASSERT_EQ(impute<double>(&task), 0);
  // The first numbers of the stream go to the gaps, before any for the means and covariances, so
  // they can be drawn here on their own.
  const Vector z = Gaussians<double>().draw(167);
  // The gaps are at observations 3 i, whose first variable is x[6 * i]. The residual squares are
  // divided by n, as in the most likely variance.
  for (int i = 0; i < 167; ++i)
    ASSERT_NEAR(data.simulated[i], c0 + c1 * x[6 * i] + std::sqrt(squares / n) * z[i], 1e-12) << i;
}

TYPED_TEST(Imputation, DrawsOtherValuesEachTime) {
  using T = TypeParam;
  const int missingValues = 10, imputations = 20;
  std::vector<T> x = correlated<T>(3, 100, 0);
  for (int i = 0; i < missingValues; ++i) x[3 * i] = missing<T>;
  Incomplete<T> data(3, x);
  data.parameters = {100, 30, T(1e-3), imputations, missingValues};
  SSTask task = data.task();
  ASSERT_EQ(impute<T>(&task), 0);
  for (int a = 0; a < imputations; ++a)
    for (int b = 0; b < a; ++b) {
      // Given the other two variables, the first one has a variance of about 4/3, so independent
      // draws differ by about 8/3 in the mean square. The bound of 0.1 only catches imputations
      // that hardly change.
      double square = 0;
      for (int i = 0; i < missingValues; ++i)
        square += std::pow(data.simulated[a * missingValues + i] - data.simulated[b * missingValues + i], 2);
      EXPECT_GT(square / missingValues, 0.1) << a << ' ' << b;
    }
}

TYPED_TEST(Imputation, MovesAndGrowsWithTheData) {
  using T = TypeParam;
  const int p = 3;
  const double shift = sizeof(T) == 8 ? 1e8 : 1000;
  std::vector<T> simulated, estimates;
  // The first pair is the yardstick and the second one repeats it. The other units are powers of
  // two, which scale the data without rounding.
  for (const auto& [moved, unit] : {std::pair(0., 1.), {0., 1.}, {shift, 1.}, {0., 0x1p-24}, {0., 0x1p30}}) {
    Incomplete<T> data(p, correlated<T>(p, 1000, 0.2, moved));
    for (T& value : data.x) value *= static_cast<T>(unit);
    data.parameters = {1000, 3, T(1e-5), 2, data.parameters[4]};
    SSTask task = data.task();
    ASSERT_EQ(impute<T>(&task), 0);
    // Shift and unit are taken back, so that all passes compare with the first. Covariances go
    // with the square of the unit and don't feel the shift.
    for (T& value : data.simulated) value = static_cast<T>(value / unit - moved);
    for (std::size_t i = 0; i < data.estimates.size(); ++i) {
      const bool isMean = i % (p * (p + 3) / 2) < p;
      data.estimates[i] = static_cast<T>(isMean ? data.estimates[i] / unit - moved : data.estimates[i] / (unit * unit));
    }
    if (simulated.empty()) {
      simulated = data.simulated;
      estimates = data.estimates;
    } else if (moved == 0 && unit == 1) {  // equal calls give equal results
      ASSERT_EQ(data.simulated, simulated);
      ASSERT_EQ(data.estimates, estimates);
    } else {
      expectNear(data.simulated, {simulated.begin(), simulated.end()}, 1e-3);
      expectNear(data.estimates, {estimates.begin(), estimates.end()}, 1e-3);
    }
  }
}

// Also where fewer observations miss them than there are such variables.
TYPED_TEST(Imputation, FillsInConstants) {
  using T = TypeParam;
  const int p = 5, n = 100;
  for (const T constant : {T(0), T(1.1), T(1000.1), T(-1e-9)})
    for (const int incomplete : {1, 20}) {
      Incomplete<T> data(p, correlated<T>(p, n, 0));
      // The last three variables never change, so their covariances are zero and the matrix has no
      // full rank, yet the call has to succeed. With one incomplete observation, three variables
      // are missing in it at once.
      for (int i = 0; i < n; ++i) std::fill_n(&data.x[i * p + 2], 3, i < incomplete ? missing<T> : constant);
      // The last observation loses its first and its last variable, so a constant is also missing
      // next to one that varies. That makes 3 * incomplete + 2 gaps.
      data.x.back() = data.x[(n - 1) * p] = missing<T>;
      data.parameters = {50, 10, T(0.001), 3, T(3 * incomplete + 2)};
      SSTask task = data.task();
      ASSERT_EQ(impute<T>(&task), 0) << constant << ' ' << incomplete;
      // Any constant but zero has to come back to the last bit.
      for (int i = 0; i < n; ++i)
        for (int j = 2; j < p; ++j) ASSERT_NEAR(data.x[i * p + j], constant, constant == 0 ? 1e-12 : 0) << constant;
    }
}

TEST(ImputationOfDoubles, ReadsItsParameters) {
  const std::vector<double> x = correlated<double>(3, 100, 0.2);
  const double count = std::ranges::count_if(x, isMissing<double>);
  const double nan = std::numeric_limits<double>::quiet_NaN();
  const auto results = [&](const std::vector<double>& parameters, std::vector<double> prior = {}) {
    Incomplete<double> data(3, x);
    data.prior = std::move(prior);
    // Room is made with valid parameters. The ones to test are then copied over them in place,
    // which leaves the pointers of the task valid.
    data.parameters = {50, 30, 0.001, 1, count};
    SSTask task = data.task();
    std::ranges::copy(parameters, data.parameters.begin());
    EXPECT_EQ(impute<double>(&task), 0);
    return data.estimates;
  };
  const std::vector<double> usual = results({50, 30, 0.001, 1, count});
  // Values too small to be used give the same results as 50, 30 and 0.001, and fractions of the
  // counts are dropped.
  EXPECT_EQ(results({-1, 0.5, 0, 1.9, count + 0.9}), usual);
  EXPECT_EQ(results({nan, nan, -1, 1, count}), usual);
  // One iteration gives another start, so the limit does matter. A threshold of 1e9 ends the
  // iterations after the first one, which comes to the same as a limit of 1.
  EXPECT_NE(results({1, 30, 0.001, 1, count}), usual);
  EXPECT_EQ(results({1, 30, nan, 1, count}), results({50, 30, 1e9, 1, count}));
  // A prior that is too short isn't one; a negative weight is none.
  EXPECT_EQ(results({50, 30, 0.001, 1, count}, std::vector<double>(10, 1.0)), usual);
  EXPECT_EQ(results({50, 30, 0.001, 1, count}, {5, 5, 5, -2, 2, 0, 0, 0, 0, 0, 0}), usual);
}

TEST(ImputationOfDoubles, RefusesWhatItCannotDo) {
  using Data = Incomplete<double>;
  const double m = missing<double>, nan = std::numeric_limits<double>::quiet_NaN();
  const std::vector<double> some = {1, 2, m, 4, 5, 7, 3, m, 0, 1, 2, 5};  // two variables
  struct Case {
    int status;
    // Applied after the task has been made, so it can take pointers away or alter the values
    // behind them.
    std::function<void(Data&, SSTask&)> change;
    std::vector<double> x = {};
    std::uint32_t method = SSMethodMultipleImputation;
  };
  std::int64_t zero = 0;
  // Where nothing is missing, the vector for the simulated values is empty and its pointer may be
  // null. That case borrows another pointer, so that the parameters are what is refused.
  const Case cases[] = {
      {0, [](Data&, SSTask&) {}},
      {0, [](Data&, SSTask& t) { t.simulatedValues = {}, t.simulatedValuesCount = {}; }},
      {0, [](Data&, SSTask& t) { t.imputationEstimates = {}; }},
      {0, [&](Data&, SSTask& t) { t.imputationEstimatesCount = {&zero}; }},
      {SSStatusBadDimension, [](Data& d, SSTask&) { d.p = 0; }},
      {SSStatusBadStorage, [](Data&, SSTask& t) { t.observationStorage = {}; }},
      {SSStatusBadStorage, [](Data& d, SSTask&) { d.storage = 0x30000; }, {}, 0},
      {SSStatusNoObservations, [](Data&, SSTask& t) { t.observations = {}; }},
      {SSStatusNoMissingValuesParams, [](Data&, SSTask& t) { t.missingValuesParams = {}; }},
      {SSStatusNoMissingValuesParamCount, [](Data&, SSTask& t) { t.missingValuesParamCount = {}; }},
      {SSStatusBadMissingValuesParamCount, [](Data& d, SSTask&) { d.parameterCount = 4; }},
      {SSStatusNoSimulatedValuesCount, [](Data&, SSTask& t) { t.simulatedValuesCount = {}; }},
      {SSStatusNoSimulatedValues, [](Data&, SSTask& t) { t.simulatedValues = {}; }},
      {SSStatusNoMissingValuesResult,
       [](Data&, SSTask& t) { t.simulatedValues = {}, t.simulatedValuesCount = t.imputationEstimatesCount = {}; }},
      {SSStatusBadMethod, [](Data&, SSTask&) {}, {}, SSMethodFast},
      {SSStatusBadMissingValuesCount, [](Data& d, SSTask&) { d.parameters[4] = 3; }},
      {SSStatusBadMissingValuesCount, [](Data& d, SSTask&) { d.parameters[4] = 2; }, {1, 2, m, nan, 5, 7}},
      {SSStatusBadMissingValuesParams,
       [](Data&, SSTask& t) { t.simulatedValues = t.imputationEstimates; },
       {1, 2, 3, 4}},
      {SSStatusBadMissingValuesParams, [](Data& d, SSTask&) { d.parameters[3] = 0; }},
      {SSStatusBadSimulatedValuesCount, [](Data& d, SSTask&) { --d.simulatedCount; }},
      {SSStatusBadImputationEstimatesCount, [](Data& d, SSTask&) { ++d.estimatesCount; }},
      {SSStatusBadImputationEstimatesCount, [](Data& d, SSTask&) { d.parameters[1] = 1e18; }},
      // The second variable is the first one, so that nothing remains to be drawn; or it never changes.
      {SSStatusImputationRootFailed,
       [](Data& d, SSTask& t) {
         // The start was empty when the task was made, so its pointer has to be set here.
         // Variances and covariance of 1 leave 1 - 1 = 0 for the missing variable.
         t.imputationStart = {(d.start = {2, 2, 1, 1, 1}).data()};
       },
       {1, 1, 2, 2, 3, 3, 4, 4, 0, m}},
      // What C calls NAN is a value, with which nothing can be computed.
      {SSStatusImputationRootFailed, [](Data&, SSTask&) {}, {1, 2, m, 1, nan, 5, 7, 3, 0, 1, 2, 5}},
      {SSStatusPosteriorRootFailed, [](Data&, SSTask&) {}, {1, 1, 2, 1, 3, 1, m, 1, 0, 1}},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(&c - cases);
    // New data for each case, so that no change reaches the next one.
    Data data(2, c.x.empty() ? some : c.x);
    SSTask task = data.task();
    c.change(data, task);
    // Copied after the change, which may alter the data, and before the call, which may fill them
    // in.
    const std::vector<double> x = data.x;
    EXPECT_EQ(impute<double>(&task, c.method), c.status);
    // With a status in this range nothing may have been written, neither to the observations nor
    // to the results.
    if (c.status < 0 && c.status > -5000) {
      // Compared as bytes, because the missing values are NaN and wouldn't equal themselves.
      EXPECT_EQ(std::memcmp(x.data(), data.x.data(), x.size() * sizeof(double)), 0);
      EXPECT_THAT(data.simulated, testing::Each(-77));
      EXPECT_THAT(data.estimates, testing::Each(-77));
    }
  }
}

}  // namespace

// Imputations against the same chain of draws in plain steps, one observation at a time.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <functional>
#include <map>
#include <random>
#include <vector>

#include "tests/ss/support/sample.hpp"
#include "vs/rng/distributions.hpp"

namespace {

template <class T>
int impute(SSTask* task, std::uint32_t method = SSMethodMultipleImputation) {
  return (std::is_same_v<T, double> ? _gakdSSMissingValues : _gaksSSMissingValues)(task, 0, method, nullptr);
}
template <class T>
const T missing = std::copysign(std::numeric_limits<T>::quiet_NaN(), T(-1));

template <class T>
bool isMissing(T x) {
  return std::isnan(x) && std::signbit(x);
}

/// A data set by columns, and a task for its missing values.
template <class T, class Integer = std::int64_t>
struct Incomplete {
  Integer p, n, storage = SSStorageColumns;
  std::vector<T> x, parameters, start, prior, simulated, estimates;
  Integer parameterCount = 5, priorCount = 0, simulatedCount = 0, estimatesCount = 0;

  Incomplete(Integer p, std::vector<T> data) : p(p), n(data.size() / p), x(std::move(data)) {
    parameters = {50, 1, T(0.001), 1, T(std::ranges::count_if(x, isMissing<T>))};
  }
  /// Room for all results.
  SSTask task() {
    simulated.assign(parameters[3] * parameters[4], -77);
    estimates.assign(parameters[3] * parameters[1] * p * (p + 3) / 2, -77);
    priorCount = prior.size();
    simulatedCount = simulated.size();
    estimatesCount = estimates.size();
    SSTask task{.intWidthFlag = sizeof(Integer) == 8,
                .dimension = {&p},
                .observationCount = {&n},
                .observations = {x.data()},
                .observationStorage = {&storage}};
    task.missingValuesParamCount = {&parameterCount};
    task.missingValuesParams = {parameters.data()};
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
  std::mt19937 random(3);
  std::normal_distribution<double> normal;
  std::vector<T> x;
  for (std::int64_t i = 0; i < n; ++i) {
    const double common = normal(random);
    for (std::int64_t j = 0; j < p; ++j) {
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
  Gaussians() {
    const std::uint32_t seeds[] = {0, 0x40000};
    __gakNewStreamEx(&stream, rng::id::MCG59, 2, seeds);
  }
  Gaussians(const Gaussians&) = delete;
  ~Gaussians() { __gakDeleteStream(&stream); }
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
  for (std::size_t i = 0; i < b.size(); ++i) {
    for (std::size_t k = 0; k < i; ++k) b[i] -= l[i][k] * b[k];
    b[i] /= l[i][i];
  }
  return b;
}
double dot(const Vector& a, const Vector& b) { return std::inner_product(a.begin(), a.end(), b.begin(), 0.0); }

template <class T>
struct Reference {
  int p, n;
  std::vector<T> x;
  Vector mean, priorMean, simulated, estimates;
  Matrix covariance, scale;
  double weight = 0;
  int freedom;
  Gaussians<T> gaussians;

  /// Calls visit(observation, missing variables, their means, their covariance) in the order of the patterns.
  template <class Visit>
  void overPatterns(Visit visit) {
    std::vector<std::vector<bool>> patterns;
    std::vector<std::vector<int>> members;
    for (int i = 0; i < n; ++i) {
      std::vector<bool> pattern(p);
      for (int j = 0; j < p; ++j) pattern[j] = isMissing(x[i * p + j]);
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
      known = choleskyFactor(known);
      Matrix shares;
      for (int j : absent) {
        Vector with;
        for (int l : there) with.push_back(covariance[j][l]);
        shares.push_back(divide(with, known));
      }
      for (std::size_t a = 0; a < absent.size(); ++a) {
        rest.emplace_back();
        for (std::size_t b = 0; b < absent.size(); ++b)
          rest.back().push_back(covariance[absent[a]][absent[b]] - dot(shares[a], shares[b]));
      }
      for (int i : members[k]) {
        Vector deviations, means;
        for (int j : there) deviations.push_back(x[i * p + j] - mean[j]);
        deviations = divide(deviations, known);
        for (std::size_t a = 0; a < absent.size(); ++a) means.push_back(mean[absent[a]] + dot(shares[a], deviations));
        visit(i, absent, means, rest);
      }
    }
  }

  /// The distribution of completed observations, and of what their products have beyond.
  void fit(const std::vector<double>& completed, const Matrix& beyond) {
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
      const Vector z = gaussians.draw(absent.size());
      const Matrix root = choleskyFactor(rest);
      for (std::size_t a = 0; a < absent.size(); ++a) completed[i * p + absent[a]] = means[a] + dot(root[a], z);
    });
    simulated.clear();
    for (int i = 0; i < n * p; ++i)
      if (isMissing(x[i])) simulated.push_back(completed[i]);
    fit(completed, Matrix(p, Vector(p)));

    for (int j = 0; j < p; ++j)
      for (int l = 0; l < p; ++l)
        scale[j][l] +=
            n * covariance[j][l] + n * weight / (n + weight) * (mean[j] - priorMean[j]) * (mean[l] - priorMean[l]);
    for (int j = 0; j < p; ++j) priorMean[j] = (n * mean[j] + weight * priorMean[j]) / (n + weight);
    weight += n;
    freedom += n;
    Matrix triangle(p, Vector(p)), factor;  // the lower one
    for (int j = 0; j < p; ++j) {
      const Vector z = gaussians.draw(freedom - j);
      triangle[j][j] = std::sqrt(dot(z, z));
    }
    for (int j = 1; j < p; ++j) std::ranges::copy(gaussians.draw(j), triangle[j].begin());
    for (const Vector& row : choleskyFactor(scale)) factor.push_back(row);
    // factor / triangle', row by row: r U = l, that is, U' r' = l'.
    for (Vector& row : factor) row = divide(row, triangle);
    const Vector z = gaussians.draw(p);
    for (int j = 0; j < p; ++j) {
      mean[j] = priorMean[j] + dot(factor[j], z) / std::sqrt(weight);
      for (int l = 0; l < p; ++l) covariance[j][l] = dot(factor[j], factor[l]);
    }
    estimates.insert(estimates.end(), mean.begin(), mean.end());
    for (int j = 0; j < p; ++j) estimates.insert(estimates.end(), covariance[j].begin() + j, covariance[j].end());
  }
};

Matrix unpack(int p, const auto* upper) {
  Matrix full(p, Vector(p));
  for (int j = 0; j < p; ++j)
    for (int l = j; l < p; ++l) full[j][l] = full[l][j] = *upper++;
  return full;
}

template <class T>
void expectNear(const std::vector<T>& found, const Vector& expected, double tolerance) {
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
  for (int j = 0; j < p; ++j) reference.covariance[j][j] = 1;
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
  for (int k = 0; k < imputations; ++k) {
    for (int i = 0; i < iterations; ++i) reference.draw();
    simulated.insert(simulated.end(), reference.simulated.begin(), reference.simulated.end());
  }

  const std::vector<T> x = data.x;
  for (const bool rows : {false, true}) {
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

}  // namespace

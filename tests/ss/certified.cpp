// Data sets with certified means and standard deviations (NIST's univariate statistics), and one with a closed form.
#include <gtest/gtest.h>

#include <cmath>

#include "tests/ss/support/sample.hpp"

namespace {

/// The speed of light in air: 100 values of 1879, in km/s above 299,000.
constexpr int michelson[] = {850,  740, 900, 1070, 930, 850, 950, 980, 980, 880, 1000, 980, 930, 650, 760, 810, 1000,
                             1000, 960, 960, 960,  940, 960, 940, 880, 800, 850, 880,  900, 840, 830, 790, 810, 880,
                             880,  830, 800, 790,  760, 800, 880, 880, 880, 860, 720,  720, 620, 860, 970, 950, 880,
                             910,  850, 870, 840,  840, 850, 840, 840, 840, 890, 810,  810, 820, 800, 770, 760, 740,
                             750,  760, 910, 920,  890, 860, 880, 720, 840, 850, 850,  780, 890, 840, 780, 810, 760,
                             810,  790, 810, 820,  850, 870, 870, 810, 740, 810, 940,  950, 800, 810, 870};

/// A value, and then pairs on both sides of it.
std::vector<double> around(double middle, double low, double high, int pairs) {
  std::vector<double> x{middle};
  for (int i = 0; i < pairs; ++i) x.push_back(low), x.push_back(high);
  return x;
}

TEST(CertifiedSets, HaveTheirMeansAndDeviations) {
  std::vector<double> light;
  for (int x : michelson) light.push_back((299000 + x) / 1000.);
  // The digits that the deviation keeps by the fast method and by the others. The fast one loses twice as many as the
  // mean has in front of the deviation.
  const struct {
    std::vector<double> x;
    double mean, deviation;
    int fast, others;
  } sets[] = {
      {light, 299.8524, 0.0790105478190518, 8, 12},
      {around(10000001, 10000003, 10000002, 1), 10000002, 1, 1, 15},
      {around(1.2, 1.1, 1.3, 500), 1.2, 0.1, 11, 13},
      {around(1000000.2, 1000000.1, 1000000.3, 500), 1000000.2, 0.1, 0, 9},
      {around(10000000.2, 10000000.1, 10000000.3, 500), 10000000.2, 0.1, 0, 8},
  };
  const std::int64_t p = 33;  // enough for four threads
  for (const auto& set : sets)
    for (const std::uint64_t method : {SSMethodFast, SSMethodOnePass, SSMethodTwoPass})
      for (const bool rows : {false, true})
        for (const bool weighted : {false, true})
          for (const auto* services : {withThreads<1>(), withThreads<4>()})
            for (const int calls : {1, 3}) {
              const std::int64_t n = set.x.size();
              Sample<double> s(p, n);
              s.storage = rows ? SSStorageRows : SSStorageColumns;
              SSTask task = s.task();
              const std::vector<double> twos(n, 2.);
              if (weighted) task.weights = {const_cast<double*>(twos.data())};
              if (method == SSMethodTwoPass) s.results[0].assign(p, set.mean);
              for (int call = 0; call < calls; ++call) {
                const std::int64_t first = n * call / calls, end = n * (call + 1) / calls;
                std::vector<double> part;
                for (std::int64_t i = first; i < end; ++i) part.insert(part.end(), p, set.x[i]);
                if (rows) part = byRows(part, p);
                s.n = end - first;
                task.observations = {part.data()};
                ASSERT_EQ(_gakdSSBasic(&task, SSEstimateCentralMoment2 | SSEstimateCovariance, method, services), 0);
              }
              ozt_serv_deallocate(task.basicWorkBuffer);
              const int digits = method == SSMethodFast ? set.fast : set.others;
              for (std::int64_t j = 0; j < p; ++j) {
                ASSERT_NEAR(s.results[0][j] / set.mean, 1, 1e-14);
                if (digits == 0) continue;
                // The variance, and a covariance with a variable of the same values.
                for (const double variance : {s.results[4][j], s.results[7][j]})
                  ASSERT_NEAR(std::sqrt(variance) / set.deviation, 1, std::pow(10, -digits))
                      << set.mean << ", method " << method << (rows ? ", rows" : "") << (weighted ? ", weighted" : "")
                      << ", calls " << calls << ", threads " << services->maxThreads();
              }
            }
}

// i and i^2 with the weight i, for i = 1 to 100: sums of powers up to the fourth make their covariance.
template <class Integer>
void expectClosedForm() {
  const Integer p = 2, n = 100, storage = SSStorageColumns, matrixStorage = SSMatrixLowerPacked;
  std::vector<double> x, weights;
  for (int i = 1; i <= n; ++i) {
    x.insert(x.end(), {double(i), double(i) * i});
    weights.push_back(i);
  }
  const double sum = 5050, squares = 338350, cubes = 25502500, fourths = 2050333330;
  for (const std::uint64_t method : {SSMethodFast, SSMethodOnePass, SSMethodTwoPass}) {
    static const double given[] = {67, 5050};  // in memory that nobody can write to
    double found[2], covariance[3];
    double* mean = method == SSMethodTwoPass ? const_cast<double*>(given) : found;
    SSTask* task = nullptr;
    ASSERT_EQ(__gakdSSNewTask(&task, &p, &n, &storage, x.data(), weights.data(), nullptr, sizeof(Integer) == 8), 0);
    __gakdSSEditCovCor(task, mean, covariance, &matrixStorage, nullptr, nullptr);
    EXPECT_EQ(_gakdSSBasic(task, SSEstimateCovariance, method, withThreads<1>()), 0);
    EXPECT_NEAR(covariance[1] / ((fourths - squares * cubes / sum) / (sum - squares / sum)), 1, 1e-13) << method;
    __gakSSDeleteTask(&task);
  }
}
TEST(WeightedCovariance, HasItsClosedForm) {
  expectClosedForm<std::int32_t>();
  expectClosedForm<std::int64_t>();
}
}  // namespace

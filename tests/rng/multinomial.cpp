// Vectors whose numbers belong together.
#include <gtest/gtest.h>

#include <cmath>
#include <numeric>

#include "tests/rng/support/streams.hpp"
#include "tests/support/allocations.hpp"
#include "vs/rng/distributions.hpp"

namespace {

TEST(Multinomial, SharesOutAllTrials) {
  const struct {
    int trials, categories;
  } cases[] = {{1, 2}, {5, 3}, {100, 3}, {1000000000, 3}, {50, 20}, {16, 300}, {20000, 1000}};
  for (const auto& [trials, k] : cases) {
    // Every fifth category is impossible. The sum is less than 1, as far as it may be.
    std::vector<double> p(k);
    // For k = 3 the weights are 0, 2 and 3 and total is 5 / 0.9995, so p becomes 0, 0.3998 and
    // 0.5997. Trials are shared out in proportion to the sum, hence p[i] / 0.9995 below.
    for (int i = 0; i < k; ++i) p[i] = i % 5 == 0 ? 0 : 1 + i % 3;
    const double total = std::accumulate(p.begin(), p.end(), 0.) / 0.9995;
    for (double& x : p) x /= total;

    const int n = 200000 / k;
    // One element more than asked for, to show a write past the end.
    std::vector<std::int32_t> r(n * k + 1, 77);
    const StreamPtr stream = newStream(rng::id::MT19937);
    ASSERT_EQ(_gakiRngMultinomial(0, stream.get(), n, r.data(), trials, k, p.data()), 0);
    EXPECT_EQ(r.back(), 77);
    for (int j = 0; j < n; ++j)
      ASSERT_EQ(std::accumulate(&r[j * k], &r[j * k + k], std::int64_t{0}), trials) << k << ' ' << j;
    const auto at = [&](int j, int i) { return r[j * k + i] - trials * p[i] / 0.9995; };
    for (int i = 0; i < std::min(k, 20); ++i) {
      // The variance of a binomial count. Its floor of 1e-9 still leaves an impossible category no
      // trial: a single one in 66666 vectors makes a mean of 1.5e-5, while the bound is 5.5e-7.
      const double share = p[i] / 0.9995, variance = std::max(trials * share * (1 - share), 1e-9);
      double sum = 0, squares = 0;
      for (int j = 0; j < n; ++j) sum += at(j, i), squares += at(j, i) * at(j, i);
      EXPECT_LE(std::abs(sum / n), 4.5 * std::sqrt(variance / n)) << trials << ' ' << k << ' ' << i;
      if (variance > 1) {
        EXPECT_NEAR(squares / n / variance, 1, 4.5 * std::sqrt(3. / n)) << trials << ' ' << k << ' ' << i;
      }
    }
    // Two counts of one vector vary against each other, with covariance -trials * p[1] * p[2].
    // Leaving out the factor 0.9995 here shifts the ratio by about 0.1 %, well within the 3 %
    // allowed.
    if (k == 3 && trials > 1) {
      double product = 0;
      for (int j = 0; j < n; ++j) product += at(j, 1) * at(j, 2);
      EXPECT_NEAR(product / n / (-trials * p[1] * p[2]), 1, 4.5 * std::sqrt(3. / n));
    }
  }
}

TEST(Multinomial, PlacesUniformNumbersByTheSumsOfTheProbabilities) {
  const std::vector<double> p = {0, 0.25, 0, 0.5, 0.2495, 0};
  std::vector<std::int32_t> r(8 * p.size());
  // The sums are 0.25, 0.75 and 0.9995. A number on a border, 0.25, goes to the lower category, 0
  // passes over the impossible first one, and 0.9999 and 1 fall to the last possible one, 4, not
  // to 5.
  const StreamPtr stream = streamOf(std::vector<double>{0, 0.1, 0.25, 0.26, 0.75, 0.76, 0.9999, 1});
  EXPECT_EQ(_gakiRngMultinomial(0, stream.get(), 8, r.data(), 1, p.size(), p.data()), 0);
  const int category[] = {1, 1, 1, 3, 3, 4, 4, 4};
  for (std::size_t i = 0; i < r.size(); ++i) EXPECT_EQ(r[i], i % p.size() == std::size_t(category[i / p.size()])) << i;
}

TEST(Multinomial, AnswersWhatMakesNoSense) {
  const StreamPtr stream = newStream(rng::id::MT19937);
  std::int32_t r[6];
  const auto draw = [&](int trials, std::vector<double> p) {
    std::fill(std::begin(r), std::end(r), 77);
    return _gakiRngMultinomial(0, stream.get(), 2, r, trials, p.size(), p.data());
  };
  // {1.5, -0.5} adds up to 1, so only the sign gives it away. A sum of 0.998 is too small, though
  // 0.9995 is accepted above.
  for (const std::vector<double>& p : {std::vector<double>{}, {0.5, 0.502}, {0.5, 0.498}, {1.5, -0.5}, {1, NAN}}) {
    EXPECT_EQ(draw(5, p), RngStatusBadProbabilities);
    EXPECT_EQ(r[0], 77);
  }
  EXPECT_EQ(draw(-1, {0.5, 0.5}), StatusBadArgument);
  // Without trials the probabilities don't matter, not even NAN, and both vectors are filled with
  // zeros.
  EXPECT_EQ(draw(0, {0.5, NAN, 7}), 0);
  EXPECT_EQ(std::vector<std::int32_t>(r, r + 6), std::vector<std::int32_t>(6));
  EXPECT_EQ(draw(9, {1}), 0);
  EXPECT_EQ(std::vector<std::int32_t>(r, r + 3), std::vector<std::int32_t>({9, 9, 77}));
  const int live = Allocations::live;
  // Three allocations fail in turn, and whatever was allocated before the failure has to be
  // released.
  for (int failing : {0, 1, 2}) {
    Allocations::failing = failing;
    EXPECT_EQ(draw(5, {0.5, 0.5}), RngStatusNoMemory);
    EXPECT_EQ(Allocations::live, live);
  }
}

}  // namespace

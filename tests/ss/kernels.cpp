// The running sums bit for bit: whatever the layout and the number of variables, they are those of a plain loop.
#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <type_traits>

#include "tests/ss/support/sample.hpp"

namespace {

/// One variable after another, every rounded and every fused step on its own.
template <class T>
struct PlainLoop {
  int averages, centrals;
  std::int64_t p;
  // The sum of the weights and that of their squares. All the sums here live on from one call to
  // the next.
  T weight = 0, squares = 0;
  // average[k] is the mean of the powers k + 1, and central[k] the sum of the deviations to the
  // power k + 2. Of products, only the lower triangle is filled.
  std::vector<T> average[4], central[3], products;

  PlainLoop(int averages, int centrals, std::int64_t p)
      : averages(averages), centrals(centrals), p(p), products(p * p) {
    for (auto& a : average) a.resize(p);
    for (auto& c : central) c.resize(p);
  }

  void onePass(const T* x, const T* weights, std::int64_t n) {
    // While nothing has any weight, 1 / weight would be infinite and spoil all the averages. Only
    // zeros at the beginning of a call are skipped; a later one goes through add() and can still
    // change the last bit, as the case with weights {41, 0} at the end shows.
    std::int64_t first = 0;
    while (weights != nullptr && first < n && weights[first] == 0) ++first;
    for (std::int64_t i = first; i < n; ++i) weights == nullptr ? add(x + i * p) : add(x + i * p, weights[i]);
  }

  // Without a weight.
  void add(const T* x) {
    const T n = weight;
    weight = n + 1;
    squares = squares + 1;
    // For n earlier observations these are the factors of the usual updates, 1 / (n + 1) and n /
    // (n + 1). With n = 2 the squared deviation counts 2/3, its cube and its fourth power 2/9
    // each. The brackets and the fused steps decide the last bit, so they can't be rearranged, nor
    // double and float be merged.
    const T b = 1 / weight, a = b * n, b2 = b * b;
    const T cubes = b2 * (n * (n - 1));
    const T fourths = std::is_same_v<T, double> ? (a * b2) * ((1 - n) + n * n) : b2 * (a * std::fma(n, n, 1 - n));
    update(x, 1, b, a, a, cubes, b * -3, fourths, b2 * 6, b * -4);
  }

  void add(const T* x, T w) {
    const T n = weight;
    weight = n + w;
    squares = centrals == 3 ? squares + w * w : std::fma(w, w, squares);
    // The same factors for a weight w; with w = 1 they equal the unweighted ones but for rounding.
    // For n = 1 and w = 3 the cube counts 3 * (1 - 3) / 16 = -0.375, so that a deviation of 4 adds
    // -24, as the last known case expects.
    const T f = 1 / weight, a = f * n, g = f * w, u = std::fma(n - w, n, w * w);
    const T cubes = std::is_same_v<T, double> ? a * ((n - w) * g) : g * (a * (n - w));
    update(x, w, f, a, centrals == 3 ? g * n : a * w, cubes, g * -3, ((f * f) * (n * u)) * g, (g * g) * 6, g * -4);
  }

  void update(const T* x, T w, T f, T a, T b, T c3, T k3, T c4, T h, T k4) {
    // Products and central sums need the averages from before this observation, so the averages
    // change last.
    for (std::int64_t r = 0; r < p; ++r)
      for (std::int64_t c = 0; c <= r; ++c) {
        T& product = products[r * p + c];
        product = std::fma((x[c] - average[0][c]) * b, x[r] - average[0][r], product);
      }
    for (std::int64_t j = 0; j < p; ++j) {
      T &c2 = central[0][j], &c3_ = central[1][j], &c4_ = central[2][j];
      const T y = x[j], d = y - average[0][j], d2 = d * d, d3 = d2 * d, d4 = d2 * d2;
      // From the highest power down, because the fourth needs the old third and second, and the
      // third the old second. For 1, 2, 6 the last step has d = 4.5 and a second sum of 0.5: the
      // third becomes 2/9 * 91.125 - 2.25 = 18.
      c4_ = std::fma(k4, c3_ * d, std::fma(h, c2 * d2, std::fma(c4, d4, c4_)));
      c3_ = std::fma(k3, c2 * d, std::fma(c3, d3, c3_));
      c2 = std::fma(b, d2, c2);
      const T y1 = y * w, y2 = y1 * y, y3 = y2 * y, y4 = y3 * y;
      average[0][j] = std::fma(f, y1, average[0][j] * a);
      average[1][j] = std::fma(f, y2, average[1][j] * a);
      average[2][j] = std::fma(f, y3, average[2][j] * a);
      average[3][j] = std::fma(f, y4, average[3][j] * a);
    }
  }

  /// With central sums, about the means in average[0].
  void powers(const T* x, const T* weights, std::int64_t n) {
    // With central sums, average[0] is the given mean, about which they are taken; it must not be
    // scaled or added to.
    const int first = centrals > 0;
    auto scale = [&](T factor) {
      for (int k = first; k < 4; ++k)
        for (T& a : average[k]) a *= factor;
    };
    // Averages of an earlier call become sums again, and are divided at the end. This rounds
    // twice, which a second call has to reproduce. At weight 0 both steps are left out, the last
    // one because it would divide by zero.
    if (weight > 0) scale(weight);
    std::int64_t i = 0;
    while (weights != nullptr && i < n && weights[i] == 0) ++i;
    if (weights == nullptr) weight += n, squares += n;
    for (; i < n; ++i) {
      const T w = weights == nullptr ? T(1) : weights[i];
      for (std::int64_t j = 0; j < p; ++j) {
        // These products are evaluated from left to right, and y * w * y may round differently
        // from w * y * y.
        const T y = x[i * p + j], d = y - average[0][j], t2 = y * w * y, e2 = d * w * d;
        if (first == 0) average[0][j] += y * w;
        average[1][j] += t2, average[2][j] += t2 * y, average[3][j] += t2 * y * y;
        central[0][j] += e2, central[1][j] += e2 * d, central[2][j] += e2 * d * d;
      }
      if (weights != nullptr) weight += w, squares = std::fma(w, w, squares);
    }
    if (weight > 0) scale(1 / weight);
  }
};

template <class T>
class RunningSums : public testing::Test {};
using Types = testing::Types<double, float>;
TYPED_TEST_SUITE(RunningSums, Types);

TYPED_TEST(RunningSums, AreThoseOfAPlainLoop) {
  using T = TypeParam;
  constexpr std::uint64_t products = SSEstimateCrossProduct, raw2 = SSEstimateRawMoment2, raws = 0xe,
                          central2 = SSEstimateCentralSum2, centrals = 0xe0000000;
  // The two numbers tell how many averages and central sums are compared for each set of
  // estimates.
  const struct {
    std::uint64_t method, estimates;
    int averages, centrals;
  } kernels[] = {
      {SSMethodOnePass, products, 1, 0},
      {SSMethodOnePass, products | central2, 1, 1},
      {SSMethodOnePass, products | raw2 | central2, 2, 1},
      {SSMethodOnePass, products | raws | centrals, 4, 3},
      {SSMethodFast, 0, 1, 0},
      {SSMethodFast, raw2, 2, 0},
      {SSMethodFast, raw2 | SSEstimateRawMoment3, 3, 0},
      {SSMethodFast, raws, 4, 0},
      {SSMethodTwoPass, central2, 1, 1},
      {SSMethodTwoPass, central2 | SSEstimateCentralSum3, 1, 2},
      {SSMethodTwoPass, centrals, 1, 3},
      {SSMethodTwoPass, raws | centrals, 4, 3},
  };
  const int lengths[] = {150, 37};  // of two calls
  std::mt19937 random(1);
  std::gamma_distribution<T> gamma(3, 2);
  for (const std::int64_t p : {1, 6, 37, 150}) {
    std::vector<T> x(187 * p), weights(187);
    for (T& value : x) value = gamma(random);
    for (T& weight : weights) weight = gamma(random);
    // Zeros at the beginning of both calls, which are skipped, and one in the middle, which is
    // not.
    for (int i : {0, 1, 2, 70, 150, 151}) weights[i] = 0;
    for (const auto& kernel : kernels)
      for (const bool weighted : {false, true})
        for (const bool rows : {false, true}) {
          Sample<T> s(p, 0);
          s.storage = rows ? SSStorageRows : SSStorageColumns;
          SSTask task = s.task();
          PlainLoop<T> plain(kernel.averages, kernel.centrals, p);
          // The two-pass method needs the mean beforehand. Any value will do, as long as both
          // sides use the same.
          if (kernel.method == SSMethodTwoPass) plain.average[0].assign(p, T(5.9)), s.results[0] = plain.average[0];
          std::int64_t first = 0;
          for (const int n : lengths) {
            std::vector<T> part(&x[first * p], &x[first * p] + n * p);
            const T* w = weighted ? &weights[first] : nullptr;
            // The plain loop reads one observation after another, so it runs before the part is
            // turned into rows.
            kernel.method == SSMethodOnePass ? plain.onePass(part.data(), w, n) : plain.powers(part.data(), w, n);
            if (rows) part = byRows(part, p);
            s.n = n;
            // Only the data change between the two calls. The task stays the same, so that the
            // second call continues the sums of the first.
            task.observations = {part.data()};
            task.weights = {const_cast<T*>(w)};
            ASSERT_EQ(basic(&task, SSEstimateMean | kernel.estimates, kernel.method, withThreads<1>(), T()), 0);
            first += n;
          }
          ozt_serv_deallocate(task.basicWorkBuffer);

          SCOPED_TRACE(testing::Message() << "p " << p << ", estimates " << std::hex << kernel.estimates << ", method "
                                          << kernel.method << (weighted ? ", weighted" : "") << (rows ? ", rows" : ""));
          ASSERT_EQ(s.accumulated[0], plain.weight);
          ASSERT_EQ(s.accumulated[1], plain.squares);
          for (std::int64_t j = 0; j < p; ++j) {
            for (int k = 0; k < kernel.averages; ++k) ASSERT_EQ(s.results[k][j], plain.average[k][j]) << k << ' ' << j;
            for (int k = 0; k < kernel.centrals; ++k)
              ASSERT_EQ(s.results[16 + k][j], plain.central[k][j]) << k << ' ' << j;
            // Kernels without products have nothing to compare here; of the others, the lower
            // triangle is enough.
            for (std::int64_t c = 0; c <= j && (kernel.estimates & products) != 0; ++c)
              ASSERT_EQ(s.results[19][j * p + c], plain.products[j * p + c]) << j << ' ' << c;
          }
        }
  }
}

// Where the order of rounding shows in the last bit.
TEST(RunningSums, RoundAsKnown) {
  const float ulp = 0x1p-23f;
  // Exact arithmetic gives 18 and 98 for the third and fourth central sums of 1, 2, 6, and 1313 /
  // 3 for the mean of the fourth powers. What the expected values have beyond that is the rounding
  // of float.
  const struct {
    std::vector<float> x, weights;
    int result;
    float expected;
  } cases[] = {
      {{1, 2, 6}, {}, 17, 18 + 0x1p-19f},
      {{1, 2, 6}, {}, 18, 98 + 0x1p-17f},
      {{1, 2, 6}, {}, 3, 437.666687f},
      {{1, 1}, {41, 0}, 0, 1 - ulp},
      {{-5, 45 / 7.f, -8 / 7.f}, {3, 7 / 3.f, 3}, 19, 173.93636f},
      {{0.1f}, {3}, 0, std::nextafter(0.1f, 1.f)},
      {{0, 4}, {1, 3}, 17, -24},
  };
  for (const auto& c : cases) {
    Sample<float> s(1, c.x.size());
    s.x = c.x;
    s.weights = c.weights;
    SSTask task = s.task();
    // Asking for all central sums leads to another order of rounding than asking for the second
    // one alone, so the case of the products has its own estimates.
    const std::uint64_t estimates = c.result == 19 ? SSEstimateCrossProduct | SSEstimateCentralSum2 : 0xe000000f;
    ASSERT_EQ(_gaksSSBasic(&task, estimates, SSMethodOnePass, withThreads<1>()), 0);
    EXPECT_EQ(s.results[c.result][0], c.expected) << &c - cases;
    // The diagonal of the products is rounded in another order than the central sum.
    if (c.result == 19) {
      EXPECT_EQ(s.results[16][0], 173.93634f);
    }
  }
}
}  // namespace

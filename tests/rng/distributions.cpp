// What holds for every distribution: its results have its shape, and its caller's thread is left as it was.
#include "vs/rng/distributions.hpp"

#include <gtest/gtest.h>
#include <immintrin.h>

#include <algorithm>
#include <cmath>
#include <functional>

#include "tests/rng/support/streams.hpp"
#include "vm/frame/mode.hpp"

namespace {

/// Draws n results and gives them as doubles, whatever their type.
using Draw = std::function<int(Stream*, int n, std::vector<double>& r)>;

template <class T, class... Parameters>
Draw draw(int (*f)(int, Stream*, int, T*, Parameters...), int method, std::type_identity_t<Parameters>... parameters) {
  return [=](Stream* stream, int n, std::vector<double>& r) {
    std::vector<T> x(std::max(n, 0));
    const int status = f(method, stream, n, x.data(), parameters...);
    r.assign(x.begin(), x.end());
    return status;
  };
}

struct Distribution {
  const char* name;
  Draw draw;
  double (*function)(double x);  // the probability of a result up to x
  double mean, variance;
  bool isGuarded = true;  // raises no floating-point flag
};

void PrintTo(const Distribution& distribution, std::ostream* out) { *out << distribution.name; }

double normal(double x) { return std::erfc((3 - x) / 2 * M_SQRT1_2) / 2; }  // mean 3, deviation 2
double exponential(double x) { return 1 - std::exp((3 - x) / 2); }

const Distribution distributions[] = {
    {"UniformSingle", draw(_gaksRngUniform, 0, -1, 3), [](double x) { return (x + 1) / 4; }, 1, 16 / 12., false},
    {"UniformDouble", draw(_gakdRngUniform, 0, -1, 3), [](double x) { return (x + 1) / 4; }, 1, 16 / 12., false},
    {"UniformInteger", draw(_gakiRngUniform, 0, -2, 4), [](double x) { return (x + 3) / 6; }, 0.5, 35 / 12., false},
    {"GaussianBoxMullerSingle", draw(_gaksRngGaussian, GaussianBoxMuller, 3, 2), normal, 3, 4},
    {"GaussianBoxMullerDouble", draw(_gakdRngGaussian, GaussianBoxMuller, 3, 2), normal, 3, 4},
    {"GaussianBoxMuller2Single", draw(_gaksRngGaussian, GaussianBoxMuller2, 3, 2), normal, 3, 4},
    {"GaussianBoxMuller2Double", draw(_gakdRngGaussian, GaussianBoxMuller2, 3, 2), normal, 3, 4},
    {"GaussianInverseSingle", draw(_gaksRngGaussian, GaussianInverse, 3, 2), normal, 3, 4},
    {"GaussianInverseDouble", draw(_gakdRngGaussian, GaussianInverse, 3, 2), normal, 3, 4},
    {"ExponentialSingle", draw(_gaksRngExponential, 0, 3, 2), exponential, 5, 4},
    {"ExponentialDouble", draw(_gakdRngExponential, 0, 3, 2), exponential, 5, 4},
};

class EveryDistribution : public testing::TestWithParam<Distribution> {
 protected:
  const Distribution& d = GetParam();
};

TEST_P(EveryDistribution, HasItsMomentsAndItsShape) {
  constexpr int n = 300000;
  const StreamPtr stream = newStream(rng::id::MT19937, {1234});
  std::vector<double> x;
  ASSERT_EQ(d.draw(stream.get(), n, x), 0);

  // Each within four deviations of what it estimates.
  const auto expectMean = [&](double expected, auto f) {
    double sum = 0, squares = 0;
    for (double y : x) sum += f(y), squares += f(y) * f(y);
    const double mean = sum / n;
    EXPECT_NEAR(mean, expected, 4 * std::sqrt((squares / n - mean * mean) / n));
  };
  expectMean(d.mean, [](double y) { return y; });
  expectMean(d.variance, [&](double y) { return (y - d.mean) * (y - d.mean); });
  // Neighbours know nothing of each other.
  double product = 0;
  for (int i = 1; i < n; ++i) product += (x[i] - d.mean) * (x[i - 1] - d.mean);
  EXPECT_NEAR(product / n / d.variance, 0, 4 / std::sqrt(n));

  // Kolmogorov and Smirnov: a greater distance has a probability below 1 in 1,000.
  std::sort(x.begin(), x.end());
  double distance = 0;
  for (int i = 0; i < n; ++i)
    if (i + 1 == n || x[i + 1] != x[i]) distance = std::max(distance, std::abs((i + 1.) / n - d.function(x[i])));
  EXPECT_LT(distance * std::sqrt(n), 1.95);
}

TEST_P(EveryDistribution, LeavesTheThreadAsItWas) {
  const ErrorCallBack callBack = [](ErrorContext*) { return 1; };
  std::vector<double> r;
  for (const bool fails : {false, true}) {
    // Uniform numbers of 0 lead to poles. Nothing may trap there, though the caller wants it to elsewhere.
    const std::vector<double> zeros(fails ? 10 : 5000);
    const StreamPtr doubles = streamOf(zeros), singles = streamOf(std::vector<float>(zeros.begin(), zeros.end()));
    const auto before = ozt_tup_kernel_SetMode(ERRMODE_ERRNO | TupModeFlushOn | TRAP_INVALID);
    ozt_tup_kernel_SetErrorCallBack(callBack);
    const auto mode = ozt_tup_kernel_GetMode();
    const std::uint32_t sse = _mm_getcsr(),
                        strictSse = (sse & ~(_MM_MASK_INVALID | _MM_MASK_DIV_ZERO)) | _MM_EXCEPT_DENORM;
    const std::uint16_t strictX87 = 0x37A;
    std::uint16_t x87, x87After;
    asm volatile("fnstcw %0\n\tfldcw %1" : "=m"(x87) : "m"(strictX87));
    _mm_setcsr(strictSse);

    int status = d.draw(doubles.get(), 1000, r);
    if (status == RngStatusWrongStreamKind) status = d.draw(singles.get(), 1000, r);

    const std::uint32_t sseAfter = _mm_getcsr();
    _mm_setcsr(sse);
    asm volatile("fnstcw %0\n\tfnclex\n\tfldcw %1" : "=m"(x87After) : "m"(x87));
    EXPECT_EQ(ozt_tup_kernel_GetMode(), mode);
    EXPECT_EQ(ozt_tup_kernel_SetErrorCallBack(nullptr), callBack);
    ozt_tup_kernel_SetMode(static_cast<std::uint32_t>(before));

    EXPECT_EQ(status, fails ? RngStatusCallbackEmpty : 0);
    EXPECT_EQ(sseAfter & ~(d.isGuarded ? 0 : _MM_EXCEPT_MASK), strictSse & ~(d.isGuarded ? 0 : _MM_EXCEPT_MASK));
    EXPECT_EQ(x87After, strictX87);
    EXPECT_TRUE(std::ranges::all_of(r, [](double x) { return std::isfinite(x); }));
  }
}

TEST_P(EveryDistribution, DrawsNothingForNoResults) {
  std::vector<double> r;
  for (int n : {0, -1}) {
    const StreamPtr stream = newStream(rng::id::MT19937), untouched = newStream(rng::id::MT19937);
    EXPECT_EQ(d.draw(stream.get(), n, r), 0);
    EXPECT_EQ(integers(stream, 1), integers(untouched, 1));
  }
}

INSTANTIATE_TEST_SUITE_P(Distributions, EveryDistribution, testing::ValuesIn(distributions),
                         [](const auto& info) { return std::string(info.param.name); });

TEST(Exponential, StaysFiniteAndAboveItsDisplacement) {
  const std::vector<double> u = {0.5, 0, -0.25, 1};
  constexpr double most = 744.4400719213812;  // -ln of the smallest number above 0
  std::vector<double> r(u.size());
  EXPECT_EQ(_gakdRngExponential(0, streamOf(u).get(), r.size(), r.data(), 3, 2), 0);
  EXPECT_NEAR(r[0], 3 + 2 * M_LN2, 1e-8);
  EXPECT_EQ(r, (std::vector<double>{r[0], 3 + 2 * most, 3 + 2 * most, 3}));
  EXPECT_EQ(_gakdRngExponential(RngMethodAccurate, streamOf(u).get(), r.size(), r.data(), 3, -1), 0);
  EXPECT_EQ(r, std::vector<double>(u.size(), 3));
}

}  // namespace

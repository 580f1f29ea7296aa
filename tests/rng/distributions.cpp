// What holds for every distribution: its results have its shape, and its caller's thread is left as it was.
#include "vs/rng/distributions.hpp"

#include <gsl/gsl_cdf.h>
#include <gtest/gtest.h>
#include <immintrin.h>

#include <algorithm>
#include <climits>
#include <cmath>
#include <cstring>
#include <functional>
#include <map>
#include <numeric>
#include <optional>
#include <random>
#include <variant>

#include "tests/rng/support/streams.hpp"
#include "vm/frame/mode.hpp"

namespace {

/// Draws n results and gives them as doubles, whatever their type.
using Draw = std::function<int(Stream*, int n, std::vector<double>& r)>;

// T and Parameters are deduced from the function alone. The type_identity_t keeps the arguments
// out of deduction, so that a 3 can be passed where the function wants a double.
template <class T, class... Parameters>
Draw draw(int (*f)(int, Stream*, int, T*, Parameters...), int method, std::type_identity_t<Parameters>... parameters) {
  return [=](Stream* stream, int n, std::vector<double>& r) {
    // One element more than asked for, to show writes past the end: it must still be 77 after the
    // call. Elements that a failing call doesn't reach stay 77 too, and a negative n leaves just
    // the guard.
    std::vector<T> x(std::max(n, 0) + 1, 77);
    const int status = f(method, stream, n, x.data(), parameters...);
    EXPECT_EQ(x.back(), 77);
    r.assign(x.begin(), x.end() - 1);
    return status;
  };
}

struct Moments {
  double mean, variance;
};

// One function serves both kinds of test: expectShape reads it as a cumulative probability,
// expectFrequencies as the probability of a single value. Without moments the checks of mean,
// variance and correlation are skipped.
struct Shape {
  std::function<double(double x)> function;  // the probability of a result up to x or, for integers, of x
  std::optional<Moments> moments;
  double error = 0;  // that a method makes in the probabilities of integers, as a fraction of them
};

// Bits to be combined with |. Real is the absence of Integer and can't be tested for by itself.
enum Trait {
  Real = 0,
  Integer = 1,
  RaisesFlags = 2,  // as it has no guard
};

struct Distribution {
  std::string name;
  Draw draw;
  Shape shape;
  int traits;
};

// GoogleTest finds this by argument-dependent lookup and prints the name in its messages instead
// of the bytes of the object.
void PrintTo(const Distribution& distribution, std::ostream* out) { *out << distribution.name; }

struct Table : std::vector<Distribution> {
  /// A distribution of reals in both precisions.
  template <class... Singles, class... Doubles>
  void add(const std::string& name, const Shape& shape, int traits,
           int (*singles)(int, Stream*, int, float*, Singles...),
           int (*doubles)(int, Stream*, int, double*, Doubles...), int method,
           std::type_identity_t<Doubles>... parameters) {
    // Both packs are expanded in step, so the two functions must take equally many parameters. The
    // suffixes keep the names of the two entries apart, as test names must be unique.
    push_back({name + "Single", draw(singles, method, static_cast<Singles>(parameters)...), shape, traits});
    push_back({name + "Double", draw(doubles, method, parameters...), shape, traits});
  }
  template <class... Parameters>
  void add(const std::string& name, const Shape& shape, int traits,
           int (*integers)(int, Stream*, int, std::int32_t*, Parameters...), int method,
           std::type_identity_t<Parameters>... parameters) {
    push_back({name, draw(integers, method, parameters...), shape, traits});
  }
};

/// The shape of 3 + 2x, x having this one.
Shape moved(const std::function<double(double)>& function, std::optional<Moments> x = {}) {
  // Displacement moves only the mean, and the scale enters the variance squared: a uniform number
  // with mean 1/2 and variance 1/12 becomes one with 4 and 1/3. The 3 and 2 must agree with the
  // arguments that the table passes to the functions.
  if (x) x = {3 + 2 * x->mean, 4 * x->variance};
  return {[=](double y) { return function((y - 3) / 2); }, x};
}

/// A distribution's name with its parameters, of letters, digits and underscores.
std::string named(std::string name, std::initializer_list<double> parameters) {
  // GoogleTest takes no other characters in the names of parameterized tests: 0.25 becomes _0_25
  // and 3e-8 becomes _3e_08. As %g writes six significant digits, parameters that differ only
  // beyond them would get the same name.
  for (double x : parameters) {
    char text[32];
    std::snprintf(text, sizeof text, "_%g", x);
    for (const char* c = text; *c != 0; ++c) name += std::isalnum(*c) ? *c : '_';
  }
  return name;
}

Table distributions() {
  Table all;
  const auto uniform = [](double x) { return x; };
  // Bounds of 3 and 5 are the same as a displacement of 3 and a scale of 2, so moved() fits here
  // as well.
  all.add("Uniform", moved(uniform, {{1 / 2., 1 / 12.}}), RaisesFlags, _gaksRngUniform, _gakdRngUniform, 0, 3, 5);
  // The upper bound is excluded: -2 to 3 are six values with a mean of 0.5 and a variance of (36 -
  // 1) / 12.
  const auto faces = [](double) { return 1 / 6.; };
  all.add("UniformInteger", {faces, {{0.5, 35 / 12.}}}, Integer | RaisesFlags, _gakiRngUniform, 0, -2, 4);

  const Shape normal = moved(gsl_cdf_ugaussian_P, {{0, 1}});
  all.add("GaussianBoxMuller", normal, Real, _gaksRngGaussian, _gakdRngGaussian, GaussianBoxMuller, 3, 2);
  all.add("GaussianBoxMuller2", normal, Real, _gaksRngGaussian, _gakdRngGaussian, GaussianBoxMuller2, 3, 2);
  all.add("GaussianInverse", normal, Real, _gaksRngGaussian, _gakdRngGaussian, GaussianInverse, 3, 2);
  // These are the moments of exp(g), g being Gaussian with mean 0.25 and deviation 0.5: the mean
  // is exp(0.25 + 0.25 / 2), and the variance is its square times exp(0.25) - 1. Displacement and
  // scale come on top through moved().
  const Shape lognormal = moved([](double x) { return gsl_cdf_lognormal_P(x, 0.25, 0.5); },
                                {{std::exp(0.375), std::exp(0.75) * std::expm1(0.25)}});
  for (const int method : {LognormalBoxMuller2, LognormalInverse})
    all.add(named("Lognormal", {1. * method}), lognormal, RaisesFlags, _gaksRngLognormal, _gakdRngLognormal, method,
            0.25, 0.5, 3, 2);

  const auto exponential = [](double x) { return 1 - std::exp(-x); };
  all.add("Exponential", moved(exponential, {{1, 1}}), Real, _gaksRngExponential, _gakdRngExponential, 0, 3, 2);
  // The exponent is -x * x and not half of that, which gives the mean of sqrt(pi) / 2 and the
  // variance of 1 - pi / 4.
  const auto rayleigh = [](double x) { return 1 - std::exp(-x * x); };
  all.add("Rayleigh", moved(rayleigh, {{std::sqrt(M_PI) / 2, 1 - M_PI / 4}}), Real, _gaksRngRayleigh, _gakdRngRayleigh,
          0, 3, 2);
  const auto weibull = [](double x) { return 1 - std::exp(-std::pow(x, 1.5)); };
  const double mean = std::tgamma(1 + 1 / 1.5);
  all.add("Weibull", moved(weibull, {{mean, std::tgamma(1 + 2 / 1.5) - mean * mean}}), Real, _gaksRngWeibull,
          _gakdRngWeibull, 0, 1.5, 3, 2);
  const auto laplace = [](double x) { return gsl_cdf_laplace_P(x, 1); };
  all.add("Laplace", moved(laplace, {{0, 2}}), Real, _gaksRngLaplace, _gakdRngLaplace, 0, 3, 2);
  // A Cauchy distribution has neither mean nor variance, so none are given and only its shape is
  // tested.
  const auto cauchy = [](double x) { return gsl_cdf_cauchy_P(x, 1); };
  all.add("Cauchy", moved(cauchy), RaisesFlags, _gaksRngCauchy, _gakdRngCauchy, 0, 3, 2);
  // This is the form for minima, with its long tail to the left. Hence Euler's constant is
  // negative in the mean; the form for maxima would have it positive.
  const auto gumbel = [](double x) { return 1 - std::exp(-std::exp(x)); };
  all.add("Gumbel", moved(gumbel, {{-0.5772156649015329, M_PI * M_PI / 6}}), Real, _gaksRngGumbel, _gakdRngGumbel, 0, 3,
          2);

  for (const double alpha : {0.2, 0.7, 1., 1.01, 3., 50.}) {
    const auto gamma = [=](double x) { return gsl_cdf_gamma_P(x, alpha, 1); };
    all.add(named("Gamma", {alpha}), {gamma, {{alpha, alpha}}}, Real, _gaksRngGamma, _gakdRngGamma, 0, alpha, 0, 1);
  }
  // Pairs with both parameters below 1, one on either side, some equal to 1 and both above.
  // Unequal ones mostly come in both orders, so that exchanging p and q shows.
  const double shapes[][2] = {{0.5, 0.74}, {0.74, 0.5}, {0.9, 0.9}, {0.4, 3},   {3, 0.4},
                              {1, 3},      {3, 1},      {1, 1},     {1.1, 1.2}, {30, 2}};
  for (const auto& [p, q] : shapes) {
    // The captures copy the values, as the function lives on in the table after the loop's
    // variables are gone.
    const auto beta = [p = p, q = q](double x) { return gsl_cdf_beta_P(x, p, q); };
    const double mean = p / (p + q);
    all.add(named("Beta", {p, q}), {beta, {{mean, mean * (1 - mean) / (p + q + 1)}}}, Real, _gaksRngBeta, _gakdRngBeta,
            0, p, q, 0, 1);
  }
  for (const int nu : {1, 2, 3, 7, 8, 16, 18}) {
    const auto chiSquare = [=](double x) { return gsl_cdf_chisq_P(x, nu); };
    all.add(named("ChiSquare", {1. * nu}), {chiSquare, {{1. * nu, 2. * nu}}}, Real, _gaksRngChiSquare,
            _gakdRngChiSquare, 0, nu);
  }

  const auto bernoulli = [](double k) { return k == 0 ? 0.7 : 0.3; };
  all.add("Bernoulli", {bernoulli, {{0.3, 0.21}}}, Integer | RaisesFlags, _gakiRngBernoulli, 0, 0.3);
  // The results count failures before the first success, so they start at 0: the mean is 0.9 / 0.1
  // = 9 and the variance 0.9 / 0.01 = 90.
  const auto geometric = [](double k) { return 0.1 * std::pow(0.9, k); };
  all.add("Geometric", {geometric, {{9, 90}}}, Integer, _gakiRngGeometric, 0, 0.1);

  for (const double mean : {0.5, 7., 26.99, 27., 90., 5000., 3e6}) {
    // Taken through logarithms, since the power and the factorial would overflow on their own: for
    // a mean of 5000 both are far beyond the range of a double.
    const auto poisson = [=](double k) { return std::exp(k * std::log(mean) - mean - std::lgamma(k + 1)); };
    const std::string name = named("Poisson", {mean});
    all.add(name, {poisson, {{mean, mean}}}, Integer, _gakiRngPoisson, PoissonExact, mean);
    all.add(name + "Approximate", {poisson, {{mean, mean}}, 0.003}, Integer, _gakiRngPoisson, PoissonApproximate, mean);
  }

  for (const double mean : {0.03, 0.3, 9., 2000.}) {
    const auto poisson = [=](double k) { return std::exp(k * std::log(mean) - mean - std::lgamma(k + 1)); };
    const auto each = [=](Stream* stream, int n, std::vector<double>& r) {
      // Others of every size between those that count.
      const double others[] = {-1, 1e-3, 1e9, 70, NAN, 0.5, 0};
      std::vector<double> means(2 * std::max(n, 0));
      // Even places hold the mean under test and odd ones go round the seven others: place 1 has
      // -1, place 3 has 1e-3 and place 15 has -1 again. Only the even results are handed on, so
      // neighbours mustn't influence them, not even those whose mean is negative or NAN.
      for (std::size_t i = 0; i < means.size(); ++i) means[i] = i % 2 ? others[i / 2 % 7] : mean;
      std::vector<std::int32_t> x(means.size());
      const int status = _gakiRngPoissonV(0, stream, 2 * n, x.data(), means.data());
      r.clear();
      for (std::size_t i = 0; i < x.size(); i += 2) r.push_back(x[i]);
      return status;
    };
    all.push_back({named("PoissonVarying", {mean}), each, {poisson, {{mean, mean}}, 0.003}, Integer});
  }

  const double negativeBinomials[][2] = {{3, 0.5},   {0.5, 0.05}, {1, 0.01},    {50, 0.3},  {5, 0.01},
                                         {1e5, 0.1}, {2.1, 1e-4}, {1.9, 0.005}, {0.5, 1e-5}};
  for (const auto& [a, p] : negativeBinomials) {
    const auto negativeBinomial = [a = a, p = p](double k) {
      // The probability of k failures before success number a, with gamma functions because a
      // needn't be whole. log1p keeps the digits of p that 1 - p would lose when p is as small as
      // 1e-5.
      return std::exp(std::lgamma(k + a) - std::lgamma(a) - std::lgamma(k + 1) + a * std::log(p) + k * std::log1p(-p));
    };
    const double mean = a * (1 - p) / p;
    all.add(named("NegativeBinomial", {a, p}), {negativeBinomial, {{mean, mean / p}}}, Integer, _gakiRngNegbinomial, 0,
            a, p);
  }

  const struct {
    int trials;
    double p;
  } binomials[] = {{1, 0.5},   {10, 0.3},   {200, 0.1},         {59, 0.5},     {100, 0.3},
                   {100, 0.7}, {1000, 0.2}, {2000000000, 3e-8}, {3000000, 0.5}};
  for (const auto& [trials, p] : binomials) {
    const auto binomial = [trials = trials, p = p](double k) {
      // A result above the number of trials is impossible. With a probability of 0 it counts as
      // observed but not expected, and so raises the chi-square.
      return k > trials ? 0
                        : std::exp(std::lgamma(trials + 1.) - std::lgamma(k + 1) - std::lgamma(trials - k + 1) +
                                   k * std::log(p) + (trials - k) * std::log1p(-p));
    };
    all.add(named("Binomial", {1. * trials, p}), {binomial, {{trials * p, trials * p * (1 - p)}}, 0.005},
            Integer | RaisesFlags, _gakiRngBinomial, 0, trials, p);
  }

  const struct {
    int lot, sample, marked;
  } lots[] = {{2, 1, 1},
              {10, 5, 3},
              {100, 80, 30},
              {100, 30, 80},
              {100, 60, 60},
              {5000000, 3000, 50000},
              {400, 199, 160},
              {400, 201, 240},
              {2000000000, 30000, 4000000},
              {2000000000, 1100000000, 3000000}};
  for (const auto& [lot, sample, marked] : lots) {
    // Minus infinity makes the whole probability 0 after exp. In a lot of 100 with a sample of 80
    // and 30 marked, 9 marked ones would need 71 of the 70 others, so the results start at 10.
    const auto lnChoose = [](double n, double k) {
      return k < 0 || k > n ? -INFINITY : std::lgamma(n + 1) - std::lgamma(k + 1) - std::lgamma(n - k + 1);
    };
    const auto hypergeometric = [=, lot = lot, sample = sample, marked = marked](double k) {
      return std::exp(lnChoose(marked, k) + lnChoose(lot - marked, sample - k) - lnChoose(lot, sample));
    };
    // The division must be one of doubles, or the share would be 0. For {10, 5, 3} the share is
    // 0.3, the mean 1.5 and the variance 1.5 * 0.7 * 5 / 9, the last factor being what drawing
    // without replacement takes off.
    const double share = marked / double(lot), mean = sample * share;
    all.add(named("Hypergeometric", {1. * lot, 1. * sample, 1. * marked}),
            {hypergeometric, {{mean, mean * (1 - share) * (lot - sample) / (lot - 1.)}}}, Integer,
            _gakiRngHypergeometric, 0, lot, sample, marked);
  }
  return all;
}

class EveryDistribution : public testing::TestWithParam<Distribution> {
 protected:
  const Distribution& d = GetParam();
};

/// Kolmogorov and Smirnov: a greater distance has a probability below 1 in 1,000. Some places are enough to look at.
void expectShape(std::vector<double> x, const Shape& shape) {
  const double n = x.size();
  std::sort(x.begin(), x.end());
  double distance = 0;
  int places = 0;
  // The condition below picks the last of equal results, because only there is (i + 1) / n the
  // fraction of results up to x[i].
  for (std::size_t i = 0; i + 1 < x.size(); i += 100)
    if (x[i + 1] != x[i]) {
      distance = std::max(distance, std::abs((i + 1) / n - shape.function(x[i])));
      ++places;
    }
  // The probability of more than 1.95 is about 2 * exp(-2 * 1.95 * 1.95), or 0.001.
  EXPECT_LT(distance * std::sqrt(n), 1.95);
  // Results that are all equal would leave no place to compare and a distance of 0. So more than
  // half of the places looked at must have different neighbours: of 300,000 results 3,000 are
  // looked at, and over 1,500 must count.
  EXPECT_GT(places, n / 200);
}

/// Chi-square over the values, rare ones put together.
void expectFrequencies(const std::vector<double>& x, const Shape& shape) {
  std::map<double, int> counts;
  for (double value : x) ++counts[value];
  double square = 0, probability = 0, total = 0;
  int observed = 0, cells = 0;
  // Closes the current cell and starts an empty one. What the method's known error explains is
  // taken off the difference first: with 10,000 expected and an error of 0.003, a difference of up
  // to 30 adds nothing.
  const auto endCell = [&] {
    const double expected = probability * x.size();
    const double difference = std::max(std::abs(observed - expected) - shape.error * expected, 0.);
    square += difference * difference / expected;
    ++cells;
    total += probability;
    probability = observed = 0;
  };
  // Goes through the integers between the extremes and not just through the counts, so that a
  // value which never occurs still adds its probability to what was expected.
  for (double k = counts.begin()->first; k <= counts.rbegin()->first; ++k) {
    const auto value = counts.find(k);
    if (value != counts.end()) observed += value->second;
    probability += shape.function(k);
    // The chi-square distribution is only an approximation, and a poor one for cells that expect
    // few results. Values are therefore gathered until more than 25 are expected.
    if (probability * x.size() > 25) endCell();
  }
  // What's left goes with all that didn't occur.
  probability = std::max(1 - total, 1. / x.size());
  // The last cell has the values still open and both tails beyond the extremes. The lower bound on
  // its probability makes it expect at least one result, so nothing is divided by 0 when rounding
  // brings the total to 1 or above. Bernoulli numbers end this way, with two full cells and one
  // that expects 1 and has 0.
  endCell();
  EXPECT_GT(gsl_cdf_chisq_Q(square, std::max(cells - 1, 1)), 0.001) << square << " in " << cells << " cells";
}

TEST_P(EveryDistribution, HasItsMomentsAndItsShape) {
  constexpr int n = 300000;
  const StreamPtr stream = newStream(rng::id::MT19937, {1234});
  std::vector<double> x;
  ASSERT_EQ(d.draw(stream.get(), n, x), 0);

  if (d.shape.moments) {
    const auto [mean, variance] = *d.shape.moments;
    // Each within four deviations of what it estimates.
    const auto expectMean = [&](double expected, auto f) {
      double sum = 0, squares = 0;
      for (double y : x) sum += f(y), squares += f(y) * f(y);
      EXPECT_NEAR(sum / n, expected, 4 * std::sqrt((squares / n - sum / n * sum / n) / n));
    };
    expectMean(mean, [](double y) { return y; });
    expectMean(variance, [=](double y) { return (y - mean) * (y - mean); });
    // Neighbours know nothing of each other.
    double product = 0;
    for (int i = 1; i < n; ++i) product += (x[i] - mean) * (x[i - 1] - mean);
    // The correlation of independent neighbours has a deviation of 1 / sqrt(n), so 4 of them are
    // about 0.0073 here.
    EXPECT_NEAR(product / n / variance, 0, 4 / std::sqrt(n));
  }
  if (d.traits & Integer)
    expectFrequencies(x, d.shape);
  else
    expectShape(std::move(x), d.shape);
}

TEST_P(EveryDistribution, GivesTheSameHoweverRequestsAreSplit) {
  // Together 8,632 results, in requests of one, just below and above powers of two, and odd sizes.
  // A method that makes numbers in pairs or blocks must keep the rest in the stream for the next
  // request.
  const int parts[] = {1, 1, 3, 1024, 7, 1, 2047, 513, 5000, 2, 31, 1, 1};
  const StreamPtr whole = newStream(rng::id::MT19937, {5}), split = newStream(rng::id::MT19937, {5});
  std::vector<double> expected, got, part;
  ASSERT_EQ(d.draw(whole.get(), std::accumulate(std::begin(parts), std::end(parts), 0), expected), 0);
  for (int n : parts) {
    ASSERT_EQ(d.draw(split.get(), n, part), 0);
    got.insert(got.end(), part.begin(), part.end());
  }
  // The last digits may come from other kernels.
  for (std::size_t i = 0; i < got.size(); ++i)
    ASSERT_NEAR(got[i], expected[i], d.traits & Integer ? 0 : 1e-5 * (1 + std::abs(expected[i]))) << i;
}

/// Arrays that aren't filled to their end must not be read there.
[[gnu::noinline]] void leaveNumbersThatTrap() {
  // Fills 128 KiB of stack that the next call will use for its own frames. The function mustn't be
  // inlined, or the array would lie in the caller's frame, and volatile keeps stores that nobody
  // reads.
  volatile std::uint64_t stack[16384];
  for (volatile std::uint64_t& x : stack) x = 0x7FF4000000000000;  // a signalling NaN
}

TEST_P(EveryDistribution, LeavesTheThreadAsItWas) {
  const ErrorCallBack callBack = [](ErrorContext*) { return 1; };
  std::vector<double> r;
  // With ten numbers for 1,001 results the stream runs dry halfway, so the way out through an
  // error is tested as well as the normal one.
  for (const bool fails : {false, true}) {
    // Uniform numbers of 0 and of 1, to which generators may round, lead to poles. Nothing may trap there, though the
    // caller wants it to elsewhere.
    std::vector<double> u(fails ? 10 : 20000);
    std::mt19937 random;
    // About one number in eight is exactly 0 or 1, and the others are multiples of 2^-32 below 1.
    // The generator has its default seed, so each run sees the same numbers.
    for (double& x : u) x = random() % 8 == 0 ? random() % 2 : random() * 0x1p-32;
    const StreamPtr doubles = streamOf(u), singles = streamOf(std::vector<float>(u.begin(), u.end()));
    const auto before = ozt_tup_kernel_SetMode(ERRMODE_ERRNO | TupModeFlushOn | TRAP_INVALID);
    ozt_tup_kernel_SetErrorCallBack(callBack);
    const auto mode = ozt_tup_kernel_GetMode();
    // Invalid operations and divisions by zero are unmasked, so that they trap. The denormal flag
    // is raised beforehand: flags are sticky, so a draw that clears them instead of restoring them
    // loses it and is found out.
    const std::uint32_t sse = _mm_getcsr(),
                        strictSse = (sse & ~(_MM_MASK_INVALID | _MM_MASK_DIV_ZERO)) | _MM_EXCEPT_DENORM;
    // The x87 default of 0x37F with the masks for invalid operations and division by zero removed.
    const std::uint16_t strictX87 = 0x37A;
    std::uint16_t x87, x87After;
    asm volatile("fnstcw %0\n\tfldcw %1" : "=m"(x87) : "m"(strictX87));
    _mm_setcsr(strictSse);

    constexpr int n = 1001;  // not a number of whole vectors
    // Must come right before the draw, as other calls in between would write over these parts of
    // the stack.
    leaveNumbersThatTrap();
    int status = d.draw(doubles.get(), n, r);
    // Distributions differ in the kind of stream they read, and those that want singles refuse the
    // doubles. The numbers are the same in both.
    if (status == RngStatusWrongStreamKind) status = d.draw(singles.get(), n, r);

    // Read before anything else can raise a flag. The caller's state is restored before the first
    // expectation too, as the test framework's own arithmetic shouldn't run with traps enabled.
    const std::uint32_t sseAfter = _mm_getcsr(), ignored = d.traits & RaisesFlags ? _MM_EXCEPT_MASK : 0;
    _mm_setcsr(sse);
    // The exception flags are cleared before the old control word is loaded, since one still
    // pending that this word unmasks would be raised by the next x87 instruction.
    asm volatile("fnstcw %0\n\tfnclex\n\tfldcw %1" : "=m"(x87After) : "m"(x87));
    EXPECT_EQ(ozt_tup_kernel_GetMode(), mode);
    EXPECT_EQ(ozt_tup_kernel_SetErrorCallBack(nullptr), callBack);
    ozt_tup_kernel_SetMode(static_cast<std::uint32_t>(before));

    EXPECT_EQ(status, fails ? RngStatusCallbackEmpty : 0);
    // Setting the flag bits on both sides takes them out of the comparison for distributions that
    // may raise them. Masks, rounding and flushing must agree for all.
    EXPECT_EQ(sseAfter | ignored, strictSse | ignored);
    EXPECT_EQ(x87After, strictX87);
    // Holds after a failure as well, where the results that weren't reached still have the 77 they
    // were filled with.
    EXPECT_TRUE(std::ranges::all_of(r, [](double x) { return std::isfinite(x); }));
  }
}

TEST_P(EveryDistribution, DrawsNothingForNoResults) {
  std::vector<double> r;
  for (int n : {0, -1}) {
    const StreamPtr stream = newStream(rng::id::MT19937), untouched = newStream(rng::id::MT19937);
    EXPECT_EQ(d.draw(stream.get(), n, r), 0);
    // The next integer equals that of a twin that was never drawn from, so a request for nothing
    // may not even take a number in advance.
    EXPECT_EQ(integers(stream, 1), integers(untouched, 1));
  }
}

INSTANTIATE_TEST_SUITE_P(Distributions, EveryDistribution, testing::ValuesIn(distributions()),
                         [](const auto& info) { return info.param.name; });

// Poles are left out for the largest finite numbers, and accurate methods keep to the side of the displacement.
TEST(Transformations, FollowTheirFormulas) {
  constexpr double most = 744.4400719213812;  // -ln of the smallest number above 0
  // The tangent of an eighth of pi. The Cauchy case reaches it with u = 0.375, as pi * (u - 0.5)
  // is then -pi / 8.
  constexpr double tangent = 0.41421356237309503;
  const struct {
    Draw draw;
    // There may be more uniform numbers than results. Laplace takes two for each: the first gives
    // the size and the second the sign, so {0.5, 0.6} gives 3 - 2 ln 2. The second lognormal
    // Box-Muller case takes a radius of sqrt(-2 * ln(exp(-0.5))) = 1 and a quarter turn, hence e.
    // For geometric numbers 0 counts as the smallest single, 2^-149, and with p = 0.5 gives 149.
    std::vector<double> u, expected;
  } cases[] = {
      {draw(_gakdRngExponential, 0, 3, 2), {0.5, 0, -0.25, 1}, {3 + 2 * M_LN2, 3 + 2 * most, 3 + 2 * most, 3}},
      {draw(_gakdRngExponential, RngMethodAccurate, 3, -1), {0.5, 0, -0.25, 1}, {3, 3, 3, 3}},
      {draw(_gakdRngRayleigh, 0, 3, 2), {0.5, 0, 1}, {3 + 2 * std::sqrt(M_LN2), 3 + 2 * std::sqrt(most), 3}},
      {draw(_gakdRngRayleigh, RngMethodAccurate, 3, -1), {0.5, 0}, {3, 3}},
      {draw(_gakdRngWeibull, 0, 0.5, 3, 2), {0.5, 0, 1}, {3 + 2 * M_LN2 * M_LN2, 3 + 2 * most * most, 3}},
      {draw(_gakdRngWeibull, RngMethodAccurate, 1, 3, -2), {0.5, 1}, {3, 3}},
      {draw(_gakdRngLaplace, 0, 3, 2), {0.5, 0.5, 0.5, 0.6, 0, 0.1}, {3 + 2 * M_LN2, 3 - 2 * M_LN2, 3 + 2 * most}},
      {draw(_gakdRngCauchy, RngMethodAccurate, 3, 2), {0.5, 0.375, 0.75}, {3, 3 - 2 * tangent, 5}},
      {draw(_gakdRngGumbel, 0, 3, 2), {1 / M_E, 1, 0.5}, {3, 3 - 2 * most, 3 + 2 * std::log(M_LN2)}},
      {draw(_gakdRngLognormal, LognormalInverse, 0, 1, 3, 2), {0.5}, {5}},
      {draw(_gakdRngLognormal, LognormalInverse | RngMethodAccurate, 0, 1, 3, -2), {0.5}, {3}},
      {draw(_gakdRngLognormal, LognormalBoxMuller2 | RngMethodAccurate, 0, 1, 3, 2),
       {std::exp(-0.5), 0.25},
       {3 + 2 * M_E}},
      // Integers, from single uniform numbers; 1 among them counts as the number below it.
      {draw(_gakiRngBernoulli, 0, 0.5), {0, 0.25, 0.5, 0.75, 1}, {1, 1, 0, 0, 0}},
      {draw(_gakiRngBernoulli, 0, 1), {0, 0.5, 1}, {1, 1, 1}},
      {draw(_gakiRngBernoulli, 0, 0), {0, 0.5, 1}, {0, 0, 0}},
      {draw(_gakiRngGeometric, 0, 0.5), {0.3, 0.1, 1, 0}, {1, 3, 0, 149}},
      {draw(_gakiRngGeometric, 0, 1), {0.5, 0, 1}, {0, 0, 0}},
      {draw(_gakiRngGeometric, 0, 1e-9), {0.5, 0}, {693147200, INT_MAX}},
      {draw(_gakiRngGeometric, 0, 1e-20), {0.5, 1}, {INT_MAX, INT_MAX}},
      {draw(_gakiRngNegbinomial, 0, 1, 0.01), {0.5, 0.999, 0, 0.015}, {68, 687, 0, 1}},
      {draw(_gakiRngNegbinomial, 0, 1, 1e-5), {0.5, 0.9, 0.99, 0, 2e-5}, {69314, 230257, 460514, 0, 2}},
      {draw(_gakiRngNegbinomial, 0, 1, 1e-12), {0.5, 1e-4, 1}, {INT_MAX, 100005000, INT_MAX}},
      {draw(_gakiRngNegbinomial, 0, 0.3, 1e-16), {0.5, 0.999}, {INT_MAX, INT_MAX}},
      {draw(_gakiRngNegbinomial, 0, 2e5, 1e-11), {0.5, 0.999}, {INT_MAX, INT_MAX}},
  };
  std::vector<double> r;
  for (const auto& c : cases) {
    const StreamPtr doubles = streamOf(c.u), singles = streamOf(std::vector<float>(c.u.begin(), c.u.end()));
    int status = c.draw(doubles.get(), c.expected.size(), r);
    if (status == RngStatusWrongStreamKind) status = c.draw(singles.get(), c.expected.size(), r);
    EXPECT_EQ(status, 0);
    // The tolerance is relative: an expected 0 must be met exactly, 460514 leaves no room for
    // another integer, and INT_MAX allows about 43.
    for (std::size_t i = 0; i < r.size(); ++i)
      EXPECT_NEAR(r[i], c.expected[i], 2e-8 * std::abs(c.expected[i])) << &c - cases << ' ' << i;
  }
}

/// Members of a distribution for any parameters, and their moments.
struct Family {
  const char* name;
  // A plain function pointer, so neither the members nor the source of parameters may capture
  // anything. A member takes its parameters from any() and gives the moments for just the values
  // it passes on, after their conversion to int or float.
  std::pair<Draw, Moments> (*member)(double (*any)(double from, double to));
};

const Family families[] = {
    {"Poisson",
     [](auto any) {
       const double mean = any(1e-2, 1e9);
       return std::pair(draw(_gakiRngPoisson, PoissonExact, mean), Moments{mean, mean});
     }},
    {"ApproximatePoisson",
     [](auto any) {
       const double mean = any(1e-2, 1e9);
       return std::pair(draw(_gakiRngPoisson, PoissonApproximate, mean), Moments{mean, mean});
     }},
    {"Binomial",
     [](auto any) {
       const int trials = any(1, 2e9);
       // The lower limit depends on the number of trials, so that the mean is at least about 0.1
       // and the results aren't nearly all 0.
       const double p = any(0.1 / trials, 1);
       return std::pair(draw(_gakiRngBinomial, 0, trials, p), Moments{trials * p, trials * p * (1 - p)});
     }},
    {"Hypergeometric",
     [](auto any) {
       // The order matters: the limits of the other two come from lot, which must be at least 100
       // so that lot / 100 isn't 0.
       const int lot = any(100, 2e9), marked = any(lot / 100, lot), sample = any(10, lot);
       const double share = 1. * marked / lot, mean = sample * share;
       return std::pair(draw(_gakiRngHypergeometric, 0, lot, sample, marked),
                        Moments{mean, mean * (1 - share) * (lot - sample) / (lot - 1.)});
     }},
    {"NegativeBinomial",
     [](auto any) {
       // The mean is chosen and p follows from it, which keeps results within the range of an int
       // for any a. With a = 1 and a mean of 9, p is 0.1 and the variance 90.
       const double a = any(0.1, 1e8), mean = any(0.1, 1e7), p = a / (a + mean);
       return std::pair(draw(_gakiRngNegbinomial, 0, a, p), Moments{mean, mean / p});
     }},
    {"GammaSingle",
     [](auto any) {
       const float alpha = any(1e-2, 1e7);
       return std::pair(draw(_gaksRngGamma, 0, alpha, 0, 1), Moments{alpha, alpha});
     }},
    {"GammaDouble",
     [](auto any) {
       const double alpha = any(1e-2, 1e9);
       return std::pair(draw(_gakdRngGamma, 0, alpha, 0, 1), Moments{alpha, alpha});
     }},
    {"BetaSingle",
     [](auto any) {
       // q is never below p, so the mean is at most one half and the results stay where singles
       // lie closer together than near 1.
       const float p = any(1e-2, 1e6), q = any(p, 1e20);
       const double sum = 0. + p + q;
       return std::pair(draw(_gaksRngBeta, 0, p, q, 0, 1), Moments{p / sum, p / sum * q / sum / (sum + 1)});
     }},
    {"BetaSingleByInversion",
     [](auto any) {
       // A first parameter of exactly 1 would hardly ever come up by chance, so it has a family of
       // its own.
       const float q = any(1e-2, 1e20);
       const double sum = 1. + q;
       return std::pair(draw(_gaksRngBeta, 0, 1, q, 0, 1), Moments{1 / sum, q / sum / sum / (sum + 1)});
     }},
    {"BetaDouble",
     [](auto any) {
       // Nearer to 1 there are too few numbers to tell a deviation from.
       const double q = any(1e-2, 1e17), p = any(1e-2, 1e6 * q), sum = p + q;
       return std::pair(draw(_gakdRngBeta, 0, p, q, 0, 1), Moments{p / sum, p / sum * q / sum / (sum + 1)});
     }},
};

// Chosen examples have missed every fault that arithmetic too short for some parameters makes.
TEST(Families, HaveTheirMomentsForAnyParameters) {
  constexpr int n = 100000;
  const StreamPtr stream = newStream(rng::id::MT19937, {3});
  std::vector<double> x;
  for (const Family& family : families)
    for (int i = 0; i < 60; ++i) {
      const auto [draw, moments] = family.member([](double from, double to) {
        // Static, so that the sequence goes on from one call to the next. It has its default seed,
        // and a failure therefore comes back in the next run.
        static std::mt19937_64 random;
        // Uniform in the logarithm, so each power of ten is as likely as another: from 1e-2 to 1e9
        // the middle is about 3162, not 5e8.
        return from * std::exp(std::uniform_real_distribution()(random) * std::log(to / from));
      });
      ASSERT_EQ(draw(stream.get(), n, x), 0);
      double sum = 0, squares = 0, fourthPowers = 0;
      for (double y : x) {
        // Taken from the expected mean before squaring. With a mean of 1e9 the squares of the
        // results themselves would swamp a deviation of some 30,000.
        const double d = y - moments.mean;
        sum += d;
        squares += d * d;
        fourthPowers += d * d * d * d;
      }
      const double variance = squares / n;
      // Five deviations and not four, as ten families with 60 sets of parameters make 1,200
      // comparisons, and chance alone would exceed four in some runs.
      EXPECT_LT(std::abs(sum / n), 5 * std::sqrt(moments.variance / n))
          << family.name << " with a mean of " << moments.mean << " and a variance of " << moments.variance;
      // The variance of a squared deviation is its fourth moment less the square of its second,
      // both estimated from the results.
      EXPECT_LT(std::abs(variance - moments.variance), 5 * std::sqrt((fourthPowers / n - variance * variance) / n))
          << family.name << " with a mean of " << moments.mean << " and a variance of " << moments.variance;
    }
}

// The hat of negative binomial numbers has pieces that meet between two results. Great ones are some integers apart.
TEST(Hats, HaveNoSeams) {
  // The results lie about one or two deviations from the mean. With a = 1e9 and p = 0.6 the mean
  // is 666,666,667 and the deviation 33,333, so 666633344 is about one below. They must be
  // multiples of step, or they would never occur.
  const struct {
    double a, p, step;
    std::vector<double> results;
  } cases[] = {{1354117053, 0.9937620038, 1, {8497073, 8502925}},
               {1e9, 0.6, 64, {666600000, 666633344, 666700032, 666733312, 666733376}}};
  constexpr int n = 4000000;
  const StreamPtr stream = newStream(rng::id::MT19937, {3});
  std::vector<double> x;
  for (const auto& [a, p, step, results] : cases) {
    ASSERT_EQ(draw(_gakiRngNegbinomial, 0, a, p)(stream.get(), n, x), 0);
    for (const double k : results) {
      const double lnProbability =
          std::lgamma(k + a) - std::lgamma(a) - std::lgamma(k + 1) + a * std::log(p) + k * std::log1p(-p);
      // With results only at every 64th integer, each stands for 64 of them and comes up 64 times
      // as often as its own probability says.
      const double mean = n * step * std::exp(lnProbability);
      EXPECT_NEAR(std::ranges::count(x, k), mean, 5 * std::sqrt(mean)) << k;
    }
  }
}

// Nor are its points below 0 results of 0.
TEST(Hats, EndAtZero) {
  constexpr double a = 2.5, p = 0.0147;
  constexpr int n = 4000000;
  const StreamPtr stream = newStream(rng::id::MT19937, {3});
  std::vector<double> x;
  ASSERT_EQ(draw(_gakiRngNegbinomial, 0, a, p)(stream.get(), n, x), 0);
  // The probability of 0 is p^a, here about 2.6e-5, so some 105 zeros are expected and 51 more or
  // less allowed. Points below 0 that were rounded or cut to 0 would add to them.
  const double mean = n * std::pow(p, a);
  EXPECT_NEAR(std::ranges::count(x, 0.), mean, 5 * std::sqrt(mean));
}

// A stream keeps what follows from the parameters of its last numbers.
TEST(SetUps, BelongToTheirParameters) {
  const Draw draws[] = {
      draw(_gakiRngBinomial, 0, 1000, 0.03f),  // the same as the next one in single precision, but by another method
      draw(_gakiRngBinomial, 0, 1000, 0.03),
      draw(_gakiRngBinomial, 0, 1000, 0.4),
      draw(_gakiRngBinomial, 0, 20, 0.4),
      draw(_gakiRngPoisson, PoissonExact, 5),
      draw(_gakiRngPoisson, PoissonExact, 50),
      draw(_gakiRngPoisson, PoissonExact, 6),
      draw(_gakiRngPoisson, PoissonExact, 63.9999999),  // a mode of 63, though a mean of 64 in single precision
      draw(_gakiRngPoisson, PoissonExact, 64),
      draw(_gakiRngHypergeometric, 0, 1000, 100, 300),
      draw(_gakiRngHypergeometric, 0, 1000, 300, 300),
      draw(_gakiRngNegbinomial, 0, 3, 0.5),
      draw(_gakiRngNegbinomial, 0, 300, 0.5),
      draw(_gakiRngNegbinomial, 0, 3e7, 0.5),
      draw(_gakiRngNegbinomial, 0, 300, 0.5),
  };
  // Both start with the same seed and make the same draws. One keeps its set-ups from draw to
  // draw, the other has them deleted before each and must make them anew, so any difference comes
  // from a set-up used for the wrong parameters.
  const StreamPtr keeping = newStream(rng::id::MT19937), forgetful = newStream(rng::id::MT19937);
  std::vector<double> x, expected;
  for (const Draw& draw : draws) {
    // A request for nothing makes the set-up without moving the generator. The image saved next
    // thus has the new set-up and stands exactly before the 1,000 numbers that the loaded streams
    // must repeat.
    EXPECT_EQ(draw(keeping.get(), 0, x), 0);
    const Image image = save(keeping);
    EXPECT_EQ(draw(keeping.get(), 1000, x), 0);
    __gakDeleteChunks(forgetful.get());
    EXPECT_EQ(draw(forgetful.get(), 1000, expected), 0);
    EXPECT_EQ(x, expected) << &draw - draws;

    // Whatever an image has behind the parameters, it must not be believed.
    const std::size_t newestChunk = 20 + properties(rng::id::MT19937).state_size - sizeof(Stream) + 24;
    // The three doubles in front stay undamaged, so that parameters stored there still match and
    // the stream has no reason from them to make the set-up again.
    const std::size_t setUp = newestChunk + 3 * sizeof(double);
    // Applied by exclusive or: 0 leaves the image as it was and tests plain loading, 0xFF inverts
    // all bits, and 0x7F leaves the top bit of each byte.
    for (const int damage : {0, 0xFF, 0x7F}) {
      Image damaged = image;
      for (std::size_t i = setUp; i < damaged.size() && i < setUp + 450; ++i) damaged[i] ^= damage;
      const StreamPtr loaded = loadFromFile(damaged, 0);
      EXPECT_EQ(draw(loaded.get(), 1000, x), 0);
      ASSERT_EQ(x, expected) << &draw - draws;
    }
  }
}

// They are saved with their stream, and other programs read them.
TEST(SetUps, HaveTheirPlaces) {
  // The alternative that the variant holds decides how many bytes are read at the offset, so 64.f
  // and 64. describe different layouts.
  struct Number {
    int offset;
    std::variant<float, double> value;
  };
  const struct {
    Draw draw;
    ChunkId id;
    // Offsets are bytes from the start of the chunk's data. Small parameters have probabilities
    // there: a Poisson mean of 2 has exp(-2) for 0 and 3 * exp(-2) for up to 1, and {3, 0.5} has
    // 0.125 and 0.3125 likewise. Greater ones have ratios of neighbours, such as 64 / 65 for 65
    // against 64 with a mean of 64.
    std::vector<Number> numbers;
  } cases[] = {
      {draw(_gakiRngPoisson, PoissonExact, 64),
       ChunkPoisson,
       {{0, 64.f}, {4, 64.f}, {8, 1 / 64.f}, {20, 15.5f}, {48, 64.5f}, {52, 49.f}, {84, 63 / 64.f}, {208, 64 / 65.f}}},
      {draw(_gakiRngPoisson, PoissonExact, 2), ChunkPoisson, {{336, 2.}, {344, std::exp(-2)}, {352, 3 * std::exp(-2)}}},
      {draw(_gakiRngNegbinomial, 0, 3, 0.5), ChunkNegbinomial, {{0, 3.}, {8, 0.5}, {16, 0.125}, {24, 0.3125}}},
      {draw(_gakiRngNegbinomial, 0, 300, 0.5),
       ChunkNegbinomial,
       {{16, 299.f}, {36, 1.f}, {40, 1.f}, {296, 599 / 600.f}, {552, 1911.68350f}, {560, 275.f}}},
      {draw(_gakiRngNegbinomial, 0, 3e7, 0.5), ChunkNegbinomial, {{16, 29999999.}, {56, 1.}}},
      {draw(_gakiRngBinomial, 0, 10, 0.25),
       ChunkBinomial,
       {{0, 10.}, {8, 0.25}, {16, 11 / 3.}, {24, 1 / 3.}, {32, std::pow(0.75, 10)}}},
      {draw(_gakiRngBinomial, 0, 400, 0.25),
       ChunkBinomial,
       {{0, 400.}, {16, 75.f}, {24, 100.f}, {56, 100.5f}, {100, 1 / 3.f}, {104, 300 / 301.f}, {232, 300 / 303.f}}},
      {draw(_gakiRngHypergeometric, 0, 100, 10, 30),
       ChunkHypergeometric,
       {{0, 100.}, {8, 30.}, {16, 10.}, {32, 3.}, {40, 0.02291724046}}},
      {draw(_gakiRngHypergeometric, 0, 1000, 200, 500),
       ChunkHypergeometric,
       {{24, 19.f}, {36, 91.f}, {40, 110.f}, {48, 400.5f}, {52, 100.5f}, {88, 0.987630f}, {344, 0.987630f}}},
  };
  const StreamPtr stream = newStream(rng::id::MT19937);
  std::vector<double> r;
  for (const auto& c : cases) {
    // No results are needed, as the set-up is made even for a request of 0.
    EXPECT_EQ(c.draw(stream.get(), 0, r), 0);
    const char* const data = static_cast<const char*>(__gakSearchChunk(stream.get(), c.id));
    ASSERT_NE(data, nullptr);
    for (const Number& number : c.numbers)
      std::visit(
          [&](auto expected) {
            // Copied into a variable of the expected type, which needs no alignment in the chunk.
            // The tolerance is a multiple of the expected number, so those in the table must be
            // positive.
            auto value = expected;
            std::memcpy(&value, data + number.offset, sizeof value);
            EXPECT_NEAR(value, expected, 2e-6 * expected) << &c - cases << ": " << number.offset;
          },
          number.value);
  }

  // A gamma number that wasn't needed: the uniform number for the test, then the Gaussian one.
  const StreamPtr chosen = streamOf(std::vector<double>{0.5, 0.3, 0.125, 0.7});
  EXPECT_EQ(draw(_gakdRngGamma, 0, 3, 0, 1)(chosen.get(), 1, r), 0);
  const double* const kept = static_cast<const double*>(__gakSearchChunk(chosen.get(), ChunkGammaDouble));
  EXPECT_EQ(kept[0], 0.7);
  // The numbers 0.5 and 0.125 make a pair of Gaussian ones: a radius of sqrt(2 ln 2) at an eighth
  // of a turn, where sine and cosine are both sqrt(1/2). Each is thus sqrt(ln 2), whichever of
  // them is kept.
  EXPECT_NEAR(kept[1], std::sqrt(M_LN2), 1e-7);
}

TEST(Parameters, OutsideTheirRangeAreRefused) {
  // NAN needs cases of its own because each ordered comparison with it is false, so a check for
  // values that are too small or too large lets it through. 0x1p31 is the first mean beyond the
  // largest int. The Poisson case with method 2 has a valid mean, so there it's the method that
  // must be refused.
  const Draw draws[] = {
      draw(_gakdRngGamma, 0, 0, 0, 1),
      draw(_gaksRngGamma, 0, NAN, 0, 1),
      draw(_gakdRngBeta, 0, -1, 2, 0, 1),
      draw(_gaksRngBeta, 0, 0.3, INFINITY, 0, 1),
      draw(_gakdRngChiSquare, 0, 0),
      draw(_gakdRngChiSquare, 0, -4),
      draw(_gakiRngPoisson, PoissonExact, 0),
      draw(_gakiRngPoisson, PoissonExact, 0x1p31),
      draw(_gakiRngPoisson, PoissonApproximate, NAN),
      draw(_gakiRngPoisson, 2, 5),
      draw(_gakiRngBinomial, 0, -1, 0.5),
      draw(_gakiRngBinomial, 0, 10, 1.5),
      draw(_gakiRngBinomial, 0, 10, NAN),
      draw(_gakiRngHypergeometric, 0, 10, 11, 5),
      draw(_gakiRngHypergeometric, 0, 10, 5, -1),
      draw(_gakiRngNegbinomial, 0, 0, 0.5),
      draw(_gakiRngNegbinomial, 0, INFINITY, 0.5),
      draw(_gakiRngNegbinomial, 0, 3, 0),
      draw(_gakiRngNegbinomial, 0, 3, NAN),
  };
  const StreamPtr stream = newStream(rng::id::MT19937);
  std::vector<double> r;
  for (const Draw& draw : draws) EXPECT_EQ(draw(stream.get(), 10, r), StatusBadArgument) << &draw - draws;
}

}  // namespace

// Binomial numbers: the successes among some trials. They are drawn for the less probable outcome, by inversion of the
// distribution function up to a mean of 30 and by rejection from there on.
#include <cstddef>

#include "vs/rng/distributions/cumulative.hpp"
#include "vs/rng/distributions/rejection.hpp"
#include "vs/rng/scalar.hpp"

namespace rng {
namespace {

/// The parameters, and what follows from them for the less probable outcome.
struct Binomial {
  int trials;
  double probability;
  bool isReflected = probability >= 0.5;
  double less = isReflected ? 1 - probability : probability, more = isReflected ? probability : 1 - probability;
  double mean = trials * less;
};

/// What a stream keeps: a table or a hat. Saved streams have all of it for other programs to read.
struct Setup {
  struct Table {
    double a, odds, f[62];
  };
  struct Hat {
    float variance, fractionalMode, mode;
    float triangle, parallelogram, left, right, triangleShare, parallelogramShare, leftShare;
    float middle, leftEdge, rightEdge, leftRate, rightRate, leftRateInverse, rightRateInverse;
    float height, heightInverse, triangleInverse, varianceInverse, odds;
    float below[32], above[32];  // probabilities of the neighbours of the mode
  };

  double trials, probability;  // as singles where there is a hat
  union {
    Table table;
    Hat hat;
  };
  double exactTrials, exactProbability;

  bool isFor(const Binomial& b) const { return exactTrials == b.trials && exactProbability == b.probability; }
  void makeTable(const Binomial& b);
  void makeHat(const Binomial& b);
};
static_assert(sizeof(Setup) == 544 && offsetof(Setup, hat.odds) == 100 && offsetof(Setup, table.f) == 32);

void Setup::makeTable(const Binomial& b) {
  if (isFor(b)) return;
  table.odds = b.less / b.more;
  table.a = table.odds * (b.trials + 1.);
  const int count = static_cast<int>(b.mean) + 32;
  double p[62] = {b.more};
  pow<double>(1, p, b.trials, vm::HA);
  for (int k = 1; k < count; ++k) p[k] = p[k - 1] * (table.a / k - table.odds);
  // Small probabilities come first.
  for (int k = count - 1; k > 0; --k) p[k - 1] += p[k];
  for (int k = 0; k < count; ++k) table.f[k] = k + 1 < count ? p[0] - p[k + 1] : p[0];
  trials = exactTrials = b.trials;
  probability = exactProbability = b.probability;
}

void Setup::makeHat(const Binomial& b) {
  if (isFor(b)) return;
  Hat& h = hat;
  const float mean = b.mean, more = b.more;
  h.variance = mean * more;
  h.varianceInverse = 1 / h.variance;
  h.odds = b.less / b.more;
  h.fractionalMode = b.less + mean;
  h.mode = std::trunc(h.fractionalMode);

  h.triangle = std::trunc(float(2.195 * __gakdSqrt(h.variance) - 4.6 * more)) + 0.5f;
  h.middle = h.mode + 0.5f;
  h.leftEdge = h.middle - h.triangle;
  h.rightEdge = h.middle + h.triangle;
  h.height = 0.134 + 20.5 / (15.3 + h.mode);
  const double leftSlope = (h.leftEdge - h.fractionalMode) / (h.leftEdge * b.less - h.fractionalMode);
  const double rightSlope = (h.rightEdge - h.fractionalMode) / (h.rightEdge * more);
  h.leftRate = leftSlope * (1 + leftSlope / 2);
  h.rightRate = rightSlope * (1 + rightSlope / 2);
  h.leftRateInverse = 1 / h.leftRate;
  h.rightRateInverse = 1 / h.rightRate;
  h.heightInverse = 1 / h.height;
  h.triangleInverse = 1 / h.triangle;
  h.parallelogram = h.triangle * (1 + 2. * h.height);
  h.left = h.parallelogram + h.height / h.leftRate;
  h.right = h.left + h.height / h.rightRate;
  h.triangleShare = h.triangle / h.right;
  h.parallelogramShare = h.parallelogram / h.right;
  h.leftShare = h.left / h.right;

  const float a = h.odds * (b.trials + 1.f);
  float down = 1, up = 1;
  for (int k = 1; k <= 32; ++k) {
    h.below[k - 1] = down *= (h.mode - k + 1) / (a - h.odds * (h.mode - k + 1));
    h.above[k - 1] = up *= a / (h.mode + k) - h.odds;
  }
  trials = exactTrials = b.trials;
  probability = exactProbability = b.probability;
}

/// The method is known as BTPE.
struct Hat : FourPieces {
  GammaRatio successes, failures;
  double variance, lnStep;  // from the mode to its neighbour

  Hat(const Setup::Hat& h, const Binomial& b)
      : FourPieces(h, b.trials),
        successes{h.mode + 1.},
        failures{b.trials - double{h.mode} + 1},
        variance(h.variance),
        lnStep(__gakdLn(b.less / b.more * failures.x / successes.x)) {}

  Doubles logarithm(Doubles d) const {
    const Doubles exact = d * lnStep - successes(d) - failures(-d), distance = abs(d);
    // Away from the mode the published method adds Stirling's corrections of the result, which it should subtract,
    // unless its bounds have decided before. Single values come up to 0.35 % too often, but these are the numbers that
    // all have.
    const Doubles twice = (reciprocalEstimate(successes.x + d) + reciprocalEstimate(failures.x - d)) * (1 / 6.);
    const Doubles parabola = d * d * (-0.5 / variance), t = distance * (1 / variance);
    const Doubles room = t * (t * (distance * (1 / 3.) + 0.625) + (0.5 + 1 / 6. / variance));
    const Doubles published = min(max(exact + twice, parabola - room), parabola + room);
    return select((distance <= 20) | (variance / 2 - 1 <= distance), exact, published);
  }
};

int binomial(Stream* stream, int n, std::int32_t* r, const Binomial& b) {
  Setup* const setup = kept(stream, ChunkBinomial, Setup{});
  if (setup == nullptr) return RngStatusNoMemory;
  int status;
  if (b.mean >= 30) {
    setup->makeHat(b);
    status = underHat(stream, n, r, Hat(setup->hat, b));
  } else {
    setup->makeTable(b);
    const Setup::Table& table = setup->table;
    const int mode = static_cast<int>(b.mean);
    status = byInversion(stream, n, r, {table.f, static_cast<std::size_t>(mode + 32)}, mode,
                         ShortTail{[&](int k) { return table.a / k - table.odds; }});
  }
  if (status < 0) return status;
  for (int i = 0; i < n; ++i) {
    r[i] = std::min(r[i], b.trials);  // rounded sums
    if (b.isReflected) r[i] = b.trials - r[i];
  }
  return status;
}

}  // namespace
}  // namespace rng

OZT_EXPORT int _gakiRngBinomial(int, Stream* stream, int n, std::int32_t* r, int trials, double p) {
  if (trials < 0 || !(p >= 0 && p <= 1)) return StatusBadArgument;
  if (trials > 0) return rng::binomial(stream, n, r, {trials, p});
  std::fill_n(r, std::max(n, 0), 0);
  return RngStatusOk;
}

// Negative binomial numbers, of a real shape a: by inversion of the distribution function up to a mode of 100, by
// rejection from there on, and as Poisson numbers of gamma means where inversion would have to go too far.
#include <cstddef>

#include "vs/rng/distributions/cumulative.hpp"
#include "vs/rng/distributions/rejection.hpp"
#include "vs/rng/scalar.hpp"

namespace rng {
namespace {

struct NegativeBinomial {
  double a, p;
  double q = 1 - p, mean = q * a / p, mode = q * (a - 1) / p;
};

/// A hat of five pieces: a box over the mode, a trapezoid at each side of it, and beyond them a geometric tail. It also
/// has straight lines that lie below the probabilities.
template <class T>
struct Hat {
  struct Trapezoid {
    T alpha, beta, end, width, height;
    T slope, atZero;  // of the line
  };
  struct Tail {
    T lnRatioInverse, start, height;
  };

  T mode, shares[5];       // of the area, up to the end of each piece
  T below[64], above[64];  // probabilities of the neighbours of the mode
  T lnOfMode, area, left;
  T rightSlope, rightAtZero, leftSlope, leftAtZero;  // of the lines under the box
  Trapezoid rightSide, leftSide;
  Tail rightTail, leftTail;

  template <class From>
  Hat& operator=(const Hat<From>& other) {
    std::copy_n(&other.mode, sizeof other / sizeof other.mode, &mode);
    return *this;
  }
};

/// What a stream keeps, one of three. Saved streams have all of it for other programs to read.
struct Setup {
  double a, p;
  union {
    double table[164];
    Hat<float> hat;
    Hat<double> largeHat;
  };

  bool isFor(const NegativeBinomial& b) const { return a == b.a && p == b.p; }
};
static_assert(sizeof(Setup) == 1328 && sizeof(Hat<float>) == 161 * sizeof(float));

/// In units of that of the mode.
struct Probabilities {
  GammaRatio shape, factorial;
  double lnStep;  // from the mode to its neighbour

  Probabilities(const NegativeBinomial& b, double mode)
      : shape{mode + b.a}, factorial{mode + 1}, lnStep(__gakdLn(b.q * (shape.x / factorial.x))) {}
  Doubles logarithm(Doubles d) const { return d * lnStep + shape(d) - factorial(d); }
};

/// The places where the pieces of the hat meet. The left ones must lie above 0. Far beyond all integers doubles are too
/// short for the probabilities, and hardly a point would be taken.
struct Pieces {
  double left, right, leftWidth, rightWidth, leftEnd, rightEnd;

  explicit Pieces(const NegativeBinomial& b) {
    const double half = __gakdSqrt(b.mode / b.p + 0.25);
    left = std::trunc(b.mode - 0.5 - half);
    right = std::ceil(b.mode - 0.5 + half);
    rightWidth = (right + 1) / (right + 1 - b.q * (right + b.a));
    leftWidth = b.q * (left + b.a - 1) / (left - b.q * (left + b.a - 1));  // negative
    rightEnd = std::trunc(right + rightWidth);
    leftEnd = std::trunc(left + 1 + leftWidth);
  }
  bool areSound() const { return left >= 1 && leftEnd >= 1 && rightEnd < 0x1p50; }
};

Hat<double> makeHat(const NegativeBinomial& b, const Pieces& x) {
  Hat<double> hat;
  const double mode = std::trunc(b.mode), a = b.a, q = b.q;
  const Probabilities probabilities(b, mode);
  double down = 1, up = 1;
  for (int k = 1; k <= 64; ++k) {
    hat.below[k - 1] = down *= (mode - k + 1) / ((mode - k + a) * q);
    hat.above[k - 1] = up *= (mode + k - 1 + a) * q / (mode + k);
  }

  // The tails meet the sides between two integers: so much of their ratio is missing there.
  const double rightRatio = q * (a + x.rightEnd) / (x.rightEnd + 1), leftRatio = q * (a - 1 + x.leftEnd) / x.leftEnd;
  const double lnRight = __gakdLn(rightRatio), lnLeft = __gakdLn(leftRatio);
  const double rightStart = x.right + x.rightWidth, leftStart = x.left + 1 + x.leftWidth;
  const auto logarithm = [&](double k) { return probabilities.logarithm(k - mode).v[0]; };
  double height[] = {logarithm(x.right),
                     logarithm(x.left),
                     logarithm(x.rightEnd),
                     logarithm(x.leftEnd),
                     logarithm(x.rightEnd) + (rightStart - 1 - x.rightEnd) * lnRight,
                     logarithm(x.leftEnd) + (leftStart - x.leftEnd) * lnLeft};
  exp(std::size(height), height, vm::HA);
  const auto [right, left, rightEnd, leftEnd, rightTail, leftTail] = height;
  const double rightStep = rightEnd * x.rightEnd / ((a - 1 + x.rightEnd) * q);
  const double leftStep = leftEnd * (a + x.leftEnd) * q / (x.leftEnd + 1);

  const double areas[] = {x.right - x.left - 1, x.rightWidth * (right / 2 + rightStep),
                          -x.leftWidth * (left / 2 + leftStep), -rightTail / lnRight, leftTail / lnLeft};
  double area = 0, share[5];
  for (double piece : areas) area += piece;
  for (int i = 0; i < 5; ++i) hat.shares[i] = share[i] = areas[i] / area + (i > 0 ? share[i - 1] : 0);
  const auto stirling = [](double x) { return GammaRatio::stirling(x).v[0]; };
  hat.mode = mode;
  hat.lnOfMode = (mode + 0.5) * __gakdLn(q * (a - 1) / mode + q) + (a - 1) * __gakdLn(mode + a - 1) +
                 stirling(mode + a - 1) - stirling(mode);
  hat.area = area;
  hat.left = x.left + 1;

  const double rightSlope = (1 - right) / (mode - x.right), leftSlope = (1 - left) / (mode - x.left);
  hat.rightSlope = rightSlope;
  hat.rightAtZero = 1 - rightSlope * mode;
  hat.leftSlope = leftSlope;
  hat.leftAtZero = 1 - leftSlope * (mode + 1);
  const auto trapezoid = [&](double step, double height, double start, double width, int i) -> Hat<double>::Trapezoid {
    const double ratio = step / height, alpha = (2 * ratio + 1) / (share[i] - share[i - 1]);
    return {alpha,
            ratio * ratio - alpha * share[i - 1],
            ratio * width + start,
            width,
            height,
            -height / width,
            height * start / width};
  };
  hat.rightSide = trapezoid(rightStep, right, rightStart, x.rightWidth, 1);
  hat.leftSide = trapezoid(leftStep, left, leftStart, x.leftWidth, 2);
  hat.rightTail = {1 / lnRight, rightStart, rightTail / (share[3] - share[2])};
  hat.leftTail = {1 / lnLeft, leftStart, leftTail / (share[4] - share[3])};
  return hat;
}

struct FivePieces {
  static constexpr float last = INFINITY;  // greater results become the largest integer
  float mode;
  Probabilities probabilities;
  Hat<float> hat;

  explicit FivePieces(const NegativeBinomial& b) : mode(std::trunc(b.mode)), probabilities(b, mode) {}

  Points points(Singles u, Singles v) const {
    const auto upTo = [&](int piece) { return u <= Singles(hat.shares[piece]); };
    const auto side = [&](const Hat<float>::Trapezoid& t) {
      const Singles z = sqrt(u * t.alpha + t.beta);
      return Points{t.end - z * t.width, v * z * t.height};
    };
    const auto tail = [&, lnV = lnOfUniform(v)](const Hat<float>::Tail& t, float begin) {
      return Points{lnV * t.lnRatioInverse + t.start, (u - begin) * v * t.height};
    };
    Points p = select(upTo(3), tail(hat.rightTail, hat.shares[2]), tail(hat.leftTail, hat.shares[3]));
    p = select(upTo(2), select(upTo(1), side(hat.rightSide), side(hat.leftSide)), p);
    return select(upTo(0), {u * hat.area + hat.left, v}, p);
  }
  Doubles logarithm(Doubles d) const { return probabilities.logarithm(d); }
};

int fromHat(Stream* stream, int n, std::int32_t* r, const NegativeBinomial& b, const Pieces& pieces, Setup& setup) {
  constexpr double largeMean = 10737418.24;  // 2^30 / 100
  const bool isLarge = b.mean >= largeMean;
  if (!setup.isFor(b)) {
    const Hat<double> hat = makeHat(b, pieces);
    if (isLarge)
      setup.largeHat = hat;
    else
      setup.hat = hat;
    setup.a = b.a;
    setup.p = b.p;
  }
  FivePieces points(b);
  if (isLarge)
    points.hat = setup.largeHat;
  else
    points.hat = setup.hat;
  return underHat(stream, n, r, points);
}

int fromTable(Stream* stream, int n, std::int32_t* r, const NegativeBinomial& b, Setup& setup) {
  // Other programs take what is kept for a hat where the mode is 100 or more.
  double ownTable[164], *const table = b.mode < 100 ? setup.table : ownTable;
  const int mode = static_cast<int>(std::clamp(b.mode, 0., 99.)), count = mode + 64;
  if (table == ownTable || !setup.isFor(b)) {
    double probability = b.p, sum = 0;
    pow(1, &probability, b.a, vm::HA);
    for (int k = 0; k < count; ++k) {
      table[k] = sum += probability;
      probability *= (b.a + k) * b.q / (k + 1);
    }
  }
  if (table == setup.table) {
    setup.a = b.a;
    setup.p = b.p;
  }
  return byInversion(stream, n, r, {table, static_cast<std::size_t>(count)}, mode,
                     ShortTail{[=](int k) { return (b.a + k - 1) * b.q / k; }});
}

/// For each result a gamma number is the mean of a Poisson number.
int fromMeans(Stream* stream, int n, std::int32_t* r, const NegativeBinomial& b) {
  constexpr int block = 1024;
  const double shape = std::clamp(b.a, 1e-30, 1e30), scale = b.mean / shape;
  return inBlocks(block, n, r, [=](std::int32_t* r, int m) {
    alignas(64) float x[block];
    alignas(64) double means[block];
    const int status = gammaNumbers(stream, m, x, shape, scale);
    if (status < 0) return status;
    std::copy_n(x, m, means);
    return _gakiRngPoissonV(0, stream, m, r, means);
  });
}

int negativeBinomial(Stream* stream, int n, std::int32_t* r, const NegativeBinomial& b) {
  Setup* const setup = kept(stream, ChunkNegbinomial, Setup{});
  if (setup == nullptr) return RngStatusNoMemory;
  if (b.mode >= 100)
    if (const Pieces pieces(b); pieces.areSound()) return fromHat(stream, n, r, b, pieces, *setup);
  // Inversion takes as long as results go far. For a = 1 this bound is a deviation of 31,600.
  return b.mean + 1 / b.p < 63200 ? fromTable(stream, n, r, b, *setup) : fromMeans(stream, n, r, b);
}

}  // namespace
}  // namespace rng

OZT_EXPORT int _gakiRngNegbinomial(int, Stream* stream, int n, std::int32_t* r, double a, double p) {
  if (!(a > 0 && a < INFINITY && p > 0 && p <= 1)) return StatusBadArgument;
  return rng::guarded(rng::logarithmOfZero<float>, [=] { return rng::negativeBinomial(stream, n, r, {a, p}); });
}

// Negative binomial numbers, of a real shape a: by inversion of the distribution function up to a mode of 100, and by
// rejection from there on wherever there is room for a hat.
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
  struct {
    float left, rightSide, leftSide, rightTail, leftTail;
  } lost;  // by rounding where the pieces lie

  FivePieces(const NegativeBinomial& b, const Pieces& x, const Hat<float>& kept)
      : mode(std::trunc(b.mode)), probabilities(b, mode), hat(kept) {
    const auto rest = [](double exact, float kept) { return static_cast<float>(exact - kept); };
    const double right = x.right + x.rightWidth, left = x.left + 1 + x.leftWidth;  // where sides and tails meet
    const auto sideEnd = [&](const Hat<float>::Trapezoid& t, int i, double start) {
      const double share = double{hat.shares[i]} - hat.shares[i - 1];
      return (t.alpha * share - 1) / 2 * t.width + start;
    };
    lost = {rest(x.left + 1, hat.left), rest(sideEnd(hat.rightSide, 1, right), hat.rightSide.end),
            rest(sideEnd(hat.leftSide, 2, left), hat.leftSide.end), rest(right, hat.rightTail.start),
            rest(left, hat.leftTail.start)};
  }

  Points points(Singles u, Singles v) const {
    const auto upTo = [&](int piece) { return u <= Singles(hat.shares[piece]); };
    const auto side = [&](const Hat<float>::Trapezoid& t, float lost) {
      const Singles z = sqrt(u * t.alpha + t.beta);
      return Points{lost - z * t.width + t.end, v * z * t.height};
    };
    const auto tail = [&, lnV = lnOfUniform(v)](const Hat<float>::Tail& t, float lost, float begin) {
      return Points{lnV * t.lnRatioInverse + lost + t.start, (u - begin) * v * t.height};
    };
    Points p = select(upTo(3), tail(hat.rightTail, lost.rightTail, hat.shares[2]),
                      tail(hat.leftTail, lost.leftTail, hat.shares[3]));
    p = select(upTo(2), select(upTo(1), side(hat.rightSide, lost.rightSide), side(hat.leftSide, lost.leftSide)), p);
    return select(upTo(0), {u * hat.area + lost.left + hat.left, v}, p);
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
  Hat<float> hat;
  if (isLarge)
    hat = setup.largeHat;
  else
    hat = setup.hat;
  return underHat(stream, n, r, FivePieces(b, pieces, hat));
}

/// The tail of a small p: it goes on for up to millions of integers, too many to add up.
///
/// With w = k + a / 2 and d = a - 1 the probability of k is proportional to
///     f = w^d q^w (1 - d (d^2 - 1) / 24 / w^2 + ...).
/// It is also the integral of f - f'' / 24 + ... from w - 1/2 to w + 1/2, so F(k) is that up to w + 1/2. It is taken
/// over ln w by Euler and Maclaurin's formula, at nodes in equal steps; around each node w is a Taylor polynomial of F.
///
/// Beside exact distribution functions 9 of a million results around 200,000 were off, by 1, and hardly any smaller
/// ones. Results of many millions are off by some billionths of their size.
struct LongTail {
  double a, p;

  void operator()(std::span<const double> f, const Open& open, std::int32_t* r) const {
    constexpr int nodes = 512;
    constexpr double largest = 0x1.2p31;  // beyond all integers, by more than a step
    if (f.back() == 0) {                  // so are all results
      for (int j = 0; j < open.count; ++j) r[open.place[j]] = std::numeric_limits<std::int32_t>::max();
      return;
    }
    double lnQ = -p;
    ln1p(1, &lnQ, vm::HA);
    const double rate = -lnQ, d = a - 1, end = 60 / rate;  // e^-60 is nothing
    const double first = f.size() - 1 + a / 2, h = __gakdLn(std::min(end, largest) / first) / nodes;

    // The density of ln w, in units of the first one.
    alignas(64) double w[nodes], density[nodes], below[nodes];
    for (int i = 0; i < nodes; ++i) w[i] = h * i;
    exp(nodes, w, vm::LA);
    for (int i = 0; i < nodes; ++i) {
      w[i] *= first;
      density[i] = a * h * i - rate * (w[i] - first);
    }
    exp(nodes, density, vm::LA);
    const double c1 = rate * d / 12, c2 = -d * (d - 1) * (d + 2) / 24;  // of f - f'' / 24
    for (int i = 0; i < nodes; ++i) density[i] *= 1 + (c1 + c2 / w[i]) / w[i];

    // What the sum over the nodes before w lacks of the integral up to w, in units of the density there. By ln w the
    // density has the derivative g times itself, g has -x and x has x.
    const auto rest = [=, this](double w) {
      const double x = rate * w, g = a - x;
      return h * (1 / 2. - h / 12 * (g - h * h / 60 * (g * (g * g - 3 * x) - x)));
    };
    double sum = -density[0] * rest(first);
    for (int i = 0; i < nodes; i += 2) {  // two at once wait only once for the sum before them
      below[i] = sum;
      below[i + 1] = sum + h * density[i];
      sum += h * (density[i] + density[i + 1]);
    }
    // The unit follows from what the table leaves or, if the nodes end before the tail, from its last probability.
    const double probability = f.back() - f[f.size() - 2];
    const double start = f.back() - probability * (1 / 2. + (d / first - rate) / 8);  // up to w, not w + 1/2
    const double unit =
        end < largest ? (1 - start) / sum : probability * first / (1 - d * (d * d - 1) / 24 / (first * first));
    for (int i = 0; i < nodes; ++i) {
      below[i] = start + unit * below[i];
      density[i] *= unit;
    }

    int node[inversionBlock];
    countUpTo(nodes, below + 1, open.count, open.u, node);
    for (int j = 0; j < open.count; ++j) {
      const int i = node[j];
      const double t = (open.u[j] - below[i]) / density[i] - rest(w[i]);
      // The n-th derivative of w by t is w times p1 = 1, p2, ..., each being (1 - n g) times the one before it, pn, and
      // the derivative of that by ln w.
      const double x = rate * w[i], g = a - x, p2 = 1 - g, p3 = (1 - 2 * g) * p2 + x,
                   p4 = (1 - 3 * g) * p3 + 4 * x * p2,
                   p5 = (1 - 4 * g) * p4 + x * (3 * p3 + 4 * (2 - 3 * g) * p2 + 4 * x);
      const double growth = t * (1 + t / 2 * (p2 + t / 3 * (p3 + t / 4 * (p4 + t / 5 * p5))));
      r[open.place[j]] = toInteger(w[i] * (1 + std::clamp(growth, -h, h)) + (0.5 - a / 2));
    }
  }
};

int fromTable(Stream* stream, int n, std::int32_t* r, const NegativeBinomial& b, Setup& setup) {
  // Other programs take what is kept for a hat where the mode is 100 or more.
  double ownTable[64], *const table = b.mode < 100 ? setup.table : ownTable;
  const int mode = b.mode < 100 ? static_cast<int>(std::max(b.mode, 0.)) : 0, count = mode + 64;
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
  const std::span<const double> f = {table, static_cast<std::size_t>(count)};
  // From here on the nodes of a long tail take less time than adding up.
  if (b.mode >= 100 || b.p < 0.002) return byInversion(stream, n, r, f, mode, LongTail{b.a, b.p});
  return byInversion(stream, n, r, f, mode, ShortTail{[=](int k) { return (b.a + k - 1) * b.q / k; }});
}

int negativeBinomial(Stream* stream, int n, std::int32_t* r, const NegativeBinomial& b) {
  Setup* const setup = kept(stream, ChunkNegbinomial, Setup{});
  if (setup == nullptr) return RngStatusNoMemory;
  if (b.mode >= 100)
    if (const Pieces pieces(b); pieces.areSound()) return fromHat(stream, n, r, b, pieces, *setup);
  return fromTable(stream, n, r, b, *setup);
}

}  // namespace
}  // namespace rng

OZT_EXPORT int _gakiRngNegbinomial(int, Stream* stream, int n, std::int32_t* r, double a, double p) {
  if (!(a > 0 && a < INFINITY && p > 0 && p <= 1)) return StatusBadArgument;
  return rng::guarded(rng::logarithmOfZero<float>, [=] { return rng::negativeBinomial(stream, n, r, {a, p}); });
}

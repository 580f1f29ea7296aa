// Hypergeometric numbers: the marked elements in a sample. Only half of all samples and half of all marks are drawn
// for, the rest being the same seen from the other side. Inversion of the distribution function serves modes up to 39,
// rejection greater ones.
#include <cstddef>

#include "vm/numerics/log_gamma.hpp"
#include "vs/rng/distributions/cumulative.hpp"
#include "vs/rng/distributions/rejection.hpp"
#include "vs/rng/scalar.hpp"

namespace rng {
namespace {

struct Hypergeometric {
  int lot, sample, marked;
  // The same for at most half the lot.
  int drawn = std::min(sample, lot - sample), few = std::min(marked, lot - marked), many = lot - few;
  int most = std::min(drawn, few);  // results
  float mode = std::trunc((few + 1.f) * (drawn + 1.f) / (lot + 2.f));

  double ratio(double k) const {  // of the probability of k to that of k - 1
    return (few - k + 1) * (drawn - k + 1) / (k * (many - drawn + k));
  }
};

/// In units of that of the mode.
struct Probabilities {
  GammaRatio taken, notTaken, others, othersLeft;
  double lnStep;  // from the mode to its neighbour

  explicit Probabilities(const Hypergeometric& h)
      : taken{h.mode + 1.},
        notTaken{h.few - double{h.mode} + 1},
        others{h.drawn - double{h.mode} + 1},
        othersLeft{h.many - h.drawn + double{h.mode} + 1},
        lnStep(__gakdLn(notTaken.x / taken.x * (others.x / othersLeft.x))) {}
  Doubles logarithm(Doubles d) const { return d * lnStep - taken(d) - notTaken(-d) - others(-d) - othersLeft(d); }
};

// What a stream keeps, one of two. Saved streams have all of it for other programs to read.
struct Key {
  double lot, marked, sample;
  bool operator==(const Key&) const = default;
};
struct Table {
  Key key;
  double count, mode, f[1];  // as many as there can be results, and one more
};
struct Hat {
  Key key;
  float box, left, right;  // areas up to the end of each piece
  float leftEdge, rightEdge;
  float middles[4];
  float leftRate, rightRate, leftRateInverse, rightRateInverse;
  float reserved;
  double lnFactorials;
  float below[64], above[64];  // probabilities of the neighbours of the mode
};
static_assert(offsetof(Table, f) == 40 && sizeof(Hat) == 600);

void fill(Table& t, const Hypergeometric& h) {
  const int mode = static_cast<int>(h.mode);
  const auto lnFactorial = [](double x) { return __gakdLGamma(x + 1); };
  double p = lnFactorial(h.many) + lnFactorial(h.lot - h.drawn) - lnFactorial(h.many - h.drawn) - lnFactorial(h.lot);
  exp(1, &p, vm::HA);
  t.f[0] = p;
  int k = 1;
  for (; k <= mode; ++k) t.f[k] = t.f[k - 1] + (p *= h.ratio(k));
  // From there on 1 less the probabilities that follow, while they matter.
  for (; k <= h.most && (p *= h.ratio(k)) >= 0x1p-52; ++k) t.f[k] = p;
  double sum = 1;
  for (int i = k - 1; i > mode; --i) sum -= std::exchange(t.f[i], sum);
  if (k == mode + 1) t.f[mode] = 1;
  t.count = k;
  t.mode = mode;
}

void fill(Hat& t, const Hypergeometric& h) {
  const double lot = h.lot, few = h.few, many = h.many, drawn = h.drawn, mode = h.mode;
  const double deviation = __gakdSqrt((lot - drawn) * drawn * few * many / (lot - 1)) / lot;
  const double half = std::trunc(1.5 * deviation);
  const double leftEdge = mode - half, rightEdge = mode + half + 1;
  double heights[2] = {Probabilities(h).logarithm(leftEdge - mode).v[0],
                       Probabilities(h).logarithm(rightEdge - 1 - mode).v[0]};
  exp(2, heights, vm::HA);
  const double leftRate = __gakdLn(h.ratio(leftEdge)), rightRate = -__gakdLn(h.ratio(rightEdge));

  t.box = 2 * half + 1;
  t.left = t.box + heights[0] / leftRate;
  t.right = t.left + heights[1] / rightRate;
  t.leftEdge = leftEdge;
  t.rightEdge = rightEdge;
  const double middles[] = {mode + 0.5, few - mode + 0.5, drawn - mode + 0.5, many - drawn + mode + 0.5};
  std::copy_n(middles, 4, t.middles);
  t.leftRate = leftRate;
  t.rightRate = rightRate;
  t.leftRateInverse = 1 / t.leftRate;
  t.rightRateInverse = 1 / t.rightRate;
  const auto lnFactorial = [](double x) { return __gakdLGamma(x + 1); };
  t.lnFactorials =
      lnFactorial(mode) + lnFactorial(few - mode) + lnFactorial(drawn - mode) + lnFactorial(many - drawn + mode);
  double down = 1, up = 1;
  for (int k = 1; k <= 64; ++k) {
    t.below[k - 1] = down /= h.ratio(mode - k + 1);
    t.above[k - 1] = up *= h.ratio(mode + k);
  }
}

/// The stream's set-up for these parameters, made if it has another one; null when there is no memory for it.
template <class Setup>
Setup* setUp(Stream* stream, const Hypergeometric& h, std::uint32_t size) {
  const Key key = {double(h.lot), double(h.marked), double(h.sample)};
  Setup* setup = static_cast<Setup*>(__gakSearchChunk(stream, ChunkHypergeometric));
  if (setup != nullptr && setup->key == key) return setup;
  __gakDeleteChunksById(stream, ChunkHypergeometric);
  setup = static_cast<Setup*>(allocate(size));
  if (setup == nullptr) return nullptr;
  if (__gakAddChunk(stream, ChunkHypergeometric, nullptr, setup, size) != RngStatusOk) {
    ozt_serv_deallocate(setup);
    return nullptr;
  }
  fill(*setup, h);
  setup->key = key;
  return setup;
}

/// Kachitvichyanukul and Schmeiser's hat H2PE: a box over the mode between two exponential tails.
struct BoxAndTails {
  const Hat& hat;
  const Probabilities p;
  float last, mode;

  Points points(Singles u, Singles v) const {
    const Singles area = u * hat.right, lnV = lnOfUniform(v);
    Points p = {hat.rightEdge - lnV * hat.rightRateInverse, (area - hat.left) * v * hat.rightRate};
    p = select(area <= hat.left, {hat.leftEdge + lnV * hat.leftRateInverse, (area - hat.box) * v * hat.leftRate}, p);
    return select(area <= hat.box, {hat.leftEdge + area, v}, p);
  }
  Doubles logarithm(Doubles d) const { return p.logarithm(d); }
};

int hypergeometric(Stream* stream, int n, std::int32_t* r, const Hypergeometric& h) {
  int status = RngStatusOk;
  if (h.most == 0) {
    std::fill_n(r, std::max(n, 0), 0);
  } else if (h.mode <= 39) {
    const Table* const t = setUp<Table>(stream, h, offsetof(Table, f) + sizeof(double) * (std::uint32_t(h.most) + 1));
    if (t == nullptr) return RngStatusNoMemory;
    // The table ends in 1.
    status =
        byInversion(stream, n, r, {t->f, static_cast<std::size_t>(t->count)}, h.mode, ShortTail{[](int) { return 0; }});
  } else {
    const Hat* const hat = setUp<Hat>(stream, h, sizeof(Hat));
    if (hat == nullptr) return RngStatusNoMemory;
    status = underHat(stream, n, r, BoxAndTails{*hat, Probabilities(h), static_cast<float>(h.most), h.mode});
  }
  if (status < 0) return status;
  // What was counted may be unmarked elements, and what was drawn the rest of the lot.
  const bool countsMarks = h.few == h.marked, isSample = h.sample < h.lot - h.sample;
  for (int i = 0; i < n; ++i) {
    const int marks = countsMarks ? r[i] : h.drawn - r[i];
    r[i] = isSample ? marks : h.marked - marks;
  }
  return status;
}

}  // namespace
}  // namespace rng

OZT_EXPORT int _gakiRngHypergeometric(int, Stream* stream, int n, std::int32_t* r, int lot, int sample, int marked) {
  if (sample < 0 || sample > lot || marked < 0 || marked > lot) return StatusBadArgument;
  return rng::guarded(rng::logarithmOfZero<float>, [=] {
    return rng::hypergeometric(stream, n, r, {lot, sample, marked});
  });
}

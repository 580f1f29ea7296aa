// Multinomial vectors: how many of some trials fall into each category.
//
// Poisson numbers whose sum is known are a multinomial vector. So a vector begins with Poisson numbers for somewhat
// fewer trials than there are, drawn again if they turn out to be too many. The trials that are missing then are
// another multinomial vector, which is added in the same way, until so few are left that they are placed one by one.
#include <numeric>

#include "platform/memory.hpp"
#include "vs/rng/distributions/distribution.hpp"

namespace rng {
namespace {

/// Fills vectors together, as many as make long requests for Poisson numbers.
class Multinomial {
 public:
  Multinomial(Stream* stream, int k, const double* probability) : stream(stream), k(k), probability(probability) {
    if (sums) std::partial_sum(probability, probability + k, &sums[0]);
  }
  bool hasMemory() const { return sums && means && numbers; }

  int fill(int trials, int vectors, std::int32_t* r) {
    std::fill_n(r, std::int64_t{vectors} * k, 0);
    std::fill_n(missing, vectors, trials);
    std::iota(open, open + vectors, 0);
    int status = RngStatusOk;
    for (int count = stillOpen(vectors); count > 0 && status >= 0; count = stillOpen(count))
      status = addPoisson(count, r);
    return status < 0 ? status : addSingly(vectors, r);
  }

  int together() const { return std::max(numbersTogether / k, 1); }

 private:
  static constexpr int numbersTogether = 1024;

  /// Poisson numbers for so many trials seldom add up to more than there are.
  static double expected(int trials) { return trials - 1.2 * std::sqrt(trials); }

  /// Closes the vectors that miss so few trials that placing them one by one is faster.
  int stillOpen(int count) {
    return std::remove_if(open, open + count, [this](int i) { return expected(missing[i]) < 4 + 0.05 * k; }) - open;
  }

  int addPoisson(int count, std::int32_t* r) {
    for (int j = 0; j < count; ++j) {
      const double scale = expected(missing[open[j]]) / sums[k - 1];
      for (int i = 0; i < k; ++i) means[j * k + i] = scale * probability[i];
    }
    const int status = _gakiRngPoissonV(0, stream, count * k, numbers.get(), means.get());
    if (status < 0) return status;
    for (int j = 0; j < count; ++j) {
      const std::int32_t* const more = &numbers[j * k];
      const std::int64_t sum = std::accumulate(more, more + k, std::int64_t{0});
      if (sum > missing[open[j]]) continue;
      missing[open[j]] -= sum;
      std::int32_t* const vector = r + std::int64_t{open[j]} * k;
      for (int i = 0; i < k; ++i) vector[i] += more[i];
    }
    return status;
  }

  int addSingly(int vectors, std::int32_t* r) {
    alignas(64) double u[numbersTogether];
    int next = 0, end = 0, status = RngStatusOk;
    std::int64_t trials = std::accumulate(missing, missing + vectors, std::int64_t{0});
    for (int j = 0; j < vectors; ++j, r += k)
      for (; missing[j] > 0; --missing[j]) {
        if (next == end) {
          next = 0;
          end = static_cast<int>(std::min<std::int64_t>(trials, numbersTogether));
          trials -= end;
          status = uniform(stream, end, u);
          if (status < 0) return status;
        }
        // 0 belongs to the first category that is possible.
        const double x = std::max(u[next++] * sums[k - 1], std::numeric_limits<double>::denorm_min());
        ++r[std::lower_bound(&sums[0], &sums[k - 1], x) - &sums[0]];
      }
    return status;
  }

  Stream* const stream;
  const int k;
  const double* const probability;
  core::Block<double> sums = core::allocate<double>(k);  // of the probabilities up to each category
  core::Block<double> means = core::allocate<double>(std::int64_t{together()} * k);
  core::Block<std::int32_t> numbers = core::allocate<std::int32_t>(std::int64_t{together()} * k);
  int missing[numbersTogether], open[numbersTogether];
};

bool areProbabilities(const double* p, int k) {
  return k > 0 && std::all_of(p, p + k, [](double x) { return x >= 0; }) &&
         std::abs(std::accumulate(p, p + k, 0.) - 1) <= 0.001;
}

int multinomial(Stream* stream, int n, std::int32_t* r, int trials, int k, const double* p) {
  if (k == 1) {
    std::fill_n(r, std::max(n, 0), trials);
    return RngStatusOk;
  }
  Multinomial vectors(stream, k, p);
  if (!vectors.hasMemory()) return RngStatusNoMemory;
  int status = RngStatusOk;
  for (int m; n > 0 && status >= 0; n -= m, r += std::int64_t{m} * k) {
    m = std::min(n, vectors.together());
    status = vectors.fill(trials, m, r);
  }
  return status;
}

}  // namespace
}  // namespace rng

OZT_EXPORT int _gakiRngMultinomial(int, Stream* stream, int n, std::int32_t* r, int trials, int k, const double* p) {
  if (trials < 0) return StatusBadArgument;
  if (trials > 0)
    return rng::areProbabilities(p, k) ? rng::multinomial(stream, n, r, trials, k, p) : RngStatusBadProbabilities;
  std::fill_n(r, std::max(std::int64_t{n} * k, std::int64_t{0}), 0);
  return RngStatusOk;
}

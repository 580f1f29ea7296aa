#include "vs/ss/covariance/tau_scale.hpp"

#include <cmath>
#include <numeric>

#include "simd/elements.hpp"
#include "vs/ss/order/quantile.hpp"

namespace ss::covariance {
namespace {

using simd::Vec;

/// Both are multiples of the median deviation: a number farther from the median doesn't move the location, and one
/// farther from the location counts for the scale as if it were there.
constexpr double farthest = 4.5, widest = 3;

/// The sum of a vector for each vector of numbers.
template <class T, class Term>
double sum(const T* x, std::int64_t n, Term term) {
  constexpr int lanes = Vec<T>::count;
  Vec<T> sum = T(0);
  std::int64_t i = 0;
  for (; i + lanes <= n; i += lanes) sum = sum + term(simd::load(x + i));
  if (const int rest = static_cast<int>(n - i); rest > 0)
    sum = sum + select(simd::firstLanes<Vec<T>>(rest), term(simd::load(x + i, rest)), Vec<T>(T(0)));
  T each[lanes];
  simd::store(each, sum);
  return std::accumulate(each, each + lanes, 0.);
}
}  // namespace

template <class T>
TauScale<T> findTauScale(const T* x, std::int64_t n, T* work) {
  const T median = order::median(x, n, work);
  for (std::int64_t i = 0; i < n; ++i) work[i] = std::abs(x[i] - median);
  const T deviation = order::median(work, n, work + n);
  if (!(deviation > 0)) return {median, 0};

  // One step of Tukey's biweight from the median, and the mean of squares that are cut off. A NaN has no weight, and
  // what has none may be infinite.
  const Vec<T> centre = median, reach = static_cast<T>(1 / (farthest * deviation)), one = T(1), zero = T(0);
  const auto weight = [=](Vec<T> d) {
    const Vec<T> part = d * reach, rest = max(fnma(part, part, one), zero);
    return rest * rest;
  };
  const double weights = sum(x, n, [=](Vec<T> x) { return weight(x - centre); });
  const double moved = sum(x, n, [=](Vec<T> x) {
    const Vec<T> d = x - centre, w = weight(d);
    return select(lessEqual<simd::Compare::Quiet>(w, zero), zero, w * d);
  });
  const T location = static_cast<T>(median + moved / weights);
  const Vec<T> middle = location, unit = 1 / deviation, most = static_cast<T>(widest * widest);
  const double squares = sum(x, n, [=](Vec<T> x) {
    const Vec<T> d = (x - middle) * unit;
    return min(d * d, most);
  });
  return {location, static_cast<T>(std::sqrt(squares / n) * deviation)};
}
template TauScale<float> findTauScale(const float*, std::int64_t, float*);
template TauScale<double> findTauScale(const double*, std::int64_t, double*);

}  // namespace ss::covariance

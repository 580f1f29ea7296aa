// The rank of covariance matrices, and their inverses.
#include "vs/ss/covariance/inverse.hpp"

#include <algorithm>
#include <cmath>
#include <limits>

#include "platform/linear_algebra.hpp"
#include "platform/memory.hpp"
#include "vs/ss/status.hpp"

namespace ss::covariance {
namespace {

/// An eigenvalue counts as zero below this part of the largest one, or below this number where that is above 1.
template <class T>
constexpr T rankTolerance = sizeof(T) == sizeof(double) ? T(1e-15) : T(1e-6);

/// The smallest variance: a variable without any gets it, and has no finite distances then.
template <class T>
constexpr T leastVariance = 1000 * std::numeric_limits<T>::denorm_min();

template <class T>
int repairRank(std::int64_t p, T* a, T tolerance = rankTolerance<T>) {
  if (p == 1) {
    if (!(a[0] >= -leastVariance<T>)) return SSStatusSingularCovariance;
    if (!(a[0] > 0)) a[0] = leastVariance<T>;
    return 0;
  }
  const auto block = core::allocate<T>(5 * p);
  if (!block) return SSStatusNoMemory;
  T *const eigenvalues = block.get(), *const diagonal = eigenvalues + p, *const work = diagonal + p;
  for (std::int64_t i = 0; i < p; ++i) diagonal[i] = a[i * (p + 1)];
  std::int64_t info;
  LinearAlgebra<T>::syev('N', 'U', p, a, p, eigenvalues, work, 3 * p, &info);
  if (info != 0) return SSStatusEigenvaluesFailed;
  for (std::int64_t i = 0; i < p; ++i) a[i * (p + 1)] = diagonal[i];

  const T zero = tolerance * std::min(T(1), eigenvalues[p - 1]);
  if (!(eigenvalues[0] <= zero)) return 0;
  T* const end = eigenvalues + p;
  const T* const least =
      std::find_if(eigenvalues + 1, end, [=](T value) { return value >= leastVariance<T> && value > zero; });
  if (least == end) return SSStatusSingularCovariance;
  const T ridge = T(0.01) * *least;
  for (std::int64_t i = 0; i < p; ++i) a[i * (p + 1)] += ridge;
  return 0;
}

/// By cofactors, in double precision: the products of a few variances leave the range of floats.
template <class T>
void invertSmall(std::int64_t p, T* a) {
  if (p == 1) {
    a[0] = 1 / a[0];
  } else if (p == 2) {
    const double a00 = a[0], a10 = a[1], a11 = a[3], inverse = 1 / (a00 * a11 - a10 * a10);
    a[0] = static_cast<T>(a11 * inverse);
    a[1] = static_cast<T>(-a10 * inverse);
    a[3] = static_cast<T>(a00 * inverse);
  } else {
    const double a00 = a[0], a10 = a[1], a20 = a[2], a11 = a[4], a21 = a[5], a22 = a[8];
    const double c00 = a11 * a22 - a21 * a21, c10 = a20 * a21 - a10 * a22, c20 = a10 * a21 - a20 * a11;
    const double inverse = 1 / (a00 * c00 + a10 * c10 + a20 * c20);
    a[0] = static_cast<T>(c00 * inverse);
    a[1] = static_cast<T>(c10 * inverse);
    a[2] = static_cast<T>(c20 * inverse);
    a[4] = static_cast<T>((a00 * a22 - a20 * a20) * inverse);
    a[5] = static_cast<T>((a10 * a20 - a00 * a21) * inverse);
    a[8] = static_cast<T>((a00 * a11 - a10 * a10) * inverse);
  }
}

template <class T>
int invertRegular(std::int64_t p, T* a) {
  if (p < 4) {
    invertSmall(p, a);
    return 0;
  }
  if (!findRoot('L', p, a, p)) return SSStatusRootFailed;
  std::int64_t info;
  LinearAlgebra<T>::potri('L', p, a, p, &info);
  return info != 0 ? SSStatusInverseFailed : 0;
}
}  // namespace

// In units that bring all variances near 1: else a small one would count as zero beside a large one. They are powers of
// two, which leave all digits as they are. The same factors scale a matrix and, back again, its inverse.
template <class T>
int invert(std::int64_t p, T* a, const T* mean) {
  const auto factors = core::allocate<T>(p);
  if (!factors) return SSStatusNoMemory;
  T largest = 0;
  for (std::int64_t i = 0; i < p; ++i) {
    // What rounding leaves of a constant's variance is no unit. It gets that of the largest variance.
    const T variance = a[i * (p + 1)], rounding = 4 * std::numeric_limits<T>::epsilon() * mean[i];
    factors[i] = variance > rounding * rounding && std::isfinite(variance) ? variance : T(0);
    largest = std::max(largest, factors[i]);
  }
  for (std::int64_t i = 0; i < p; ++i) {
    const T variance = factors[i] > 0 ? factors[i] : largest;
    factors[i] = variance > 0 ? std::ldexp(T(1), -std::ilogb(variance) / 2) : T(1);
  }
  const auto scale = [&] {
    for (std::int64_t j = 0; j < p; ++j)
      for (std::int64_t i = 0; i < p; ++i) a[j * p + i] = a[j * p + i] * factors[i] * factors[j];
  };
  scale();
  // The more variables, the farther from zero rounding leaves an eigenvalue that should be zero.
  int status = repairRank(p, a, 16 * p * std::numeric_limits<T>::epsilon());
  if (status == 0) status = invertRegular(p, a);
  scale();
  return status;
}
template int invert(std::int64_t, float*, const float*);
template int invert(std::int64_t, double*, const double*);

}  // namespace ss::covariance

int __gaksTestCovRank(std::int64_t p, float* a) { return ss::covariance::repairRank(p, a); }
int __gakdTestCovRank(std::int64_t p, double* a) { return ss::covariance::repairRank(p, a); }
int __gaksInvCov(std::int64_t p, float* a) { return ss::covariance::invertRegular(p, a); }
int __gakdInvCov(std::int64_t p, double* a) { return ss::covariance::invertRegular(p, a); }

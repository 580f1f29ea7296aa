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

/// The smallest variance: a variable without any gets it, and has no finite distances then.
template <class T>
constexpr T leastVariance = 1000 * std::numeric_limits<T>::denorm_min();

/// An eigenvalue counts as zero up to findZero(the largest one). None of a rounded matrix is known better than that.
template <class T, class Zero>
int repairRank(std::int64_t p, T* a, bool isRounded, Zero findZero) {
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

  const T zero = findZero(eigenvalues[p - 1]);
  if (!(eigenvalues[0] <= zero)) return 0;
  T* const end = eigenvalues + p;
  const T* const least =
      std::find_if(eigenvalues + 1, end, [=](T value) { return value >= leastVariance<T> && value > zero; });
  if (least == end) return SSStatusSingularCovariance;
  const T ridge = std::max(T(0.01) * *least, isRounded ? zero - eigenvalues[0] : T(0));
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
int invertByRoot(std::int64_t p, T* a) {
  if (!findRoot('L', p, a, p)) return SSStatusRootFailed;
  std::int64_t info;
  LinearAlgebra<T>::potri('L', p, a, p, &info);
  return info != 0 ? SSStatusInverseFailed : 0;
}

template <class T>
int invertRegular(std::int64_t p, T* a) {
  if (p > 3) return invertByRoot(p, a);
  invertSmall(p, a);
  return 0;
}
}  // namespace

// In double precision: singles would lose the small variance by which two variables differ. And in units that bring all
// variances near 1: else a small one would count as zero beside a large one. They are powers of two, which leave all
// digits as they are. The same factors scale a matrix and, back again, its inverse.
template <class T>
int invert(std::int64_t p, T* a, const T* mean) {
  const auto memory = core::allocate<double>(p * p + p);
  if (!memory) return SSStatusNoMemory;
  double *const matrix = memory.get(), *const factors = matrix + p * p;
  constexpr double ulp = std::numeric_limits<T>::epsilon(), wideUlp = std::numeric_limits<double>::epsilon();
  double largest = 0;
  for (std::int64_t i = 0; i < p; ++i) {
    // What rounding leaves of a constant's variance is no unit. It gets that of the largest variance.
    const double variance = a[i * (p + 1)], rounding = 4 * ulp * mean[i];
    factors[i] = variance > rounding * rounding && std::isfinite(variance) ? variance : 0;
    largest = std::max(largest, factors[i]);
  }
  for (std::int64_t i = 0; i < p; ++i) {
    const double variance = factors[i] > 0 ? factors[i] : largest;
    factors[i] = variance > 0 ? std::ldexp(1, -std::ilogb(variance) / 2) : 1;
  }
  const auto scale = [=](const auto* from, auto* to) {
    for (std::int64_t j = 0; j < p; ++j)
      for (std::int64_t i = 0; i < p; ++i) to[j * p + i] = from[j * p + i] * factors[i] * factors[j];
  };
  scale(a, matrix);
  // Rounding of the matrix moves eigenvalues by up to an ulp of the largest one, and finding them by some wide ulps for
  // each variable. Infinite variances say nothing of the others.
  int status = repairRank(p, matrix, true, [=](double greatest) {
    return ulp * std::min(4. * p, greatest) + 16 * p * wideUlp * std::min(1., greatest);
  });
  // The cofactors of three variables that nearly follow from one another are lost in rounding.
  if (status == 0) status = p == 3 ? invertByRoot(p, matrix) : invertRegular(p, matrix);
  scale(matrix, a);
  return status;
}
template int invert(std::int64_t, float*, const float*);
template int invert(std::int64_t, double*, const double*);

}  // namespace ss::covariance

int __gaksTestCovRank(std::int64_t p, float* a) {
  return ss::covariance::repairRank(p, a, false, [](float largest) { return 1e-6f * std::min(1.f, largest); });
}
int __gakdTestCovRank(std::int64_t p, double* a) {
  return ss::covariance::repairRank(p, a, false, [](double largest) { return 1e-15 * std::min(1., largest); });
}
int __gaksInvCov(std::int64_t p, float* a) { return ss::covariance::invertRegular(p, a); }
int __gakdInvCov(std::int64_t p, double* a) { return ss::covariance::invertRegular(p, a); }

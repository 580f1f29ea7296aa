/*
 * Turns sums of products into means and covariances, and sweeps variables in and out of these, in
 * place in one symmetric matrix. A sweep keeps only the lower triangle up to date, which is why it
 * fetches a row through the index operator. allocate must have succeeded first, as it sets the
 * order that the loops run over.
 */
#include "vs/ss/imputation/sweep.hpp"

#include <algorithm>
#include <cmath>

namespace ss::imputation {

bool SweepMatrix::allocate(std::int64_t variables) {
  order = variables + 1;
  std::int64_t size;
  if (__builtin_mul_overflow(order, order, &size)) return false;
  elements = core::allocate<double>(size);
  pivotRow = core::allocate<double>(order);
  return elements && pivotRow;
}

void SweepMatrix::clear() { std::fill_n(elements.get(), order * order, 0.0); }
void SweepMatrix::copy(const SweepMatrix& from) { std::copy_n(from.elements.get(), order * order, elements.get()); }

void SweepMatrix::sweep(std::int64_t k) {
  double* const pivots = pivotRow.get();
  for (std::int64_t j = 0; j < order; ++j) pivots[j] = (*this)(k, j);
  // A pivot d leaves -1/d behind, so the next sweep of k meets a negative pivot. The absolute
  // value keeps the signs of the row, and the second sweep brings the old matrix back, but for
  // rounding.
  const double inverse = 1 / pivots[k], scale = std::abs(inverse);
  for (std::int64_t i = 0; i < order; ++i) {
    const double factor = pivots[i] * inverse;
    double* const row = elements.get() + i * order;
    for (std::int64_t j = 0; j <= i; ++j) row[j] -= factor * pivots[j];
  }
  for (std::int64_t j = 0; j < order; ++j) (*this)(k, j) = pivots[j] * scale;
  (*this)(k, k) = -inverse;
}

// The values 1 and 3 have the sums 2, 4 and 10. Divided by their number these are 1, 2 and 5, and
// the sweep leaves -1, the mean 2 and the variance 5 - 2 * 2 = 1.
void SweepMatrix::fit(const SweepMatrix& sums) {
  const double inverse = 1 / sums.elements[0];
  for (std::int64_t i = 0; i < order * order; ++i) elements[i] = sums.elements[i] * inverse;
  sweep(0);
}

double SweepMatrix::distance(const SweepMatrix& other, const double* units) const {
  double largest = 0;
  for (std::int64_t i = 1; i < order; ++i)
    for (std::int64_t j = 0; j <= i; ++j) {
      const double d = elements[i * order + j] - other.elements[i * order + j];
      largest = std::max(largest, std::abs(d) / (units[i] * units[j]));
    }
  return largest;
}

}  // namespace ss::imputation

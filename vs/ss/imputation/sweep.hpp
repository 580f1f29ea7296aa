#pragma once

#include <cstdint>

#include "platform/memory.hpp"

namespace ss::imputation {

/// A symmetric matrix over a constant of 1, which is number 0, and p variables. It holds one of these:
///   sums of products over the observations: row 0 are their number and the variables' sums
///   a normal distribution: row 0 are -1 and the means, the rest is the covariance
///   the regression of some variables on the others, which have been swept in: their coefficients, constants in row 0,
///   and the covariance that remains between the former
class SweepMatrix {
 public:
  /// False where memory ends.
  bool allocate(std::int64_t variables);
  double& operator()(std::int64_t i, std::int64_t j) {
    return i < j ? elements[j * order + i] : elements[i * order + j];
  }
  void clear();
  void copy(const SweepMatrix& from);

  /// Sweeps variable k in if its pivot is positive, and out again if that is negative.
  void sweep(std::int64_t k);
  /// The distribution that has the means and the covariance of summed-up observations.
  void fit(const SweepMatrix& sums);
  /// The largest difference between two distributions, each variable in its unit. NaNs count for none.
  double distance(const SweepMatrix& other, const double* units) const;

 private:
  std::int64_t order = 0;
  core::Block<double> elements;  // only the lower triangle counts
  core::Block<double> pivotRow;
};

}  // namespace ss::imputation

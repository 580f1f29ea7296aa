#pragma once

#include <cstdint>

namespace ss::covariance {

/// Where numbers lie and how far they spread, whatever some of them do.
template <class T>
struct TauScale {
  T location, scale;

  /// 0 for numbers that have no spread.
  T inverse() const { return scale > 0 ? 1 / scale : T(0); }
};

/// The tau estimates of Maronna and Zamar. `work` has room for 2n numbers.
template <class T>
TauScale<T> findTauScale(const T* x, std::int64_t n, T* work);

}  // namespace ss::covariance

#pragma once

#include <cstdint>

#include "platform/export.hpp"

/// Covariance matrices on their way to distances. A matrix has p columns one behind the other; its lower triangle
/// counts. All return 0 or an SSStatus.

/// Makes a singular matrix, both of whose triangles are filled, regular: adds a hundredth of its smallest eigenvalue
/// that isn't zero to the diagonal. The upper triangle is lost. A matrix without such an eigenvalue is refused.
OZT_EXPORT int __gaksTestCovRank(std::int64_t p, float* a);
OZT_EXPORT int __gakdTestCovRank(std::int64_t p, double* a);

/// Leaves the lower triangle of the inverse.
OZT_EXPORT int __gaksInvCov(std::int64_t p, float* a);
OZT_EXPORT int __gakdInvCov(std::int64_t p, double* a);

namespace ss::covariance {

/// Both steps, one after the other, for a covariance about `mean` whose variables may have any units.
template <class T>
int invert(std::int64_t p, T* a, const T* mean);

}  // namespace ss::covariance

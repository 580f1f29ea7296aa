#pragma once

#include <cstdint>

/// Quantiles of plain numbers.
namespace ss::order {

/// The median of n >= 1 numbers, which stay as they are: the middle one, or the point halfway between the two in the
/// middle. `work` has room for n numbers.
template <class T>
T median(const T* x, std::int64_t n, T* work);

}  // namespace ss::order

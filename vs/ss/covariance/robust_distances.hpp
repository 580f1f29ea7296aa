#pragma once

#include "platform/threads.hpp"
#include "vs/ss/observations.hpp"

namespace ss::covariance {

/// The squares of distances from a centre that outliers don't move, in units that they don't stretch. Returns 0 or an
/// SSStatus.
template <class T>
int findRobustDistances(const Observations<T>& data, T* squares, const ThreadingServices* services);

}  // namespace ss::covariance

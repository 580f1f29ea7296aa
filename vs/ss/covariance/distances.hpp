#pragma once

#include "platform/threads.hpp"
#include "vs/ss/observations.hpp"

/// What robust estimates do again and again: estimate mean and covariance of weighted observations, and measure how far
/// from that mean each observation lies. The functions return 0 or an SSStatus.
namespace ss::covariance {

/// The mean and, as `estimate` says, the covariance or the cross-products of observations with other weights than their
/// own. The matrix is whole. Observations without weight take no part, whatever they are.
template <class T>
int findMoments(const Observations<T>& data, const T* weights, std::uint64_t estimate, T* mean, T* matrix,
                const ThreadingServices* services);

/// Mahalanobis distances of observations first to end - 1: sqrt((x - centre)' inverse (x - centre)). Of the inverse the
/// lower triangle counts, by columns.
template <class T>
int findDistances(const Observations<T>& data, std::int64_t first, std::int64_t end, const T* centre, const T* inverse,
                  T* distances);

/// Those of all observations, on the caller's threads. One that has no distance is infinitely far away.
template <class T>
int findDistances(const Observations<T>& data, const T* centre, const T* inverse, T* distances,
                  const ThreadingServices* services);

}  // namespace ss::covariance

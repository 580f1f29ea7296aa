#pragma once

#include <cmath>
#include <cstdint>

/// Quantiles of plain numbers, n >= 1 of them. Every bit pattern has its place in the order that they are taken from.
namespace ss::order {

template <class T>
void sort(T* x, std::int64_t n);

/// The numbers 0 to n - 1 of the elements in ascending order; equal ones keep theirs.
template <class T>
void sortIndices(const T* x, std::int64_t n, std::uint64_t* indices);

/// Not so for a NaN.
template <class T>
bool isOrder(T order) {
  return order >= 0 && order <= 1;
}

/// What lies so far on the way from one number to the next.
template <class T>
T between(T lower, T upper, T fraction) {
  if (fraction == 0 || lower == upper) return lower;
  const T difference = upper - lower;
  if (std::isfinite(difference)) return std::fma(fraction, difference, lower);
  return (1 - fraction) * lower + fraction * upper;
}

/// The quantile of an order from 0 to 1: between the two numbers beside the place (n - 1) * order, as far as that place
/// lies. `work` has room for n numbers; x stays as it is.
template <class T>
T quantile(const T* x, std::int64_t n, T order, T* work);
template <class T>
T quantileOfSorted(const T* x, std::int64_t n, T order);

/// The number of a rank from 0 to n - 1, in the same way.
template <class T>
T ofRank(const T* x, std::int64_t n, std::int64_t rank, T* work);

template <class T>
T median(const T* x, std::int64_t n, T* work) {
  return quantile(x, n, T(0.5), work);
}

}  // namespace ss::order

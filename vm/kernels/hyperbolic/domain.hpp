#pragma once

#include <limits>
#include <type_traits>

#include "vm/frame/error_report.hpp"

namespace vm {
/// What inverse hyperbolic functions make of a number outside their domain; returns the status to report. Singles
/// raise the invalid flag.
template <class T>
int outsideDomain(T x, T& y) {
  y = std::is_same_v<T, float> ? (x - x) / (x - x) : std::numeric_limits<T>::quiet_NaN();
  return TupStatusDomain;
}
}  // namespace vm

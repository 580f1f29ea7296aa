#pragma once

#include <cmath>

#include "vm/frame/error_report.hpp"

namespace vm {
/// What periodic functions make of an infinity or a NaN; returns the status to report.
template <class T>
int withoutLimit(T x, T& y) {
  y = x * (std::isinf(x) ? 0 : x);
  return std::isinf(x) ? TupStatusDomain : TupStatusOk;
}
}  // namespace vm

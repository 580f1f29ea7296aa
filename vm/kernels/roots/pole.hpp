#pragma once

#include "vm/frame/error_report.hpp"

namespace vm {

/// 1/x where only the kind of x matters: a pole at zero, zero at infinity, and NaNs. All of these functions go this
/// way, since x^-1, x^(-1/2) and x^(-1/3) are the same there.
template <class T>
int reciprocalOfSpecial(T x, T& y) {
  y = 1 / x;
  return x == 0 ? TupStatusSingularity : TupStatusOk;
}
}  // namespace vm

#pragma once

#include "platform/export.hpp"

/// ln|Gamma(x)|. It is infinite for zero and the negative integers, which raises the flag of a division by zero.
OZT_EXPORT double __gakdLGamma(double x);

namespace vm::extended {
/// The same for callers that have set the x87 unit to 64 bits.
double lnGamma(double x);
}  // namespace vm::extended

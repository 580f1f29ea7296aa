#pragma once

#include "platform/export.hpp"

/// Functions of one number, for the distributions and the summary statistics. They give the same bits on every machine
/// and don't touch the floating-point control.

OZT_EXPORT double __gakdFloor(double x);
/// The natural logarithm of a positive finite x; that of 0 is taken for that of the smallest subnormal.
OZT_EXPORT double __gakdLn(double x);
OZT_EXPORT float __gaksLn(float x);
OZT_EXPORT double __gakdSqrt(double x);

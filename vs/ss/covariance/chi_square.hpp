#pragma once

#include "platform/export.hpp"

/// The chi-square distribution with k > 0 degrees of freedom: its distribution function and its density at x, both 0
/// for x <= 0, and the quantile of a probability from 0 to 1.
OZT_EXPORT double __gakdChi2CDF(double k, double x);
OZT_EXPORT double __gakdChi2PDF(double k, double x);
OZT_EXPORT double __gakdChi2ICDF(double k, double probability);

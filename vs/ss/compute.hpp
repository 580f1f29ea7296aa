#pragma once

#include <cstdint>

#include "platform/export.hpp"
#include "platform/threads.hpp"
#include "vs/ss/task.hpp"

/// The compute entries of summary statistics: each takes a task, a mask of estimates, a method word and the caller's
/// thread functions, and returns 0 or an SSStatus.

enum SSEstimate : std::uint64_t {
  SSEstimateMean = 0x1,
  SSEstimateRawMoment2 = 0x2,
  SSEstimateRawMoment3 = 0x4,
  SSEstimateRawMoment4 = 0x8,
  SSEstimateCentralMoment2 = 0x10,
  SSEstimateCentralMoment3 = 0x20,
  SSEstimateCentralMoment4 = 0x40,
  SSEstimateKurtosis = 0x80,
  SSEstimateSkewness = 0x100,
  SSEstimateVariation = 0x200,
  SSEstimateCovariance = 0x1000,
  SSEstimateCorrelation = 0x2000,
  SSEstimateSum = 0x2000000,
  SSEstimateRawSum2 = 0x4000000,
  SSEstimateRawSum3 = 0x8000000,
  SSEstimateRawSum4 = 0x10000000,
  SSEstimateCentralSum2 = 0x20000000,
  SSEstimateCentralSum3 = 0x40000000,
  SSEstimateCentralSum4 = 0x80000000,
  SSEstimateCrossProduct = 0x100000000,
};

enum SSMethod : std::uint64_t {
  SSMethodFast = 0x1,
  SSMethodOnePass = 0x2,
  SSMethodTwoPass = 0x100,
  SSMethodFromSumsMask = 0x600,
};

/// Moments, sums, covariance and correlation. The fast method adds up powers and loses digits where the mean is large
/// beside the deviation; the one-pass method doesn't; the two-pass method wants the means in the task. A method bit of
/// SSMethodFromSumsMask takes the sums of the task instead of observations.
///
/// The task needs the arrays of what is asked for and of what that is made from, and gets the values of both: central
/// moments come with the mean and the raw moments up to their order, kurtosis, skewness and variation with their
/// central moments, matrices with the mean. A matrix needs its storage word as well. Other arrays stay as they are. The
/// status names the first one that is missing.
///
/// A task with accumulated weights goes on where the last call ended: the same arrays then hold the estimates of the
/// earlier observations. The one-pass method goes on with a central sum only beside those of lower orders.
OZT_EXPORT int _gakdSSBasic(SSTask* task, std::uint64_t estimates, std::uint64_t method,
                            const ThreadingServices* services);
OZT_EXPORT int _gaksSSBasic(SSTask* task, std::uint64_t estimates, std::uint64_t method,
                            const ThreadingServices* services);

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
  SSEstimateMinimum = 0x400,
  SSEstimateMaximum = 0x800,
  SSEstimateCovariance = 0x1000,
  SSEstimateCorrelation = 0x2000,
  SSEstimatePooledCovariance = 0x4000,
  SSEstimateGroupCovariances = 0x8000,
  SSEstimateQuantiles = 0x10000,
  SSEstimateOrderStatistics = 0x20000,
  SSEstimatePartialCovariance = 0x100000,
  SSEstimatePartialCorrelation = 0x200000,
  SSEstimateSum = 0x2000000,
  SSEstimateRawSum2 = 0x4000000,
  SSEstimateRawSum3 = 0x8000000,
  SSEstimateRawSum4 = 0x10000000,
  SSEstimateCentralSum2 = 0x20000000,
  SSEstimateCentralSum3 = 0x40000000,
  SSEstimateCentralSum4 = 0x80000000,
  SSEstimateCrossProduct = 0x100000000,
  SSEstimateMedianAbsDeviation = 0x200000000,
  SSEstimateMeanAbsDeviation = 0x400000000,
  SSEstimatePooledMean = 0x800000000,
  SSEstimateGroupMeans = 0x1000000000,
};

enum SSMethod : std::uint64_t {
  SSMethodFast = 0x1,
  SSMethodOnePass = 0x2,
  SSMethodSpectral = 0x4,
  SSMethodBiweight = 0x8,
  SSMethodMultipleImputation = 0x10,
  SSMethodBacon = 0x20,
  SSMethodReadStream = 0x40,
  SSMethodAddToStream = 0x80,
  SSMethodTwoPass = 0x100,
  SSMethodFromSumsMask = 0x600,
  SSMethodSort = 0x100000,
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

/// The signature of all other entries.
using SSCompute = int(SSTask* task, std::uint64_t estimates, std::uint32_t method, const ThreadingServices* services);

/// Quantiles and order statistics, that is, the observations of each variable in ascending order. The results of the
/// selected variables lie one behind the other, whatever their numbers are: their quantiles in rows, their order
/// statistics as their storage word says, where columns are as far apart as those of all variables would be. Only the
/// fast method is known.
OZT_EXPORT SSCompute _gakdSSQuantiles, _gaksSSQuantiles;

/// The same as order statistics, by SSMethodSort, into the array of sorted observations. That may be the observations'
/// own.
OZT_EXPORT SSCompute _gakdSSSort, _gaksSSSort;

/// For each variable the median of its observations with their weights, or the quantile of the task's first order:
/// where the weights, added up in ascending order of the observations, reach that part of them all. Selected variables
/// and layouts of both kinds at once mean nothing here.
OZT_EXPORT SSCompute _gakdSSWMedian, _gaksSSWMedian;

/// Minima and maxima of the selected variables, merged into what their arrays hold: infinities, or the extremes of
/// earlier observations. A NaN among the observations changes nothing.
OZT_EXPORT SSCompute _gakdSSMinmax, _gaksSSMinmax;

/// Median absolute deviations from the median, and mean absolute deviations from the mean, of the selected variables.
/// The two-pass method takes the means from the task.
OZT_EXPORT SSCompute _gakdSSMAD, _gaksSSMAD;

/// Quantiles of a stream of observations that come in several calls, and aren't kept. Each call adds the task's
/// observations, if there are any; with SSMethodReadStream it finds the quantiles of all so far as well. Their ranks
/// are off by the accuracy times the number of observations, or a few ranks in short streams. The selected variables
/// are those of the first call, and have their quantiles in rows.
OZT_EXPORT SSCompute _gakdSSStreamQuantiles, _gaksSSStreamQuantiles;
/// Forgets the stream; the task's deletion does so too.
OZT_EXPORT void __gakSQuantilesFreeBuffers(SSTask* task);

/// Puts random values in the place of missing ones, drawn several times from a normal distribution that is itself drawn
/// from what the data tell. Missing are NaNs with a sign, such as the processor makes; C's NAN is a value. The task's
/// parameters are
///   0  the most iterations of the estimate that all begins with; 50 if that is below 1
///   1  the iterations of each imputation; 30 if that is below 1
///   2  the largest change that ends the estimate; 0.001 if that isn't positive
///   3  the number of imputations
///   4  the number of missing values
/// The simulated values are those of each imputation in turn, observation by observation; the last ones stand in the
/// observations as well. Of every iteration the task gets the means and the upper triangle of the covariance, by rows.
/// The start has this form too, and is zero and the unit matrix if the task has none. The prior has means, their weight
/// in observations, degrees of freedom, and the upper triangle of the inverse Wishart distribution's scale matrix.
///
/// Imputations go on where the last one ended, and each iteration's posterior is the next one's prior: the drawn
/// distributions spread less and less.
OZT_EXPORT SSCompute _gakdSSMissingValues, _gaksSSMissingValues;

/// Mahalanobis distances of some observations, from a centre by an inverse covariance matrix, whose lower triangle by
/// columns counts.
OZT_EXPORT SSCompute _gakdSSMahDistance, _gaksSSMahDistance;

/// Gives outliers the weight 0, and the other observations their own. Three parameters: what the first subset is close
/// to, 1 the mean or 2 the median; the part of clean observations that may be taken for outliers; the relative change
/// of the subset's size that ends the search. SSMethodBacon. There must be five observations for each variable.
OZT_EXPORT SSCompute _gakdSSOutliersDetection, _gaksSSOutliersDetection;

/// Mean and covariance that outliers don't move. Four parameters: the part of the observations that may be outliers, at
/// most (n - p) / 2n; the part of clean ones that may get no weight; the change of all weights that ends the search;
/// how many steps it takes at most. SSMethodBiweight.
OZT_EXPORT SSCompute _gakdSSRobustCovariance, _gaksSSRobustCovariance;

/// The covariance, and the correlation with variances on its diagonal, of the variables with index 1 where those with
/// index -1 are held fixed: of the task's covariance matrix, or else of its correlation matrix, which must have the
/// variances on its diagonal. SSMethodFast.
OZT_EXPORT SSCompute _gakdSSPartialCovariance, _gaksSSPartialCovariance;

/// A correlation matrix close to one that isn't positive definite. One that is gets copied, and the status
/// SSStatusCorrelationIsFine. SSMethodSpectral.
OZT_EXPORT SSCompute _gakdSSCorParametrization, _gaksSSCorParametrization;

/// Means and covariances of groups of observations, and those of all groups together: the mean of all observations, and
/// the covariance about the means of their groups. Groups are numbered from 0. The estimates of those with the flag 1
/// lie one behind the other; a covariance comes with its mean. SSMethodOnePass.
OZT_EXPORT SSCompute _gakdSSPooledCovariance, _gaksSSPooledCovariance;

#pragma once

#include <cstddef>
#include <cstdint>
#include <type_traits>

#include "platform/export.hpp"
#include "vs/ss/status.hpp"

/// Summary-statistics tasks: the record that every compute entry works on, its creation, editors and deletion.

/// A caller's array of the compute entry's element type, `float` or `double`. It reads as a plain pointer:
///   const T* x = task.observations;
struct RealArray {
  void* address;
  template <class T>
  requires std::is_floating_point_v<T>
  operator T*() const { return static_cast<T*>(address); }
  explicit operator bool() const { return address != nullptr; }
};

/// One or several integers of the caller's, in the width that the task says: task.integer(field) reads them.
struct IntegerArray {
  const void* address;
  explicit operator bool() const { return address != nullptr; }
};

/// Everything that a computation reads and writes, by address: the caller may change what stands behind an address
/// between two calls, and owns it. Entries that call others build such a record themselves and set only what those
/// read:
///   SSTask inner{.intWidthFlag = 1, .dimension = {&p}};
#pragma GCC diagnostic ignored "-Wmissing-field-initializers"
struct SSTask {
  std::uint32_t intWidthFlag;  // 0: the caller's integers have 32 bits; otherwise 64
  std::uint8_t taskKind;       // 2
  std::uint32_t precision;     // 0 single, 1 double: whose creation function was called

  // The data: p variables, n observations. Absent indices select all variables, absent weights are all 1.
  IntegerArray dimension;
  IntegerArray observationCount;
  IntegerArray variableIndices;
  RealArray observations;
  RealArray weights;
  RealArray accumulatedWeights;  // the sums of the weights and of their squares, so far
  IntegerArray observationStorage;

  RealArray parametrizedCorrelation;
  IntegerArray parametrizedCorrelationStorage;

  // Basic estimates: p values each, or a matrix.
  RealArray mean;
  RealArray rawMoment2, rawMoment3, rawMoment4;
  RealArray centralMoment2, centralMoment3, centralMoment4;
  RealArray sum;
  RealArray rawSum2, rawSum3, rawSum4;
  RealArray centralSum2, centralSum3, centralSum4;
  RealArray kurtosis, skewness, variation;
  RealArray minimum, maximum;
  IntegerArray covarianceStorage;
  RealArray covariance;
  IntegerArray correlationStorage;
  RealArray correlation;
  IntegerArray crossProductStorage;
  RealArray crossProduct;

  // Pooled covariance.
  IntegerArray groupIndices;
  IntegerArray groupEstimateFlags;
  RealArray groupMeans;
  RealArray groupCovariances;
  IntegerArray groupCovarianceStorage;
  RealArray pooledMean;
  RealArray pooledCovariance;
  IntegerArray pooledCovarianceStorage;

  // Order statistics.
  IntegerArray quantileOrderCount;
  RealArray quantileOrders;
  RealArray quantiles;
  RealArray orderStatistics;
  IntegerArray orderStatisticsStorage;
  IntegerArray streamQuantileOrderCount;
  RealArray streamQuantileOrders;
  RealArray streamQuantiles;
  void* streamQuantileState;  // the task's own; cleanupFunction releases it
  IntegerArray streamQuantileParamCount;
  RealArray streamQuantileParams;
  RealArray meanAbsDeviation;
  RealArray medianAbsDeviation;

  // Robust covariance and outliers.
  IntegerArray robustParamCount;
  RealArray robustParams;
  RealArray robustMean;
  RealArray robustCovariance;
  IntegerArray robustCovarianceStorage;
  IntegerArray outlierParamCount;
  RealArray outlierParams;
  RealArray outlierWeights;

  // Partial covariance.
  IntegerArray partialCovIndices;
  RealArray partialCovariance;
  IntegerArray partialCovarianceStorage;
  RealArray partialCorrelation;
  IntegerArray partialCorrelationStorage;

  // Missing values.
  IntegerArray missingValuesParamCount;
  RealArray missingValuesParams;
  IntegerArray imputationStartCount;
  RealArray imputationStart;
  IntegerArray imputationPriorCount;
  RealArray imputationPrior;
  IntegerArray simulatedValuesCount;
  RealArray simulatedValues;
  IntegerArray imputationEstimatesCount;
  RealArray imputationEstimates;

  // Mahalanobis distances of observations mahStart to mahEnd - 1. No editor reaches these fields.
  IntegerArray mahStart, mahEnd;
  RealArray mahCenter, mahInverseCov;
  RealArray mahDistances;
  RealArray mahScratch;
  IntegerArray mahScratchSize;
  void* mahUnused;

  // What deletion calls first: 0 or 1 functions.
  std::int32_t cleanupCount;
  void (*cleanupFunction)(SSTask*);

  RealArray sortedObservations;
  IntegerArray sortedObservationsStorage;

  void* basicWorkBuffer;  // the task's own: what the basic statistics keep from one call to the next

  /// One of the caller's integers, or element i of several.
  std::int64_t integer(IntegerArray array, std::int64_t i = 0) const {
    return intWidthFlag != 0 ? static_cast<const std::int64_t*>(array.address)[i]
                             : static_cast<const std::int32_t*>(array.address)[i];
  }
  /// Whether the caller wants estimates of variable j: only the lower half of a 64-bit index counts.
  bool selects(std::int64_t j) const {
    return !variableIndices || static_cast<std::int32_t>(integer(variableIndices, j)) != 0;
  }
};
static_assert(sizeof(SSTask) == 744 && offsetof(SSTask, precision) == 8 && offsetof(SSTask, dimension) == 16);
static_assert(std::is_standard_layout_v<SSTask> && std::is_trivial_v<SSTask>);

/// The storage word of a data set, a bit mask: each variable's observations side by side, x[j * n + i], or each
/// observation's variables, x[i * p + j].
enum SSStorage { SSStorageRows = 0x10000, SSStorageColumns = 0x20000 };

/// A task for p variables. Without x, neither n nor the storage word is looked at. A refusal leaves *task as it was.
OZT_EXPORT int __gakdSSNewTask(SSTask** task, const void* p, const void* n, const void* storage, const double* x,
                               const double* weights, const void* indices, std::uint32_t intWidthFlag);
OZT_EXPORT int __gaksSSNewTask(SSTask** task, const void* p, const void* n, const void* storage, const float* x,
                               const float* weights, const void* indices, std::uint32_t intWidthFlag);
OZT_EXPORT int __gakSSDeleteTask(SSTask** task);

enum SSParam {
  SSParamNone,
#define PARAMETER(name, field, missing) SSParam##name,
#include "vs/ss/parameters.def"
#undef PARAMETER
};

/// These set one field, by its identifier: an array of reals, or integers. Null is refused.
OZT_EXPORT int __gakdSSEditTask(SSTask* task, std::int64_t id, double* value);
OZT_EXPORT int __gaksSSEditTask(SSTask* task, std::int64_t id, float* value);
OZT_EXPORT int __gakiSSEditTask(SSTask* task, std::int64_t id, const void* value);

namespace ss {
/// How callers pass a field of the task.
template <class T, class Field>
using Value = std::conditional_t<std::is_same_v<Field, RealArray>, T*, const void*>;
}  // namespace ss

// SS_EACH(macro, T, a, b, c) is macro(T, a), macro(T, b), macro(T, c): 16 fields at most.
#define SS_EACH(...) SS_AGAIN4(SS_AGAIN4(SS_AGAIN4(SS_AGAIN4(SS_FIRST(__VA_ARGS__)))))
#define SS_AGAIN4(...) SS_AGAIN(SS_AGAIN(SS_AGAIN(SS_AGAIN(__VA_ARGS__))))
#define SS_AGAIN(...) __VA_ARGS__
#define SS_FIRST(macro, T, field, ...) macro(T, field) __VA_OPT__(, SS_REST SS_NONE(macro, T, __VA_ARGS__))
#define SS_NONE ()
#define SS_REST() SS_FIRST
#define SS_ARGUMENT(T, field) ss::Value<T, decltype(SSTask::field)> field

/// Editors for the fields of one family of estimates, __gakdSSEditMoments and so on: null leaves a field as it is.
#define GROUP(name, ...)                                                                      \
  OZT_EXPORT int __gakdSSEdit##name(SSTask* task, SS_EACH(SS_ARGUMENT, double, __VA_ARGS__)); \
  OZT_EXPORT int __gaksSSEdit##name(SSTask* task, SS_EACH(SS_ARGUMENT, float, __VA_ARGS__));
#include "vs/ss/parameters.def"
#undef GROUP

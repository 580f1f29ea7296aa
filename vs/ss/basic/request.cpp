// Which arrays a call needs, and whether the task has them.
#include "vs/ss/basic/request.hpp"

#include <bit>
#include <utility>

namespace ss::basic {
namespace {

// Rows stand in the order of Array, since fieldOf and missing index this table with the same
// numbers that give the bits of Request::arrays. A new array needs its row at the same place as
// its enumerator.
constexpr struct {
  RealArray SSTask::*field;
  int missing;
} arrays[arrayCount] = {
    {&SSTask::mean, SSStatusNoMean},
    {&SSTask::rawMoment2, SSStatusNoRawMoment2},
    {&SSTask::rawMoment3, SSStatusNoRawMoment3},
    {&SSTask::rawMoment4, SSStatusNoRawMoment4},
    {&SSTask::centralMoment2, SSStatusNoCentralMoment2},
    {&SSTask::centralMoment3, SSStatusNoCentralMoment3},
    {&SSTask::centralMoment4, SSStatusNoCentralMoment4},
    {&SSTask::covariance, SSStatusNoCovariance},
    {&SSTask::correlation, SSStatusNoCorrelation},
    {&SSTask::kurtosis, SSStatusNoKurtosis},
    {&SSTask::skewness, SSStatusNoSkewness},
    {&SSTask::variation, SSStatusNoVariation},
    {&SSTask::sum, SSStatusNoSum},
    {&SSTask::rawSum2, SSStatusNoRawSum2},
    {&SSTask::rawSum3, SSStatusNoRawSum3},
    {&SSTask::rawSum4, SSStatusNoRawSum4},
    {&SSTask::centralSum2, SSStatusNoCentralSum2},
    {&SSTask::centralSum3, SSStatusNoCentralSum3},
    {&SSTask::centralSum4, SSStatusNoCentralSum4},
    {&SSTask::crossProduct, SSStatusNoCrossProduct},
};

// Sets of arrays. raw(k) are the mean and the raw moments up to order k.
constexpr std::uint32_t set(int array) { return 1u << array; }
// The mean and the raw moments hold the lowest bits, so raw(3) = 8 - 1 = 7 covers bits 0 to 2.
constexpr std::uint32_t raw(int order) { return set(order) - 1; }
// `impossible` is bit 20, one past the last array. An estimate that can't be made from sums sets
// it, and readRequest turns it into SSStatusBadMethod.
constexpr std::uint32_t mean = set(Mean), central2 = set(CentralMoment), central3 = set(CentralMoment + 1),
                        central4 = set(CentralMoment + 2), impossible = set(arrayCount);

// What an estimate needs of the task: from observations, and from sums.
constexpr struct {
  std::uint64_t estimate;
  // The first set holds where a method is named, the second where there is just a bit of
  // SSMethodFromSumsMask.
  std::uint32_t observations, sums;
} needs[] = {
    {SSEstimateMean, mean, mean | set(Sum)},
    {SSEstimateRawMoment2, set(1), set(1) | set(Sum + 1)},
    {SSEstimateRawMoment3, set(2), set(2) | set(Sum + 2)},
    {SSEstimateRawMoment4, set(3), set(3) | set(Sum + 3)},
    {SSEstimateCentralMoment2, raw(2) | central2, central2},
    {SSEstimateCentralMoment3, raw(3) | central3, central3},
    {SSEstimateCentralMoment4, raw(4) | central4, central4},
    {SSEstimateCovariance, mean | set(Covariance), set(Covariance) | set(CrossProduct)},
    {SSEstimateCorrelation, mean | set(Correlation), set(Correlation) | set(CrossProduct)},
    {SSEstimateKurtosis, raw(4) | central2 | central4 | set(Kurtosis), mean | central2 | central4 | set(Kurtosis)},
    {SSEstimateSkewness, raw(3) | central2 | central3 | set(Skewness), mean | central2 | central3 | set(Skewness)},
    {SSEstimateVariation, raw(2) | central2 | set(Variation), mean | central2 | set(Variation)},
    {SSEstimateSum, set(Sum), impossible},
    {SSEstimateRawSum2, set(Sum + 1), impossible},
    {SSEstimateRawSum3, set(Sum + 2), impossible},
    {SSEstimateRawSum4, set(Sum + 3), impossible},
    {SSEstimateCentralSum2, mean | set(CentralSum), impossible},
    {SSEstimateCentralSum3, mean | set(CentralSum + 1), impossible},
    {SSEstimateCentralSum4, mean | set(CentralSum + 2), impossible},
    {SSEstimateCrossProduct, mean | set(CrossProduct), impossible},
};

// Returns 0 or the first fault found. Each pointer is tested before the integer behind it is read.
int checkObservations(const SSTask& task) {
  if (!task.observationCount || task.integer(task.observationCount) < 1) return SSStatusBadObservationCount;
  if (!task.observations) return SSStatusNoObservations;
  if (!task.observationStorage) return SSStatusNoIntegerParameter;
  return (task.integer(task.observationStorage) & (SSStorageRows | SSStorageColumns)) != 0 ? 0 : SSStatusBadStorage;
}
}  // namespace

// `array` must be below arrayCount; nothing here checks it.
RealArray fieldOf(const SSTask& task, int array) { return task.*arrays[array].field; }

int missing(int array) { return array < arrayCount ? arrays[array].missing : SSStatusBadMethod; }

// Returns 0 or an SSStatus. After a bad method `request` is untouched, after a later failure it is
// filled in part, so it counts only with 0.
int readRequest(const SSTask& task, std::uint64_t estimates, std::uint64_t method, bool sumsFirst, Request& request) {
  // Exactly one of these three methods may be named, or none beside a bit of SSMethodFromSumsMask.
  const int methods = std::popcount(method & (SSMethodFast | SSMethodOnePass | SSMethodTwoPass));
  const bool sums = (method & SSMethodFromSumsMask) != 0, fromSums = sums && (methods == 0 || sumsFirst);
  if (methods > 1 || (methods == 0 && !sums)) return SSStatusBadMethod;
  // A missing count or dimension becomes 0, which the checks below can tell from a usable one.
  request = {.arrays = 0,
             .fast = (method & SSMethodFast) != 0,
             .twoPass = (method & SSMethodTwoPass) != 0 && !fromSums,
             .fromSums = fromSums,
             .n = task.observationCount ? task.integer(task.observationCount) : 0,
             .p = task.dimension ? task.integer(task.dimension) : 0};

  // The named method picks the column, not fromSums: with `sumsFirst`, a method beside a sums bit
  // still needs the arrays of the observations column.
  for (const auto& row : needs)
    if ((estimates & row.estimate) != 0) request.arrays |= methods == 1 ? row.observations : row.sums;
  // The fast method makes its central sums from averages of powers.
  for (int order = 2; order <= 4 && request.fast; ++order)
    if (request.wants(CentralSum + order - 2)) request.arrays |= raw(order);
  if (request.twoPass) request.arrays |= mean;  // the centre of everything
  if (request.fromSums) {
    // Central moments come from the central sums of the same order: bits 4 and 5 shift down to 3,
    // then up to bits 16 and 17.
    if (!request.fast) request.arrays |= (request.arrays >> CentralMoment & 7) << CentralSum;
    // Covariance and correlation are both made from the cross-products here.
    if (request.wantsMatrix()) request.arrays |= set(CrossProduct);
  }
  // The lowest number is reported first. The loop includes arrayCount to catch `impossible`, and
  // tests for it before fieldOf would read past the table.
  for (int array = 0; array <= arrayCount; ++array)
    if (request.wants(array) && (array == arrayCount || !fieldOf(task, array))) return missing(array);

  if (methods == 1)
    if (const int status = checkObservations(task); status != 0) return status;
  // Sums need their total weight. Without weights the observation count will do; with them it says
  // too little.
  if (request.fromSums && !task.accumulatedWeights && (!task.observationCount || task.weights))
    return SSStatusNoAccumulatedWeights;
  if (request.p < 1) return SSStatusBadDimension;
  // matrixOf reads the storage word without a test, so each matrix in the request must have one by
  // now.
  for (const auto& [matrix, storage] : {std::pair{Covariance, task.covarianceStorage},
                                        {Correlation, task.correlationStorage},
                                        {CrossProduct, task.crossProductStorage}})
    if (request.wants(matrix) && !storage) return SSStatusNoIntegerParameter;
  return 0;
}

}  // namespace ss::basic

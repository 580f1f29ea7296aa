/*
 * Provides the data, tasks and small helpers that the typed tests of the statistics share. A
 * Sample owns the observations, the weights and an array for each result, and its task() ties them
 * together by address, so the Sample has to outlive the task and its vectors must have their final
 * size first. Observations are kept by columns, where the p numbers of one observation lie
 * together; byRows() rearranges them for the other layout. The remaining helpers choose between
 * the functions for double and float and supply threading services with a fixed thread count.
 */
#pragma once

#include <cstdint>
#include <type_traits>
#include <vector>

#include "platform/core.hpp"
#include "vs/ss/compute.hpp"
#include "vs/ss/matrix.hpp"

/// Data sets for the basic statistics, with a task for every estimate of them.

/// That one of two functions which works in the precision of T.
template <class T, class Double, class Single>
auto of(Double inDouble, Single inSingle) {
  // The two functions may differ in type. The branch not taken is discarded, so the return type is
  // deduced from a single return.
  if constexpr (std::is_same_v<T, double>)
    return inDouble;
  else
    return inSingle;
}

// The last parameter is never read. Its type alone picks the overload, so a typed test can pass a
// T.
inline int basic(SSTask* task, std::uint64_t estimates, std::uint64_t method, const ThreadingServices* services,
                 double) {
  return _gakdSSBasic(task, estimates, method, services);
}
inline int basic(SSTask* task, std::uint64_t estimates, std::uint64_t method, const ThreadingServices* services,
                 float) {
  return _gaksSSBasic(task, estimates, method, services);
}

// The results and the list of fields in task() both have this length and must grow together.
constexpr std::size_t arrayCount = 20;

/// p variables by columns, and a task with room for every estimate.
template <class T>
struct Sample {
  std::int64_t p, n, storage = SSStorageColumns, matrixStorage = SSMatrixFull;
  std::vector<T> x, weights;
  T accumulated[2] = {};
  // In this order: moments, covariance, correlation, kurtosis, skewness, variation, sums, cross-products.
  std::vector<T> results[arrayCount];

  Sample(std::int64_t p, std::int64_t n) : p(p), n(n), x(p * n) {
    // Every array has p * p places, enough for a full matrix, although many estimates are smaller.
    // The -77 shows which places were never written.
    for (auto& result : results) result.assign(p * p, T(-77));
  }

  // Empty weights become a null address. Weights assigned after this call are therefore not seen
  // by the task.
  SSTask task() {
    auto at = [&](int i) { return RealArray{results[i].data()}; };
    SSTask task{.intWidthFlag = 1,
                .dimension = {&p},
                .observationCount = {&n},
                .observations = {x.data()},
                .weights = {weights.empty() ? nullptr : weights.data()},
                .accumulatedWeights = {accumulated},
                .observationStorage = {&storage}};
    // Entry i of this list receives results[i], so its order is what the tests' indices into
    // results mean: 0 is the mean and 7 the covariance.
    RealArray SSTask::*const fields[arrayCount] = {&SSTask::mean,
                                                   &SSTask::rawMoment2,
                                                   &SSTask::rawMoment3,
                                                   &SSTask::rawMoment4,
                                                   &SSTask::centralMoment2,
                                                   &SSTask::centralMoment3,
                                                   &SSTask::centralMoment4,
                                                   &SSTask::covariance,
                                                   &SSTask::correlation,
                                                   &SSTask::kurtosis,
                                                   &SSTask::skewness,
                                                   &SSTask::variation,
                                                   &SSTask::sum,
                                                   &SSTask::rawSum2,
                                                   &SSTask::rawSum3,
                                                   &SSTask::rawSum4,
                                                   &SSTask::centralSum2,
                                                   &SSTask::centralSum3,
                                                   &SSTask::centralSum4,
                                                   &SSTask::crossProduct};
    for (std::size_t i = 0; i < arrayCount; ++i) task.*fields[i] = at(i);
    // The three matrices share one storage setting, so changing matrixStorage changes it for all
    // of them.
    task.covarianceStorage = task.correlationStorage = task.crossProductStorage = {&matrixStorage};
    return task;
  }
};

// For p = 2, {1, 2, 3, 4, 5, 6} becomes {1, 3, 5, 2, 4, 6}. The size must be a multiple of p, and
// p must not be 0.
template <class T>
std::vector<T> byRows(const std::vector<T>& x, std::int64_t p) {
  std::vector<T> rows(x.size());
  const std::int64_t n = x.size() / p;
  for (std::int64_t i = 0; i < n; ++i)
    for (std::int64_t j = 0; j < p; ++j) rows[j * n + i] = x[i * p + j];
  return rows;
}

/// The core library's services with a thread count of our choice.
template <int threads>
const ThreadingServices* withThreads() {
  // There is one table for each thread count, built at the first call and kept until the program
  // ends, so the pointer stays good. It is a copy, which leaves the library's own table as it was.
  static const ThreadingServices table = [] {
    ThreadingServices t = *ozt_serv_threading_services();
    t.maxThreads = []() -> std::int64_t { return threads; };
    return t;
  }();
  return &table;
}

#pragma once

#include "vs/ss/compute.hpp"
#include "vs/ss/matrix.hpp"

/// What a call of the basic statistics is asked for.
namespace ss::basic {

/// The task's result arrays, in the order in which a missing one is reported.
enum Array {
  Mean,  // and the raw moments 2 to 4
  CentralMoment = 4,
  Covariance = 7,
  Correlation,
  Kurtosis,
  Skewness,
  Variation,
  Sum,  // and the raw sums 2 to 4
  CentralSum = 16,
  CrossProduct = 19,
  arrayCount
};

struct Request {
  std::uint32_t arrays;  // a bit for each Array that is asked for or needed on the way
  bool fast, twoPass, fromSums;
  std::int64_t n, p;

  bool wants(int array) const { return (arrays >> array & 1) != 0; }
  bool wantsMatrix() const { return wants(Covariance) || wants(Correlation) || wants(CrossProduct); }
  /// The one that tells most.
  int firstMatrix() const { return wants(CrossProduct) ? CrossProduct : wants(Covariance) ? Covariance : Correlation; }
};

/// Checks a call and says what it is about. `sumsFirst`: a bit of SSMethodFromSumsMask counts even beside a method.
int readRequest(const SSTask& task, std::uint64_t estimates, std::uint64_t method, bool sumsFirst, Request& request);

/// The task's field for an array.
RealArray fieldOf(const SSTask& task, int array);

template <class T>
SymmetricMatrix<T> matrixOf(const SSTask& task, const Request& request, int which) {
  const IntegerArray storage = which == Covariance    ? task.covarianceStorage
                               : which == Correlation ? task.correlationStorage
                                                      : task.crossProductStorage;
  return {fieldOf(task, which), request.p, task.integer(storage)};
}

/// The status of a missing array.
int missing(int array);

}  // namespace ss::basic

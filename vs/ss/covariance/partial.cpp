// Partial covariance: what remains of the covariance of some variables Y where others, Z, are held fixed. In blocks of
// the covariance matrix it is YY - YZ ZZ^-1 ZY.
#include <cmath>

#include "platform/linear_algebra.hpp"
#include "platform/memory.hpp"
#include "vs/ss/compute.hpp"
#include "vs/ss/matrix.hpp"

namespace ss::covariance {
namespace {

enum Role { Fixed = -1, Neither = 0, Kept = 1 };

template <class T>
class Partial {
 public:
  explicit Partial(const SSTask& task) : task(task), p(task.integer(task.dimension)) {}

  int run(bool wantsCovariance, bool wantsCorrelation) {
    variables = core::allocate<std::int64_t>(p);
    if (!variables) return SSStatusNoMemory;
    for (std::int64_t j = 0; j < p; ++j) kept += task.integer(task.partialCovIndices, j) == Kept;
    for (std::int64_t j = 0, y = 0, z = kept; j < p; ++j) {
      const std::int64_t role = task.integer(task.partialCovIndices, j);
      if (role == Kept) variables[y++] = j;
      if (role == Fixed) variables[z++] = j, ++fixed;
    }
    if (kept == 0 || fixed == 0) return SSStatusBadPartialCovIndices;
    if (!wantsCovariance && !wantsCorrelation) return 0;

    const std::int64_t size = kept + fixed;
    blocks = core::allocate<T>(size * size);
    if (!blocks) return SSStatusNoMemory;
    gather();
    if (const int status = reduce(); status != 0) return status;
    if (wantsCovariance) write(task.partialCovariance, task.partialCovarianceStorage, false);
    if (wantsCorrelation) write(task.partialCorrelation, task.partialCorrelationStorage, true);
    return 0;
  }

 private:
  /// The lower triangle of the kept variables and, below it, of the fixed ones, by columns.
  T& at(std::int64_t i, std::int64_t j) { return blocks[j * (kept + fixed) + i]; }
  double deviation(std::int64_t i) { return std::sqrt(double{at(i, i)}); }

  void gather() {
    const bool isCovariance = static_cast<bool>(task.covariance);
    const SymmetricMatrix<T> from{isCovariance ? task.covariance : task.correlation, p,
                                  task.integer(isCovariance ? task.covarianceStorage : task.correlationStorage)};
    overTriangle(kept + fixed, [&](std::int64_t i, std::int64_t j) {
      const auto [low, high] = std::minmax(variables[i], variables[j]);
      at(i, j) = from.get(low, high);
    });
    if (isCovariance) return;
    // The diagonal of a correlation matrix holds the variances.
    overTriangle(kept + fixed, [&](std::int64_t i, std::int64_t j) {
      if (i != j) at(i, j) = static_cast<T>(at(i, j) * deviation(i) * deviation(j));
    });
  }

  /// With the root R of ZZ = R R' and W = R^-1 ZY, YY - W'W is the partial covariance.
  int reduce() {
    const std::int64_t size = kept + fixed;
    T *const yy = blocks.get(), *const zy = yy + kept, *const zz = &at(kept, kept);
    if (!findRoot('L', fixed, zz, size)) return SSStatusPartialRootFailed;
    std::int64_t info;
    LinearAlgebra<T>::trtri('L', 'N', fixed, zz, size, &info);
    if (info != 0) return SSStatusPartialInverseFailed;
    LinearAlgebra<T>::trmm('L', 'L', 'N', 'N', fixed, kept, 1, zz, size, zy, size);
    LinearAlgebra<T>::syrk('L', 'T', kept, fixed, -1, zy, size, 1, yy, size);
    return 0;
  }

  void write(T* result, IntegerArray storage, bool correlation) {
    SymmetricMatrix<T> to{result, kept, task.integer(storage)};
    overTriangle(kept, [&](std::int64_t i, std::int64_t j) {
      const bool scaled = correlation && i != j;
      to.set(i, j, scaled ? static_cast<T>(at(i, j) / deviation(i) / deviation(j)) : at(i, j));
    });
  }

  const SSTask& task;
  const std::int64_t p;
  std::int64_t kept = 0, fixed = 0;
  core::Block<std::int64_t> variables;  // the kept ones, and then the fixed ones
  core::Block<T> blocks;
};

template <class T>
int computePartial(const SSTask& task, std::uint64_t estimates, std::uint32_t method) {
  const bool covariance = (estimates & SSEstimatePartialCovariance) != 0,
             correlation = (estimates & SSEstimatePartialCorrelation) != 0;
  if (!task.covariance && !task.correlation) return SSStatusNoCovariance;
  if (!(task.covariance ? task.covarianceStorage : task.correlationStorage)) return SSStatusNoIntegerParameter;
  if (!task.partialCovIndices) return SSStatusNoPartialCovIndices;
  if (covariance && !task.partialCovariance) return SSStatusNoPartialCovariance;
  if (covariance && !task.partialCovarianceStorage) return SSStatusNoIntegerParameter;
  if (correlation && !task.partialCorrelation) return SSStatusNoPartialCorrelation;
  if (correlation && !task.partialCorrelationStorage) return SSStatusNoIntegerParameter;
  if ((method & SSMethodFast) == 0) return SSStatusBadMethod;
  if (!task.dimension || task.integer(task.dimension) < 1) return SSStatusBadPartialCovIndices;
  return Partial<T>(task).run(covariance, correlation);
}
}  // namespace
}  // namespace ss::covariance

int _gakdSSPartialCovariance(SSTask* task, std::uint64_t estimates, std::uint32_t method, const ThreadingServices*) {
  return ss::covariance::computePartial<double>(*task, estimates, method);
}
int _gaksSSPartialCovariance(SSTask* task, std::uint64_t estimates, std::uint32_t method, const ThreadingServices*) {
  return ss::covariance::computePartial<float>(*task, estimates, method);
}

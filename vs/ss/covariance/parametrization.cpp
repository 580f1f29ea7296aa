// Correlation matrices that aren't: eigenvalues below a small number are raised to it, and the variables that the
// matrix then belongs to are scaled back to variance 1.
#include <algorithm>
#include <cmath>

#include "platform/linear_algebra.hpp"
#include "platform/memory.hpp"
#include "vs/ss/compute.hpp"
#include "vs/ss/matrix.hpp"

namespace ss::covariance {
namespace {

template <class T>
constexpr T leastEigenvalue = sizeof(T) == sizeof(double) ? T(1e-14) : T(1e-6);

/// Writes the lower triangle of a matrix and a diagonal of ones.
template <class T>
void write(const T* lower, SymmetricMatrix<T> to) {
  overTriangle(to.p, [&](std::int64_t i, std::int64_t j) { to.set(i, j, i == j ? T(1) : lower[j * to.p + i]); });
}

template <class T>
int repair(const SymmetricMatrix<T>& from, const SymmetricMatrix<T>& to) {
  const std::int64_t p = from.p, workLength = 40 * p;
  const auto block = core::allocate<T>(2 * p * p + p + workLength);
  if (!block) return SSStatusNoMemory;
  T *const axes = block.get(), *const result = axes + p * p, *const eigenvalues = result + p * p;
  // The diagonal counts only where it stands in front of its row.
  const bool ownDiagonal = (from.storage & SSMatrixUpperPacked) != 0;
  bool isFinite = true;
  overTriangle(p, [&](std::int64_t i, std::int64_t j) {
    axes[j * p + i] = result[j * p + i] = i == j && !ownDiagonal ? T(1) : from.get(i, j);
    isFinite = isFinite && std::isfinite(result[j * p + i]);
  });
  // LAPACK may let a NaN pass, and no eigenvalue would be too small then.
  if (!isFinite) return SSStatusCorrelationEigenvaluesFailed;
  std::int64_t info;
  LinearAlgebra<T>::syev('V', 'L', p, axes, p, eigenvalues, eigenvalues + p, workLength, &info);
  if (info != 0) return SSStatusCorrelationEigenvaluesFailed;

  const std::int64_t raised = std::count_if(eigenvalues, eigenvalues + p, [](T x) { return x < leastEigenvalue<T>; });
  if (raised == p) return SSStatusCorrelationNotRepairable;
  if (raised == 0) {
    if (from.elements != to.elements || from.storage != to.storage) write(result, to);
    return SSStatusCorrelationIsFine;
  }
  for (std::int64_t k = 0; k < p; ++k) {
    const T root = std::sqrt(std::max(eigenvalues[k], leastEigenvalue<T>));
    for (std::int64_t i = 0; i < p; ++i) axes[k * p + i] *= root;
  }
  LinearAlgebra<T>::syrk('L', 'N', p, p, 1, axes, p, 0, result, p);
  for (std::int64_t i = 0; i < p; ++i) eigenvalues[i] = 1 / std::sqrt(result[i * (p + 1)]);
  overTriangle(p, [&](std::int64_t i, std::int64_t j) { result[j * p + i] *= eigenvalues[i] * eigenvalues[j]; });
  write(result, to);
  return 0;
}

template <class T>
int parametrize(const SSTask& task, std::uint32_t method) {
  const auto isStorage = [&](IntegerArray word) {
    return task.integer(word) >= SSMatrixFull && task.integer(word) <= SSMatrixUpperPacked;
  };
  if (!task.dimension || task.integer(task.dimension) < 1) return SSStatusBadDimension;
  if (!task.correlation) return SSStatusNoCorrelation;
  if (!task.correlationStorage) return SSStatusNoIntegerParameter;
  if (!isStorage(task.correlationStorage)) return SSStatusBadStorage;
  if (!task.parametrizedCorrelation) return SSStatusNoParametrizedCorrelation;
  if (!task.parametrizedCorrelationStorage) return SSStatusNoIntegerParameter;
  if (!isStorage(task.parametrizedCorrelationStorage)) return SSStatusBadStorage;
  const std::int64_t p = task.integer(task.dimension);
  const SymmetricMatrix<T> from{task.correlation, p, task.integer(task.correlationStorage)},
      to{task.parametrizedCorrelation, p, task.integer(task.parametrizedCorrelationStorage)};
  // A packed matrix has no room for a whole one.
  if (from.elements == to.elements && from.storage != SSMatrixFull && to.storage == SSMatrixFull)
    return SSStatusBadStorage;
  if ((method & SSMethodSpectral) == 0) return SSStatusBadMethod;
  return repair(from, to);
}
}  // namespace
}  // namespace ss::covariance

int _gakdSSCorParametrization(SSTask* task, std::uint64_t, std::uint32_t method, const ThreadingServices*) {
  return ss::covariance::parametrize<double>(*task, method);
}
int _gaksSSCorParametrization(SSTask* task, std::uint64_t, std::uint32_t method, const ThreadingServices*) {
  return ss::covariance::parametrize<float>(*task, method);
}

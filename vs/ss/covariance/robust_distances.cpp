// The orthogonalized estimate of Gnanadesikan and Kettenring, as Maronna and Zamar have it. A covariance of two
// variables is a difference of two variances, of their sum and of their difference, and variances can be robust. The
// eigenvectors of all these covariances are new axes, and a distance is made of robust deviations along them.
#include "vs/ss/covariance/robust_distances.hpp"

#include "platform/linear_algebra.hpp"
#include "platform/tasks.hpp"
#include "vs/ss/covariance/tau_scale.hpp"

namespace ss::covariance {
namespace {

/// So many observations at a time go through a projection in the nearest cache.
constexpr std::int64_t blockLength = 1024;

template <class T>
class Axes {
 public:
  Axes(const Observations<T>& data, const ThreadingServices* services)
      : data(data), services(services), threads(std::min(services->maxThreads(), mostThreads())) {}

  int run(T* squares) {
    if (!allocate()) return SSStatusNoMemory;
    standardize();
    correlate();
    std::int64_t info;
    LinearAlgebra<T>::syev('V', 'L', p, axes.get(), p, scales.get(), work.get(), workLength, &info);
    if (info != 0) return SSStatusRobustEigenvaluesFailed;
    measureAxes();
    addSquares(squares);
    return 0;
  }

 private:
  /// Their memory takes no more than a gigabyte, if that is enough for one of them.
  std::int64_t mostThreads() const {
    return std::max<std::int64_t>((std::int64_t{1} << 30) / sizeof(T) / (3 * data.n), 1);
  }

  bool allocate() {
    variables = core::allocate<T>(n * p);
    room = core::allocate<T>(threads * 3 * n);
    axes = core::allocate<T>(p * p);
    locations = core::allocate<T>(p);
    scales = core::allocate<T>(p);
    work = core::allocate<T>(workLength);
    return variables && room && axes && locations && scales && work;
  }

  /// Copies the variables, each by itself with location 0 and scale 1. One without a scale counts for nothing.
  void standardize() {
    core::runTasks(services, p, threads, [this](std::int64_t j, std::int64_t thread) {
      T* const x = variables.get() + j * n;
      data.copy(j, x);
      const TauScale<T> tau = findTauScale(x, n, room.get() + thread * 3 * n);
      const T factor = tau.inverse();
      for (std::int64_t i = 0; i < n; ++i) x[i] = (x[i] - tau.location) * factor;
    });
  }

  void correlate() {
    for (std::int64_t j = 0; j < p; ++j) axes[j * (p + 1)] = 1;
    core::runTasks(services, p * (p - 1) / 2, threads, [this](std::int64_t index, std::int64_t thread) {
      std::int64_t row = 1;
      for (; index >= row; ++row) index -= row;
      const T *x = variables.get() + row * n, *y = variables.get() + index * n;
      T* const both = room.get() + thread * 3 * n;
      for (std::int64_t i = 0; i < n; ++i) both[i] = x[i] + y[i];
      const T sum = findTauScale(both, n, both + n).scale;
      for (std::int64_t i = 0; i < n; ++i) both[i] = x[i] - y[i];
      const T difference = findTauScale(both, n, both + n).scale;
      axes[index * p + row] = (sum - difference) * (sum + difference) / 4;
    });
  }

  /// Where some observations lie on an axis.
  void project(std::int64_t axis, std::int64_t first, std::int64_t end, T* to) const {
    for (; first < end; first += blockLength, to += blockLength) {
      const std::int64_t count = std::min(end - first, blockLength);
      std::fill_n(to, count, T(0));
      for (std::int64_t j = 0; j < p; ++j) {
        const T factor = axes[axis * p + j], *x = variables.get() + j * n + first;
        for (std::int64_t i = 0; i < count; ++i) to[i] += factor * x[i];
      }
    }
  }

  void measureAxes() {
    core::runTasks(services, p, threads, [this](std::int64_t axis, std::int64_t thread) {
      T* const places = room.get() + thread * 3 * n;
      project(axis, 0, n, places);
      const TauScale<T> tau = findTauScale(places, n, places + n);
      locations[axis] = tau.location;
      scales[axis] = tau.inverse();
    });
  }

  void addSquares(T* squares) const {
    core::runTasks(services, (n + blockLength - 1) / blockLength, threads, [=, this](std::int64_t block, std::int64_t) {
      const std::int64_t first = block * blockLength, end = std::min(first + blockLength, n);
      T places[blockLength];
      std::fill(squares + first, squares + end, T(0));
      for (std::int64_t axis = 0; axis < p; ++axis) {
        project(axis, first, end, places);
        for (std::int64_t i = first; i < end; ++i) {
          const T d = (places[i - first] - locations[axis]) * scales[axis];
          squares[i] += d * d;
        }
      }
    });
  }

  const Observations<T>& data;
  const std::int64_t &n = data.n, &p = data.p;
  const ThreadingServices* const services;
  const std::int64_t threads, workLength = 40 * p;
  core::Block<T> variables, room, axes, locations, scales, work;
};
}  // namespace

template <class T>
int findRobustDistances(const Observations<T>& data, T* squares, const ThreadingServices* services) {
  return Axes<T>(data, services).run(squares);
}
template int findRobustDistances(const Observations<float>&, float*, const ThreadingServices*);
template int findRobustDistances(const Observations<double>&, double*, const ThreadingServices*);

}  // namespace ss::covariance

// Minima and maxima, merged into what the task's arrays hold.
#include <algorithm>

#include "simd/elements.hpp"
#include "vs/ss/compute.hpp"
#include "vs/ss/observations.hpp"

namespace ss::order {
namespace {

using simd::load, simd::store, simd::Vec;

/// The extremes of p numbers that each observation has side by side. Where these are few, several observations count as
/// one of more numbers: so the vectors are full, and don't wait for one another.
template <class T>
class Extremes {
 public:
  explicit Extremes(std::int64_t p)
      : p(p),
        together(p < 8 * lanes ? lanes * std::max<std::int64_t>(8 / p, 1) : 1),
        width((p * together + lanes - 1) / lanes * lanes),
        numbers(core::allocate<T>(2 * width)) {}
  explicit operator bool() const { return numbers != nullptr; }

  /// Begins with known extremes. Either of them may be null.
  void start(const T* minima, const T* maxima) {
    for (std::int64_t i = 0; i < p * together; ++i) {
      least()[i] = minima != nullptr ? minima[i % p] : T(0);
      greatest()[i] = maxima != nullptr ? maxima[i % p] : T(0);
    }
  }
  void add(const T* x, std::int64_t n) {
    const std::int64_t rounds = n / together;
    add(x, rounds, p * together);
    add(x + rounds * p * together, n % together, p);
  }
  T minimum(std::int64_t j) const {
    T found = least()[j];
    for (std::int64_t i = j; i < p * together; i += p) found = std::min(found, least()[i]);
    return found;
  }
  T maximum(std::int64_t j) const {
    T found = greatest()[j];
    for (std::int64_t i = j; i < p * together; i += p) found = std::max(found, greatest()[i]);
    return found;
  }

 private:
  static constexpr int lanes = Vec<T>::count;

  /// Of rows of some length, a few at a time, so that all of them comes from the cache but once.
  void add(const T* x, std::int64_t rows, std::int64_t length) {
    for (std::int64_t count; rows > 0; rows -= count, x += count * length) {
      count = std::min(rows, std::max<std::int64_t>(16384 / sizeof(T) / length, 1));
      std::int64_t j = 0;
      for (; j + 8 * lanes <= length; j += 8 * lanes) addColumns<8>(x, count, length, j);
      for (; j < length; j += lanes) addColumns<1>(x, count, length, j);
    }
  }
  /// Of some vectors of columns. Only a single one may have fewer lanes than columns.
  template <int vectors>
  void addColumns(const T* x, std::int64_t rows, std::int64_t length, std::int64_t j) {
    const int active = static_cast<int>(std::min<std::int64_t>(length - j, lanes));
    Vec<T> low[vectors], high[vectors];
    for (int v = 0; v < vectors; ++v) {
      low[v] = load(least() + j + v * lanes);
      high[v] = load(greatest() + j + v * lanes);
    }
    for (x += j; rows > 0; --rows, x += length)
#pragma GCC unroll 8
      for (int v = 0; v < vectors; ++v) {
        const Vec<T> row = vectors > 1 ? load(x + v * lanes) : load(x, active);
        _mm_prefetch(x + v * lanes + 2048 / sizeof(T), _MM_HINT_T0);
        // In this order a NaN takes no number's place.
        low[v] = min(row, low[v]);
        high[v] = max(row, high[v]);
      }
    for (int v = 0; v < vectors; ++v) {
      store(least() + j + v * lanes, active, low[v]);
      store(greatest() + j + v * lanes, active, high[v]);
    }
  }
  T* least() const { return numbers.get(); }
  T* greatest() const { return numbers.get() + width; }

  const std::int64_t p, together, width;
  const core::Block<T> numbers;
};

template <class T>
int computeExtremes(const SSTask& task, std::uint64_t estimates, std::uint32_t method) {
  if (!task.observationStorage) return SSStatusNoIntegerParameter;
  if (!isStorage(task.integer(task.observationStorage))) return SSStatusBadStorage;
  T* const minima = (estimates & SSEstimateMinimum) != 0 ? task.minimum : RealArray{};
  T* const maxima = (estimates & SSEstimateMaximum) != 0 ? task.maximum : RealArray{};
  if ((estimates & SSEstimateMinimum) != 0 && minima == nullptr) return SSStatusNoMinimum;
  if ((estimates & SSEstimateMaximum) != 0 && maxima == nullptr) return SSStatusNoMaximum;
  if ((method & (SSMethodFast | SSMethodOnePass)) == 0) return SSStatusBadMethod;
  if (const int status = missingData(task); status != 0) return status;
  const auto data = Observations<T>::of(task);
  if (data.p < 1 || (minima == nullptr && maxima == nullptr)) return 0;

  Extremes<T> extremes(data.rows ? 1 : data.p);
  if (!extremes) return SSStatusNoMemory;
  const auto put = [&](std::int64_t variable, std::int64_t place) {
    if (minima != nullptr) minima[variable] = extremes.minimum(place);
    if (maxima != nullptr) maxima[variable] = extremes.maximum(place);
  };
  if (!data.rows) {
    extremes.start(minima, maxima);
    extremes.add(data.x, data.n);
  }
  for (std::int64_t j = 0; j < data.p; ++j) {
    if (!task.selects(j)) continue;
    if (data.rows) {
      extremes.start(minima != nullptr ? minima + j : nullptr, maxima != nullptr ? maxima + j : nullptr);
      extremes.add(data.x + j * data.n, data.n);
    }
    put(j, data.rows ? 0 : j);
  }
  return 0;
}
}  // namespace
}  // namespace ss::order

int _gakdSSMinmax(SSTask* task, std::uint64_t estimates, std::uint32_t method, const ThreadingServices*) {
  return ss::order::computeExtremes<double>(*task, estimates, method);
}
int _gaksSSMinmax(SSTask* task, std::uint64_t estimates, std::uint32_t method, const ThreadingServices*) {
  return ss::order::computeExtremes<float>(*task, estimates, method);
}

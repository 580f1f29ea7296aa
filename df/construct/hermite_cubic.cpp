// Hermite cubics: the slopes at the inner nodes are the caller's, the same for all functions.
#include "df/construct/local_cubic.hpp"

namespace {

template <class T>
struct Hermite {
  static constexpr df::CubicRules rules = {.nodes = 3, .derivatives = true, .periodicValue = true};
  static constexpr std::int64_t edge = 1;

  const T* derivatives;  // from the second node on

  simd::Vec<T> slopes(df::CellRun<T> run, std::int64_t i, int k) const {
    return df::loadCells(derivatives + run.cell + i - 1, k);
  }
  T joint(const df::EndCells<T>&, const df::EndCells<T>&, const T* conditions) const { return conditions[0]; }
};

template <class T>
int construct(const DFTask1D<T>& task, std::int64_t, const ThreadingServices* threading) {
  return df::buildLocalCubics(task, threading, Hermite<T>{task.ic});
}

}  // namespace

DF_CONSTRUCTION(HermiteCubic, construct)

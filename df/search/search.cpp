// The search entry: chooses the method, makes evenly spaced points, and shares many points out among threads.
#include "df/exports.hpp"
#include "df/search/method.hpp"
#include "df/search/rules.hpp"
#include "platform/memory.hpp"
#include "platform/tasks.hpp"

namespace {

using std::int64_t;

/// From where on threads pay, and up to where a partition is searched without its bin table.
template <class T>
struct Threshold;
template <>
struct Threshold<double> {
  static constexpr int64_t uniform = 5000, hybrid = 2000, shortPartition = 16;
};
template <>
struct Threshold<float> {
  static constexpr int64_t uniform = 8192, hybrid = 1000, shortPartition = 32;
};

template <class T>
bool worthThreads(DFSearchMethod method, int64_t points, int64_t nx, int64_t threads) {
  switch (method) {
    case DFSearchMethod::Uniform:
      return points > Threshold<T>::uniform;
    case DFSearchMethod::QuasiUniform:
      return points > 300 || (points > 150 && (nx > 599 || (nx > 39 && threads > 3)));
    case DFSearchMethod::Sorted:
      return points > 3000;
    case DFSearchMethod::Peak:
      return points > 1200 || nx > 1200;
    default:
      return nx > Threshold<T>::shortPartition &&
             (points > Threshold<T>::hybrid || (points > 600 && threads < 5) || (points > 300 && threads == 2));
  }
}

template <class T>
struct Request {
  const DFTask1D<T>& task;
  int64_t count;
  const T* points;
  const T* searchHint;
  DFSearchCallBack<T> callBack;
  void* params;
  const ThreadingServices* threading;
  DFSearchMethod method;
  bool small;

  /// Every thread takes a run of points, and this one what is left over.
  template <class Search, class Cell>
  int share(const Search& search, Cell* cells, int64_t threads) const {
    int64_t shared = 0;
    if (threads > 1 && worthThreads<T>(method, count, task.nx, threads)) {
      const int64_t each = count / threads;
      core::runTasks(threading, threads, threads, [&](int64_t i, int64_t) {
        Search own = search;
        own(points + i * each, each, cells + i * each);
      });
      shared = threads * each;
    }
    Search own = search;
    own(points + shared, count - shared, cells + shared);
    return DfStatusOk;
  }

  template <class Complete, class Cell>
  int askUser(const Complete& complete, Cell* cells) const {
    constexpr int64_t length = 128;
    int64_t found[length];
    std::int32_t flags[length];
    const df::UserSearch search{callBack, params, static_cast<int*>(nullptr), complete};
    return search.inBlocks(points, count / length, length, count % length, cells, found, flags);
  }

  template <class Cell>
  int run(Cell* cells) const {
    const int64_t nx = task.nx, threads = small || callBack != nullptr ? 1 : threading->maxThreads();
    const T* const x = task.x;
    switch (method) {
      case DFSearchMethod::Uniform:
        return share(df::UniformSearch<T>(nx, x, static_cast<T>(static_cast<double>(nx - 1) / (x[1] - x[0]))), cells,
                     threads);
      case DFSearchMethod::QuasiUniform:
        return share(df::QuasiUniformSearch<T>(nx, x, static_cast<T>(nx - 1) / (x[nx - 1] - x[0])), cells, threads);
      case DFSearchMethod::Sorted:
        return share(df::SortedSearch<T>(nx, x), cells, threads);
      case DFSearchMethod::Peak:
        return share(df::PeakSearch<T>(nx, x, searchHint[4]), cells, threads);
      case DFSearchMethod::UserDef:
        return askUser(df::CompleteGuess<T>{{nx, x}}, cells);
      case DFSearchMethod::UniUserDef:
        return askUser(df::CompleteUniform<T>{{nx, x, static_cast<T>(nx - 1) / (x[1] - x[0])}}, cells);
      default:
        df::HybridSearch<T> search(nx, x, task.binCount, task.binTable, task.binScale);
        // Many points on a short partition: a NaN counts as right of it.
        if (!small && nx <= Threshold<T>::shortPartition) search.setNanCell(nx);
        return share(search, cells, threads);
    }
  }
};

template <class T>
int search(const DFTask1D<T>& task, int64_t count, const T* points, int64_t pointHint, const T* searchHint, void* cells,
           DFSearchCallBack<T> callBack, void* params, const ThreadingServices* threading) {
  DFSearchMethod method;
  const DfStatus status = df::chooseSearch(task, pointHint, searchHint, callBack != nullptr, method);
  if (status != DfStatusOk) return status;

  constexpr int64_t localPoints = 4096;
  T local[localPoints];
  core::Block<T> allocated;
  if (pointHint == df::evenPoints) {
    if (count > localPoints && !(allocated = core::allocate<T>(count))) return DfStatusNoMemory;
    points = df::pointsFrom({count, points, pointHint}, 0, count, allocated ? allocated.get() : local);
  }

  // A few points aren't worth asking for threads.
  const bool small = callBack == nullptr && count < 32;
  const Request<T> request{task, count, points, searchHint, callBack, params, threading, method, small};
  return task.head.wideIntegers() ? request.run(static_cast<int64_t*>(cells))
                                  : request.run(static_cast<std::int32_t*>(cells));
}

}  // namespace

#define DF_SEARCH(t, T)                                                                                              \
  OZT_EXPORT int ozt_df_kernel_##t##DFSearch1D(                                                                      \
      const DFTask1D<T>* task, int64_t, int64_t pointCount, const T* points, int64_t pointHint, const T* searchHint, \
      void* cells, DFSearchCallBack<T> searchCb, void* searchCbParams, const ThreadingServices* threading) {         \
    return search(*task, pointCount, points, pointHint, searchHint, cells, searchCb, searchCbParams, threading);     \
  }
DF_SEARCH(s, float)
DF_SEARCH(d, double)

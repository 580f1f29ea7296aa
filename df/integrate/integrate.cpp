// The integration entry: finds the cells of blocks of limits and integrates between them, one after the other or on
// several threads.
#include <algorithm>
#include <atomic>
#include <cmath>

#include "df/exports.hpp"
#include "df/integrate/integration.hpp"
#include "df/points.hpp"
#include "df/search/method.hpp"
#include "df/spline_kind.hpp"
#include "platform/memory.hpp"
#include "platform/tasks.hpp"

namespace {

using std::int64_t;

constexpr int64_t blockLength = 128;  // a call-back never gets more limits at once

/// Fewer pairs aren't worth threads; some tasks a thread keep all of them busy.
constexpr int64_t threadsFrom = 512, tasksPerThread = 8;

/// The lower or the upper limits.
template <class T>
struct Side {
  df::Grid<T> limits;  // one by one, or evenly spaced
  int64_t hint;
  const T* searchHint;
  DFSearchMethod method = {};
};

template <class T>
struct Request {
  const DFTask1D<T>& task;
  Side<T> sides[2];
  df::UserIntegral<T> byRegion[3];
  DFSearchCallBack<T> searchCb;
  void* searchCbParams;
  T* results;
  bool byFunction;
  DFSplineKind kind = {};
  df::Known known = {};

  int64_t pairs() const { return sides[0].limits.nx; }
  int64_t functions() const { return std::max<int64_t>(task.ny, 0); }
  bool anyCallBack() const {
    return std::ranges::any_of(byRegion, [](const df::UserIntegral<T>& user) { return user.call != nullptr; });
  }
};

/// Works through blocks of pairs on one thread.
template <class T>
class Worker {
 public:
  /// `rows` has room for what call-backs need: a row for each pair of a block, and one more.
  Worker(const Request<T>& request, T* rows) : request_(request), rows_(rows) {}

  /// Answers the last block's status, or the first negative one, which ends the work.
  int run(int64_t from, int64_t to) {
    int status = DfStatusOk;
    for (; from < to && status >= 0; from += blockLength) status = block(from, std::min(blockLength, to - from));
    return status;
  }

 private:
  int block(int64_t first, int64_t count) {
    T made[2][blockLength];
    const T* limits[2];
    for (int side = 0; side < 2; ++side) {
      limits[side] = df::pointsFrom(request_.sides[side].limits, first, count, made[side]);
      if (const int status = search(side, limits[side], count); status < 0) return status;
    }
    const auto part = df::Integration<T>::of(request_.task, {count, limits[0], cells_[0], limits[1], cells_[1]});
    return request_.anyCallBack() ? integrateWithCallBacks(part, first) : integrate(part, first);
  }

  int search(int side, const T* limits, int64_t count) {
    const Side<T>& s = request_.sides[side];
    const DFTask1D<T>& task = request_.task;
    std::int32_t flags[blockLength];
    int64_t* const cells = cells_[side];
    int sideToTell = side;
    const int status = df::Kernels<T, void>::search[static_cast<int64_t>(s.method)](
        task.nx, task.x, count, limits, &positions_[side], s.searchHint, task.binCount, task.binTable, cells, 0,
        request_.searchCb, request_.searchCbParams, &sideToTell, flags,
        df::searchParameter(task, s.method, s.searchHint));
    if (request_.searchCb != nullptr && status >= 0)
      for (int64_t i = 0; i < count; ++i) cells[i] = std::clamp<int64_t>(cells[i], 0, task.nx);
    return status;
  }

  int integrate(const df::Integration<T>& part, int64_t first) const {
    const int64_t functions = request_.functions();
    for (int64_t j = 0; j < functions; ++j) {
      const bool inPlace = request_.byFunction || functions == 1;
      T block[blockLength], *const to = inPlace ? request_.results + j * request_.pairs() + first : block;
      df::integratorsOf<T>(request_.kind).integrate(part, request_.known, j, to);
      for (int64_t i = 0; i < part.pairs.count && !inPlace; ++i)
        request_.results[(first + i) * functions + j] = block[i];
    }
    return DfStatusOk;
  }

  int integrateWithCallBacks(const df::Integration<T>& part, int64_t first) const {
    const int64_t functions = request_.functions();
    const int status =
        df::integratorsOf<T>(request_.kind).withCallBacks(part, request_.known, request_.byRegion, functions, rows_);
    const int64_t pairDistance = request_.byFunction ? 1 : functions,
                  functionDistance = request_.byFunction ? request_.pairs() : 1;
    for (int64_t i = 0; i < part.pairs.count && status >= 0; ++i)
      for (int64_t j = 0; j < functions; ++j)
        request_.results[(first + i) * pairDistance + j * functionDistance] = rows_[(i + 1) * functions + j];
    return status;
  }

  const Request<T>& request_;
  T* rows_;
  int64_t positions_[2] = {};  // of sorted searches
  int64_t cells_[2][blockLength];
};

template <class T>
int integrateBlocks(const Request<T>& request, const ThreadingServices* threading, int64_t threads) {
  const int64_t pairs = request.pairs();
  int64_t length = pairs;
  if (threads > 1) length = std::max(blockLength, pairs / (tasksPerThread * threads) / blockLength * blockLength);
  const int64_t tasks = (pairs + length - 1) / length;
  threads = std::clamp<int64_t>(threads, 1, tasks);

  const int64_t functions = request.functions(), rowsEach = std::min(blockLength, pairs) + 1;
  core::Block<T> rows;
  if (request.anyCallBack() && functions > 0 && !(rows = core::allocate<T>(threads, rowsEach, functions)))
    return DfStatusNoMemory;

  std::atomic<int> failure = DfStatusOk;
  int last = DfStatusOk;
  core::runTasks(threading, tasks, threads, [&](int64_t i, int64_t thread) {
    const int status = Worker<T>(request, rows ? rows.get() + thread * rowsEach * functions : nullptr)
                           .run(i * length, std::min((i + 1) * length, pairs));
    if (status < 0) failure = status;
    if (i == tasks - 1) last = status;
  });
  return failure < 0 ? failure.load() : last;
}

/// About how many pieces lie between the limits of all pairs.
template <class T>
double piecesBetween(const Request<T>& request) {
  constexpr int64_t samples = 8;
  const df::Grid<T> nodes = request.task.grid();
  const auto place = [&nodes](T t) -> double {
    if (!(t > nodes.first())) return 0;  // a NaN, too
    if (!nodes.uniform) return std::lower_bound(nodes.x, nodes.x + nodes.nx, t) - nodes.x;
    return (std::min(t, nodes.last()) - nodes.first()) / nodes.h;
  };
  const auto& [lower, upper] = request.sides;
  double pieces = 0;
  for (int64_t k = 0; k < samples; ++k) {
    const int64_t i = k * request.pairs() / samples;
    pieces += std::abs(place(upper.limits[i]) - place(lower.limits[i]));
  }
  return pieces / samples * static_cast<double>(request.pairs());
}

/// Sums up all pieces once where the pairs together would do it more often. Without memory they do.
template <class T>
core::Block<simd::Pair<double>> sumUp(Request<T>& request, const ThreadingServices* threading, int64_t threads) {
  constexpr int64_t pairsFrom = 16;
  constexpr double timesFrom = 4;
  const int64_t nx = request.task.nx, functions = request.functions();
  if (request.byRegion[df::Inside].call != nullptr || request.pairs() < pairsFrom) return nullptr;
  if (!(piecesBetween(request) > timesFrom * static_cast<double>(nx))) return nullptr;
  auto memory = core::allocate<simd::Pair<double>>(functions, nx + 1);
  if (!memory) return nullptr;
  const auto all = df::Integration<T>::of(request.task);
  core::runTasks(threading, functions, std::min(threads, functions), [&](int64_t j, int64_t) {
    df::integratorsOf<T>(request.kind).sumUp(all, j, memory.get() + j * (nx + 1));
  });
  request.known = {memory.get(), nx + 1};
  return memory;
}

template <class T>
[[gnu::noinline]] int integrate(Request<T> request, int64_t resultHint, const ThreadingServices* threading) {
  const DFTask1D<T>& task = request.task;
  const bool allCallBacks =
      std::ranges::all_of(request.byRegion, [](const df::UserIntegral<T>& user) { return user.call != nullptr; });
  DfStatus status = df::chooseKind(task, allCallBacks, request.kind);
  if (request.kind == DFSplineKind::LookUp) status = DfStatusUnsupportedSpline;
  for (Side<T>& side : request.sides)
    if (status == DfStatusOk)
      status = df::chooseSearch(task, side.hint, side.searchHint, request.searchCb != nullptr, side.method);
  if (status != DfStatusOk) return status;
  if (!isLayoutHint(resultHint)) return DfStatusBadIntegrLayout;
  const bool fromValues = request.kind >= DFSplineKind::StepLeft;
  if (fromValues || (!allCallBacks && task.ny > 0)) status = df::checkFunctions(task, request.kind);
  if (status != DfStatusOk || request.pairs() < 1) return status;

  const int64_t threads = request.pairs() < threadsFrom ? 1 : threading->maxThreads();
  const auto sums = sumUp(request, threading, threads);
  return integrateBlocks(request, threading, threads);
}

/// One function over one interval, as programs ask for in their inner loops. False: not a plain case, or a fault that
/// integrate() has the status for.
template <class T>
[[gnu::noinline, gnu::flatten]] bool integratePair(const DFTask1D<T>& task, const T* lower, const T* upper, T* result) {
  DFSplineKind kind;
  if (task.ny != 1 || df::chooseKind(task, false, kind) != DfStatusOk || kind == DFSplineKind::LookUp) return false;
  if (df::checkFunctions(task, kind) != DfStatusOk) return false;
  df::integratorsOf<T>(kind).pair(task, *lower, *upper, result);
  return true;
}

}  // namespace

#define DF_INTEGRATE(t, T)                                                                                           \
  OZT_EXPORT int ozt_df_kernel_##t##DFIntegrate1D(                                                                   \
      const DFTask1D<T>* task, int64_t, int64_t pairCount, const T* lower, int64_t lowerHint, const T* upper,        \
      int64_t upperHint, const T* lowerSearchHint, const T* upperSearchHint, T* results, int64_t resultHint,         \
      DFIntegrationCallBack<T> leftCb, void* leftCbParams, DFIntegrationCallBack<T> rightCb, void* rightCbParams,    \
      DFIntegrationCallBack<T> interpCb, void* interpCbParams, DFSearchCallBack<T> searchCb, void* searchCbParams,   \
      const ThreadingServices* threading) {                                                                          \
    const bool plain = pairCount == 1 && ((lowerHint | upperHint) & df::evenPoints) == 0 && resultHint == 0 &&       \
                       !lowerSearchHint && !upperSearchHint && !leftCb && !rightCb && !interpCb && !searchCb;        \
    if (plain && integratePair(*task, lower, upper, results)) return DfStatusOk;                                     \
    return integrate<T>({.task = *task,                                                                              \
                         .sides = {{{pairCount, lower, lowerHint}, lowerHint, lowerSearchHint},                      \
                                   {{pairCount, upper, upperHint}, upperHint, upperSearchHint}},                     \
                         .byRegion = {{leftCb, leftCbParams}, {interpCb, interpCbParams}, {rightCb, rightCbParams}}, \
                         .searchCb = searchCb,                                                                       \
                         .searchCbParams = searchCbParams,                                                           \
                         .results = results,                                                                         \
                         .byFunction = resultHint == DfHintRows || resultHint == DfHintSeparate},                    \
                        resultHint, threading);                                                                      \
  }
DF_INTEGRATE(s, float)
DF_INTEGRATE(d, double)

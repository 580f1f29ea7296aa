// The interpolation entry: finds and evaluates blocks of points, one after the other or on several threads.
#include <algorithm>
#include <atomic>
#include <limits>
#include <tuple>

#include "df/exports.hpp"
#include "df/interpolate/one_point.hpp"
#include "df/interpolate/request.hpp"
#include "df/search/method.hpp"
#include "df/spline_kind.hpp"
#include "platform/memory.hpp"
#include "platform/tasks.hpp"

namespace {

using df::Region, df::UserFunction, df::Left, df::Inside, df::Right;
using std::int64_t;

constexpr int64_t blockLength = 64;  // a call-back never gets more points at once
constexpr int64_t longBlock = 4 * blockLength;

/// How much of rearranged results the processor writes to the memory while it works on the next block.
constexpr int64_t stagedBytes = 2048;

/// Fewer points aren't worth threads, and shorter tasks not the hand-over; some tasks a thread keep all of them busy.
constexpr int64_t threadsFrom = 1025, taskLength = 5 * blockLength, tasksPerThread = 8;

constexpr int64_t cellsAreGiven = 4, cellsAreWanted = 2;  // interpolation types; the second one is a bit

/// All that a call asks for.
template <class T>
struct Request {
  const DFTask1D<T>& task;
  const df::Call<T>& call;
  DFSplineKind kind;
  DFSearchMethod method;
  void* cells;  // the caller's, or null where they are neither given nor wanted
  df::Layout layout = {};

  const df::Grid<T> points = {call.pointCount, call.points, call.pointHint};  // one by one, or evenly spaced
  const df::Orders orders = {call.orderCount, call.orderFlags, task.head.wideIntegers()};
  const UserFunction<T> userFunctions[3] = {call.left, call.inside, call.right};  // by region
  const int64_t nx = task.nx, functions = task.functions();
  const df::Grid<T> nodes = task.grid();
  const df::SubbotinKnots<T> knots = task.subbotinKnots();
  const bool anyUserFunction = std::ranges::any_of(userFunctions, &UserFunction<T>::call);
  const bool cellsGiven = method == DFSearchMethod::CellsGiven;
  const T searchParameter = cellsGiven ? 0 : df::searchParameter(task, method, call.searchHint);
  const int64_t cellMode = (task.head.wideIntegers() ? DFCellModeWide : 0) | (cells ? DFCellModeCallers : 0);
  const DfStatus missing = df::checkFunctions(task, kind);
  const bool zeros = orders.highest >= df::derivativesOf(kind, task.order);  // evaluators leave them out

  /// How many points are worked on at once. Long blocks take less time; but call-backs see the blocks, and whoever asks
  /// for a look-up that fails finds the results of those before.
  int64_t pointsAtOnce() const {
    if (anyUserFunction || call.searchCb != nullptr || kind == DFSplineKind::LookUp) return blockLength;
    if (layout.asEvaluated) return longBlock;
    const int64_t fitting = stagedBytes / static_cast<int64_t>(functions * orders.wanted * sizeof(T));
    return std::clamp(fitting / blockLength * blockLength, blockLength, longBlock);
  }

  int64_t pieceOf(int64_t cell, T t) const {
    using enum DFSplineKind;
    const bool lastStep = (kind == StepRight && t == nodes.last()) || (kind >= StepLeft && t > nodes.last());
    return kind == QuadSubb ? knots.piece(cell, t) : lastStep ? nx - 1 : df::pieceOfCell(cell, nx);
  }

  template <class Cell>
  int search(const T* t, int64_t count, Cell& position, Cell* found, std::int32_t* flags) const {
    return df::Kernels<T, Cell>::search[static_cast<int64_t>(method)](
        nx, task.x, count, t, &position, call.searchHint, task.binCount, task.binTable, found, cellMode, call.searchCb,
        call.searchCbParams, nullptr, flags, searchParameter);
  }
};

/// Calls f with the value, as a constant where that is small: the compiler makes vectors of loops whose steps it knows.
template <class F>
void withConstant(int64_t value, F f) {
  switch (value) {
    case 1:
      return f(std::integral_constant<int64_t, 1>{});
    case 2:
      return f(std::integral_constant<int64_t, 2>{});
    case 3:
      return f(std::integral_constant<int64_t, 3>{});
    default:
      return f(value);
  }
}

/// Works through blocks of points on one thread.
template <class T, class Cell>
class Worker {
 public:
  static constexpr int64_t ownRoom = stagedBytes / sizeof(T);

  /// `staging` has room for the results of a block that have to be rearranged. Null: they fit into the own room.
  Worker(const Request<T>& request, T* staging)
      : request_(request), staging_(staging != nullptr ? staging : staged_), pointsAtOnce_(request.pointsAtOnce()) {}

  /// Answers the last block's status, or the first negative one, which ends the work.
  int run(int64_t from, int64_t to) {
    int status = DfStatusOk;
    for (; from < to && status >= 0; from += pointsAtOnce_) status = block(from, std::min(pointsAtOnce_, to - from));
    return status;
  }

 private:
  using Kernels = df::Kernels<T, Cell>;

  int block(int64_t first, int64_t count) {
    const auto& [points, layout, orders] = std::tie(request_.points, request_.layout, request_.orders);
    T made[longBlock];
    const T* const t = df::pointsFrom(points, first, count, made);
    T* const results = layout.asEvaluated ? request_.call.results + first * orders.wanted : staging_;
    const int64_t rows = layout.asEvaluated ? points.nx : count;
    for (int64_t j = 0; j < request_.functions && request_.zeros; ++j)
      std::fill_n(results + j * rows * orders.wanted, count * orders.wanted, T{0});

    Cell* const callers = request_.cells == nullptr ? nullptr : static_cast<Cell*>(request_.cells) + first;
    const int status =
        needsUser(t, count) ? byRegion(t, count, callers, results, rows) : byFunction(t, count, callers, results, rows);
    if (status >= 0 && !layout.asEvaluated) place(first, count);
    return status;
  }

  /// Most blocks lie inside, where most callers have no function of their own.
  bool needsUser(const T* t, int64_t count) const {
    const auto outside = [this](T point) { return regionOf(request_.nodes, point) != Inside; };
    return request_.anyUserFunction &&
           (request_.userFunctions[Inside].call != nullptr || std::any_of(t, t + count, outside));
  }

  int byFunction(const T* t, int64_t count, Cell* callers, T* results, int64_t rows) {
    Cell* const cells = callers == nullptr ? cells_ : callers;
    int status = request_.cellsGiven ? int{DfStatusOk} : request_.search(t, count, position_, cells, flags_);
    for (int64_t j = 0; j < request_.functions && status >= 0; ++j)
      status = evaluate(Kernels::evaluate, request_.task.x, rows, count, t, j, cells, nullptr,
                        results + j * rows * request_.orders.wanted, {});
    return status;
  }

  int byRegion(const T* t, int64_t count, Cell* callers, T* results, int64_t rows) {
    int status = DfStatusOk;
    for (const Region region : {Left, Inside, Right}) {
      T points[blockLength], origins[blockLength];
      int64_t row[blockLength], size = 0;
      for (int64_t i = 0; i < count; ++i)
        if (regionOf(request_.nodes, t[i]) == region) {
          points[size] = t[i];
          row[size++] = i;
        }
      if (size == 0) continue;

      Cell cells[blockLength];
      if (region != Inside)
        std::fill_n(cells, size, static_cast<Cell>(region == Left ? 0 : request_.nx));
      else if (request_.cellsGiven)
        for (int64_t k = 0; k < size; ++k) cells[k] = callers[row[k]];
      else if ((status = request_.search(points, size, position_, cells, flags_)) < 0)
        return status;
      if (callers != nullptr && !request_.cellsGiven)
        for (int64_t k = 0; k < size; ++k) callers[row[k]] = cells[k];

      // Look-ups need the nodes on both sides of a point.
      const bool pieces = request_.kind != DFSplineKind::LookUp;
      for (int64_t k = 0; k < size && pieces; ++k) {
        const int64_t piece = request_.pieceOf(cells[k], points[k]);
        cells[k] = static_cast<Cell>(piece);
        origins[k] = request_.nodes[piece];
      }
      status = evaluate(Kernels::evaluateWithCallBack, pieces ? origins : request_.task.x, rows, size, points, 0, cells,
                        row, results, request_.userFunctions[region]);
      if (status < 0) return status;
    }
    return status;
  }

  int evaluate(DFEvaluator<T, Cell>* const* evaluators, const T* nodes, int64_t rows, int64_t count, const T* t,
               int64_t function, const Cell* cells, const int64_t* rowOfPoint, T* results,
               UserFunction<T> userFunction) const {
    const Request<T>& r = request_;
    if (userFunction.call == nullptr && r.missing != DfStatusOk) return r.missing;
    return evaluators[static_cast<int64_t>(r.kind)](
        r.nx, nodes, r.task.xHint, r.task.ic, r.task.icType, static_cast<int64_t>(r.method), rows, blockLength, count,
        t, r.task.yPtrs, r.functions, function, r.task.yHint, r.task.order, r.task.coeffPtrs, cells, r.cellMode,
        rowOfPoint, results, 0, r.orders.count, r.orders.flags, r.orders.wanted, r.orders.first, userFunction.call,
        userFunction.params, r.nodes.h);
  }

  void place(int64_t first, int64_t count) const {
    const df::Layout& layout = request_.layout;
    withConstant(request_.orders.wanted, [&](auto orders) {
      const auto placeAt = [&](auto distance) {
        for (int64_t j = 0; j < request_.functions; ++j)
          for (int64_t d = 0; d < orders; ++d) {
            const T* const __restrict from = staging_ + j * count * orders + d;
            T* const __restrict to = request_.call.results + j * layout.function + first * distance + d * layout.order;
            for (int64_t i = 0; i < count; ++i) to[i * distance] = from[i * orders];
          }
      };
      layout.point == 1 ? placeAt(std::integral_constant<int64_t, 1>{}) : placeAt(layout.point);
    });
  }

  const Request<T>& request_;
  T* staging_;
  int64_t pointsAtOnce_;
  Cell position_ = 0;                // of a sorted search
  std::int32_t flags_[blockLength];  // for search call-backs, whose blocks are short
  // Side by side: the processor takes addresses for the same that are whole pages apart, and would wait.
  alignas(64) Cell cells_[longBlock];
  alignas(64) T staged_[ownRoom];
};

template <class Cell, class T>
int interpolateBlocks(const Request<T>& request, const ThreadingServices* threading) {
  const int64_t points = request.points.nx;
  int64_t threads = points < threadsFrom ? 1 : threading->maxThreads(), length = points;
  if (threads > 1) length = std::max(taskLength, points / (tasksPerThread * threads) / longBlock * longBlock);
  const int64_t tasks = (points + length - 1) / length;
  threads = std::clamp<int64_t>(threads, 1, tasks);

  const int64_t results = std::min(request.pointsAtOnce(), points) * request.functions * request.orders.wanted;
  const int64_t room = request.layout.asEvaluated || results <= Worker<T, Cell>::ownRoom ? 0 : results;
  core::Block<T> staging;
  if (room > 0 && !(staging = core::allocate<T>(threads, room))) return DfStatusNoMemory;

  std::atomic<int> failure = DfStatusOk;
  int last = DfStatusOk;
  core::runTasks(threading, tasks, threads, [&](int64_t i, int64_t thread) {
    Worker<T, Cell> worker(request, staging.get() + thread * room);
    const int status = worker.run(i * length, std::min((i + 1) * length, points));
    if (status < 0) failure = status;
    if (i == tasks - 1) last = status;
  });
  return failure < 0 ? failure.load() : last;
}

/// Any number of points. `cells` is the caller's array, if there is something to read or write.
template <class T>
[[gnu::noinline]] int interpolatePoints(const DFTask1D<T>& task, DFSplineKind kind, DFSearchMethod method, void* cells,
                                        df::Call<T> call) {
  Request<T> request = {task, call, kind, method, cells};
  const df::Orders& orders = request.orders;
  const DfStatus status = df::Layout::choose(call.resultHint, request.functions, std::max<int64_t>(call.pointCount, 0),
                                             orders.wanted, request.layout);
  if (status != DfStatusOk) return status;
  if (call.pointCount < 1) {
    if (kind != DFSplineKind::LookUp) return DfStatusOk;
    return orders.wanted != 1     ? DfStatusLookupBadResultCount
           : orders.first[0] == 0 ? DfStatusLookupValueNotRequested
                                  : DfStatusOk;
  }
  const bool wideCells =
      cells != nullptr ? task.head.wideIntegers() : task.nx >= std::numeric_limits<std::int32_t>::max();
  return wideCells ? interpolateBlocks<int64_t>(request, call.threading)
                   : interpolateBlocks<std::int32_t>(request, call.threading);
}

/// The arguments stay where they are until there are points enough: a single one takes less time than writing them down
/// again.
template <class T, class Arguments>
[[gnu::always_inline]] inline int interpolate(const DFTask1D<T>& task, const Arguments& arguments) {
  const df::Call<T> call = arguments();
  const bool cellsGiven = call.type == cellsAreGiven && call.cells != nullptr;
  const bool cellsWanted = (call.type & cellsAreWanted) != 0 && call.cells != nullptr;
  DFSplineKind kind;
  DFSearchMethod method = DFSearchMethod::CellsGiven;
  const bool allCallBacks = call.left.call != nullptr && call.inside.call != nullptr && call.right.call != nullptr;
  DfStatus status = df::chooseKind(task, allCallBacks, kind);
  if (status == DfStatusOk && !cellsGiven)
    status = df::chooseSearch(task, call.pointHint, call.searchHint, call.searchCb != nullptr, method);
  if (status != DfStatusOk) return status;

  const bool onePoint = call.pointCount == 1 && (call.pointHint & df::evenPoints) == 0;
  if (onePoint && !cellsWanted && kind <= DFSplineKind::Cubic && call.orderCount <= 4 && task.ny <= 1 &&
      call.searchCb == nullptr)
    return df::interpolatePoint(task, call, cellsGiven);
  return interpolatePoints(task, kind, method, cellsGiven || cellsWanted ? call.cells : nullptr, arguments());
}

}  // namespace

#define DF_INTERPOLATE(t, T)                                                                                        \
  OZT_EXPORT int ozt_df_kernel_##t##DFInterpolate1D(                                                                \
      DFTask1D<T>* task, int64_t interpType, int64_t, int64_t pointCount, const T* points, int64_t pointHint,       \
      int64_t derivOrderCount, const void* derivOrders, const T* searchHint, T* results, int64_t resultHint,        \
      void* cells, DFInterpolationCallBack<T> leftCb, void* leftCbParams, DFInterpolationCallBack<T> rightCb,       \
      void* rightCbParams, DFInterpolationCallBack<T> interpCb, void* interpCbParams, DFSearchCallBack<T> searchCb, \
      void* searchCbParams, const ThreadingServices* threading) {                                                   \
    const df::UserFunction<T> left = {leftCb, leftCbParams}, right = {rightCb, rightCbParams},                      \
                              inside = {interpCb, interpCbParams};                                                  \
    return interpolate<T>(*task, [=] {                                                                              \
      return df::Call<T>{interpType,     pointCount, points, pointHint, derivOrderCount, derivOrders, searchHint,   \
                         results,        resultHint, cells,  left,      right,           inside,      searchCb,     \
                         searchCbParams, threading};                                                                \
    });                                                                                                             \
  }
DF_INTERPOLATE(s, float)
DF_INTERPOLATE(d, double)

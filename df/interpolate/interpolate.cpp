// The interpolation entry: finds and evaluates blocks of points, one after the other or on several threads.
#include <algorithm>
#include <atomic>
#include <limits>
#include <tuple>

#include "df/exports.hpp"
#include "df/memory.hpp"
#include "df/parallel.hpp"
#include "df/search/method.hpp"
#include "df/spline_kind.hpp"

namespace {

using std::int64_t;

constexpr int64_t blockLength = 64;  // a call-back never gets more points at once
constexpr int64_t taskLength = 5 * blockLength;
constexpr int64_t threadsFrom = 1025;  // points

constexpr int64_t cellsAreGiven = 4, cellsAreWanted = 2;  // interpolation types; the second one is a bit

/// Entry i of a caller's array of integers.
int64_t integerAt(const void* integers, bool wide, int64_t i) {
  return wide ? static_cast<const int64_t*>(integers)[i] : static_cast<const std::int32_t*>(integers)[i];
}

/// The derivatives that a call wants: the value alone when it names none.
struct Orders {
  int64_t count;      // of the caller's flags
  const void* flags;  // one an order
  int64_t first[4] = {};
  int64_t wanted = 0;

  Orders(int64_t count, const void* flags, bool wide) : count(count), flags(flags) {
    for (int64_t order = 0; order < count; ++order) {
      const bool isWanted = integerAt(flags, wide, order) != 0;
      if (order < 4) first[order] = isWanted;
      wanted += isWanted;
    }
    if (wanted == 0) wanted = first[0] = 1;
  }
};

/// How far apart the results of neighbouring functions, points and orders stand.
struct Layout {
  int64_t function, point, order;
  bool asEvaluated = false;  // evaluators can write the caller's array themselves

  static DfStatus choose(int64_t hint, int64_t functions, int64_t points, int64_t orders, Layout& layout) {
    switch (hint) {
      case 0:
      case DfHintRows:
      case DfHintSeparate:
        layout = {points * orders, orders, 1, true};
        return DfStatusOk;
      case DfHintColumns:
        layout = {orders * points, 1, points};
        return DfStatusOk;
      case 0x100:
        layout = {orders, functions * orders, 1};
        return DfStatusOk;
      case 0x200:
        layout = {1, orders * functions, functions};
        return DfStatusOk;
      default:
        return DfStatusBadInterpLayout;
    }
  }
};

enum Region { Left, Inside, Right };

/// A call-back that takes the place of the task's functions in a region.
template <class T>
struct UserFunction {
  DFInterpolationCallBack<T> call;
  void* params;
};

/// All that a call asks for.
template <class T>
struct Request {
  const DFTask1D<T>& task;
  DFSplineKind kind;
  DFSearchMethod method;
  df::Grid<T> points;  // one by one, or evenly spaced
  Orders orders;
  UserFunction<T> userFunctions[3];  // by region
  DFSearchCallBack<T> searchCb;
  void* searchCbParams;
  const T* searchHint;
  void* cells;  // the caller's, or null where they are neither given nor wanted
  T* results;
  Layout layout = {};

  const int64_t nx = task.nx, functions = std::max<int64_t>(task.ny, 1);
  const df::Grid<T> nodes = task.grid();
  const df::SubbotinKnots<T> knots = task.subbotinKnots();
  const bool cellsGiven = method == DFSearchMethod::CellsGiven;
  const T searchParameter = cellsGiven ? 0 : df::searchParameter(task, method, searchHint);
  const int64_t cellMode = (task.head.wideIntegers() ? DFCellModeWide : 0) | (cells ? DFCellModeCallers : 0);
  const DfStatus missing = df::checkFunctions(task, kind);

  Region regionOf(T t) const { return t < nodes.first() ? Left : t > nodes.last() ? Right : Inside; }

  int64_t pieceOf(int64_t cell, T t) const {
    using enum DFSplineKind;
    const bool lastStep = (kind == StepRight && t == nodes.last()) || (kind >= StepLeft && t > nodes.last());
    return kind == QuadSubb ? knots.piece(cell, t) : lastStep ? nx - 1 : df::pieceOfCell(cell, nx);
  }

  template <class Cell>
  int search(const T* t, int64_t count, Cell& position, Cell* found, std::int32_t* flags) const {
    return df::Kernels<T, Cell>::search[static_cast<int64_t>(method)](
        nx, task.x, count, t, &position, searchHint, task.binCount, task.binTable, found, cellMode, searchCb,
        searchCbParams, nullptr, flags, searchParameter);
  }
};

/// Works through blocks of points on one thread.
template <class T, class Cell>
class Worker {
 public:
  /// `staging` has room for the results of a block, unless evaluators write the caller's array.
  Worker(const Request<T>& request, T* staging) : request_(request), staging_(staging) {}

  /// Answers the last block's status, or the first negative one, which ends the work.
  int run(int64_t from, int64_t to) {
    int status = DfStatusOk;
    for (; from < to && status >= 0; from += blockLength) status = block(from, std::min(blockLength, to - from));
    return status;
  }

 private:
  using Kernels = df::Kernels<T, Cell>;

  int block(int64_t first, int64_t count) {
    const auto& [points, layout, orders] = std::tie(request_.points, request_.layout, request_.orders);
    const T* t = points.x + first;
    T made[blockLength];
    if (points.uniform) {
      for (int64_t i = 0; i < count; ++i) made[i] = points[first + i];
      t = made;
    }
    T* const results = layout.asEvaluated ? request_.results + first * orders.wanted : staging_;
    const int64_t rows = layout.asEvaluated ? points.nx : count;
    // Derivatives that a function doesn't have are 0.
    for (int64_t j = 0; j < request_.functions; ++j)
      std::fill_n(results + j * rows * orders.wanted, count * orders.wanted, T{0});

    Cell* const callers = request_.cells == nullptr ? nullptr : static_cast<Cell*>(request_.cells) + first;
    const bool anyUserFunction = std::ranges::any_of(request_.userFunctions, &UserFunction<T>::call);
    const int status =
        anyUserFunction ? byRegion(t, count, callers, results, rows) : byFunction(t, count, callers, results, rows);
    if (status >= 0 && !layout.asEvaluated) place(first, count);
    return status;
  }

  int byFunction(const T* t, int64_t count, Cell* callers, T* results, int64_t rows) {
    Cell own[blockLength];
    Cell* const cells = callers == nullptr ? own : callers;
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
        if (request_.regionOf(t[i]) == region) {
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
    const Layout& layout = request_.layout;
    const int64_t orders = request_.orders.wanted;
    for (int64_t j = 0; j < request_.functions; ++j)
      for (int64_t d = 0; d < orders; ++d) {
        const T* const from = staging_ + j * count * orders + d;
        T* const to = request_.results + j * layout.function + first * layout.point + d * layout.order;
        for (int64_t i = 0; i < count; ++i) to[i * layout.point] = from[i * orders];
      }
  }

  const Request<T>& request_;
  T* staging_;
  Cell position_ = 0;  // of a sorted search
  std::int32_t flags_[blockLength];
};

template <class Cell, class T>
int interpolateBlocks(const Request<T>& request, const ThreadingServices* threading) {
  const int64_t points = request.points.nx;
  int64_t threads = points < threadsFrom ? 1 : threading->maxThreads(), length = points;
  if (threads > 1) length = taskLength;
  const int64_t tasks = (points + length - 1) / length;
  threads = std::clamp<int64_t>(threads, 1, tasks);

  const int64_t room = request.layout.asEvaluated ? 0 : blockLength * request.functions * request.orders.wanted;
  df::Block<T> staging;
  if (room > 0 && !(staging = df::allocate<T>(threads * room))) return DfStatusNoMemory;

  std::atomic<int> failure = DfStatusOk;
  int last = DfStatusOk;
  df::runTasks(threading, tasks, threads, [&](int64_t i, int64_t thread) {
    Worker<T, Cell> worker(request, staging.get() + thread * room);
    const int status = worker.run(i * length, std::min((i + 1) * length, points));
    if (status < 0) failure = status;
    if (i == tasks - 1) last = status;
  });
  return failure < 0 ? failure.load() : last;
}

/// One point of a polynomial spline, without memory, threads and blocks: programs ask for them in their inner loops.
template <class T>
int interpolateOne(const Request<T>& request) {
  const T t = request.points.x[0];
  const Region region = request.regionOf(t);
  int64_t position = 0, one = 1, cell = region == Left ? 0 : request.nx;
  if (region == Inside && request.cellsGiven)
    cell = integerAt(request.cells, request.task.head.wideIntegers(), 0);
  else if (region == Inside)
    request.search(&t, 1, position, &cell, nullptr);
  const int64_t piece = df::pieceOfCell(cell, request.nx);

  const UserFunction<T> userFunction = request.userFunctions[region];
  if (userFunction.call != nullptr)
    return userFunction.call(&one, &piece, &t, request.results, userFunction.params, nullptr);
  if (request.missing != DfStatusOk) return request.missing;
  if (request.orders.count < 0) return DfStatusOk;

  const int64_t order = request.task.order;
  const T* const c = request.task.coeffPtrs[0] + piece * order;
  const T d = t - request.nodes[piece];
  const auto derivative = [=](int which) -> T {
    switch (which) {
      case 0: {
        T value = c[order - 1];
        for (int64_t p = order - 2; p >= 0; --p) value = std::fma(value, d, c[p]);
        return value;
      }
      case 1:
        return order == 2   ? c[1]
               : order == 3 ? std::fma(d + d, c[2], c[1])
                            : std::fma(std::fma(c[3], 3 * d, c[2] + c[2]), d, c[1]);
      case 2:
        return order == 2 ? 0 : order == 3 ? c[2] + c[2] : std::fma(c[3], 6 * d, c[2] + c[2]);
      default:
        return order == 4 ? 6 * c[3] : 0;
    }
  };
  T* result = request.results;
  for (int which = 0; which < 4; ++which)
    if (request.orders.first[which] != 0) *result++ = derivative(which);
  return DfStatusOk;
}

template <class T>
int interpolate(const DFTask1D<T>& task, int64_t type, int64_t pointCount, const T* points, int64_t pointHint,
                int64_t orderCount, const void* orderFlags, const T* searchHint, T* results, int64_t resultHint,
                void* cells, const UserFunction<T> (&userFunctions)[3], DFSearchCallBack<T> searchCb,
                void* searchCbParams, const ThreadingServices* threading) {
  DFSplineKind kind;
  DFSearchMethod method = DFSearchMethod::CellsGiven;
  DfStatus status = df::chooseKind(task, std::ranges::all_of(userFunctions, &UserFunction<T>::call), kind);
  if (status == DfStatusOk && type != cellsAreGiven)
    status = df::chooseSearch(task, pointHint, searchHint, searchCb != nullptr, method);
  if (status != DfStatusOk) return status;

  const bool wide = task.head.wideIntegers(), callersCells = type == cellsAreGiven || (type & cellsAreWanted) != 0;
  Request<T> request = {.task = task,
                        .kind = kind,
                        .method = method,
                        .points = {pointCount, points, pointHint},
                        .orders = {orderCount, orderFlags, wide},
                        .userFunctions = {userFunctions[Left], userFunctions[Inside], userFunctions[Right]},
                        .searchCb = searchCb,
                        .searchCbParams = searchCbParams,
                        .searchHint = searchHint,
                        .cells = callersCells ? cells : nullptr,
                        .results = results};
  const bool cellsWanted = callersCells && type != cellsAreGiven;
  if (pointCount == 1 && !request.points.uniform && !cellsWanted && kind <= DFSplineKind::Cubic && orderCount <= 4 &&
      task.ny <= 1 && searchCb == nullptr)
    return interpolateOne(request);

  const Orders& orders = request.orders;
  status = Layout::choose(resultHint, request.functions, pointCount, orders.wanted, request.layout);
  if (status != DfStatusOk) return status;
  if (pointCount < 1) {
    if (kind != DFSplineKind::LookUp) return DfStatusOk;
    return orders.wanted != 1     ? DfStatusLookupBadResultCount
           : orders.first[0] == 0 ? DfStatusLookupValueNotRequested
                                  : DfStatusOk;
  }
  const bool wideCells = callersCells ? wide : task.nx >= std::numeric_limits<std::int32_t>::max();
  return wideCells ? interpolateBlocks<int64_t>(request, threading)
                   : interpolateBlocks<std::int32_t>(request, threading);
}

}  // namespace

#define DF_INTERPOLATE(t, T)                                                                                        \
  OZT_EXPORT int ozt_df_kernel_##t##DFInterpolate1D(                                                                \
      DFTask1D<T>* task, int64_t interpType, int64_t, int64_t pointCount, const T* points, int64_t pointHint,       \
      int64_t derivOrderCount, const void* derivOrders, const T* searchHint, T* results, int64_t resultHint,        \
      void* cells, DFInterpolationCallBack<T> leftCb, void* leftCbParams, DFInterpolationCallBack<T> rightCb,       \
      void* rightCbParams, DFInterpolationCallBack<T> interpCb, void* interpCbParams, DFSearchCallBack<T> searchCb, \
      void* searchCbParams, const ThreadingServices* threading) {                                                   \
    return interpolate(*task, interpType, pointCount, points, pointHint, derivOrderCount, derivOrders, searchHint,  \
                       results, resultHint, cells,                                                                  \
                       {{leftCb, leftCbParams}, {interpCb, interpCbParams}, {rightCb, rightCbParams}}, searchCb,    \
                       searchCbParams, threading);                                                                  \
  }
DF_INTERPOLATE(s, float)
DF_INTERPOLATE(d, double)

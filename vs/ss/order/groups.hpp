#pragma once

#include "platform/tasks.hpp"
#include "vs/ss/observations.hpp"

namespace ss::order {

/// Neighbours in the list of selected variables, which a thread works on together: by columns they lie in the same
/// cache lines.
template <class T>
struct Group {
  const std::int64_t* variables;
  int count;
  std::int64_t rank;  // of the first one among the selected variables
  T* copies;          // room for the observations of them all
  T* spare;           // and of one more

  /// Where the observations of the first variable, and behind them those of the others, lie side by side.
  const T* observations(const Observations<T>& data) const {
    if (data.rows) return data.x + variables[0] * data.n;
    data.copy(variables, count, copies);
    return copies;
  }
};

/// How many threads some variables of n observations keep busy.
inline std::int64_t usefulThreads(const ThreadingServices* services, std::int64_t variables, std::int64_t n) {
  return std::max<std::int64_t>(std::min<__int128>({services->maxThreads(), variables, __int128{variables} * n >> 13}),
                                1);
}

/// Calls visit(group) for all selected variables, on the caller's threads. What these need takes no more than a
/// gigabyte, if that is enough for one of them.
template <class T, class Visit>
int overGroups(const Observations<T>& data, const Selection& selection, const ThreadingServices* services,
               const Visit& visit) {
  if (!selection.variables) return SSStatusNoMemory;
  if (selection.count == 0) return 0;
  constexpr std::int64_t most = 64 / sizeof(T);
  const std::int64_t rows = (std::int64_t{1} << 30) / sizeof(T) / data.n;
  const std::int64_t threads = std::clamp<std::int64_t>(rows / 2, 1, usefulThreads(services, selection.count, data.n));
  const std::int64_t fair = (selection.count + threads - 1) / threads;
  const std::int64_t size = data.rows ? 1 : std::clamp<std::int64_t>(rows / threads - 1, 1, std::min(fair, most));
  const auto room = core::allocate<T>(threads * (size + 1) * data.n);
  if (!room) return SSStatusNoMemory;
  core::runTasks(services, (selection.count + size - 1) / size, threads, [&](std::int64_t index, std::int64_t thread) {
    const std::int64_t rank = index * size;
    T* const copies = room.get() + thread * (size + 1) * data.n;
    visit(Group<T>{.variables = selection.variables.get() + rank,
                   .count = static_cast<int>(std::min(selection.count - rank, size)),
                   .rank = rank,
                   .copies = copies,
                   .spare = copies + size * data.n});
  });
  return 0;
}

}  // namespace ss::order

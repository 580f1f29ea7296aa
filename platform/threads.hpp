#pragma once

#include <cstdint>

/// What the thread services call: the number of the piece of work, the number of the thread that runs it, a third value
/// that depends on the service, and the caller's context.
using ThreadCallback = void (*)(std::int64_t index, std::int64_t thread, std::int64_t third, void* context);

/// The thread functions that a caller passes to every compute call of summary statistics and data fitting. Each returns
/// when all of its callbacks have finished. They may be called again from inside a callback.
struct ThreadingServices {
  /// Calls back for every index below `count`, on threads numbered below `threads` (0: as many as may be used). No two
  /// calls that run at the same time share a thread number. The third value is the number of threads.
  void (*parallelFor)(std::int64_t count, std::int64_t threads, void* context, ThreadCallback callback);
  /// The same for callbacks that end with a call of `ordered`; their third value is the token that it wants.
  void (*parallelForOrdered)(std::int64_t count, std::int64_t threads, void* context, ThreadCallback callback);
  /// Calls back once for every thread number below `threads`: (thread, thread, threads, context).
  void (*team)(std::int64_t threads, void* context, ThreadCallback callback);
  /// From inside a callback of `parallelForOrdered`, with its own index, thread and token: runs the callbacks of one
  /// loop one at a time, by increasing index.
  void (*ordered)(std::int64_t index, std::int64_t thread, std::int64_t token, void* context, ThreadCallback callback);
  /// How many threads may be used: at least 1.
  std::int64_t (*maxThreads)();
};
static_assert(sizeof(ThreadingServices) == 5 * sizeof(void*));

extern "C" {
/// The core library's own table.
const ThreadingServices* ozt_serv_threading_services();

/// The two thread functions that random streams fetch through ozt_serv_load_thread_fun: a loop over `count` pieces of
/// work, and the number of threads that it may use.
void ozt_gak_serv_threader_for(std::uint32_t count, std::int64_t threads, void* context, ThreadCallback callback);
int ozt_gak_serv_threader_get_num_threads_limit();
}

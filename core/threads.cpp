// Thread services over OpenMP. A request from inside a parallel region runs on the calling thread.
#include "platform/threads.hpp"

#include <omp.h>

#include <algorithm>
#include <climits>

#include "platform/export.hpp"

namespace {
std::int64_t maxThreads() {
  return omp_get_active_level() < omp_get_max_active_levels() ? std::max(omp_get_max_threads(), 1) : 1;
}

int usefulThreads(std::int64_t count, std::int64_t threads) {
  return static_cast<int>(std::clamp<std::int64_t>(std::min(count, threads), 1, INT_MAX));
}

void parallelFor(std::int64_t count, std::int64_t threads, void* context, ThreadCallback callback) {
  if (threads < 1) threads = maxThreads();
#pragma omp parallel for schedule(dynamic) num_threads(usefulThreads(count, threads))
  for (std::int64_t i = 0; i < count; ++i) callback(i, omp_get_thread_num(), threads, context);
}

// OpenMP finds the loop that an ordered region belongs to by itself, so there is nothing to hand on in the token. An
// iteration that leaves without its ordered call holds nobody up.
void parallelForOrdered(std::int64_t count, std::int64_t threads, void* context, ThreadCallback callback) {
  if (threads < 1) threads = maxThreads();
#pragma omp parallel for ordered schedule(monotonic : dynamic) num_threads(usefulThreads(count, threads))
  for (std::int64_t i = 0; i < count; ++i) callback(i, omp_get_thread_num(), 0, context);
}

void ordered(std::int64_t index, std::int64_t thread, std::int64_t token, void* context, ThreadCallback callback) {
#pragma omp ordered
  callback(index, thread, token, context);
}

// Every member is called even where OpenMP grants fewer threads than were asked for.
void team(std::int64_t threads, void* context, ThreadCallback callback) {
#pragma omp parallel for schedule(static, 1) num_threads(usefulThreads(threads, threads))
  for (std::int64_t t = 0; t < threads; ++t) callback(t, t, threads, context);
}

constexpr ThreadingServices services{parallelFor, parallelForOrdered, team, ordered, maxThreads};
}  // namespace

OZT_EXPORT const ThreadingServices* ozt_serv_threading_services() { return &services; }

OZT_EXPORT void ozt_gak_serv_threader_for(std::uint32_t count, std::int64_t threads, void* context,
                                          ThreadCallback callback) {
  parallelFor(count, threads, context, callback);
}

OZT_EXPORT int ozt_gak_serv_threader_get_num_threads_limit() { return static_cast<int>(maxThreads()); }

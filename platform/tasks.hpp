#pragma once

#include <cstdint>

#include "platform/threads.hpp"

namespace core {

/// Calls task(index, thread) for every index below `count`: here when there is but one thread, else through the
/// caller's thread services. Tasks that run at the same time have different thread numbers below `threads`.
template <class Task>
void runTasks(const ThreadingServices* threading, std::int64_t count, std::int64_t threads, const Task& task) {
  if (threads < 2) {
    for (std::int64_t i = 0; i < count; ++i) task(i, std::int64_t{0});
    return;
  }
  // The context is the caller's task; the services hand it back unchanged.
  threading->parallelFor(count, threads, const_cast<Task*>(&task),
                         [](std::int64_t index, std::int64_t thread, std::int64_t, void* context) {
                           (*static_cast<const Task*>(context))(index, thread);
                         });
}

/// The same, and finish(index, thread) after each task: one at a time, by increasing index.
template <class Task, class Finish>
void runTasksInOrder(const ThreadingServices* threading, std::int64_t count, std::int64_t threads, const Task& task,
                     const Finish& finish) {
  if (threads < 2) {
    for (std::int64_t i = 0; i < count; ++i) {
      task(i, std::int64_t{0});
      finish(i, std::int64_t{0});
    }
    return;
  }
  struct Context {
    const ThreadingServices* threading;
    const Task& task;
    const Finish& finish;
  } context{threading, task, finish};
  threading->parallelForOrdered(
      count, threads, &context, [](std::int64_t index, std::int64_t thread, std::int64_t token, void* context) {
        const Context& both = *static_cast<Context*>(context);
        both.task(index, thread);
        both.threading->ordered(index, thread, token, context,
                                [](std::int64_t index, std::int64_t thread, std::int64_t, void* context) {
                                  static_cast<Context*>(context)->finish(index, thread);
                                });
      });
}

}  // namespace core

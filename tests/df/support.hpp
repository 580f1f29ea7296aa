/*
 * Owns a one-dimensional task for the length of a test and runs parallel work on real threads.
 * Task keeps the status of its creation, so a refused task shows through status() and not through
 * an exception. Threads deals out indices from one shared counter; a test raises usable when it
 * wants more threads, and the fixture sets it back to one.
 */
#pragma once

#include <gtest/gtest.h>

#include <atomic>
#include <thread>
#include <vector>

#include "platform/threads.hpp"
#include "tests/support/allocations.hpp"
#include "tests/support/splines.hpp"

/// A task that deletes itself.
template <class T>
class Task {
 public:
  template <class... Arguments>
  explicit Task(Arguments... arguments) : status_(Api<T>::newTask(&task_, arguments...)) {}
  Task(const Task&) = delete;
  ~Task() { ozt_df_kernel_DeleteTask(&task_); }

  DFTask1D<T>* operator->() const { return task_; }
  operator DFTask1D<T>*() const { return task_; }
  int set(std::int64_t id, std::int64_t value) { return ozt_df_kernel_iEditVal(&task_->head, id, value); }

  int status() const { return status_; }

 private:
  DFTask1D<T>* task_ = nullptr;
  int status_;
};

/// Thread services with real threads, as many as a test asks for.
struct Threads {
  static inline std::int64_t usable = 1;

  static void parallelFor(std::int64_t count, std::int64_t threads, void* context, ThreadCallback callback) {
    std::atomic<std::int64_t> next = 0;
    std::vector<std::jthread> team;
    for (std::int64_t thread = 0; thread < threads; ++thread)
      team.emplace_back([&, thread] {
        // With a count of 3, next++ deals out 0, 1 and 2 once each, and a thread stops at its
        // first index past them.
        for (std::int64_t i; (i = next++) < count;) callback(i, thread, 0, context);
      });
  }
  static constexpr ThreadingServices services = {parallelFor, nullptr, nullptr, nullptr, [] { return usable; }};
};

/// Leaves one thread to the tests that follow.
struct WithThreads : testing::Test {
  ~WithThreads() { Threads::usable = 1; }
};
using Precisions = testing::Types<float, double>;

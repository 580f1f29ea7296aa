#pragma once

#include <atomic>

#include "platform/core.hpp"

/// A routine of the core library, found by name at its first call. Threads that come first together find the same one.
template <class... Arguments>
class CoreRoutine {
 public:
  constexpr explicit CoreRoutine(const char* name) : name_(name) {}

  /// False when there is no such routine; nothing has happened then.
  bool operator()(Arguments... arguments) {
    auto* routine = routine_.load(std::memory_order_relaxed);
    if (routine == nullptr) {
      routine = reinterpret_cast<void (*)(Arguments...)>(ozt_serv_load_thread_fun(name_));
      routine_.store(routine, std::memory_order_relaxed);
    }
    if (routine != nullptr) routine(arguments...);
    return routine != nullptr;
  }

 private:
  const char* name_;
  std::atomic<void (*)(Arguments...)> routine_{nullptr};
};

#pragma once

#include <cstdlib>

#include "df/exports.hpp"
#include "platform/core.hpp"

/// The program's own allocator takes the place of the core library's: a test counts the blocks that are still out, and
/// makes one allocation fail.
struct Allocations {
  static inline int live = 0, made = 0;
  static inline int failing = -1;  // allocations until the one that fails
};

OZT_EXPORT void* ozt_serv_allocate(std::size_t size, std::size_t alignment) {
  if (Allocations::failing >= 0 && Allocations::failing-- == 0) return nullptr;
  ++Allocations::live;
  ++Allocations::made;
  return std::aligned_alloc(alignment, (size + alignment) / alignment * alignment);
}

OZT_EXPORT void ozt_serv_deallocate(void* block) {
  --Allocations::live;
  std::free(block);
}

/// The operations of one precision by one name.
template <class T>
struct Api;
#define API(t, T)                                                         \
  template <>                                                             \
  struct Api<T> {                                                         \
    static constexpr auto newTask = ozt_df_kernel_##t##NewTask1D;         \
    static constexpr auto editPtr = ozt_df_kernel_##t##EditPtr;           \
    static constexpr auto editIdxPtr = ozt_df_kernel_##t##EditIdxPtr;     \
    static constexpr auto editSpline = ozt_df_kernel_##t##EditPPSpline1D; \
    static constexpr auto queryPtr = ozt_df_kernel_##t##QueryPtr;         \
    static constexpr auto queryIdxPtr = ozt_df_kernel_##t##QueryIdxPtr;   \
    static constexpr auto search = ozt_df_kernel_##t##DFSearch1D;         \
  };
API(s, float)
API(d, double)
#undef API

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

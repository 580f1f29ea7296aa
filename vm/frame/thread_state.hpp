#pragma once

#include <cstdint>

#include "vm/frame/mode.hpp"

namespace vm {

/// What vector mathematics keeps for each thread; all zero when the thread starts.
struct ThreadState {
  const void* inputBase;   // start of the caller's whole input, or null
  ErrorCallBack callBack;  // or null
  std::int32_t status;     // the last one stored
  std::uint32_t mode;      // 0 until the thread's first use of it
};

// Every kernel call reads the mode, so the state lies at a fixed distance from the thread pointer. It is small enough
// for the room that the dynamic linker keeps for libraries loaded later.
extern constinit thread_local ThreadState threadState __attribute__((tls_model("initial-exec")));

}  // namespace vm

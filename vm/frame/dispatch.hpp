#pragma once

#include "platform/export.hpp"

namespace vm {
/// Low, high, and the least for the most speed.
enum Accuracy { LA, HA, EP };
}  // namespace vm

/// Every operation has a dispatch table, and one for its strided form: its kernels in the order of Accuracy. A caller
/// casts a slot to the operation's signature.
using AnyKernel = void (*)();

/// Declares one, as in DISPATCH_TABLE(sExp).
#define DISPATCH_TABLE(name) OZT_EXPORT AnyKernel ozt_tup_kernel_##name##_ttab[3]

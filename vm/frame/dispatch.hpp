#pragma once

#include "platform/export.hpp"

namespace vm {
/// Low, high, and the least for the most speed.
enum Accuracy { LA, HA, EP };
}  // namespace vm

/// The dispatch tables: for every operation, unit-stride and strided, its kernels in the order of Accuracy. A caller
/// casts a slot to the operation's signature.
using AnyKernel = void (*)();

// clang-format off
#define PACKING(t, Func, ...) OZT_EXPORT AnyKernel ozt_tup_kernel_##t##Func##_ttab[3];
#define OPERATION(t, Func, ...) PACKING(t, Func) OZT_EXPORT AnyKernel ozt_tup_kernel_##t##Func##I_ttab[3];
// clang-format on
#include "vm/operations.def"
#undef OPERATION
#undef PACKING

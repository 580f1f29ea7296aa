// Dispatch tables, cost tables and entry stubs of every operation.
#include "vm/frame/dispatch.hpp"

#define VISIBLE visibility("default")

#define TABLES(name, la, ha, ep, laCost, haCost, epCost)                                                   \
  extern "C" __attribute__((VISIBLE)) void ozt_tup_kernel_##name##_##la(), ozt_tup_kernel_##name##_##ha(), \
      ozt_tup_kernel_##name##_##ep();                                                                      \
  DISPATCH_TABLE(name);                                                                                    \
  AnyKernel ozt_tup_kernel_##name##_ttab[3] = {ozt_tup_kernel_##name##_##la, ozt_tup_kernel_##name##_##ha, \
                                               ozt_tup_kernel_##name##_##ep};                              \
  extern "C" __attribute__((VISIBLE)) float ozt_tup_kernel_##name##_ctab[3];                               \
  float ozt_tup_kernel_##name##_ctab[3] = {laCost, haCost, epCost};

// A stub goes on in the kernel of its slot with its caller's arguments and stack, whatever they are.
#define STUB(name, suffix, slot, before)                                 \
  extern "C" __attribute__((VISIBLE, naked)) void _tup##name##suffix() { \
    asm(before "jmp *ozt_tup_kernel_" #name "_ttab+8*" #slot "(%rip)");  \
  }
#define STUBS(name, la, ep, before) \
  STUB(name, la, 0, before) STUB(name, _HA, 1, before) STUB(name, , 1, before) STUB(name, ep, 2, before)

#define STUBS_s(name, before) STUBS(name, _21, _11, before)
#define STUBS_c(name, before) STUBS(name, _21, _11, before)
#define STUBS_d(name, before) STUBS(name, _50, _26, before)
#define STUBS_z(name, before) STUBS(name, _50, _26, before)

#define OPERATION(t, Func, Class, ...) \
  TABLES(t##Func, __VA_ARGS__) TABLES(t##Func##I, __VA_ARGS__) STUBS_##t(t##Func, "") STUBS_##t(t##Func##I, "")

// Packing kernels take the width of the caller's integers as their fifth argument; behind a stub it is 32 bits.
#define PACKING(t, Func, Class, ...) TABLES(t##Func, __VA_ARGS__) STUBS_##t(t##Func, "mov $1, %r8d\n\t")

#include "vm/operations.def"

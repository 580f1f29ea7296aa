#pragma once

#include "vm/frame/dispatch.hpp"
#include "vm/frame/kernel.hpp"

/// EXPORT_<class>(element type, operation, kernel, function) makes the two C symbols of a kernel, unit-stride and
/// strided: EXPORT_UNARY(s, Exp, Z0HAynn, Exp<HA>) gives ozt_tup_kernel_sExp_Z0HAynn and ozt_tup_kernel_sExpI_Z0HAynn.
/// A strided call whose increments are all 1 continues in the unit-stride kernel of its own accuracy, before anything
/// else.
namespace vm {

/// The dispatch slot of a kernel by the accuracy in its name, as in "Z0HAynn".
consteval Accuracy accuracyOf(const char* kernel) { return kernel[2] == 'L' ? LA : kernel[2] == 'H' ? HA : EP; }

template <class Signature>
Signature* twin(const AnyKernel (&table)[3], Accuracy slot) {
  return reinterpret_cast<Signature*>(table[slot]);
}
}  // namespace vm

#define EXPORT_UNARY(t, Func, kernel, ...)                                                                             \
  OZT_EXPORT void ozt_tup_kernel_##t##Func##_##kernel(int n, const __VA_ARGS__::Argument* a, __VA_ARGS__::Result* r) { \
    vm::Kernel<__VA_ARGS__>::contiguous({}, {n, {{a}}, {{r}}});                                                        \
  }                                                                                                                    \
  OZT_EXPORT void ozt_tup_kernel_##t##Func##I_##kernel(int n, const __VA_ARGS__::Argument* a, int inca,                \
                                                       __VA_ARGS__::Result* r, int incr) {                             \
    if (inca == 1 && incr == 1)                                                                                        \
      return vm::twin<decltype(ozt_tup_kernel_##t##Func##_##kernel)>(ozt_tup_kernel_##t##Func##_ttab,                  \
                                                                     vm::accuracyOf(#kernel))(n, a, r);                \
    vm::Kernel<__VA_ARGS__>::strided({}, {n, {{a, inca}}, {{r, incr}}});                                               \
  }

#define EXPORT_BINARY(t, Func, kernel, ...)                                                                     \
  OZT_EXPORT void ozt_tup_kernel_##t##Func##_##kernel(int n, const __VA_ARGS__::Argument* a,                    \
                                                      const __VA_ARGS__::Argument* b, __VA_ARGS__::Result* r) { \
    vm::Kernel<__VA_ARGS__>::contiguous({}, {n, {{a}, {b}}, {{r}}});                                            \
  }                                                                                                             \
  OZT_EXPORT void ozt_tup_kernel_##t##Func##I_##kernel(int n, const __VA_ARGS__::Argument* a, int inca,         \
                                                       const __VA_ARGS__::Argument* b, int incb,                \
                                                       __VA_ARGS__::Result* r, int incr) {                      \
    if (inca == 1 && incb == 1 && incr == 1)                                                                    \
      return vm::twin<decltype(ozt_tup_kernel_##t##Func##_##kernel)>(ozt_tup_kernel_##t##Func##_ttab,           \
                                                                     vm::accuracyOf(#kernel))(n, a, b, r);      \
    vm::Kernel<__VA_ARGS__>::strided({}, {n, {{a, inca}, {b, incb}}, {{r, incr}}});                             \
  }

#define EXPORT_TWO_RESULTS(t, Func, kernel, ...)                                                                      \
  OZT_EXPORT void ozt_tup_kernel_##t##Func##_##kernel(int n, const __VA_ARGS__::Argument* a, __VA_ARGS__::Result* r1, \
                                                      __VA_ARGS__::Result* r2) {                                      \
    vm::Kernel<__VA_ARGS__>::contiguous({}, {n, {{a}}, {{r1}, {r2}}});                                                \
  }                                                                                                                   \
  OZT_EXPORT void ozt_tup_kernel_##t##Func##I_##kernel(int n, const __VA_ARGS__::Argument* a, int inca,               \
                                                       __VA_ARGS__::Result* r1, int inc1, __VA_ARGS__::Result* r2,    \
                                                       int inc2) {                                                    \
    if (inca == 1 && inc1 == 1 && inc2 == 1)                                                                          \
      return vm::twin<decltype(ozt_tup_kernel_##t##Func##_##kernel)>(ozt_tup_kernel_##t##Func##_ttab,                 \
                                                                     vm::accuracyOf(#kernel))(n, a, r1, r2);          \
    vm::Kernel<__VA_ARGS__>::strided({}, {n, {{a, inca}}, {{r1, inc1}, {r2, inc2}}});                                 \
  }

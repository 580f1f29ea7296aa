#pragma once

#include "vm/frame/dispatch.hpp"
#include "vm/frame/kernel.hpp"

/// EXPORT_<class>(element type, operation, kernel, function) makes the two C symbols of a kernel, unit-stride and
/// strided: EXPORT_UNARY(s, Exp, Z0HAynn, Exp<HA>) gives ozt_tup_kernel_sExp_Z0HAynn and ozt_tup_kernel_sExpI_Z0HAynn.
/// A function of the class Scalar is constructed from its scalar.
namespace vm {

/// The dispatch slot of a kernel by the accuracy in its name, as in "Z0HAynn".
consteval Accuracy accuracyOf(const char* kernel) { return kernel[2] == 'L' ? LA : kernel[2] == 'H' ? HA : EP; }

template <class Signature>
Signature* twin(const AnyKernel (&table)[3], Accuracy slot) {
  return reinterpret_cast<Signature*>(table[slot]);
}
}  // namespace vm

/// EXPORT_KERNEL does so for any argument lists. It takes the parameters of the unit-stride form, how they are passed
/// on and the body, then the parameters of the strided form, whether its increments are all 1, and its body. Such a
/// strided call continues in the unit-stride kernel of its own accuracy, before anything else.
#define EXPORT_KERNEL(t, Func, kernel, parameters, arguments, body, stridedParameters, unitStride, stridedBody) \
  DISPATCH_TABLE(t##Func);                                                                                      \
  OZT_EXPORT void ozt_tup_kernel_##t##Func##_##kernel parameters { body; }                                      \
  OZT_EXPORT void ozt_tup_kernel_##t##Func##I_##kernel stridedParameters {                                      \
    if (unitStride)                                                                                             \
      return vm::twin<decltype(ozt_tup_kernel_##t##Func##_##kernel)>(ozt_tup_kernel_##t##Func##_ttab,           \
                                                                     vm::accuracyOf(#kernel)) arguments;        \
    stridedBody;                                                                                                \
  }

#define EXPORT_UNARY(t, Func, kernel, ...)                                                                   \
  EXPORT_KERNEL(t, Func, kernel, (int n, const __VA_ARGS__::Argument* a, __VA_ARGS__::Result* r), (n, a, r), \
                (vm::Kernel<__VA_ARGS__, "v" #t #Func>::contiguous({}, {n, {{a}}, {{r}}})),                  \
                (int n, const __VA_ARGS__::Argument* a, int inca, __VA_ARGS__::Result* r, int incr),         \
                inca == 1 && incr == 1,                                                                      \
                (vm::Kernel<__VA_ARGS__, "v" #t #Func>::strided({}, {n, {{a, inca}}, {{r, incr}}})))

#define EXPORT_SCALAR(t, Func, kernel, ...)                                                                         \
  EXPORT_KERNEL(                                                                                                    \
      t, Func, kernel, (int n, const __VA_ARGS__::Argument* a, __VA_ARGS__::Argument b, __VA_ARGS__::Result* r),    \
      (n, a, b, r), (vm::Kernel<__VA_ARGS__, "v" #t #Func>::contiguous(__VA_ARGS__(b), {n, {{a}}, {{r}}})),         \
      (int n, const __VA_ARGS__::Argument* a, int inca, __VA_ARGS__::Argument b, __VA_ARGS__::Result* r, int incr), \
      inca == 1 && incr == 1,                                                                                       \
      (vm::Kernel<__VA_ARGS__, "v" #t #Func>::strided(__VA_ARGS__(b), {n, {{a, inca}}, {{r, incr}}})))

#define EXPORT_BINARY(t, Func, kernel, ...)                                                                      \
  EXPORT_KERNEL(t, Func, kernel,                                                                                 \
                (int n, const __VA_ARGS__::Argument* a, const __VA_ARGS__::Argument* b, __VA_ARGS__::Result* r), \
                (n, a, b, r), (vm::Kernel<__VA_ARGS__, "v" #t #Func>::contiguous({}, {n, {{a}, {b}}, {{r}}})),   \
                (int n, const __VA_ARGS__::Argument* a, int inca, const __VA_ARGS__::Argument* b, int incb,      \
                 __VA_ARGS__::Result* r, int incr),                                                              \
                inca == 1 && incb == 1 && incr == 1,                                                             \
                (vm::Kernel<__VA_ARGS__, "v" #t #Func>::strided({}, {n, {{a, inca}, {b, incb}}, {{r, incr}}})))

#define EXPORT_TWO_RESULTS(t, Func, kernel, ...)                                                                   \
  EXPORT_KERNEL(t, Func, kernel,                                                                                   \
                (int n, const __VA_ARGS__::Argument* a, __VA_ARGS__::Result* r1, __VA_ARGS__::Result* r2),         \
                (n, a, r1, r2), (vm::Kernel<__VA_ARGS__, "v" #t #Func>::contiguous({}, {n, {{a}}, {{r1}, {r2}}})), \
                (int n, const __VA_ARGS__::Argument* a, int inca, __VA_ARGS__::Result* r1, int inc1,               \
                 __VA_ARGS__::Result* r2, int inc2),                                                               \
                inca == 1 && inc1 == 1 && inc2 == 1,                                                               \
                (vm::Kernel<__VA_ARGS__, "v" #t #Func>::strided({}, {n, {{a, inca}}, {{r1, inc1}, {r2, inc2}}})))

#pragma once

#include <cstdint>

#include "vm/frame/dispatch.hpp"
#include "vm/frame/mode.hpp"

/// Vector mathematics as random numbers and statistics call it, through the dispatch tables.
namespace vs {

/// Calls a kernel from a dispatch table, subnormals kept.
template <class... Arguments>
void callKernel(AnyKernel kernel, int n, Arguments... arguments) {
  const auto mode = static_cast<std::uint32_t>(ozt_tup_kernel_SetMode(TupModeFlushOff));
  reinterpret_cast<void (*)(int, Arguments...)>(kernel)(n, arguments...);
  ozt_tup_kernel_SetMode(mode);
}

/// The accuracy that serves unless a caller asks for another: singles need more digits of the few that they have.
template <class T>
inline constexpr vm::Accuracy usual = sizeof(T) == sizeof(double) ? vm::EP : vm::LA;

#define KERNEL(Func) \
  (sizeof(T) == sizeof(double) ? ozt_tup_kernel_d##Func##_ttab : ozt_tup_kernel_s##Func##_ttab)[accuracy]

/// Functions of n numbers in place, such as ln(n, x).
#define IN_PLACE(name, Func)                                  \
  DISPATCH_TABLE(s##Func);                                    \
  DISPATCH_TABLE(d##Func);                                    \
  template <class T>                                          \
  void name(int n, T* x, vm::Accuracy accuracy = usual<T>) {  \
    callKernel(KERNEL(Func), n, static_cast<const T*>(x), x); \
  }
IN_PLACE(ln, Ln)
IN_PLACE(exp, Exp)
IN_PLACE(ln1p, Log1p)
IN_PLACE(expm1, Expm1)
IN_PLACE(inv, Inv)
IN_PLACE(sqrt, Sqrt)
IN_PLACE(sin, Sin)
IN_PLACE(cos, Cos)
IN_PLACE(tan, Tan)
IN_PLACE(erf, Erf)
IN_PLACE(erfInv, ErfInv)
IN_PLACE(cdfNorm, CdfNorm)
IN_PLACE(cdfNormInv, CdfNormInv)
#undef IN_PLACE

DISPATCH_TABLE(sSinCos);
DISPATCH_TABLE(dSinCos);
/// The sines replace the angles.
template <class T>
void sinCos(int n, T* x, T* cosine, vm::Accuracy accuracy = usual<T>) {
  callKernel(KERNEL(SinCos), n, static_cast<const T*>(x), x, cosine);
}

DISPATCH_TABLE(sPowx);
DISPATCH_TABLE(dPowx);
/// The powers with one exponent for all replace the numbers.
template <class T>
void pow(int n, T* x, T exponent, vm::Accuracy accuracy = usual<T>) {
  callKernel(KERNEL(Powx), n, static_cast<const T*>(x), exponent, x);
}
#undef KERNEL

}  // namespace vs

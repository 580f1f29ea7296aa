#pragma once

#include <immintrin.h>

#include <cstdint>

#include "vm/frame/mode.hpp"

/// The calling thread's floating-point control during a kernel call.
namespace vm {

/// The x87 unit as scalar code wants it, for as long as this lives: 64 bits, to nearest, every exception masked.
class X87Control {
 public:
  void apply() {
    if (applied) return;
    applied = true;
    asm volatile("fnstcw %0" : "=m"(saved));
    if ((saved & controlBits) == wanted) return;
    changed = true;
    // A pending exception would trap at the load of the new word.
    if ((saved & exceptionMasks) != exceptionMasks) asm volatile("fnclex");
    asm volatile("fldcw %0" : : "m"(wanted));
  }
  ~X87Control() {
    if (!changed) return;
    // What the call has raised, in reports perhaps, would trap once the caller's word unmasks it.
    std::uint16_t raised;
    asm volatile("fnstsw %0" : "=m"(raised));
    if (raised & ~saved & exceptionMasks) asm volatile("fnclex");
    asm volatile("fldcw %0" : : "m"(saved));
  }

 private:
  static constexpr std::uint16_t wanted = 0x033F, controlBits = 0x0F3F, exceptionMasks = 0x3F;
  std::uint16_t saved = 0;
  bool applied = false, changed = false;
};

/// The control bits of the SSE register for as long as this lives. The flags stay, those that the call raises too.
class SseControl {
 public:
  explicit SseControl(std::uint32_t control) : saved(_mm_getcsr()), changed((saved & controlBits) != control) {
    if (changed) _mm_setcsr((saved & ~controlBits) | control);
  }
  ~SseControl() {
    if (changed) _mm_setcsr(saved | (_mm_getcsr() & flagBits));
  }
  SseControl(const SseControl&) = delete;

  static constexpr std::uint32_t flagBits = 0x003F, exceptionMasks = 0x1F80, controlBits = 0xFFC0;

 private:
  const std::uint32_t saved;
  const bool changed;
};

/// What most kernels run in: rounding to nearest, every exception masked, subnormals flushed if the thread's mode says
/// so, and the x87 unit masked from the first special element on.
class Environment {
 public:
  bool reportsNothing() const { return (mode & TupModeErrorMode) == ERRMODE_NOERR; }
  void beforeSpecials() { x87.apply(); }

 private:
  static constexpr std::uint32_t keepSubnormals = 0x1F80, flushSubnormals = 0x9FC0;
  const std::uint64_t mode = ozt_tup_kernel_GetMode();
  const SseControl control{(mode & TupModeFlush) == TupModeFlushOn ? flushSubnormals : keepSubnormals};
  X87Control x87;
};

/// For kernels that don't read the thread's mode: exceptions masked, rounding to nearest, and subnormals flushed if the
/// caller does so.
class MaskedExceptions {
 public:
  MaskedExceptions() { x87.apply(); }
  void beforeSpecials() {}

 private:
  static constexpr std::uint32_t flushing = 0x8040;
  const SseControl control{(_mm_getcsr() & flushing) | SseControl::exceptionMasks};
  X87Control x87;
};

/// For kernels that only move bits, and for those inside a call that has an environment: reading the control register
/// alone takes as long as a hundred elements.
struct AnyEnvironment {};
}  // namespace vm

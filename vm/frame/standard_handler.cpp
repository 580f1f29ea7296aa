/*
 * Answers a recorded error in the ways that the thread's mode asks for: errno, printed messages
 * and an x87 exception, each chosen by a bit of its own. The status in the context is translated
 * separately for each way, and one that a switch doesn't list falls to its default. The exception
 * is raised last, as a trap may not come back here.
 */
#include <bit>
#include <cerrno>

#include "platform/core.hpp"
#include "vm/frame/error_report.hpp"
#include "vm/frame/mode.hpp"

namespace {

int errnoOf(std::int32_t status) {
  switch (status) {
    case TupStatusBadAccess:
      return EACCES;
    case TupStatusBadArgument:
      return EINVAL;
    case TupStatusOk:
      return 0;
    case TupStatusDomain:
      return EDOM;
    case TupStatusSingularity:
    case TupStatusOverflow:
    case TupStatusUnderflow:
      return ERANGE;
    default:
      return EFAULT;
  }
}

template <class... Values>
void print(int message, Values... values) {
  ozt_serv_print(1, message, static_cast<int>(sizeof...(values)), values...);
}

// Only the statuses that break out of the switch go on to print arguments and results; bad access
// and bad argument end with their one message.
void printMessages(const ErrorContext& context) {
  switch (context.code) {
    case TupStatusBadAccess:
      return print(749, context.shortName);
    case TupStatusBadArgument:
      return print(748, context.shortName, context.index);
    case TupStatusOk:
      return;
    case TupStatusDomain:
      print(750, context.shortName);
      break;
    case TupStatusSingularity:
      print(751, context.shortName);
      break;
    case TupStatusOverflow:
      print(752, context.shortName);
      break;
    case TupStatusUnderflow:
      print(753, context.shortName);
      break;
    default:
      print(754, context.shortName);
  }

  // The record doesn't say how many arguments and results the function has. With one, both fields hold the same.
  const auto single = [](double first, double second) {
    // By bits, since a NaN isn't equal to itself under ==. A second value of zero counts as absent
    // too.
    return std::bit_cast<std::uint64_t>(first) == std::bit_cast<std::uint64_t>(second) || second == 0;
  };
  const bool oneArgument = single(context.arg1, context.arg2), oneResult = single(context.res1, context.res2);
  // Each shape has consecutive messages from here: one argument and two results print 757 for
  // arg1, 758 for res1 and 759 for res2.
  int message = oneArgument ? (oneResult ? 755 : 757) : (oneResult ? 760 : 763);
  print(message++, context.index, context.arg1);
  if (!oneArgument) print(message++, context.index, context.arg2);
  print(message++, context.index, context.res1);
  if (!oneResult) print(message++, context.index, context.res2);
}

/// The x87 environment as the processor stores it.
struct X87Environment {
  std::uint16_t control, reserved1, status, reserved2;
  std::uint32_t others[5];
};
static_assert(sizeof(X87Environment) == 28);

// The exceptions have the same bits in the status word, and as masks in the control word.
constexpr std::uint16_t invalid = 0x01, zeroDivide = 0x04, overflow = 0x08, underflow = 0x10, allExceptions = 0x3F;

std::uint16_t exceptionOf(std::int32_t status) {
  switch (status) {
    case TupStatusDomain:
      return invalid;
    case TupStatusSingularity:
      return zeroDivide;
    case TupStatusOverflow:
      return overflow;
    case TupStatusUnderflow:
      return underflow;
    default:
      return 0;
  }
}

std::uint16_t exceptionsToTrap(std::uint64_t mode) {
  return (mode & TRAP_INVALID ? invalid : 0) | (mode & TRAP_DIVBYZERO ? zeroDivide : 0) |
         (mode & TRAP_OVERFLOW ? overflow : 0) | (mode & TRAP_UNDERFLOW ? underflow : 0);
}

void raiseException(std::uint16_t exception, std::uint16_t toTrap) {
  X87Environment caller;
  asm volatile("fnstenv %0" : "=m"(caller));

  // With this exception alone pending, the processor traps at the next instruction that waits, unless it is masked.
  X87Environment raised = caller;
  // A cleared mask bit lets the exception trap: TRAP_DIVBYZERO clears 0x04 here, and
  // TupStatusSingularity sets 0x04 in the status below.
  raised.control &= ~toTrap;
  // Flags that the caller had pending are left out, or one of them could trap in place of this
  // one.
  raised.status = (raised.status & ~allExceptions) | exception;
  asm volatile("fldenv %0\n\tfwait" : : "m"(raised));

  // The flag stays for the caller to see, but masked, as the next x87 instruction that waits could
  // otherwise trap again.
  caller.control |= allExceptions;
  caller.status |= exception;
  asm volatile("fldenv %0" : : "m"(caller));
}
}  // namespace

void vm::standardErrorHandler(const ErrorContext& context) {
  const std::uint64_t mode = ozt_tup_kernel_GetMode();
  if (mode & ERRMODE_ERRNO) errno = errnoOf(context.code);
  if (mode & ERRMODE_STDERR) printMessages(context);
  if (mode & ERRMODE_EXCEPT) raiseException(exceptionOf(context.code), exceptionsToTrap(mode));
}

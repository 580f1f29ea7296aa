// Thread state, mode word, error reports and their standard treatment.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <immintrin.h>
#include <sys/mman.h>

#include <bit>
#include <cerrno>
#include <cmath>
#include <cstdarg>
#include <cstdlib>
#include <optional>
#include <sstream>
#include <string>
#include <thread>
#include <vector>

#include "vm/frame/error_report.hpp"
#include "vm/frame/mode.hpp"

namespace {
using testing::ElementsAre;

/// A thread's state can't be taken back to its start, so each case gets a thread of its own.
template <class F>
void onNewThread(F f) {
  // Waiting for the end lets the functions capture locals by reference, and lets the caller read
  // `seen`, `calls` and `printed` afterwards without a lock.
  std::thread(f).join();
}

// Filled by ozt_serv_print below. It outlives a single test, so whoever compares it has to empty
// it first.
std::vector<std::string> printed;
}  // namespace

/// Stands before the core library's service of this name.
OZT_EXPORT int ozt_serv_print(int, int message, int count, ...) {
  std::va_list values;
  va_start(values, count);
  std::ostringstream line;
  line << message;
  // The values must be fetched in the order they were passed, which depends on the message: up to
  // 754 a name and then perhaps a number, above that the number and then a double. So 748 with the
  // name and 0 gives "748 vdF [0]", and 755 with 0 and 2.0 gives "755 [0] 2".
  if (message <= 754) line << ' ' << va_arg(values, const char*);
  if (count == 2) line << " [" << va_arg(values, int) << ']';
  if (message > 754) line << ' ' << va_arg(values, double);
  va_end(values);
  printed.push_back(line.str());
  return 0;
}

TEST(Mode, ComesFromTheEnvironmentAtAThreadsFirstUse) {
  // The first token has 6 characters and every further one adds 7 with its comma: 36 tokens make 6
  // + 35 * 7 = 251, and 37 make 258.
  const auto repeated = [](int count) {
    std::string setting = "TUP_EP";
    while (--count > 0) setting += ",TUP_LA";
    return setting;
  };
  // `fields` is what the variable alone gives, `mode` the same with the defaults put in for groups
  // it doesn't mention. An error mode of 0x100 replaces the whole default 0x1A00, while the
  // accuracy 2 stays, hence 0x102. Tokens are joined bit by bit: TUP_LA with TUP_HA is 1 | 2 = 3,
  // the same as TUP_EP.
  const struct {
    std::optional<std::string> setting;
    std::uint64_t fields, mode;
  } cases[] = {
      {{}, modeUnset, 0x1A02},
      {"", modeUnset, 0x1A02},
      {"TUP_EP", 0x3, 0x1A03},
      {"TUP_HA,TUP_ERRMODE_ERRNO", 0x202, 0x202},
      {"TUP_ERRMODE_IGNORE", 0x100, 0x102},
      {"TUP_ERRMODE_NOERR,TUP_TRAP_OVERFLOW", 0x4002000, 0x4002002},
      {"TUP_DEFAULT_PRECISION", 0, 0x1A02},
      {"TUP_DOUBLE_CONSISTEN", 0x20, 0x1A22},
      {"TUP_LA,TUP_HA", 0x3, 0x1A03},
      {repeated(36), 0x3, 0x1A03},  // 251 characters
      // One bad token spoils the whole.
      {"TUP_DOUBLE_CONSISTENT", modeUnset, 0x1A02},
      {"tup_ep", modeUnset, 0x1A02},
      {"TUP_EP, TUP_ERRMODE_ERRNO", modeUnset, 0x1A02},
      {"TUP_EP,", modeUnset, 0x1A02},
      {",TUP_EP", modeUnset, 0x1A02},
      {"TUP_EPX", modeUnset, 0x1A02},
      {"TUP_", modeUnset, 0x1A02},
      // Too long to be read whole.
      {repeated(37), modeUnset, 0x1A02},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.setting.value_or("unset"));
    if (c.setting)
      setenv("OZT_TUP_MODE", c.setting->c_str(), 1);
    else
      unsetenv("OZT_TUP_MODE");
    // This reads the variable afresh at each call, so it can run on the test's own thread. GetMode
    // keeps what it found and needs a new one.
    EXPECT_EQ(ozt_tup_kernel_ReadEnvVarMode(), c.fields);
    onNewThread([&] {
      EXPECT_EQ(ozt_tup_kernel_GetMode(), c.mode);
      // The index is the accuracy field less one: 0x1A02 gives 1, and 0x1A03 gives 2.
      EXPECT_EQ(ozt_tup_kernel_GetTTableIndex(), static_cast<int>(c.mode & 0xF) - 1);
      // A change after the first use must not reach this thread any more, so the next line expects
      // the old mode.
      setenv("OZT_TUP_MODE", "TUP_LA", 1);
      EXPECT_EQ(ozt_tup_kernel_GetMode(), c.mode);
    });
  }
  // The last case has left TUP_LA behind. Later tests start threads that count on the default
  // 0x1A02.
  unsetenv("OZT_TUP_MODE");
}

// A field given as zero keeps its old value, and one that is given is replaced whole: 0x1000 turns
// 0x1A02 into 0x1002. Bits outside the fields are dropped, which the last case shows for
// 0xF0C000F0. Each call returns the mode before it, and the names with and without the kernel
// prefix work on the same state.
TEST(Mode, SetReplacesTheFieldsThatAreGiven) {
  const struct {
    std::uint32_t given;
    std::uint64_t after;
  } cases[] = {
      {0, 0x1A02},          {0x10, 0x1A02},       {0xF0C00000, 0x1A02},   {3, 0x1A03},        {0x1000, 0x1002},
      {0x140000, 0x141A02}, {0x280000, 0x281A02}, {0x8000000, 0x8001A02}, {0x30000, 0x31A02}, {0xFFFFFFFF, 0xF3FFF0F},
  };
  for (const auto& c : cases)
    onNewThread([&] {
      EXPECT_EQ(ozt_tup_kernel_SetMode(c.given), 0x1A02u);
      EXPECT_EQ(_tupGetMode(), c.after) << std::hex << c.given;
      EXPECT_EQ(_tupSetMode(0x1A02), c.after);
    });
}

// Bit 0x1000 of the mode goes with the callback: clearing takes it out of 0x1A02 and setting
// brings it back. A new thread has the bit from the start, though no callback is there yet.
TEST(Mode, FollowsTheErrorCallBack) {
  const ErrorCallBack f = [](ErrorContext*) { return 0; };
  onNewThread([&] {
    EXPECT_EQ(ozt_tup_kernel_SetErrorCallBack(f), nullptr);
    EXPECT_EQ(ozt_tup_kernel_GetMode(), 0x1A02u);
    EXPECT_EQ(ozt_tup_kernel_ClearErrorCallBack(), f);
    EXPECT_EQ(ozt_tup_kernel_GetErrorCallBack(), nullptr);
    EXPECT_EQ(ozt_tup_kernel_GetMode(), 0x0A02u);
    EXPECT_EQ(ozt_tup_kernel_SetErrorCallBack(f), nullptr);
    EXPECT_EQ(ozt_tup_kernel_GetMode(), 0x1A02u);
    // An error mode of nothing at all can't be set.
    ozt_tup_kernel_SetMode(ERRMODE_CALLBACK);
    // The callback is gone after this, but the bit stays, as it was the only one left in the error
    // field.
    EXPECT_EQ(ozt_tup_kernel_SetErrorCallBack(nullptr), f);
    EXPECT_EQ(ozt_tup_kernel_GetMode(), 0x1002u);
  });
}

TEST(Status, IsKeptByThread) {
  ozt_tup_kernel_SetErrStatus(7);
  onNewThread([] {
    EXPECT_EQ(ozt_tup_kernel_GetErrStatus(), 0);
    EXPECT_EQ(ozt_tup_kernel_SetErrStatus(5), 0);
    EXPECT_EQ(ozt_tup_kernel_ClearErrStatus(), 5);
    EXPECT_EQ(ozt_tup_kernel_GetErrStatus(), 0);
  });
  // The other thread's status has not touched the 7 of this one. Clearing it also leaves this
  // thread at 0 for the tests that follow.
  EXPECT_EQ(ozt_tup_kernel_ClearErrStatus(), 7);
}

namespace {
ErrorContext seen;
int calls;

/// Remembers the record and puts 101 + 102i and 103 + 104i into the results; ends the report for a domain error.
int replaceResults(ErrorContext* context) {
  // The record is copied before it is changed, so `seen` shows what the report passed in. The
  // index is overwritten with 99 to show that results still go back to the reported element and
  // not to where the callback points.
  ++calls;
  seen = *context;
  context->res1 = 101, context->res1Im = 102, context->res2 = 103, context->res2Im = 104;
  context->index = 99;
  return context->code == TupStatusDomain;
}

template <class T>
constexpr bool isComplex = false;
template <class R>
constexpr bool isComplex<std::complex<R>> = true;

template <class T>
T element(double re, double im) {
  if constexpr (isComplex<T>)
    return T(re, im);
  else
    return static_cast<T>(re);
}

// Runs the same checks for one element type, which is deduced from the two report functions. They
// must therefore belong to the same type.
template <class T>
void reachesTheCallBackAndTakesItsResults(void (*report)(int, int, const T*, const T*, T*, T*, const char*),
                                          void (*reportStrided)(int, int, const T*, int, const T*, int, T*, int, T*,
                                                                int, const char*)) {
  // The imaginary part is the negated real one, and the four arrays start at 0, 100, 200 and 300.
  // A value thus tells which array and which element it came from, and 339 is still exact in half
  // precision.
  const auto number = [](int k) { return element<T>(k, -k); };
  std::vector<T> a(40), b(40), r1(40), r2(40);
  for (int k = 0; k < 40; ++k)
    a[k] = number(k), b[k] = number(100 + k), r1[k] = number(200 + k), r2[k] = number(300 + k);
  const std::vector<T> r1Before = r1, r2Before = r2;
  const std::string name(60, 'n');

  onNewThread([&] {
    ozt_tup_kernel_SetMode(ERRMODE_CALLBACK);
    ozt_tup_kernel_SetErrorCallBack(replaceResults);

    // The record's index counts from this base: the array starts 3 elements after it, so element 5
    // is reported as 8.
    ozt_tup_kernel_SetInterfInputVectorPointer(a.data() - 3);
    report(TupStatusOverflow, 5, a.data(), b.data(), r1.data(), r2.data(), name.c_str());
    EXPECT_EQ(ozt_tup_kernel_GetErrStatus(), TupStatusOverflow);
    EXPECT_EQ(seen.code, TupStatusOverflow);
    EXPECT_EQ(seen.index, 8);
    EXPECT_EQ(seen.shortName, name.substr(0, 47));
    EXPECT_EQ(seen.shortNameLength, 47);
    EXPECT_THAT((std::vector{seen.arg1, seen.arg2, seen.res1, seen.res2}), ElementsAre(5, 105, 205, 305));
    if (isComplex<T>) {
      EXPECT_THAT((std::vector{seen.arg1Im, seen.arg2Im, seen.res1Im, seen.res2Im}), ElementsAre(-5, -105, -205, -305));
    }

    // Increments of every sign; the base lies above the array.
    ozt_tup_kernel_SetInterfInputVectorPointer(a.data() + 41);
    reportStrided(TupStatusUnderflow, 3, a.data() + 39, -2, b.data(), 0, r1.data(), 7, r2.data(), 8, "");
    // The index given plus the distance from the base to the array passed: 3 + (39 - 41) = 1. The
    // increment has no part in it.
    EXPECT_EQ(seen.index, 1);
    EXPECT_EQ(seen.shortNameLength, 0);
    // Here the increments do count: 39 - 3 * 2 = 33, the increment 0 stays at b[0], and the
    // results are at 3 * 7 = 21 and 3 * 8 = 24.
    EXPECT_THAT((std::vector{seen.arg1, seen.arg2, seen.res1, seen.res2}), ElementsAre(33, 100, 221, 324));

    // A callback that ends the report leaves the results alone.
    report(TupStatusDomain, 6, a.data(), b.data(), r1.data(), r2.data(), "f");
    EXPECT_EQ(seen.res1, 206);

    // Two results in one element: the first stands.
    T both = number(1);
    report(TupStatusOverflow, 0, a.data(), a.data(), &both, &both, "f");
    EXPECT_EQ(both, element<T>(101, 102));

    // Statuses of callers: the arrays may be anything.
    calls = 0;
    // Reading an element through these would crash, so the callback has to be reached without one.
    T* nowhere = nullptr;
    report(TupStatusBadAccess, 2, nowhere, nowhere, nowhere, nowhere, "f");
    reportStrided(TupStatusBadArgument, 2, nowhere, 1, nowhere, 1, nowhere, 1, nowhere, 1, "f");
    EXPECT_EQ(calls, 2);
    EXPECT_EQ(ozt_tup_kernel_GetErrStatus(), TupStatusBadArgument);
  });
  // Elements 5 come from the plain report, 21 and 24 from the strided one. Element 6 of the domain
  // error must be as before, and so must all the others, which catches stray writes.
  for (int k = 0; k < 40; ++k) {
    EXPECT_EQ(r1[k], k == 5 || k == 21 ? element<T>(101, 102) : r1Before[k]) << k;
    EXPECT_EQ(r2[k], k == 5 || k == 24 ? element<T>(103, 104) : r2Before[k]) << k;
  }
}
}  // namespace

TEST(Report, ReachesTheCallBackAndTakesItsResults) {
  reachesTheCallBackAndTakesItsResults(ozt_tup_kernel_hError, ozt_tup_kernel_hErrorI);
  reachesTheCallBackAndTakesItsResults(ozt_tup_kernel_sError, ozt_tup_kernel_sErrorI);
  reachesTheCallBackAndTakesItsResults(ozt_tup_kernel_dError, ozt_tup_kernel_dErrorI);
  reachesTheCallBackAndTakesItsResults(ozt_tup_kernel_cError, ozt_tup_kernel_cErrorI);
  reachesTheCallBackAndTakesItsResults(ozt_tup_kernel_zError, ozt_tup_kernel_zErrorI);
}

TEST(ErrorMode, DecidesWhatAReportDoes) {
  // ERRMODE_NOERR works only by itself; together with another bit it is ignored.
  const struct {
    std::uint32_t errorMode;
    bool status, callBack, errnoSet;
  } cases[] = {
      {ERRMODE_NOERR, false, false, false},
      {ERRMODE_IGNORE, true, false, false},
      {ERRMODE_CALLBACK, true, true, false},
      {ERRMODE_CALLBACK | ERRMODE_NOERR, true, true, false},
      {ERRMODE_ERRNO, true, false, true},
      {ERRMODE_ERRNO | ERRMODE_IGNORE, true, false, true},
      {ERRMODE_ERRNO | ERRMODE_CALLBACK, true, true, true},
  };
  for (const auto& c : cases)
    for (const int status : {TupStatusOverflow, TupStatusDomain})
      onNewThread([&] {
        SCOPED_TRACE(c.errorMode);
        ozt_tup_kernel_SetErrorCallBack(replaceResults);
        ozt_tup_kernel_SetMode(c.errorMode);
        // errno belongs to the thread, so it has to be cleared in here, after the calls that
        // prepare the mode.
        calls = errno = 0;
        const double a = 1;
        double r = 2;
        ozt_tup_kernel_dError(status, 0, &a, &a, &r, &r, "f");
        const bool ended = c.callBack && status == TupStatusDomain;  // by the callback
        EXPECT_EQ(ozt_tup_kernel_GetErrStatus(), c.status ? status : 0);
        // The flag converts to 0 or 1, so a second call would fail too.
        EXPECT_EQ(calls, c.callBack);
        EXPECT_EQ(errno != 0, c.errnoSet && !ended);
        // Both results are the same variable, and the first value, 101, is the one that remains.
        EXPECT_EQ(r, c.callBack && !ended ? 101 : 2);
      });
}

TEST(Report, FindsElementsBeyond32Bits) {
  // Only the element's own page can be touched.
  constexpr int index = 50'000, increment = 50'000;
  // The index is widened before the multiplication, as 50,000 * 50,000 = 2.5e9 is past the
  // greatest int. In bytes the offset is 10^10.
  constexpr std::size_t offset = std::size_t{index} * increment * sizeof(float), page = 4096;
  // PROT_NONE reserves the addresses without allowing access, so an offset that wrapped to another
  // place in here would end in a fault and not in a wrong value.
  char* memory = static_cast<char*>(mmap(nullptr, offset + page, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
  ASSERT_NE(memory, MAP_FAILED);
  // mprotect wants the start of a page, so the offset is rounded down. The element lies 1024 bytes
  // into that page.
  ASSERT_EQ(mprotect(memory + offset / page * page, page, PROT_READ | PROT_WRITE), 0);
  float* array = reinterpret_cast<float*>(memory);
  float& far = *reinterpret_cast<float*>(memory + offset);
  far = 3;
  onNewThread([&] {
    ozt_tup_kernel_SetErrorCallBack(replaceResults);
    ozt_tup_kernel_sErrorI(TupStatusOverflow, index, array, increment, array, increment, array, increment, array,
                           increment, "f");
  });
  EXPECT_EQ(seen.arg1, 3);
  EXPECT_EQ(far, 101);
  munmap(memory, offset + page);
}

TEST(Report, ConvertsResultsUnderTheControlInForce) {
  // Values of the SSE control register with all exceptions masked. `flush` joins its two bits, one
  // for subnormal results and one for subnormal operands.
  constexpr unsigned nearest = 0x1F80, up = 0x5F80, towardZero = 0x7F80, flush = 0x8040;
  const auto back = [](unsigned control, double result, auto start, auto report) {
    // A lambda that captures can't become a plain function pointer, so the value goes to the
    // callback through a static.
    static double replacement;
    replacement = result;
    onNewThread([&] {
      ozt_tup_kernel_SetMode(ERRMODE_CALLBACK);
      ozt_tup_kernel_SetErrorCallBack([](ErrorContext* context) {
        context->res1 = replacement;
        return 0;
      });
      // Set last, so that just the report runs under it. The register belongs to the thread and
      // its setting ends with it.
      _mm_setcsr(control);
      report(TupStatusOverflow, 0, &start, &start, &start, &start, "f");
    });
    return start;
  };
  // 0x1.002p0 lies midway between two halves and goes to the even one, 1. 65520 is midway between
  // 65504 and the next power of two, so it becomes infinity. Flushing never drops a subnormal
  // half, but it does take the subnormal double 1e-310 for zero, while 1e-300 is normal and still
  // rounds up to the smallest half.
  const struct {
    unsigned control;
    double result;
    std::uint16_t half;
  } cases[] = {
      {nearest, 0x1.002p0, 0x3C00},            // a tie
      {nearest, 0x1.0020000000001p0, 0x3C01},  // would be one after a first rounding to float
      {nearest, 65520, 0x7C00},
      {towardZero, 1e300, 0x7BFF},
      {nearest | flush, 0x3p-24, 0x0003},
      {up, 1e-300, 0x0001},
      {up | flush, 1e-300, 0x0001},
      {up, 1e-310, 0x0001},
      {up | flush, 1e-310, 0x0000},
      {nearest, -0.0, 0x8000},
      {nearest, -INFINITY, 0xFC00},
      {nearest, std::bit_cast<double>(0x7FF0'0400'0000'0001), 0x7E01},
  };
  for (const auto& c : cases)
    EXPECT_EQ(std::bit_cast<std::uint16_t>(back(c.control, c.result, _Float16{1}, ozt_tup_kernel_hError)), c.half)
        << c.control << " " << c.result;

  EXPECT_EQ(back(nearest, 1e-40, 1.0f, ozt_tup_kernel_sError), 1e-40f);
  EXPECT_EQ(std::bit_cast<std::uint32_t>(back(nearest | flush, -1e-40, 1.0f, ozt_tup_kernel_sError)), 0x80000000u);
  // A double needs no conversion, so its subnormal value stays even with flushing on.
  EXPECT_EQ(back(nearest | flush, 1e-310, 1.0, ozt_tup_kernel_dError), 1e-310);
}

TEST(StandardHandler, SetsErrnoAndPrints) {
  const struct {
    int status;
    double a1, a2, r1, r2;
    int error;
    // A second argument or result has no line of its own when it equals the first, two NaNs
    // included, or is a zero of either sign. So 2 and 2 print once, while 3 and 4 print twice.
    std::vector<std::string> messages;
  } cases[] = {
      {TupStatusBadAccess, 0, 0, 0, 0, EACCES, {"749 vdF"}},
      {TupStatusBadArgument, 0, 0, 0, 0, EINVAL, {"748 vdF [0]"}},
      {TupStatusOk, 0, 0, 0, 0, 0, {}},
      {TupStatusDomain, 2, 2, NAN, NAN, EDOM, {"750 vdF", "755 [0] 2", "756 [0] nan"}},
      {TupStatusSingularity, 2, 0, INFINITY, INFINITY, ERANGE, {"751 vdF", "755 [0] 2", "756 [0] inf"}},
      {TupStatusOverflow, 2, 2, 3, 4, ERANGE, {"752 vdF", "757 [0] 2", "758 [0] 3", "759 [0] 4"}},
      {TupStatusUnderflow, 2, NAN, 3, -0.0, ERANGE, {"753 vdF", "760 [0] 2", "761 [0] nan", "762 [0] 3"}},
      {5, 1, 2, 3, 4, EFAULT, {"754 vdF", "763 [0] 1", "764 [0] 2", "765 [0] 3", "766 [0] 4"}},
  };
  for (auto c : cases)
    onNewThread([&] {
      printed.clear();
      // Starts with an error that no case expects, so that the 0 after TupStatusOk shows a write
      // and not a leftover.
      errno = EBADF;
      ozt_tup_kernel_SetMode(ERRMODE_ERRNO | ERRMODE_STDERR);
      ozt_tup_kernel_dError(c.status, 0, &c.a1, &c.a2, &c.r1, &c.r2, "vdF");
      EXPECT_EQ(errno, c.error);
      EXPECT_EQ(printed, c.messages);
    });
}

namespace {
constexpr std::uint16_t invalid = 0x01, zeroDivide = 0x04, overflow = 0x08, underflow = 0x10, inexact = 0x20;

/// Reports a status under `mode` with the x87 exceptions in `unmasked` open and `pending` raised before.
void reportException(int status, std::uint32_t mode, std::uint16_t unmasked, std::uint16_t pending) {
  // The layout of fnstenv in memory, seven words of 32 bits. The x87 status word can't be loaded
  // alone, so raising `pending` takes the whole environment.
  struct {
    std::uint32_t control, status, others[5];
  } environment;
  asm volatile("fnstenv %0" : "=m"(environment));
  // Masks all six exceptions first and then opens the chosen ones. An exception that is both open
  // and pending would trap at a following x87 instruction, even before the report.
  environment.control = (environment.control | 0x3F) & ~unmasked;
  environment.status |= pending;
  asm volatile("fldenv %0" : : "m"(environment));
  ozt_tup_kernel_SetMode(mode);
  double a = 1;
  ozt_tup_kernel_dError(status, 0, &a, &a, &a, &a, "vdF");
}
}  // namespace

TEST(StandardHandler, RaisesTheExceptionOfTheStatus) {
  const struct {
    int status;
    std::uint16_t raised;
  } cases[] = {{TupStatusBadArgument, 0},     {TupStatusDomain, invalid},      {TupStatusSingularity, zeroDivide},
               {TupStatusOverflow, overflow}, {TupStatusUnderflow, underflow}, {5, 0}};
  for (const auto& c : cases)
    onNewThread([&] {
      // Traps of other exceptions don't matter, and a caller's unmasked one ends masked.
      const std::uint32_t trap = c.status == TupStatusDomain ? TRAP_OVERFLOW : TRAP_INVALID;
      reportException(c.status, ERRMODE_EXCEPT | trap, c.status == TupStatusOverflow ? underflow : 0, inexact);
      std::uint16_t status, control;
      // The forms without a wait don't set off a pending exception. They run on the same thread,
      // as the x87 state is its own.
      asm volatile("fnstsw %0\n\tfnstcw %1" : "=m"(status), "=m"(control));
      EXPECT_EQ(status & 0x3F, inexact | c.raised);
      EXPECT_EQ(control & 0x3F, 0x3F);
    });
}

TEST(StandardHandlerDeathTest, TrapsWhenAsked) {
  const testing::KilledBySignal byException(SIGFPE);
  EXPECT_EXIT(reportException(TupStatusDomain, ERRMODE_EXCEPT | TRAP_INVALID, 0, 0), byException, "");
  EXPECT_EXIT(reportException(TupStatusSingularity, ERRMODE_EXCEPT | TRAP_DIVBYZERO, 0, 0), byException, "");
  EXPECT_EXIT(reportException(TupStatusOverflow, ERRMODE_EXCEPT | TRAP_OVERFLOW, 0, 0), byException, "");
  EXPECT_EXIT(reportException(TupStatusUnderflow, ERRMODE_EXCEPT | TRAP_UNDERFLOW, 0, 0), byException, "");
  // No trap is asked for in the mode here, but the caller has opened the very exception that the
  // status raises, and that is enough.
  EXPECT_EXIT(reportException(TupStatusOverflow, ERRMODE_EXCEPT, overflow, 0), byException, "");
}

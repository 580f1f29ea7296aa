// What operations have from the kernel frame, tried on every row of operations.def whose kernels are built.
#include <gtest/gtest.h>
#include <immintrin.h>
#include <sys/mman.h>
#include <unistd.h>

#include <bit>
#include <climits>
#include <cmath>
#include <complex>
#include <csignal>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <random>
#include <sstream>
#include <vector>

#include "tests/support/guarded_array.hpp"
#include "tests/support/operations.hpp"
#include "vm/frame/environment.hpp"
#include "vm/frame/error_report.hpp"

namespace {
using Bytes = std::vector<std::byte>;

/// An array of a call, marked in all places, in memory that ends at a page which can't be touched.
class Memory {
 public:
  Memory(int n, int elementSize, int increment)
      : step(increment * elementSize),
        increment(increment),
        bytes((margin + extent(n, increment)) * elementSize, mark) {
    base = bytes.data() + (margin + (increment < 0 ? extent(n, increment) - 1 : 0)) * elementSize;
  }
  std::byte* at(int i) const { return base + i * step; }
  Array array() const { return {base, increment}; }
  /// Where element i lies in the content.
  std::ptrdiff_t place(int i) const { return at(i) - bytes.data(); }
  Bytes content() const { return {bytes.begin(), bytes.end()}; }
  void restore(const Bytes& content) { std::ranges::copy(content, bytes.begin()); }

 private:
  static constexpr int margin = 4;
  static constexpr std::byte mark{0xA5};  // four or eight of them are an ordinary number
  static int extent(int n, int increment) { return n <= 0 ? 0 : (n - 1) * std::abs(increment) + 1; }
  const std::ptrdiff_t step;
  const int increment;
  GuardedArray<std::byte> bytes;
  std::byte* base;
};

/// Element i of the first or second argument. Every fourth one is a special number, complex ones in both parts: all of
/// them come in 60 elements, and in changing company.
template <class R>
void fill(std::byte* element, int size, int argument, int i, std::mt19937_64& random) {
  using Bits = std::conditional_t<sizeof(R) == 4, std::uint32_t, std::uint64_t>;
  constexpr R special[] = {0.0, -0.0, 1, -1, 2, 0.5, INFINITY, -INFINITY, NAN, 1e30, -1e30, 1e-40, -1e-40, 100, -100};
  constexpr int steps[] = {1, 4, 7, 2};  // of arguments and their parts through the special numbers
  for (int part = 0; part < size / static_cast<int>(sizeof(R)); ++part) {
    const std::uint64_t bits = random();
    const R x = i % 4 == 3      ? special[i / 4 * steps[2 * argument + part] % std::size(special)]
                : bits % 8 == 1 ? std::bit_cast<R>(static_cast<Bits>(bits >> 8))
                                : static_cast<R>(std::ldexp(static_cast<std::int64_t>(bits), -62));
    std::memcpy(element + part * sizeof x, &x, sizeof x);
  }
}

/// The first place where two arrays of real numbers differ, with all digits; any NaN equals any other.
template <class R>
std::string difference(const Bytes& got, const Bytes& expected) {
  for (std::size_t i = 0; i < got.size(); i += sizeof(R)) {
    R x, y;
    std::memcpy(&x, &got[i], sizeof x);
    std::memcpy(&y, &expected[i], sizeof y);
    if (std::memcmp(&x, &y, sizeof x) != 0 && !(std::isnan(x) && std::isnan(y)))
      return (testing::Message() << x << " in place of " << y << ", number " << i / sizeof(R)).GetString();
  }
  return {};
}

struct Increments {
  int a = 1, b = 1, r = 1, s = 1;
  bool operator==(const Increments&) const = default;
};

// A call that touches what it must not ends the program, but first it gets its name printed.
std::string running;
void nameTheCall(int signal) {
  const std::string text = "fault in " + running + "\n";
  if (write(STDOUT_FILENO, text.data(), text.size()) > 0) std::signal(signal, SIG_DFL);
}

/// An operation of one result leaves s alone, one of one argument b.
void call(const Operation& operation, Accuracy accuracy, bool strided, int n, Array a, Array b, Array r, Array s) {
  const auto arrays = operation.arguments() == 2 ? std::array{a, b, r} : std::array{a, r, s};
  const auto scalars = [&]() -> Scalars {
    switch (operation.type()) {
      case 's':
        return std::array{2.5f, -0.5f, 2.0f, 0.25f};
      case 'c':
        return std::array{std::complex<float>(2.5, -0.5)};
      default:
        return std::array{2.5, -0.5, 2.0, 0.25};
    }
  }();
  if (strided)
    callStrided(operation.entry(accuracy, true), n, arrays, scalars);
  else
    callUnitStride(operation.entry(accuracy), n, {arrays[0].base, arrays[1].base, arrays[2].base}, scalars);
}

/// One operation in one accuracy, with its arrays for a call of n elements.
class Trial {
 public:
  Trial(const Operation& operation, Accuracy accuracy, bool strided, int n, Increments by = {}, bool inPlace = false)
      : operation(operation),
        accuracy(accuracy),
        strided(strided),
        n(n),
        a(n, operation.argumentSize(), by.a),
        b(n, operation.argumentSize(), by.b),
        ownResult(n, operation.resultSize(), by.r),
        s(n, operation.resultSize(), by.s),
        r(inPlace ? a : ownResult) {
    std::mt19937_64 random(n);
    for (int i = 0; i < n; ++i)
      for (int j = 0; j < 2; ++j)
        (operation.realSize() == 4 ? fill<float> : fill<double>)((j == 0 ? a : b).at(i), operation.argumentSize(), j, i,
                                                                 random);
    // The strided form of LinearFrac has a formula of its own.
    computeExpected(operation.argumentClass == Class::LinearFrac && by != Increments{});
    text << operation.name << ' ' << accuracyNames[accuracy] << ", n = " << n;
    if (strided) text << ", increments " << by.a << ' ' << by.b << ' ' << by.r << ' ' << by.s;
    if (inPlace) text << ", in place";
  }

  void run() const {
    running = text.str();
    std::signal(SIGSEGV, nameTheCall);
    call(strided, n, a.array(), b.array(), r.array(), s.array());
  }

  /// Compares all memory with what it was before, but for the results. Says what is wrong, or nothing.
  std::string check() {
    Memory* const all[] = {&a, &b, &ownResult, &s};
    Bytes after[4];
    for (int j = 0; j < 4; ++j) after[j] = all[j]->content(), all[j]->restore(before[j]);
    const int size = operation.resultSize();
    for (int i = 0; i < n; ++i) {
      std::memcpy(r.at(i), &expected[0][i * size], size);
      if (operation.results() == 2) std::memcpy(s.at(i), &expected[1][i * size], size);
    }
    for (int j = 0; j < 4; ++j) {
      const std::string wrong = operation.realSize() == 4 ? difference<float>(after[j], all[j]->content())
                                                          : difference<double>(after[j], all[j]->content());
      if (!wrong.empty()) return text.str() + ": " + "abrs"[j] + " has " + wrong;
    }
    return {};
  }

  /// The result that has to stand in element i.
  std::byte* expectedResult(int j, int i) { return &expected[j][i * operation.resultSize()]; }
  const std::byte* argument(int i) const { return &before[0][a.place(i)]; }
  std::string description() const { return text.str(); }

 private:
  void call(bool strided, int n, Array a, Array b, Array r, Array s) const {
    ::call(operation, accuracy, strided, n, a, b, r, s);
  }

  /// By another call, of the unit-stride form if it may be, in which every element has other neighbours.
  void computeExpected(bool byStridedForm) {
    constexpr int longer = 640;
    const int in = operation.argumentSize(), out = operation.resultSize(), increment = byStridedForm ? 2 : 1;
    Bytes x(longer * in), y(longer * in),
        result[2] = {Bytes(longer * out * increment), Bytes(longer * out * increment)};
    for (int i = 0; i < n; ++i) {
      std::memcpy(&x[(longer - 1 - i) * in], a.at(i), in);
      std::memcpy(&y[(longer - 1 - i) * in], b.at(i), in);
    }
    call(byStridedForm, longer, {x.data()}, {y.data()}, {result[0].data(), increment}, {result[1].data(), increment});
    for (int j = 0; j < 2; ++j) {
      expected[j].resize(longer * out);
      for (int i = 0; i < n; ++i)
        std::memcpy(&expected[j][i * out], &result[j][(longer - 1 - i) * increment * out], out);
    }
    before = {a.content(), b.content(), ownResult.content(), s.content()};
  }

  const Operation& operation;
  const Accuracy accuracy;
  const bool strided;
  const int n;
  Memory a, b, ownResult, s;
  Memory& r;
  Bytes expected[2];
  std::array<Bytes, 4> before;
  std::ostringstream text;
};

/// Runs f(operation, accuracy) on every kernel.
template <class F>
void forEachKernel(F f, std::uint32_t errorMode = ERRMODE_IGNORE) {
  ozt_tup_kernel_SetMode(errorMode | TupModeFlushOff);
  for (const Operation& operation : operations)
    for (const Accuracy accuracy : accuracies)
      if (accuracy == LA || operation.kernels[accuracy] != operation.kernels[accuracy - 1]) f(operation, accuracy);
}
}  // namespace

TEST(Frame, ComputesEachElementAloneAndTouchesNothingElse) {
  constexpr Increments increments[] = {{1, 1, 1, 1},  {1, 2, 2, 1},   {2, 1, 1, 3}, {3, 2, -2, 2},
                                       {0, 1, 1, -1}, {-1, 0, -1, 1}, {1, 1, 0, 2}, {2, -3, 3, 0}};
  const auto trial = [&](const Operation& operation, Accuracy accuracy) {
    const auto isRight = [&](auto... how) {
      Trial trial(operation, accuracy, how...);
      trial.run();
      const std::string wrong = trial.check();
      EXPECT_EQ(wrong, "");
      return wrong.empty();
    };
    for (const int n : {-1, 0, 1, 7, 8, 17, 33, 64, 100, 600})
      if (!isRight(false, n)) return;
    for (const Increments& by : increments)
      for (const int n : {-1, 0, 5, 16, 47, 128, 150})
        if (!isRight(true, n, by)) return;
    if (operation.argumentSize() == operation.resultSize()) {
      isRight(false, 77, Increments{}, true);
      isRight(true, 77, Increments{-2, 1, -2, 1}, true);
    }
  };
  // Without reports some functions leave their special elements to vector code.
  for (const std::uint32_t errorMode : {ERRMODE_IGNORE, ERRMODE_NOERR}) forEachKernel(trial, errorMode);
}

TEST(Frame, BringsTheCallersControlWordsBack) {
  // Rounding up, flushing, with open exceptions; some flags are up already. Reports raise more of them in the x87 unit,
  // and one that the caller doesn't mask would trap at its next x87 instruction.
  constexpr std::uint32_t flushing = 0x8040, others = 0x4000 | 0x1500 | 0x0020;
  constexpr std::uint16_t x87 = 0x0372;
  const auto trial = [&](const Operation& operation, Accuracy accuracy) {
    // Some complex kernels go on flushing if their caller does, which changes their results.
    const bool keepsFlushing = operation.isComplex() && operation.kernels[accuracy].starts_with("EX");
    const std::uint32_t sse = keepsFlushing ? others : others | flushing;
    for (const bool strided : {false, true}) {
      Trial trial(operation, accuracy, strided, 150, strided ? Increments{2, 2, 2, 2} : Increments{});
      const std::uint32_t ownSse = _mm_getcsr();
      std::uint16_t ownX87, x87After, pending;
      asm volatile("fnstcw %0\n\tfnclex\n\tfldcw %1" : "=m"(ownX87) : "m"(x87));
      _mm_setcsr(sse);
      trial.run();
      const std::uint32_t sseAfter = _mm_getcsr();
      _mm_setcsr(ownSse);
      asm volatile("fnstcw %0\n\tfnstsw %1\n\tfnclex\n\tfldcw %2" : "=m"(x87After), "=m"(pending) : "m"(ownX87));
      EXPECT_EQ(sseAfter & ~vm::SseControl::flagBits, sse & ~vm::SseControl::flagBits) << trial.description();
      EXPECT_EQ(sseAfter & sse & vm::SseControl::flagBits, sse & vm::SseControl::flagBits) << trial.description();
      EXPECT_EQ(x87After, x87) << trial.description();
      EXPECT_EQ(pending & ~x87 & 0x3F, 0) << trial.description();
      EXPECT_EQ(trial.check(), "");
    }
  };
  for (const std::uint32_t errorMode : {ERRMODE_IGNORE, ERRMODE_EXCEPT}) forEachKernel(trial, errorMode);
}

namespace {
struct Report {
  int status, index;
  double argument;
  std::string name;
};
std::vector<Report> reports;

constexpr double replacement = 42.5;

int replaceResults(ErrorContext* context) {
  reports.push_back({context->code, context->index, context->arg1, context->shortName});
  context->res1 = context->res1Im = context->res2 = context->res2Im = replacement;
  return 0;
}

template <class R>
void replace(std::byte* element, int size) {
  for (int part = 0; part < size; part += sizeof(R)) new (element + part) R(replacement);
}
}  // namespace

TEST(Frame, ReportsInOrderAndTakesTheResultsOfTheCallBack) {
  int reporting = 0;
  forEachKernel([&](const Operation& operation, Accuracy accuracy) {
    for (const bool strided : {false, true})
      for (const bool inPlace : {false, true}) {
        if (inPlace && operation.argumentSize() != operation.resultSize()) continue;
        ozt_tup_kernel_SetMode(ERRMODE_IGNORE);
        Trial trial(operation, accuracy, strided, 150, strided ? Increments{-1, 2, inPlace ? -1 : 3, -2} : Increments{},
                    inPlace);
        SCOPED_TRACE(trial.description());
        ozt_tup_kernel_SetErrorCallBack(replaceResults);
        ozt_tup_kernel_SetMode(ERRMODE_CALLBACK);
        ozt_tup_kernel_ClearErrStatus();
        reports.clear();
        trial.run();
        EXPECT_EQ(ozt_tup_kernel_GetErrStatus(), reports.empty() ? 0 : reports.back().status);
        ozt_tup_kernel_ClearErrorCallBack();
        reporting += !reports.empty();

        int previous = -1;
        for (const Report& report : reports) {
          ASSERT_TRUE(previous < report.index && report.index < 150) << report.index << " after " << previous;
          previous = report.index;
          const bool keepsOldName = operation.name == "sLGamma" && report.name == "vaZGamma";
          ASSERT_TRUE(keepsOldName || (report.name[0] == 'v' && report.name.substr(1).starts_with(operation.name)))
              << report.name;
          double argument;
          if (operation.realSize() == 4)
            argument = *reinterpret_cast<const float*>(trial.argument(report.index));
          else
            argument = *reinterpret_cast<const double*>(trial.argument(report.index));
          ASSERT_TRUE(report.argument == argument || std::isnan(argument)) << report.argument << " for " << argument;
          for (int j = 0; j < 2; ++j)
            (operation.realSize() == 4 ? replace<float> : replace<double>)(trial.expectedResult(j, report.index),
                                                                           operation.resultSize());
        }
        EXPECT_EQ(trial.check(), "");
      }
  });
  EXPECT_GT(reporting, 0);
}

namespace {
double seen[256], unseen = 0;
int countUnseen(ErrorContext* context) {
  unseen = std::count(seen, seen + 2 * (context->index / 32 * 32), 0);
  return 0;
}
}  // namespace

TEST(Frame, CallBacksFindTheResultsOfEarlierRounds) {
  double a[128];
  std::fill_n(a, 128, 2);
  a[100] = -1;
  ozt_tup_kernel_SetErrorCallBack(countUnseen);
  callStrided(findOperation("dLn")->entry(HA, true), 128, {{{a}, {seen, 2}}});
  ozt_tup_kernel_ClearErrorCallBack();
  EXPECT_EQ(unseen, 96);  // the places between the results
}

// Offsets leave the range of 32 bits. Of such arrays only the pages of the elements exist.
TEST(Frame, FindsElementsFarApart) {
  constexpr int n = 40, increment = 60'000'000, largest = 16;
  constexpr std::size_t size = std::size_t{n} * increment * largest;
  void* const memory = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  ASSERT_NE(memory, MAP_FAILED);
  forEachKernel([&](const Operation& operation, Accuracy accuracy) {
    // Two arguments and two results, with one element of room between the elements, and once more far apart.
    std::byte near[4][2 * n * largest] = {};
    const int sizes[] = {operation.argumentSize(), operation.argumentSize(), operation.resultSize(),
                         operation.resultSize()};
    const auto at = [&](int j, int i) {
      return static_cast<std::byte*>(memory) + j * largest + std::size_t{increment} * i * sizes[j];
    };
    std::mt19937_64 random(n);
    for (int i = 0; i < n; ++i)
      for (int j = 0; j < 2; ++j) {
        std::byte* const element = &near[j][2 * i * sizes[j]];
        (operation.realSize() == 4 ? fill<float> : fill<double>)(element, sizes[j], j, i, random);
        std::memcpy(at(j, i), element, sizes[j]);
      }
    call(operation, accuracy, true, n, {near[0], 2}, {near[1], 2}, {near[2], 2}, {near[3], 2});
    call(operation, accuracy, true, n, {at(0, 0), increment}, {at(1, 0), increment}, {at(2, 0), increment},
         {at(3, 0), increment});
    for (int j = 2; j < 2 + operation.results(); ++j)
      for (int i = 0; i < n; ++i) {
        const Bytes got(at(j, i), at(j, i) + sizes[j]),
            expected(&near[j][2 * i * sizes[j]], &near[j][(2 * i + 1) * sizes[j]]);
        EXPECT_EQ((operation.realSize() == 4 ? difference<float> : difference<double>)(got, expected), "")
            << operation.name << ' ' << accuracyNames[accuracy] << ", element " << i;
      }
  });
  munmap(memory, size);
}

TEST(Frame, EndsWithTheLargestCount) {
  float a = -2, r = 0;
  callStrided(findOperation("sAbs")->entry(HA, true), INT_MAX, {{{&a, 0}, {&r, 0}}});
  EXPECT_EQ(r, 2);
}

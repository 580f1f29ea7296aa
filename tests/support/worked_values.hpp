#pragma once

#include <gtest/gtest.h>
#include <immintrin.h>

#include <bit>
#include <cfenv>
#include <concepts>
#include <cstdint>
#include <optional>
#include <vector>

#include "tests/support/operations.hpp"
#include "vm/frame/environment.hpp"
#include "vm/frame/error_report.hpp"

/// Values that operations have to give bit for bit:
///
///     expectValues({
///         // operation, argument, result in all accuracies or in LA, HA, EP, status
///         {"sExp", 1.0, {0x402DF854, 0x402DF854, 0x402DFB89}},
///         {"sExp", -90.0, 0x0008EC28, TupStatusUnderflow},
///         {"Fmod", {5.5, -2.0}, 1.5},
///     });
///
/// A name without its element type stands for both precisions. A floating-point literal stands for its value, an
/// integer for its bits. Operations with two results list them in pairs. Each row runs alone and as a longer array of
/// equal elements.
namespace worked {

class Number {
 public:
  Number(std::integral auto bits) : bits(bits), isValue(false) {}
  Number(std::floating_point auto value) : value(value), isValue(true) {}
  template <class T>
  T as() const {
    using Bits = std::conditional_t<sizeof(T) == 4, std::uint32_t, std::uint64_t>;
    return isValue ? static_cast<T>(value) : std::bit_cast<T>(static_cast<Bits>(bits));
  }

 private:
  union {
    std::uint64_t bits;
    double value;
  };
  bool isValue;
};

struct Numbers : std::vector<Number> {
  Numbers(std::initializer_list<Number> numbers) : std::vector<Number>(numbers) {}
  Numbers(auto number) : Numbers({Number(number)}) {}
};

struct Row {
  std::string operation;
  Numbers arguments, results;
  int status = TupStatusOk;
  /// Those raised in the SSE unit, such as FE_INVALID; not looked at when they aren't given.
  std::optional<int> flags = {};
};

template <class T>
void check(const Operation& operation, const Row& row) {
  using Bits = std::conditional_t<sizeof(T) == 4, std::uint32_t, std::uint64_t>;
  constexpr int longest = 100;  // a main round and a remainder
  const int results = operation.results();
  const bool byAccuracy = row.results.size() > static_cast<std::size_t>(results);
  T a[longest], b[longest], r[2][longest];
  std::fill_n(a, longest, row.arguments[0].as<T>());
  std::fill_n(b, longest, row.arguments.back().as<T>());

  for (const Accuracy accuracy : operation.built())
    for (const int n : {1, longest}) {
      ozt_tup_kernel_ClearErrStatus();
      const std::uint32_t control = _mm_getcsr();
      _mm_setcsr(control & ~vm::SseControl::flagBits);
      if (operation.arguments() == 2)
        callUnitStride(operation.entry(accuracy), n, {a, b, r[0]});
      else
        callUnitStride(operation.entry(accuracy), n, {a, r[0], r[1]}, std::array{b[0]});
      const int flags = _mm_getcsr() & vm::SseControl::flagBits;
      _mm_setcsr(control);

      SCOPED_TRACE(testing::Message() << operation.name << ' ' << accuracyNames[accuracy] << " of " << a[0]
                                      << (row.arguments.size() == 2 ? ", " + std::to_string(b[0]) : "")
                                      << ", n = " << n);
      EXPECT_EQ(ozt_tup_kernel_GetErrStatus(), row.status);
      if (row.flags) {
        EXPECT_EQ(flags, *row.flags);
      }
      for (int j = 0; j < results; ++j) {
        const T expected = row.results[byAccuracy ? accuracy * results + j : j].template as<T>();
        const auto differs = [&](T x) { return std::bit_cast<Bits>(x) != std::bit_cast<Bits>(expected); };
        const T* wrong = std::find_if(r[j], r[j] + n, differs);
        if (wrong != r[j] + n)
          ADD_FAILURE() << "result " << wrong - r[j] << " is " << *wrong << " = 0x" << std::hex
                        << std::bit_cast<Bits>(*wrong) << " and not " << expected << " = 0x"
                        << std::bit_cast<Bits>(expected);
      }
    }
}

/// `mode` may say an error mode, TupModeFlushOn, or both.
inline void expectValues(const std::vector<Row>& rows, std::uint32_t mode = 0) {
  if ((mode & TupModeErrorMode) == 0) mode |= ERRMODE_IGNORE;
  if ((mode & TupModeFlush) == 0) mode |= TupModeFlushOff;
  const auto before = static_cast<std::uint32_t>(ozt_tup_kernel_SetMode(mode));
  for (const Row& row : rows)
    for (const std::string& name : std::isupper(row.operation[0])
                                       ? std::vector{"s" + row.operation, "d" + row.operation}
                                       : std::vector{row.operation}) {
      const Operation* operation = findOperation(name);
      if (operation == nullptr || operation->built().empty())
        ADD_FAILURE() << name << (operation ? " isn't built" : " is no operation");
      else
        name[0] == 's' ? check<float>(*operation, row) : check<double>(*operation, row);
    }
  ozt_tup_kernel_SetMode(before);
}
}  // namespace worked
using worked::expectValues;

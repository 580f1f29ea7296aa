#pragma once

#include <gtest/gtest.h>
#include <immintrin.h>

#include <algorithm>
#include <bit>
#include <cctype>
#include <cfenv>
#include <cmath>
#include <complex>
#include <concepts>
#include <cstdint>
#include <optional>
#include <string>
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
///         {"czMul", {1.0, 2.0, 3.0, 4.0}, {-5.0, 10.0}},
///     });
///
/// A name without its element type stands for both precisions of real numbers, with "cz" for both of complex ones. A
/// floating-point literal stands for its value (NAN for any NaN), an integer for its bits. Complex numbers are listed
/// by their parts, two results in pairs. Each row runs alone and as a longer array of equal elements.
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
  bool isAnyNaN() const { return isValue && std::isnan(value); }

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

/// Of all accuracies or of LA, HA and EP.
struct Statuses {
  int byAccuracy[3];
  Statuses(int all) : byAccuracy{all, all, all} {}
  Statuses(int la, int ha, int ep) : byAccuracy{la, ha, ep} {}
};

struct Row {
  std::string operation;
  Numbers arguments, results;
  Statuses status = TupStatusOk;
  /// Those raised in the SSE unit, such as FE_INVALID; not looked at when they aren't given.
  std::optional<int> flags = {};
};

/// T is the real type.
template <class T>
void check(const Operation& operation, const Row& row) {
  using Bits = std::conditional_t<sizeof(T) == 4, std::uint32_t, std::uint64_t>;
  constexpr int longest = 100;  // a main round and a remainder
  const int in = operation.argumentSize() / sizeof(T), out = operation.resultSize() / sizeof(T);
  const int results = std::max(operation.results(), out);
  const bool byAccuracy = row.results.size() > static_cast<std::size_t>(results);
  const auto argument = [&](int place) { return row.arguments[place % row.arguments.size()].as<T>(); };
  T a[2 * longest], b[2 * longest], r[2][2 * longest];
  for (int i = 0; i < in * longest; ++i) {
    a[i] = argument(i % in);
    b[i] = argument(in + i % in);
  }

  for (const Accuracy accuracy : accuracies)
    for (const int n : {1, longest}) {
      ozt_tup_kernel_ClearErrStatus();
      const std::uint32_t control = _mm_getcsr();
      _mm_setcsr(control & ~vm::SseControl::flagBits);
      callUnitStride(operation, accuracy, n, a, b, r[0], r[1]);
      const int flags = _mm_getcsr() & vm::SseControl::flagBits;
      _mm_setcsr(control);

      testing::Message call;
      call << operation.name << ' ' << accuracyNames[accuracy] << " of";
      for (std::size_t i = 0; i < row.arguments.size(); ++i) call << ' ' << argument(i);
      SCOPED_TRACE(call << ", n = " << n);
      EXPECT_EQ(ozt_tup_kernel_GetErrStatus(), row.status.byAccuracy[accuracy]);
      if (row.flags) {
        EXPECT_EQ(flags, *row.flags);
      }
      for (int j = 0; j < results; ++j) {
        const Number& number = row.results[byAccuracy ? accuracy * results + j : j];
        const T expected = number.as<T>();
        const bool anyNaN = number.isAnyNaN();
        for (int i = 0; i < n; ++i) {
          const T result = out == 2 ? r[0][2 * i + j] : r[j][i];
          if (std::bit_cast<Bits>(result) == std::bit_cast<Bits>(expected) || (anyNaN && std::isnan(result))) continue;
          ADD_FAILURE() << "result " << i << (results == 2 ? j == 0 ? ", first part," : ", second part," : "") << " is "
                        << result << " = 0x" << std::hex << std::bit_cast<Bits>(result) << " and not " << expected
                        << " = 0x" << std::bit_cast<Bits>(expected);
          break;
        }
      }
    }
}

inline std::vector<std::string> names(const std::string& operation) {
  if (operation.starts_with("cz")) return {'c' + operation.substr(2), 'z' + operation.substr(2)};
  if (std::isupper(operation[0])) return {'s' + operation, 'd' + operation};
  return {operation};
}

/// `mode` may say an error mode, TupModeFlushOn, or both.
inline void expectValues(const std::vector<Row>& rows, std::uint32_t mode = 0) {
  if ((mode & TupModeErrorMode) == 0) mode |= ERRMODE_IGNORE;
  if ((mode & TupModeFlush) == 0) mode |= TupModeFlushOff;
  const auto before = static_cast<std::uint32_t>(ozt_tup_kernel_SetMode(mode));
  for (const Row& row : rows)
    for (const std::string& name : names(row.operation)) {
      const Operation* operation = findOperation(name);
      if (operation == nullptr)
        ADD_FAILURE() << name << " is no operation";
      else
        operation->realSize() == 4 ? check<float>(*operation, row) : check<double>(*operation, row);
    }
  ozt_tup_kernel_SetMode(before);
}
}  // namespace worked
using worked::expectValues;

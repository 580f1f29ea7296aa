#pragma once

#include <dlfcn.h>

#include <algorithm>
#include <array>
#include <complex>
#include <cstring>
#include <span>
#include <string>
#include <string_view>

#include "vm/frame/dispatch.hpp"
#include "vm/frame/mode.hpp"

/// Every element-wise operation of vector mathematics, found by name and called in one way whatever its class.

using vm::Accuracy;
using enum vm::Accuracy;
inline constexpr Accuracy accuracies[] = {LA, HA, EP};
inline constexpr const char* accuracyNames[] = {"LA", "HA", "EP"};

enum class Class { Unary, ToReal, ToComplex, Binary, TwoResults, Scalar, LinearFrac };

/// An array of the operation's element type, or of the real or complex one that its class says.
struct Array {
  void* base = nullptr;
  int increment = 1;
};

/// A symbol of the library, which programs need not be linked to; null when there is none of this name.
inline void* librarySymbol(const std::string& name) {
  static void* const library = dlopen("libozt_tup_avx512.so.2", RTLD_NOW);
  return dlsym(library, name.c_str());
}

struct Operation {
  std::string_view name;  // as in "sExp"; the letter is the element type
  Class argumentClass;
  std::string_view kernels[3];

  char type() const { return name[0]; }
  bool isComplex() const { return type() == 'c' || type() == 'z'; }
  int arguments() const { return argumentClass == Class::Binary || argumentClass == Class::LinearFrac ? 2 : 1; }
  int results() const { return argumentClass == Class::TwoResults ? 2 : 1; }

  /// Of the element type's real numbers and of the elements themselves, in bytes.
  int realSize() const { return type() == 's' || type() == 'c' ? 4 : 8; }
  int argumentSize() const { return isComplex() && argumentClass != Class::ToComplex ? 2 * realSize() : realSize(); }
  int resultSize() const { return isComplex() && argumentClass != Class::ToReal ? 2 * realSize() : realSize(); }

  /// The dispatch table.
  const AnyKernel* table(bool strided = false) const {
    return static_cast<const AnyKernel*>(find("ozt_tup_kernel_", strided, "_ttab"));
  }

  /// The function behind which callers find the kernel.
  AnyKernel entry(Accuracy accuracy, bool strided = false) const {
    const bool single = realSize() == 4;
    const char* suffix = accuracy == LA ? (single ? "_21" : "_50") : accuracy == EP ? (single ? "_11" : "_26") : "";
    return reinterpret_cast<AnyKernel>(find("_tup", strided, suffix));
  }

 private:
  void* find(const char* prefix, bool strided, const char* suffix) const {
    return librarySymbol(prefix + std::string(name) + (strided ? "I" : "") + suffix);
  }
};

extern const std::span<const Operation> operations;

/// Null when there is none of this name.
inline const Operation* findOperation(std::string_view name) {
  const auto found = std::ranges::find(operations, name, &Operation::name);
  return found == operations.end() ? nullptr : &*found;
}

// Integers, pointers and floating-point scalars travel in registers of their own kinds, and an operation leaves those
// alone that it has no parameter for. So one signature for each form serves every class.

/// The scalar parameters of a call as the registers hold them.
struct Scalars {
  Scalars() = default;
  template <class T, std::size_t N>
  Scalars(const std::array<T, N>& values) {
    constexpr int each = sizeof(T) == 16 ? 2 : 1;  // registers
    for (std::size_t i = 0; i < std::min(N, std::size(registers) / each); ++i)
      std::memcpy(registers + i * each, &values[i], sizeof(T));
  }
  double registers[4] = {};
};

/// Calls the unit-stride form on the argument and result arrays, in this order.
inline void callUnitStride(AnyKernel entry, int n, std::array<void*, 3> arrays, const Scalars& scalars = {}) {
  using Signature = void(int, void*, void*, void*, double, double, double, double);
  const auto& [a, b, c] = arrays;
  const auto& [w, x, y, z] = scalars.registers;
  reinterpret_cast<Signature*>(entry)(n, a, b, c, w, x, y, z);
}

/// Calls the unit-stride form of an operation of any class on real numbers or the parts of complex ones. An operation
/// with a scalar takes it from the start of b.
template <class T>
void callUnitStride(const Operation& operation, Accuracy accuracy, int n, T* a, T* b, T* r, T* s = nullptr) {
  const AnyKernel entry = operation.entry(accuracy);
  if (operation.arguments() == 2)
    callUnitStride(entry, n, {a, b, r});
  else if (operation.argumentSize() == 2 * sizeof(T))
    callUnitStride(entry, n, {a, r, s}, std::array{std::complex<T>(b[0], b[1])});
  else
    callUnitStride(entry, n, {a, r, s}, std::array{b[0]});
}

inline void callStrided(AnyKernel entry, int n, const std::array<Array, 3>& arrays, const Scalars& scalars = {}) {
  using Signature = void(int, void*, int, void*, int, void*, int, double, double, double, double);
  const auto& [a, b, c] = arrays;
  const auto& [w, x, y, z] = scalars.registers;
  reinterpret_cast<Signature*>(entry)(n, a.base, a.increment, b.base, b.increment, c.base, c.increment, w, x, y, z);
}

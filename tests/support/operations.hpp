#pragma once

#include <dlfcn.h>

#include <algorithm>
#include <array>
#include <complex>
#include <string>
#include <string_view>

#include "vm/frame/dispatch.hpp"
#include "vm/frame/mode.hpp"

/// Every element-wise operation of vector mathematics, found by name and called in one way whatever its class.

/// In the order of the dispatch tables.
enum Accuracy { LA, HA, EP };
inline constexpr const char* accuracyNames[] = {"LA", "HA", "EP"};

enum class Class { Unary, ToReal, ToComplex, Binary, TwoResults, Scalar, LinearFrac };

/// An array of the operation's element type, or of the real or complex one that its class says.
struct Array {
  void* base = nullptr;
  int increment = 1;
};

struct Operation {
  std::string_view name;  // as in "sExp"; the letter is the element type
  Class argumentClass;
  std::string_view kernels[3];

  char type() const { return name[0]; }
  int arguments() const { return argumentClass == Class::Binary || argumentClass == Class::LinearFrac ? 2 : 1; }
  int results() const { return argumentClass == Class::TwoResults ? 2 : 1; }

  /// The dispatch table.
  const AnyKernel* table(bool strided = false) const {
    return static_cast<const AnyKernel*>(find("ozt_tup_kernel_", strided, "_ttab"));
  }
  bool isBuilt() const { return std::ranges::count(table(), table() + 3, nullptr) == 0; }

  /// The function behind which callers find the kernel.
  AnyKernel entry(Accuracy accuracy, bool strided = false) const {
    const bool single = type() == 's' || type() == 'c';
    const char* suffix = accuracy == LA ? (single ? "_21" : "_50") : accuracy == EP ? (single ? "_11" : "_26") : "";
    return reinterpret_cast<AnyKernel>(find("_tup", strided, suffix));
  }

 private:
  void* find(const char* prefix, bool strided, const char* suffix) const {
    return dlsym(RTLD_DEFAULT, (prefix + std::string(name) + (strided ? "I" : "") + suffix).c_str());
  }
};

inline constexpr Operation operations[] = {
#define OPERATION(t, Func, C, la, ha, ep, ...) {#t #Func, Class::C, {#la, #ha, #ep}},
#define PACKING(...)
#include "vm/operations.def"
#undef OPERATION
#undef PACKING
};

/// Null when there is none of this name.
inline const Operation* findOperation(std::string_view name) {
  const auto found = std::ranges::find(operations, name, &Operation::name);
  return found == std::end(operations) ? nullptr : found;
}

// Integers, pointers and floating-point scalars travel in registers of their own kinds, and an operation leaves those
// alone that it has no parameter for. So one signature for each form serves every class.

/// Calls the unit-stride form on the argument and result arrays, in this order.
template <class T = double>
void callUnitStride(AnyKernel entry, int n, std::array<void*, 3> arrays, std::array<T, 4> scalars = {}) {
  using Signature = void(int, void*, void*, void*, T, T, T, T);
  reinterpret_cast<Signature*>(entry)(n, arrays[0], arrays[1], arrays[2], scalars[0], scalars[1], scalars[2],
                                      scalars[3]);
}

template <class T = double>
void callStrided(AnyKernel entry, int n, const std::array<Array, 3>& arrays, std::array<T, 4> scalars = {}) {
  using Signature = void(int, void*, int, void*, int, void*, int, T, T, T, T);
  reinterpret_cast<Signature*>(entry)(n, arrays[0].base, arrays[0].increment, arrays[1].base, arrays[1].increment,
                                      arrays[2].base, arrays[2].increment, scalars[0], scalars[1], scalars[2],
                                      scalars[3]);
}

#pragma once

#include <cstdint>

#include "df/task.hpp"
#include "platform/export.hpp"

namespace df {

/// Tridiagonal systems of n equations, diagonally dominant, through the core library's solver: sub-diagonal dl (n - 1),
/// diagonal d (n), super-diagonal du (n - 1). The factors take the matrix's place. b holds nrhs right-hand sides, one
/// every ldb elements, and receives the solutions. Any number of threads may solve with the same factors.
template <class T>
struct Tridiagonal {
  static DfStatus factor(std::int64_t n, T* dl, T* d, T* du);
  static DfStatus solve(std::int64_t n, std::int64_t nrhs, const T* dl, const T* d, const T* du, T* b,
                        std::int64_t ldb);
  static DfStatus factorAndSolve(std::int64_t n, std::int64_t nrhs, T* dl, T* d, T* du, T* b, std::int64_t ldb);
};

}  // namespace df

/// The same for callers with 32-bit sizes. Without a solver in the core library they leave `status` as it is.
#define DF_TRIDIAGONAL(t, T)                                                                                          \
  OZT_EXPORT void t##dttrfb_4dfl(const std::int32_t* n, T* dl, T* d, T* du, std::int32_t* status);                    \
  OZT_EXPORT void t##dtsvb_4dfl(const std::int32_t* n, const std::int32_t* nrhs, T* dl, T* d, T* du, T* b,            \
                                const std::int32_t* ldb, std::int32_t* status);                                       \
  OZT_EXPORT void t##dttrsb_4dfl(const char* transpose, const std::int32_t* n, const std::int32_t* nrhs, const T* dl, \
                                 const T* d, const T* du, T* b, const std::int32_t* ldb, std::int32_t* status);
DF_TRIDIAGONAL(s, float)
DF_TRIDIAGONAL(d, double)
#undef DF_TRIDIAGONAL

#pragma once

#include <cstdint>

#include "df/task.hpp"
#include "platform/core_routine.hpp"
#include "platform/export.hpp"

namespace df {

/// The core library's solver for tridiagonal systems that need no pivoting. Its last argument is its status, but for
/// the length of the transposition text at the end of `solve`.
template <class T>
struct TridiagonalRoutines;
#define DF_ROUTINES(t, T)                                                                                      \
  template <>                                                                                                  \
  struct TridiagonalRoutines<T> {                                                                              \
    using Size = const std::int64_t*;                                                                          \
    static inline constinit CoreRoutine<Size, T*, T*, T*, std::int64_t*> factor{"ozt_lapack_ps_" #t "dttrfb"}; \
    static inline constinit CoreRoutine<Size, Size, T*, T*, T*, T*, Size, std::int64_t*> factorAndSolve{       \
        "ozt_lapack_ps_" #t "dtsvb"};                                                                          \
    static inline constinit CoreRoutine<const char*, Size, Size, const T*, const T*, const T*, T*, Size,       \
                                        std::int64_t*, std::int64_t>                                           \
        solve{"ozt_lapack_" #t "dttrsb"};                                                                      \
  };
DF_ROUTINES(s, float)
DF_ROUTINES(d, double)
#undef DF_ROUTINES

/// Tridiagonal systems of n equations, diagonally dominant: sub-diagonal dl (n - 1), diagonal d (n), super-diagonal du
/// (n - 1). The factors take the matrix's place. b holds nrhs right-hand sides, one every ldb elements, and receives
/// the solutions. Any number of threads may solve with the same factors.
template <class T>
struct Tridiagonal {
  using Routines = TridiagonalRoutines<T>;

  static DfStatus factor(std::int64_t n, T* dl, T* d, T* du) {
    std::int64_t status = 0;
    const bool called = Routines::factor(&n, dl, d, du, &status);
    return outcome(called, status);
  }
  static DfStatus solve(std::int64_t n, std::int64_t nrhs, const T* dl, const T* d, const T* du, T* b,
                        std::int64_t ldb) {
    std::int64_t status = 0;
    const bool called = Routines::solve("N", &n, &nrhs, dl, d, du, b, &ldb, &status, 1);
    return outcome(called, status);
  }
  static DfStatus factorAndSolve(std::int64_t n, std::int64_t nrhs, T* dl, T* d, T* du, T* b, std::int64_t ldb) {
    std::int64_t status = 0;
    const bool called = Routines::factorAndSolve(&n, &nrhs, dl, d, du, b, &ldb, &status);
    return outcome(called, status);
  }

 private:
  static DfStatus outcome(bool called, std::int64_t status) {
    return called && status == 0 ? DfStatusOk : DfStatusSolverFailed;
  }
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

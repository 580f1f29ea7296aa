// The core library's tridiagonal solver for callers with 32-bit sizes.
#include "df/construct/tridiagonal.hpp"

using std::int32_t, std::int64_t;

// Each function copies the caller's 32-bit sizes into 64-bit locals, because the core routines
// take pointers to 64-bit integers; the caller's pointers can't be passed on. The sizes are read
// before the call, so none of their pointers may be null. The routine's status lands in `answer`
// and is narrowed into `*status` only when the call reports true. The arrays go through as they
// are: factors overwrite the matrix and solutions overwrite b. The final 1 in the last function is
// the length of the transposition text.
#define DF_TRIDIAGONAL(t, T)                                                                                         \
  OZT_EXPORT void t##dttrfb_4dfl(const int32_t* n, T* dl, T* d, T* du, int32_t* status) {                            \
    const int64_t size = *n;                                                                                         \
    int64_t answer = 0;                                                                                              \
    if (df::TridiagonalRoutines<T>::factor(&size, dl, d, du, &answer)) *status = static_cast<int32_t>(answer);       \
  }                                                                                                                  \
  OZT_EXPORT void t##dtsvb_4dfl(const int32_t* n, const int32_t* nrhs, T* dl, T* d, T* du, T* b, const int32_t* ldb, \
                                int32_t* status) {                                                                   \
    const int64_t size = *n, columns = *nrhs, leading = *ldb;                                                        \
    int64_t answer = 0;                                                                                              \
    if (df::TridiagonalRoutines<T>::factorAndSolve(&size, &columns, dl, d, du, b, &leading, &answer))                \
      *status = static_cast<int32_t>(answer);                                                                        \
  }                                                                                                                  \
  OZT_EXPORT void t##dttrsb_4dfl(const char* transpose, const int32_t* n, const int32_t* nrhs, const T* dl,          \
                                 const T* d, const T* du, T* b, const int32_t* ldb, int32_t* status) {               \
    const int64_t size = *n, columns = *nrhs, leading = *ldb;                                                        \
    int64_t answer = 0;                                                                                              \
    if (df::TridiagonalRoutines<T>::solve(transpose, &size, &columns, dl, d, du, b, &leading, &answer, 1))           \
      *status = static_cast<int32_t>(answer);                                                                        \
  }
// The letter is pasted into the names, so s gives sdttrfb_4dfl, while the type picks the routines;
// both must pair up as in the header's declarations. The header undefines its macro of this name,
// which leaves it free here.
DF_TRIDIAGONAL(s, float)
DF_TRIDIAGONAL(d, double)

// The core library's products with a triangle, for callers with 32-bit sizes.
#include "platform/core_routine.hpp"
#include "platform/export.hpp"

using Option = const char*;
using Size = const std::int64_t*;
using Length = std::int64_t;  // of an option

// The core routines read every size through a pointer to 64 bits, so a caller's int can't be
// passed on by address: the core would read eight bytes where four belong to it. Each wrapper
// therefore widens the sizes into locals, which live until the call returns; a negative size stays
// negative. All size pointers are read before the call, so none may be null, even where m or n is
// 0. The four trailing ones are the lengths of the four options, one character each. The packed
// form has no leading size for its triangle, only one for b.
#define TRIANGULAR_PRODUCTS(t, T)                                                                                      \
  static constinit CoreRoutine<Option, Option, Option, Option, Size, Size, const T*, const T*, Size, T*, Size, Length, \
                               Length, Length, Length>                                                                 \
      t##trmm{"ozt_blas_" #t "trmm"};                                                                                  \
  static constinit CoreRoutine<Option, Option, Option, Option, Size, Size, const T*, const T*, T*, Size, Length,       \
                               Length, Length, Length>                                                                 \
      t##ptrmm{"ozt_blas_" #t "ptrmm"};                                                                                \
  OZT_EXPORT void ozt_blas4tup_##t##trmm(Option side, Option uplo, Option transa, Option diag, const int* m,           \
                                         const int* n, const T* alpha, const T* a, const int* lda, T* b,               \
                                         const int* ldb) {                                                             \
    const std::int64_t rows = *m, columns = *n, leadingA = *lda, leadingB = *ldb;                                      \
    t##trmm(side, uplo, transa, diag, &rows, &columns, alpha, a, &leadingA, b, &leadingB, 1, 1, 1, 1);                 \
  }                                                                                                                    \
  OZT_EXPORT void ozt_blas4tup_##t##ptrmm(Option side, Option uplo, Option transa, Option diag, const int* m,          \
                                          const int* n, const T* alpha, const T* ap, T* b, const int* ldb) {           \
    const std::int64_t rows = *m, columns = *n, leading = *ldb;                                                        \
    t##ptrmm(side, uplo, transa, diag, &rows, &columns, alpha, ap, b, &leading, 1, 1, 1, 1);                           \
  }
// The letter is pasted into names and quoted in strings: s gives strmm, which calls
// ozt_blas_strmm, and the exported ozt_blas4tup_strmm.
TRIANGULAR_PRODUCTS(s, float)
TRIANGULAR_PRODUCTS(d, double)

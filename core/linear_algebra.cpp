// BLAS and LAPACK: thin forwards to OpenBLAS, and the few routines that it lacks.
#include "platform/linear_algebra.hpp"

#include <omp.h>

#include <algorithm>
#include <cmath>
#include <limits>

#include "platform/core.hpp"
#include "platform/export.hpp"

using std::int64_t;

// Every argument goes by address, and behind them all the length of each text: no need to spell out the types again.
#define FORTRAN(t)                                                                                              \
  void t##gemm_(...), t##gemv_(...), t##syrk_(...), t##syr_(...), t##trmm_(...), t##symm_(...), t##tpttr_(...), \
      t##potrf_(...), t##potri_(...), t##trtri_(...), t##syev_(...), t##spevd_(...);
extern "C" {
// Each expansion declares one precision: s gives sgemm_, d gives dgemm_. Behind an ellipsis the
// compiler neither checks nor converts arguments, so each call has to pass exactly the pointers
// that Fortran expects, in its order, and then one length per option letter.
FORTRAN(s)
FORTRAN(d)
}

namespace {
// Each option is a single letter. The type matters: the lengths go by value and are 64 bits wide,
// while a plain 1 would pass through the ellipsis as a 32-bit int.
constexpr int64_t length = 1;

// From so many steps on (for a matrix of order n: n^2 or n^3) threads bring more than they cost. Measured with 2 and 4
// of them in doubles: the more often threads meet in a routine, the later it is.
constexpr double vectorSteps = 0x1p17;      // n = 362
constexpr double productSteps = 0x1p20;     // 102
constexpr double inverseSteps = 0x1p24;     // 256
constexpr double factorSteps = 0x1p26;      // 406
constexpr double eigenvalueSteps = 0x1p27;  // 512

/// OpenBLAS wakes all threads for matrices of nearly any size. It follows the calling thread's setting, which is put
/// back afterwards.
class Threads {
 public:
  // The setting is remembered before the body can change it. The steps are multiplied as doubles,
  // since the product of three large orders could overflow an int64_t.
  Threads(double least, double m, double n, double k = 1) : before(omp_get_max_threads()) {
    // A product of 100 by 100 by 100 makes 1000000 steps, less than 2^20 = 1048576, and runs on
    // one thread. With 102 there are 1061208, and the caller's setting stands. An empty matrix
    // makes 0 steps and gets one thread too.
    if (m * n * k < least) omp_set_num_threads(1);
  }
  // Runs at the end of the scope, so a routine has to hold a named object: a temporary would put
  // the setting back before BLAS is even called.
  ~Threads() { omp_set_num_threads(before); }
  Threads(const Threads&) = delete;

 private:
  const int before;
};

/// Of the matrix that multiplies m by n numbers from one side.
int64_t orderOf(const char* side, const int64_t* m, const int64_t* n) { return *side == 'L' || *side == 'l' ? *m : *n; }

// Spreads a packed triangle over a square matrix. Only the triangle that uplo names is written;
// the other half of full stays as it was allocated. So full may only go on to a routine that is
// given the same uplo and leaves that half alone.
template <class T>
void unpack(const char* uplo, const int64_t* order, const T* packed, T* full, const int64_t* leading, int64_t* info) {
  if constexpr (std::is_same_v<T, float>)
    stpttr_(uplo, order, packed, full, leading, info, length);
  else
    dtpttr_(uplo, order, packed, full, leading, info, length);
}

// BLAS multiplies only vectors by a packed triangle; unpacked, the triangle multiplies all columns at once.
template <class T>
void packedProduct(const char* side, const char* uplo, const char* transa, const char* diag, const int64_t* m,
                   const int64_t* n, const T* alpha, const T* ap, T* b, const int64_t* ldb) {
  // The triangle is of order m on the left and n on the right. LAPACK demands a leading dimension
  // of at least 1 even for an empty matrix; that also keeps the block from having size 0.
  const int64_t order = orderOf(side, m, n), leading = std::max<int64_t>(order, 1);
  // With side 'L', m = 3 and n = 5, the 6 packed numbers get a square of 9. The block belongs to
  // this call and is given back at its end.
  T* full = static_cast<T*>(ozt_serv_allocate(leading * leading * sizeof(T), blockAlignment));
  // Only the first m numbers of each column are overwritten: what lies between m and ldb is the
  // caller's.
  if (full == nullptr) {
    // The routine has no status: what couldn't be computed must not look like a result.
    for (int64_t j = 0; j < *n; ++j) std::fill_n(b + j * *ldb, *m, std::numeric_limits<T>::quiet_NaN());
    return;
  }
  int64_t info;
  unpack(uplo, &order, ap, full, &leading, &info);
  LinearAlgebra<T>::trmm(*side, *uplo, *transa, *diag, *m, *n, *alpha, full, leading, b, *ldb);
  ozt_serv_deallocate(full);
}

// A = LU. Afterwards dl holds the multipliers of L, d the reciprocal pivots, and du, as it was, the rest of U.
template <class T>
int64_t factorTridiagonal(int64_t n, T* dl, T* d, const T* du) {
  // Rows are never swapped, so the matrix has to be one that does without pivoting, such as a
  // diagonally dominant one. With d = {2, 3}, dl = {4} and du = {1} the pivots are 2 and 3 - 2 * 1
  // = 1; d becomes {0.5, 1} and dl {2}.
  for (int64_t i = 0; i < n; ++i) {
    if (i > 0) {
      // The pivot before is already inverted, so this product is the division by it. It has to
      // come first: the next line needs the multiplier, not the old element.
      dl[i - 1] *= d[i - 1];
      d[i] -= dl[i - 1] * du[i - 1];
    }
    // A NaN compares unequal to 0 and needs its own test. The row is counted from 1, as in
    // LAPACK's info, because 0 stands for success: a zero in d[0] gives 1. The rows before it
    // already hold factors by then, so the arrays are no longer the matrix that came in.
    if (d[i] == 0 || std::isnan(d[i])) return i + 1;
    // Inverted once here, so that the solver multiplies for each right-hand side instead of
    // dividing.
    d[i] = 1 / d[i];
  }
  return 0;
}

// Each step waits for the one before, so several columns side by side cost little more than one.
template <int columns, class T>
void solveTridiagonal(int64_t n, const T* dl, const T* d, const T* du, T* b, int64_t ldb) {
  // Holds the newest unknown of each column, so that a step needn't read back what the one before
  // has just stored. The number of columns is a constant, which gives the inner loops a fixed
  // length that suits vectors.
  T x[columns];
  for (int c = 0; c < columns; ++c) x[c] = b[c * ldb];
  // Forward through L, whose diagonal is 1 and takes no division. With dl = {2}, d = {0.5, 1}, du
  // = {1} and b = {4, 11}, the second number becomes 11 - 2 * 4 = 3.
  for (int64_t i = 1; i < n; ++i)
    for (int c = 0; c < columns; ++c) x[c] = b[c * ldb + i] -= dl[i - 1] * x[c];
  for (int c = 0; c < columns; ++c) x[c] = b[c * ldb + n - 1] *= d[n - 1];
  // Backward through U, from the last unknown, which needs only its pivot. In the same example
  // that is 3 * 1 = 3, and the first is (4 - 1 * 3) * 0.5 = 0.5.
  for (int64_t i = n - 2; i >= 0; --i)
    for (int c = 0; c < columns; ++c) x[c] = b[c * ldb + i] = (b[c * ldb + i] - du[i] * x[c]) * d[i];
}

// Shares out the right-hand sides. Calls that name a number of columns reach the overload above,
// those without template arguments come here.
template <class T>
void solveTridiagonal(int64_t n, int64_t nrhs, const T* dl, const T* d, const T* du, T* b, int64_t ldb) {
  constexpr int together = 8;
  // The solver reads the first and the last row without asking, so an empty system has to end
  // here.
  if (n < 1) return;
  int64_t column = 0;
  // Of 19 right-hand sides, columns 0 to 7 and 8 to 15 go together, then 16 to 18 one by one. With
  // none, neither loop runs.
  for (; column + together <= nrhs; column += together) solveTridiagonal<together>(n, dl, d, du, b + column * ldb, ldb);
  for (; column < nrhs; ++column) solveTridiagonal<1>(n, dl, d, du, b + column * ldb, ldb);
}
}  // namespace

// Defines the exported routines of one precision: t is the letter in their names, T the type of
// the numbers, and the two have to fit, as the ellipsis would hide a mismatch. An alias is a
// second name for the same code; its target has to be defined in the same source file. The
// tridiagonal solver dttrsb needs dl, d and du as dttrfb left them with info 0. It takes only the
// untransposed system: another letter gives -1 and leaves b alone. dtsvb does both steps, and
// leaves b alone if the factoring fails.
#define ROUTINES(t, T)                                                                                                 \
  OZT_EXPORT void ozt_blas_##t##gemm(const char* transa, const char* transb, const int64_t* m, const int64_t* n,       \
                                     const int64_t* k, const T* alpha, const T* a, const int64_t* lda, const T* b,     \
                                     const int64_t* ldb, const T* beta, T* c, const int64_t* ldc) {                    \
    const Threads threads(productSteps, *m, *n, *k);                                                                   \
    t##gemm_(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc, length, length);                            \
  }                                                                                                                    \
  OZT_EXPORT void ozt_blas_##t##gemv(const char* trans, const int64_t* m, const int64_t* n, const T* alpha,            \
                                     const T* a, const int64_t* lda, const T* x, const int64_t* incx, const T* beta,   \
                                     T* y, const int64_t* incy) {                                                      \
    const Threads threads(vectorSteps, *m, *n);                                                                        \
    t##gemv_(trans, m, n, alpha, a, lda, x, incx, beta, y, incy, length);                                              \
  }                                                                                                                    \
  OZT_EXPORT void ozt_blas_##t##syrk(const char* uplo, const char* trans, const int64_t* n, const int64_t* k,          \
                                     const T* alpha, const T* a, const int64_t* lda, const T* beta, T* c,              \
                                     const int64_t* ldc) {                                                             \
    const Threads threads(productSteps, *n, *n, *k);                                                                   \
    t##syrk_(uplo, trans, n, k, alpha, a, lda, beta, c, ldc, length, length);                                          \
  }                                                                                                                    \
  OZT_EXPORT void ozt_blas_##t##syr(const char* uplo, const int64_t* n, const T* alpha, const T* x,                    \
                                    const int64_t* incx, T* a, const int64_t* lda) {                                   \
    const Threads threads(vectorSteps, *n, *n);                                                                        \
    t##syr_(uplo, n, alpha, x, incx, a, lda, length);                                                                  \
  }                                                                                                                    \
  OZT_EXPORT void ozt_blas_##t##trmm(const char* side, const char* uplo, const char* transa, const char* diag,         \
                                     const int64_t* m, const int64_t* n, const T* alpha, const T* a,                   \
                                     const int64_t* lda, T* b, const int64_t* ldb) {                                   \
    const Threads threads(productSteps, *m, *n, orderOf(side, m, n));                                                  \
    t##trmm_(side, uplo, transa, diag, m, n, alpha, a, lda, b, ldb, length, length, length, length);                   \
  }                                                                                                                    \
  OZT_EXPORT void ozt_blas_##t##ptrmm(const char* side, const char* uplo, const char* transa, const char* diag,        \
                                      const int64_t* m, const int64_t* n, const T* alpha, const T* ap, T* b,           \
                                      const int64_t* ldb) {                                                            \
    packedProduct(side, uplo, transa, diag, m, n, alpha, ap, b, ldb);                                                  \
  }                                                                                                                    \
  OZT_EXPORT void ozt_blas_x##t##symm(const char* side, const char* uplo, const int64_t* m, const int64_t* n,          \
                                      const T* alpha, const T* a, const int64_t* lda, const T* b, const int64_t* ldb,  \
                                      const T* beta, T* c, const int64_t* ldc) {                                       \
    const Threads threads(productSteps, *m, *n, orderOf(side, m, n));                                                  \
    t##symm_(side, uplo, m, n, alpha, a, lda, b, ldb, beta, c, ldc, length, length);                                   \
  }                                                                                                                    \
  OZT_EXPORT __attribute__((alias("ozt_blas_" #t "gemm"))) decltype(ozt_blas_##t##gemm) ozt_blas_x##t##gemm;           \
  OZT_EXPORT __attribute__((alias("ozt_blas_" #t "syrk"))) decltype(ozt_blas_##t##syrk) ozt_blas_x##t##syrk;           \
  OZT_EXPORT __attribute__((alias("ozt_blas_" #t "syr"))) decltype(ozt_blas_##t##syr) ozt_blas_x##t##syr;              \
  OZT_EXPORT __attribute__((alias("ozt_blas_" #t "trmm"))) decltype(ozt_blas_##t##trmm) ozt_blas_x##t##trmm_4tup;      \
                                                                                                                       \
  OZT_EXPORT void ozt_lapack_##t##potrf(const char* uplo, const int64_t* n, T* a, const int64_t* lda, int64_t* info) { \
    const Threads threads(factorSteps, *n, *n, *n);                                                                    \
    t##potrf_(uplo, n, a, lda, info, length);                                                                          \
  }                                                                                                                    \
  OZT_EXPORT void ozt_lapack_##t##potri(const char* uplo, const int64_t* n, T* a, const int64_t* lda, int64_t* info) { \
    const Threads threads(inverseSteps, *n, *n, *n);                                                                   \
    t##potri_(uplo, n, a, lda, info, length);                                                                          \
  }                                                                                                                    \
  OZT_EXPORT void ozt_lapack_##t##trtri(const char* uplo, const char* diag, const int64_t* n, T* a,                    \
                                        const int64_t* lda, int64_t* info) {                                           \
    const Threads threads(inverseSteps, *n, *n, *n);                                                                   \
    t##trtri_(uplo, diag, n, a, lda, info, length, length);                                                            \
  }                                                                                                                    \
  OZT_EXPORT void ozt_lapack_##t##syev(const char* jobz, const char* uplo, const int64_t* n, T* a, const int64_t* lda, \
                                       T* w, T* work, const int64_t* lwork, int64_t* info) {                           \
    const Threads threads(eigenvalueSteps, *n, *n, *n);                                                                \
    t##syev_(jobz, uplo, n, a, lda, w, work, lwork, info, length, length);                                             \
  }                                                                                                                    \
  OZT_EXPORT void ozt_lapack_##t##spevd(const char* jobz, const char* uplo, const int64_t* n, T* ap, T* w, T* z,       \
                                        const int64_t* ldz, T* work, const int64_t* lwork, int64_t* iwork,             \
                                        const int64_t* liwork, int64_t* info) {                                        \
    const Threads threads(eigenvalueSteps, *n, *n, *n);                                                                \
    t##spevd_(jobz, uplo, n, ap, w, z, ldz, work, lwork, iwork, liwork, info, length, length);                         \
  }                                                                                                                    \
                                                                                                                       \
  OZT_EXPORT void ozt_lapack_ps_##t##dttrfb(const int64_t* n, T* dl, T* d, T* du, int64_t* info) {                     \
    *info = factorTridiagonal(*n, dl, d, du);                                                                          \
  }                                                                                                                    \
  OZT_EXPORT void ozt_lapack_##t##dttrsb(const char* trans, const int64_t* n, const int64_t* nrhs, const T* dl,        \
                                         const T* d, const T* du, T* b, const int64_t* ldb, int64_t* info) {           \
    *info = *trans == 'N' || *trans == 'n' ? 0 : -1;                                                                   \
    if (*info == 0) solveTridiagonal(*n, *nrhs, dl, d, du, b, *ldb);                                                   \
  }                                                                                                                    \
  OZT_EXPORT void ozt_lapack_ps_##t##dtsvb(const int64_t* n, const int64_t* nrhs, T* dl, T* d, T* du, T* b,            \
                                           const int64_t* ldb, int64_t* info) {                                        \
    *info = factorTridiagonal(*n, dl, d, du);                                                                          \
    if (*info == 0) solveTridiagonal(*n, *nrhs, dl, d, du, b, *ldb);                                                   \
  }

ROUTINES(s, float)
ROUTINES(d, double)

/*
 * Declares the core library's BLAS and LAPACK routines for float and double and lets templates
 * call them with scalars by value. One macro declares the routines of a type, and a second one, of
 * the same name, wraps them as members of LinearAlgebra<T>. Each wrapper turns its arguments into
 * addresses just for the length of the call. The template findRoot uses these wrappers for a
 * Cholesky factorization and checks the result's diagonal itself.
 */
#pragma once

#include <cstdint>
#include <type_traits>

/// BLAS and LAPACK as the core library offers them: matrices stored by columns, 64-bit integers, options as single
/// characters, everything by address. LinearAlgebra<T> below is how templates call them.
#define OZT_LINEAR_ALGEBRA(t, T)                                                                                       \
  void ozt_blas_##t##gemm(const char* transa, const char* transb, const std::int64_t* m, const std::int64_t* n,        \
                          const std::int64_t* k, const T* alpha, const T* a, const std::int64_t* lda, const T* b,      \
                          const std::int64_t* ldb, const T* beta, T* c, const std::int64_t* ldc);                      \
  void ozt_blas_##t##gemv(const char* trans, const std::int64_t* m, const std::int64_t* n, const T* alpha, const T* a, \
                          const std::int64_t* lda, const T* x, const std::int64_t* incx, const T* beta, T* y,          \
                          const std::int64_t* incy);                                                                   \
  void ozt_blas_##t##syrk(const char* uplo, const char* trans, const std::int64_t* n, const std::int64_t* k,           \
                          const T* alpha, const T* a, const std::int64_t* lda, const T* beta, T* c,                    \
                          const std::int64_t* ldc);                                                                    \
  void ozt_blas_##t##syr(const char* uplo, const std::int64_t* n, const T* alpha, const T* x,                          \
                         const std::int64_t* incx, T* a, const std::int64_t* lda);                                     \
  void ozt_blas_##t##trmm(const char* side, const char* uplo, const char* transa, const char* diag,                    \
                          const std::int64_t* m, const std::int64_t* n, const T* alpha, const T* a,                    \
                          const std::int64_t* lda, T* b, const std::int64_t* ldb);                                     \
  /* The same product with a packed triangle. */                                                                       \
  void ozt_blas_##t##ptrmm(const char* side, const char* uplo, const char* transa, const char* diag,                   \
                           const std::int64_t* m, const std::int64_t* n, const T* alpha, const T* ap, T* b,            \
                           const std::int64_t* ldb);                                                                   \
  void ozt_blas_x##t##symm(const char* side, const char* uplo, const std::int64_t* m, const std::int64_t* n,           \
                           const T* alpha, const T* a, const std::int64_t* lda, const T* b, const std::int64_t* ldb,   \
                           const T* beta, T* c, const std::int64_t* ldc);                                              \
  /* The x forms are for calls from inside a thread callback. */                                                       \
  decltype(ozt_blas_##t##gemm) ozt_blas_x##t##gemm;                                                                    \
  decltype(ozt_blas_##t##syrk) ozt_blas_x##t##syrk;                                                                    \
  decltype(ozt_blas_##t##syr) ozt_blas_x##t##syr;                                                                      \
  decltype(ozt_blas_##t##trmm) ozt_blas_x##t##trmm_4tup;                                                               \
                                                                                                                       \
  void ozt_lapack_##t##potrf(const char* uplo, const std::int64_t* n, T* a, const std::int64_t* lda,                   \
                             std::int64_t* info);                                                                      \
  void ozt_lapack_##t##potri(const char* uplo, const std::int64_t* n, T* a, const std::int64_t* lda,                   \
                             std::int64_t* info);                                                                      \
  void ozt_lapack_##t##trtri(const char* uplo, const char* diag, const std::int64_t* n, T* a, const std::int64_t* lda, \
                             std::int64_t* info);                                                                      \
  void ozt_lapack_##t##syev(const char* jobz, const char* uplo, const std::int64_t* n, T* a, const std::int64_t* lda,  \
                            T* w, T* work, const std::int64_t* lwork, std::int64_t* info);                             \
  void ozt_lapack_##t##spevd(const char* jobz, const char* uplo, const std::int64_t* n, T* ap, T* w, T* z,             \
                             const std::int64_t* ldz, T* work, const std::int64_t* lwork, std::int64_t* iwork,         \
                             const std::int64_t* liwork, std::int64_t* info);                                          \
                                                                                                                       \
  /* Tridiagonal systems without pivoting, for diagonally dominant matrices: factor into dl, d and du; solve with      \
     these factors ("N" only); both at once. info is k when pivot k is zero or not a number. */                        \
  void ozt_lapack_ps_##t##dttrfb(const std::int64_t* n, T* dl, T* d, T* du, std::int64_t* info);                       \
  void ozt_lapack_##t##dttrsb(const char* trans, const std::int64_t* n, const std::int64_t* nrhs, const T* dl,         \
                              const T* d, const T* du, T* b, const std::int64_t* ldb, std::int64_t* info);             \
  void ozt_lapack_ps_##t##dtsvb(const std::int64_t* n, const std::int64_t* nrhs, T* dl, T* d, T* du, T* b,             \
                                const std::int64_t* ldb, std::int64_t* info);

extern "C" {
// The letter is pasted into the names, so this line declares ozt_blas_sgemm and its like for
// float. It must stand inside extern "C", or the names would be mangled and not match the core
// library's. The macro is undefined afterwards because its name is used again below.
OZT_LINEAR_ALGEBRA(s, float)
OZT_LINEAR_ALGEBRA(d, double)
}
#undef OZT_LINEAR_ALGEBRA

namespace linear_algebra {
/// An argument on its way to a routine: an array as it is, a scalar through the address of a copy.
template <class P>
class Argument {
 public:
  // Keeps the caller's own address, so outputs and matrices are written in place.
  constexpr Argument(P* array) : address(array) {}
  // Exists only where the routine's parameter points to const. An output such as info can't be
  // passed by value by mistake: it has to be given as &info. The scalar is converted to the
  // routine's type here, so a plain 1 may stand for a double or a 64-bit integer.
  constexpr Argument(std::remove_const_t<P> scalar) requires std::is_const_v<P> : copy(scalar), address(&copy) {}
  // A copied object would still point to the scalar inside the first one, which may be gone by
  // then.
  Argument(const Argument&) = delete;
  // Lets the object stand directly in the routine's argument list, where a pointer is expected.
  constexpr operator P*() const { return address; }

 private:
  // Holds the scalar, and is left zero and unused when an array is passed.
  std::remove_const_t<P> copy{};
  P* address;
};

// P is deduced from the routine's own signature, const included, and that decides which arguments
// may be scalars. For gemv the first P is const char, so 'n' is copied and the address of the copy
// passed on. The number of arguments must match the routine's, or the call doesn't compile.
template <class... P>
constexpr auto byValue(void (*routine)(P*...)) {
  // The temporaries live until the routine returns, so a routine must not keep their addresses.
  // Each argument has a copy of its own, even where the same size is passed several times. A
  // literal 0 arrives here as an int variable, so it is taken as a scalar and not as a null
  // pointer.
  return [routine](auto... arguments) { routine(Argument<P>(arguments)...); };
}
}  // namespace linear_algebra

/// The routines of one element type, scalars by value:
///   LinearAlgebra<T>::syrk('u', 'n', p, n, 1, x, p, 0, covariance, p);
/// Inside a thread callback only its member InCallback may multiply.
template <class T>
struct LinearAlgebra;
// The members are constants that hold only a routine's address. Outside a callback the plain
// multiplications are used, except symm, which has just its x form and is the same in both places.
// The factorizations and solvers have no counterpart in InCallback.
#define OZT_LINEAR_ALGEBRA(t, T)                                                       \
  template <>                                                                          \
  struct LinearAlgebra<T> {                                                            \
    static constexpr auto gemm = linear_algebra::byValue(ozt_blas_##t##gemm);          \
    static constexpr auto gemv = linear_algebra::byValue(ozt_blas_##t##gemv);          \
    static constexpr auto syrk = linear_algebra::byValue(ozt_blas_##t##syrk);          \
    static constexpr auto syr = linear_algebra::byValue(ozt_blas_##t##syr);            \
    static constexpr auto trmm = linear_algebra::byValue(ozt_blas_##t##trmm);          \
    static constexpr auto ptrmm = linear_algebra::byValue(ozt_blas_##t##ptrmm);        \
    static constexpr auto symm = linear_algebra::byValue(ozt_blas_x##t##symm);         \
    struct InCallback {                                                                \
      static constexpr auto gemm = linear_algebra::byValue(ozt_blas_x##t##gemm);       \
      static constexpr auto syrk = linear_algebra::byValue(ozt_blas_x##t##syrk);       \
      static constexpr auto syr = linear_algebra::byValue(ozt_blas_x##t##syr);         \
      static constexpr auto trmm = linear_algebra::byValue(ozt_blas_x##t##trmm_4tup);  \
      static constexpr auto symm = linear_algebra::byValue(ozt_blas_x##t##symm);       \
    };                                                                                 \
    static constexpr auto potrf = linear_algebra::byValue(ozt_lapack_##t##potrf);      \
    static constexpr auto potri = linear_algebra::byValue(ozt_lapack_##t##potri);      \
    static constexpr auto trtri = linear_algebra::byValue(ozt_lapack_##t##trtri);      \
    static constexpr auto syev = linear_algebra::byValue(ozt_lapack_##t##syev);        \
    static constexpr auto spevd = linear_algebra::byValue(ozt_lapack_##t##spevd);      \
    static constexpr auto dttrfb = linear_algebra::byValue(ozt_lapack_ps_##t##dttrfb); \
    static constexpr auto dttrsb = linear_algebra::byValue(ozt_lapack_##t##dttrsb);    \
    static constexpr auto dtsvb = linear_algebra::byValue(ozt_lapack_ps_##t##dtsvb);   \
  };
// Only float and double get a definition; with another element type LinearAlgebra<T> stays
// incomplete and its use doesn't compile.
OZT_LINEAR_ALGEBRA(s, float)
OZT_LINEAR_ALGEBRA(d, double)
#undef OZT_LINEAR_ALGEBRA

/// Leaves the root of a covariance in one of its triangles. False if it has none. LAPACK doesn't always refuse NaNs,
/// but leaves one on the diagonal.
template <class T>
bool findRoot(char triangle, std::int64_t size, T* a, std::int64_t stride) {
  // The Cholesky factorization replaces the chosen triangle by the root and leaves the other one
  // alone. On failure the triangle may already be partly overwritten, so a caller that still needs
  // the covariance must keep a copy.
  std::int64_t info;
  LinearAlgebra<T>::potrf(triangle, size, a, stride, &info);
  // Goes down the diagonal, whose entries are stride + 1 apart: with size and stride 3 they are 0,
  // 4 and 8. The test is written as "not greater than 0" because a NaN fails each comparison and
  // is caught as well. The loop is skipped if the factorization has already failed, and ends at
  // the first bad entry.
  for (std::int64_t i = 0; i < size && info == 0; ++i)
    if (!(a[i * (stride + 1)] > 0)) info = i + 1;
  // A matrix of size 0 passes: there is nothing to factor and no diagonal to check.
  return info == 0;
}

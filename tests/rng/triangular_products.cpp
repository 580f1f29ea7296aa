/*
 * Calls two triangular matrix products the Fortran way, with pointers to 32-bit sizes, and checks
 * the results by hand.
 */
#include <gtest/gtest.h>

extern "C" {
void ozt_blas4tup_dtrmm(const char*, const char*, const char*, const char*, const int*, const int*, const double*,
                        const double*, const int*, double*, const int*);
void ozt_blas4tup_sptrmm(const char*, const char*, const char*, const char*, const int*, const int*, const float*,
                         const float*, float*, const int*);
}

namespace {

TEST(TriangularProducts, PassOnWhatCallersWith32BitSizesGive) {
  const int m = 2, n = 1, lda = 3, ldb = 2;
  // Columns are 3 apart, so the lower triangle is 1, 2, 3 and the 99s must not count: b[1] becomes
  // 2 * 320 = 640.
  const double two = 2, a[] = {1, 2, 99, 99, 3, 99};
  double b[] = {10, 100};
  ozt_blas4tup_dtrmm("L", "L", "N", "N", &m, &n, &two, a, &lda, b, &ldb);
  EXPECT_EQ(b[0], 20);
  EXPECT_EQ(b[1], 2 * (2 * 10 + 3 * 100));

  const float one = 1, packed[] = {1, 2, 3};
  float c[] = {10, 100};
  ozt_blas4tup_sptrmm("L", "L", "N", "N", &m, &n, &one, packed, c, &ldb);
  EXPECT_EQ(c[1], 2 * 10 + 3 * 100);
}

}  // namespace

/*
 * Checks the linear algebra routines mostly against one another or by putting a solution back into
 * its equation. The typed tests run for float and double on seeded random matrices, stored by
 * columns, and compare within a tolerance scaled to the precision. Since the routines overwrite
 * their arguments, each test copies what it needs again. The last two tests cover threads and the
 * lookup of routines by name.
 */
#include "platform/linear_algebra.hpp"

#include <gtest/gtest.h>
#include <omp.h>

#include <cmath>
#include <filesystem>
#include <iterator>
#include <random>
#include <thread>
#include <vector>

#include "platform/core.hpp"

template <class T>
class LinearAlgebraTest : public testing::Test {
 protected:
  using Matrix = std::vector<T>;
  // The fixture is made anew for each test, so the numbers depend only on the order of draws
  // within that test.
  std::mt19937 random{1};

  Matrix randomMatrix(int rows, int columns) {
    Matrix a(rows * columns);
    for (T& x : a) x = std::uniform_real_distribution<T>(-1, 1)(random);
    return a;
  }
  // The tolerance is absolute for small entries of b and relative for large ones. A failed ASSERT
  // leaves only this function, and the calling test goes on.
  static void expectClose(const Matrix& a, const Matrix& b) {
    constexpr T tolerance = 200 * std::numeric_limits<T>::epsilon();
    ASSERT_EQ(a.size(), b.size());
    for (std::size_t i = 0; i < a.size(); ++i) ASSERT_NEAR(a[i], b[i], tolerance * (1 + std::abs(b[i]))) << i;
  }
};
using Types = testing::Types<float, double>;
TYPED_TEST_SUITE(LinearAlgebraTest, Types);

TYPED_TEST(LinearAlgebraTest, FactorInverseAndEigenvaluesAgree) {
  using L = LinearAlgebra<TypeParam>;
  constexpr int n = 6;
  const auto a = this->randomMatrix(n, n);
  std::vector<TypeParam> s(n * n), packed;
  for (int i = 0; i < n; ++i) s[i * n + i] = 1;
  // The entries of a are at most 1 in size, so the eigenvalues of s lie between 1 and 1 + 36 = 37,
  // and it is well conditioned.
  L::gemm('n', 't', n, n, n, 1, a.data(), n, a.data(), n, 1, s.data(), n);  // s = aa' + 1, positive definite
  // Column j gives its n - j numbers from the diagonal down, 21 in all.
  for (int j = 0; j < n; ++j) packed.insert(packed.end(), &s[j * n + j], &s[j * n + n]);

  auto inverse = s, identity = s;
  // Starts at -1 so that a routine which never sets it fails the check.
  std::int64_t info = -1;
  L::potrf('L', n, inverse.data(), n, &info);
  ASSERT_EQ(info, 0);
  L::potri('L', n, inverse.data(), n, &info);
  ASSERT_EQ(info, 0);
  // Only the lower triangle holds the inverse; the upper one still has numbers of s, which symm
  // with 'L' doesn't read.
  L::symm('L', 'L', n, n, 1, inverse.data(), n, s.data(), n, 0, identity.data(), n);
  std::vector<TypeParam> one(n * n);
  for (int i = 0; i < n; ++i) one[i * n + i] = 1;
  this->expectClose(identity, one);

  std::vector<TypeParam> values(n), same(n), vectors(n * n), work(50 * n);
  std::vector<std::int64_t> integers(5 * n + 3);
  L::spevd('V', 'L', n, packed.data(), same.data(), vectors.data(), n, work.data(), n * n + 6 * n + 1, integers.data(),
           5 * n + 3, &info);
  ASSERT_EQ(info, 0);
  // Reads the upper triangle where spevd had the lower one, and comes last because it overwrites
  // s. Both return ascending eigenvalues, so they compare place by place.
  L::syev('N', 'U', n, s.data(), n, values.data(), work.data(), 50 * n, &info);
  ASSERT_EQ(info, 0);
  this->expectClose(values, same);
}

TYPED_TEST(LinearAlgebraTest, PackedTriangleMultipliesLikeTheFullOne) {
  using L = LinearAlgebra<TypeParam>;
  constexpr int m = 6, n = 4;
  for (char side : {'L', 'R'})
    for (char uplo : {'U', 'L'})
      for (char trans : {'N', 'T'}) {
        const int order = side == 'L' ? m : n;
        const auto a = this->randomMatrix(order, order);
        std::vector<TypeParam> packed;
        // For order 4, column 2 gives rows 0 to 2 if upper and rows 2 to 3 if lower.
        for (int j = 0; j < order; ++j)
          packed.insert(packed.end(), &a[j * order + (uplo == 'U' ? 0 : j)],
                        &a[j * order + (uplo == 'U' ? j + 1 : order)]);
        auto full = this->randomMatrix(m, n), b = full;
        L::trmm(side, uplo, trans, 'N', m, n, 2, a.data(), order, full.data(), m);
        L::ptrmm(side, uplo, trans, 'N', m, n, 2, packed.data(), b.data(), m);
        this->expectClose(b, full);
      }
}

TYPED_TEST(LinearAlgebraTest, TridiagonalSolutionsSatisfyTheirSystem) {
  using L = LinearAlgebra<TypeParam>;
  for (int n : {1, 2, 50}) {
    constexpr int columns = 11;  // a strip of columns and single ones
    const int ldb = n + 3;
    const auto dl = this->randomMatrix(n, 1), du = this->randomMatrix(n, 1), b = this->randomMatrix(ldb, columns);
    // The diagonal of 3 outweighs its neighbours, at most 2 together, so elimination without row
    // exchanges meets no zero pivot.
    std::vector<TypeParam> d(n, 3), x = b, product = b;
    auto l = dl, p = d, u = du;
    std::int64_t info = -1;
    L::dttrfb(n, l.data(), p.data(), u.data(), &info);
    ASSERT_EQ(info, 0);
    L::dttrsb('N', n, columns, l.data(), p.data(), u.data(), x.data(), ldb, &info);
    ASSERT_EQ(info, 0);
    for (int c = 0; c < columns; ++c)
      for (int i = 0; i < n; ++i)
        product[c * ldb + i] = d[i] * x[c * ldb + i] + (i > 0 ? dl[i - 1] * x[c * ldb + i - 1] : 0) +
                               (i + 1 < n ? du[i] * x[c * ldb + i + 1] : 0);
    this->expectClose(product, b);
    l = dl, p = d, u = du, product = b;
    L::dtsvb(n, columns, l.data(), p.data(), u.data(), product.data(), ldb, &info);
    // Factoring and solving in one call must give the very same bits as the two steps.
    EXPECT_EQ(product, x);
  }
  // Eliminating the first row leaves 1 - 1·1 = 0 as second pivot, though the matrix is regular
  // with determinant -1.
  TypeParam dl[] = {1, 1}, d[] = {1, 1, 1}, du[] = {1, 1}, b[] = {1, 2, 3};
  std::int64_t info = 0;
  L::dtsvb(3, 1, dl, d, du, b, 3, &info);
  EXPECT_EQ(info, 2);
  EXPECT_EQ(b[2], 3);
}

// On a thread of its own, which has started no others yet.
TEST(SmallMatrices, StayOnTheCallingThread) {
  const auto countThreads = [] {
    return std::distance(std::filesystem::directory_iterator("/proc/self/task"), std::filesystem::directory_iterator());
  };
  std::thread([=] {
    omp_set_num_threads(4);
    const auto before = countThreads();
    const int n = 30;
    std::vector<double> a(n * n, 1), product(n * n), work(3 * n);
    std::int64_t info;
    LinearAlgebra<double>::symm('L', 'L', n, n, 1, a.data(), n, a.data(), n, 0, product.data(), n);
    LinearAlgebra<double>::syev('N', 'L', n, a.data(), n, product.data(), work.data(), 3 * n, &info);
    EXPECT_EQ(countThreads(), before);
    // The calls must also leave the caller's thread setting as it was.
    EXPECT_EQ(omp_get_max_threads(), 4);
  }).join();
}

TEST(NamedRoutines, AreFoundByTheirFullNamesOnly) {
  EXPECT_EQ(ozt_serv_load_thread_fun("ozt_blas_dptrmm"), reinterpret_cast<void*>(ozt_blas_dptrmm));
  // One letter short, so a lookup that accepted prefixes would fail here.
  EXPECT_EQ(ozt_serv_load_thread_fun("ozt_blas_dptrm"), nullptr);
}

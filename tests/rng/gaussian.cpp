// Gaussian numbers from chosen uniform ones, and the point that a stream keeps.
#include <gtest/gtest.h>

#include <cmath>

#include "tests/rng/support/streams.hpp"
#include "tests/support/allocations.hpp"
#include "vm/frame/error_report.hpp"
#include "vm/frame/mode.hpp"
#include "vs/rng/distributions.hpp"

namespace {

constexpr double a = 3, sigma = 2;

int gaussian(int method, const StreamPtr& stream, int n, float* r) {
  return _gaksRngGaussian(method, stream.get(), n, r, a, sigma);
}
int gaussian(int method, const StreamPtr& stream, int n, double* r) {
  return _gakdRngGaussian(method, stream.get(), n, r, a, sigma);
}

template <class T>
std::vector<T> draw(int method, const StreamPtr& stream, int n) {
  std::vector<T> r(n);
  EXPECT_EQ(gaussian(method, stream, n, r.data()), 0);
  return r;
}

/// `expected` has mean 0 and deviation 1.
template <class T>
void expectNear(const std::vector<T>& got, const std::vector<double>& expected) {
  ASSERT_EQ(got.size(), expected.size());
  for (std::size_t i = 0; i < got.size(); ++i)
    EXPECT_NEAR(got[i], a + sigma * expected[i], (sizeof(T) == 8 ? 2e-8 : 1e-6) * (a + std::abs(expected[i]))) << i;
}

template <class T>
class Gaussian : public testing::Test {
 protected:
  // What a uniform number of 0 leads to, instead of infinity: the distance and, for the inverse, the number itself.
  static constexpr double farthest = sizeof(T) == 8 ? 38.58600969059592 : 14.37212085723877;
  static constexpr double inverseFarthest = M_SQRT2 * (sizeof(T) == 8 ? 5.8635847487551676 : 3.8325068950653076);
  static constexpr std::uint32_t chunk = sizeof(T) == 8 ? ChunkGaussianDouble : ChunkGaussianSingle;
};
using Real = testing::Types<float, double>;
TYPED_TEST_SUITE(Gaussian, Real);

TYPED_TEST(Gaussian, FollowsItsFormulas) {
  using T = TypeParam;
  const std::vector<T> u = {0.5, 0.125, 0.25, 0.75, 0, 0.25, 0.0625, 0.4375, 1, 0.875};
  std::vector<double> sines, both;
  for (std::size_t i = 0; i < u.size(); i += 2) {
    const double distance = u[i] == 0 ? this->farthest : std::sqrt(-2 * std::log(u[i])), angle = 2 * M_PI * u[i + 1];
    sines.push_back(distance * std::sin(angle));
    both.insert(both.end(), {distance * std::sin(angle), distance * std::cos(angle)});
  }
  expectNear(draw<T>(GaussianBoxMuller, streamOf(u), 5), sines);
  ozt_tup_kernel_ClearErrStatus();
  expectNear(draw<T>(GaussianBoxMuller2, streamOf(u), 10), both);
  EXPECT_EQ(ozt_tup_kernel_GetErrStatus(), TupStatusSingularity);

  constexpr double quartile = 0.674489750196082;
  expectNear(draw<T>(GaussianInverse, streamOf(std::vector<T>{0.25, 0.5, 0.75, 0, 1}), 5),
             {-quartile, 0, quartile, -this->inverseFarthest, this->inverseFarthest});
}

TYPED_TEST(Gaussian, KeepsHalfAPointForTheNextCall) {
  using T = TypeParam;
  const StreamPtr whole = newStream(rng::id::MT19937), split = newStream(rng::id::MT19937);
  std::vector<double> expected;
  for (T x : draw<T>(GaussianBoxMuller2, whole, 4113)) expected.push_back((x - a) / sigma);
  std::vector<T> got;
  for (int part : {1, 1, 3, 5, 0, 1, 1024, 1025, 2, 2049, 1, 1}) {
    const std::vector<T> more = draw<T>(GaussianBoxMuller2, split, part);
    got.insert(got.end(), more.begin(), more.end());
  }
  expectNear(got, expected);  // the last digits may come from other kernels

  // It lies in the stream as a pair of uniform numbers, so that it can be saved and copied.
  const StreamPtr stream = streamOf(std::vector<T>{0.5, 0.125, 0.25, 0.75, 0.25, 0.75});
  const auto expectKept = [&](T u, T v) {
    const T* pair = static_cast<const T*>(__gakSearchChunk(stream.get(), this->chunk));
    ASSERT_NE(pair, nullptr);
    EXPECT_EQ(pair[0], u);
    EXPECT_EQ(pair[1], v);
  };
  draw<T>(GaussianBoxMuller2, stream, 0);
  expectKept(-1, -1);
  draw<T>(GaussianBoxMuller2, stream, 3);
  expectKept(0.25, 0.75);
  draw<T>(GaussianBoxMuller2, stream, 0);
  draw<T>(GaussianInverse, stream, 0);
  const StreamPtr loaded = loadFromMemory(save(stream), 0);
  EXPECT_EQ(draw<T>(GaussianBoxMuller2, loaded, 1), draw<T>(GaussianBoxMuller2, stream, 1));
  expectKept(-1, -1);
  draw<T>(GaussianBoxMuller2, stream, 1);
  T r[3];
  EXPECT_EQ(gaussian(GaussianBoxMuller2, stream, 3, r), RngStatusCallbackEmpty);
  expectKept(-1, -1);
}

TYPED_TEST(Gaussian, RefusesUnknownMethodsAndSurvivesWithoutMemory) {
  TypeParam r[8];
  const StreamPtr stream = newStream(rng::id::MT19937);
  for (int method : {3, -1, RngMethodAccurate, RngMethodAccurate | GaussianInverse})
    EXPECT_EQ(gaussian(method, stream, 8, r), StatusBadArgument);
  const int live = Allocations::live;
  for (int failing : {0, 1}) {
    Allocations::failing = failing;
    EXPECT_EQ(gaussian(GaussianBoxMuller2, stream, 8, r), RngStatusNoMemory);
    EXPECT_EQ(Allocations::live, live);
  }
  EXPECT_EQ(gaussian(GaussianBoxMuller2, stream, 8, r), 0);
}

int vectors(const StreamPtr& stream, int n, float* r, int d, int storage, const float* mean, const float* t) {
  return _gaksRngGaussianMV(GaussianInverse, stream.get(), n, r, d, storage, mean, t);
}
int vectors(const StreamPtr& stream, int n, double* r, int d, int storage, const double* mean, const double* t) {
  return _gakdRngGaussianMV(GaussianInverse, stream.get(), n, r, d, storage, mean, t);
}

TYPED_TEST(Gaussian, MakesVectorsWithATriangle) {
  using T = TypeParam;
  for (const int d : {1, 2, 3, 12, 200})
    for (const int storage : {TriangleFull, TrianglePacked, TriangleDiagonal}) {
      const int n = 500;
      const auto entry = [=](int row, int column) {
        return row < column || (storage == TriangleDiagonal && row != column) ? T(0) : T(1 + row - 2 * column) / d;
      };
      std::vector<T> t, mean(d), r(n * d + 1, 77), expected;
      for (int i = 0; i < d; ++i) {
        mean[i] = 3 - i;
        for (int j = 0; j < d; ++j) {
          if (storage == TriangleFull) t.push_back(i < j ? NAN : entry(i, j));  // it isn't read there
          if (storage == TrianglePacked && i <= j) t.push_back(entry(j, i));
          if (storage == TriangleDiagonal && i == j) t.push_back(entry(i, j));
        }
      }
      const StreamPtr stream = newStream(rng::id::MT19937), twin = newStream(rng::id::MT19937);
      ASSERT_EQ(vectors(stream, n, r.data(), d, storage, mean.data(), t.data()), 0);
      const std::vector<T> z = draw<T>(GaussianInverse, twin, n * d);
      for (int k = 0; k < n; k += 97)
        for (int i = 0; i < d; ++i) {
          double sum = mean[i];
          for (int j = 0; j <= i; ++j) sum += entry(i, j) * (z[k * d + j] - a) / sigma;
          ASSERT_NEAR(r[k * d + i], sum, sizeof(T) == 8 ? 1e-12 : 1e-4) << d << ' ' << storage << ' ' << k << ' ' << i;
        }
      EXPECT_EQ(r.back(), 77);
    }
  const StreamPtr stream = newStream(rng::id::MT19937);
  T r[2], mean[2] = {}, t[4] = {};
  EXPECT_EQ(vectors(stream, 1, r, 2, 3, mean, t), StatusBadArgument);
  EXPECT_EQ(vectors(stream, 1, r, 0, TriangleFull, mean, t), 0);
}

}  // namespace

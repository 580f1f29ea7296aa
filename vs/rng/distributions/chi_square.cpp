// Chi-square numbers: sums of nu squares of Gaussian numbers, drawn as such or by a shorter way.
#include "vs/rng/distributions/distribution.hpp"

namespace rng {
namespace {

constexpr int block = 1024;  // drawn numbers

/// The squares of one or three Gaussian numbers.
template <class T>
int fromSquares(Stream* stream, int n, T* r, int nu) {
  return inBlocks(block / nu, n, r, [=](T* r, int m) {
    alignas(64) T z[block];
    const int status = normal(GaussianInverse, stream, m * nu, z);
    if (status < 0) return status;
    std::fill_n(r, m, 0);
    for (int i = 0; i < m; ++i)
      for (int j = 0; j < nu; ++j) r[i] = std::fma(z[i * nu + j], z[i * nu + j], r[i]);
    return status;
  });
}

/// Two squares add up to -2 ln u, u being uniform, and more of them to that of a product.
template <class T>
int fromProducts(Stream* stream, int n, T* r, int factors) {
  return inBlocks(block / factors, n, r, [=](T* r, int m) {
    alignas(64) T u[block];
    const int status = uniform(stream, m * factors, u);
    if (status < 0) return status;
    for (int i = 0; i < m; ++i) {
      r[i] = u[i * factors];
      for (int j = 1; j < factors; ++j) r[i] *= u[i * factors + j];
    }
    ln(m, r, vm::EP);
    for (int i = 0; i < m; ++i) r[i] *= -2;
    return status;
  });
}

template <class T>
int chiSquare(int, Stream* stream, int n, T* r, int nu) {
  if (nu < 1) return StatusBadArgument;
  return guarded(logarithmOfZero<T>, [=] {
    if (nu == 1 || nu == 3) return fromSquares(stream, n, r, nu);
    if (nu <= 16 && nu % 2 == 0) return fromProducts(stream, n, r, nu / 2);
    return gammaNumbers(stream, n, r, nu * T(0.5), T(2));
  });
}

}  // namespace
}  // namespace rng

EXPORT_DISTRIBUTION(ChiSquare, chiSquare, (int nu), (nu))

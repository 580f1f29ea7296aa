// Laplace numbers: a - beta ln u or a + beta ln u, as a second uniform number decides.
#include "vs/rng/distributions/distribution.hpp"

namespace rng {
namespace {

template <class T>
int laplace(int, Stream* stream, int n, T* r, T a, T beta) {
  constexpr int block = 1024;
  return guarded(logarithmOfZero<T, true>, [=] {
    return inBlocks(block, n, r, [=](T* x, int m) {
      alignas(64) T side[block];
      const int status = drawPairs<T, block>(stream, m, x, side);
      if (status < 0) return status;
      ln(m, x);
      for (int i = 0; i < m; ++i) x[i] = std::fma(side[i] <= T(0.5) ? -beta : beta, x[i], a);
      return status;
    });
  });
}

}  // namespace
}  // namespace rng

EXPORT_DISTRIBUTION(Laplace, laplace, (T a, T beta), (a, beta))

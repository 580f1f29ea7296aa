#pragma once

#include <algorithm>

#include "vs/rng/distributions.hpp"

namespace rng {

/// Uniform numbers on [a, b), or [0, 1).
inline int uniform(Stream* stream, int n, float* r, float a = 0, float b = 1) {
  return _gaksRngUniform(0, stream, n, r, a, b);
}
inline int uniform(Stream* stream, int n, double* r, double a = 0, double b = 1) {
  return _gakdRngUniform(0, stream, n, r, a, b);
}

/// Fills r block by block: fill(r, m) writes the next m results, at most `length`, and returns a status. The first
/// failure ends it.
template <class T, class Fill>
int inBlocks(int length, std::int64_t n, T* r, Fill fill) {
  int status = RngStatusOk;
  for (int m; n > 0 && status >= 0; n -= m, r += m) {
    m = static_cast<int>(std::min<std::int64_t>(n, length));
    status = fill(r, m);
  }
  return status;
}

}  // namespace rng

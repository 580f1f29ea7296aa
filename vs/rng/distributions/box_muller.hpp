#pragma once

#include "vs/rng/distributions/distribution.hpp"

/// Box and Muller: two uniform numbers u and v stand for a point of the plane whose coordinates are Gaussian and
/// independent, at the distance sqrt(-2 ln u) from the origin and the angle 2 pi v.
namespace rng {

template <class T>
inline constexpr T turn = 6.283185307179586;

/// u becomes sqrt(-2 ln u).
template <class T>
void toDistances(int n, T* u) {
  ln(n, u);
  for (int i = 0; i < n; ++i) u[i] *= -2;
  sqrt(n, u);
}

/// Each of n pairs of uniform numbers, at most so many, becomes the coordinates of its point times sigma, plus a.
template <int most, class T>
void toCoordinates(int n, T* x, T a = 0, T sigma = 1) {
  alignas(64) T distance[most], sine[most], cosine[most];
  for (int i = 0; i < n; ++i) {
    distance[i] = x[2 * i];
    sine[i] = turn<T> * x[2 * i + 1];
  }
  sinCos(n, sine, cosine);
  toDistances(n, distance);
  for (int i = 0; i < n; ++i) {
    x[2 * i] = std::fma(distance[i] * sine[i], sigma, a);
    x[2 * i + 1] = std::fma(distance[i] * cosine[i], sigma, a);
  }
}

}  // namespace rng

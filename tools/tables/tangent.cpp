// The tangents of the multiples of pi/steps as sums of two numbers. The pole is the first power of two that is too
// large: it turns the addition formula for tangents into -1 / tan r. The zero is negative, since its sum with a zero
// then has the sign of that.
#include <limits>

#include "tools/tables/real.hpp"

template <class T>
void tangents(const char* name, const char* low, int steps) {
  using Limits = std::numeric_limits<T>;
  const auto exact = [=](int j) {
    return j == 0 ? Real(-0.0) : 2 * j == steps ? -exp2(Real(Limits::max_exponent)) : tanpi(Real(j) / steps);
  };
  const auto nearest = [=](int j) { return 2 * j == steps ? -Limits::max() : static_cast<T>(exact(j)); };
  table<T>(name, steps, nearest);
  table<T>(low, steps, [=](int j) { return exact(j) - Real(nearest(j)); });
}

int main() {
  tangents<float>("tangent32", "tangentLow32", 32);
  tangents<double>("tangent16", "tangentLow16", 16);
}

// The tangents of the multiples of pi/steps as sums of two numbers, and a polynomial for the angles between. The pole
// is the first power of two that is too large: it turns the addition formula for tangents into -1 / tan r. The zero is
// negative, since its sum with a zero then has the sign of that.
#include <limits>

#include "tools/tables/angles.hpp"

template <class T>
void tangents(int steps, int degree, const Real& largestArgument) {
  using Limits = std::numeric_limits<T>;
  const auto exact = [=](int j) {
    return j == 0 ? Real(-0.0) : 2 * j == steps ? -exp2(Real(Limits::max_exponent)) : tanpi(Real(j) / steps);
  };
  const auto nearest = [=](int j) { return 2 * j == steps ? -Limits::max() : static_cast<T>(exact(j)); };
  member<T>("tangents", steps, nearest);
  member<T>("tangentsLow", steps, [=](int j) { return exact(j) - Real(nearest(j)); });
  polynomialOfRest<T>(
      "tangentOfRest", [](const Real& r) { return tan(r) / r; }, steps, degree, largestArgument);
}

int main() {
  for (const char* name : {"tangents", "tangentsLow", "tangentOfRest"}) family(name);
  tangents<float>(32, 1, 0x1p16);
  tangents<double>(16, 4, 0x1p38);
}

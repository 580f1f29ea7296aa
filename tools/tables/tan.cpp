// tan(j pi/32) as sums of two floats. The pole is -2^128, so large that the addition formula for tangents turns into
// -1 / tan r; the zero is negative, since its sum with a zero then has the sign of that.
#include <cfloat>

#include "tools/tables/real.hpp"

int main() {
  const auto exact = [](int j) { return j == 0 ? Real(-0.0) : j == 16 ? -exp2(Real(128)) : tanpi(Real(j) / 32); };
  const auto nearest = [=](int j) { return j == 16 ? -FLT_MAX : static_cast<float>(exact(j)); };
  table<float>("tangent32", 32, nearest);
  table<float>("tangentLow32", 32, [=](int j) { return exact(j) - Real(nearest(j)); });
}

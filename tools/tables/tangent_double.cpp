// tan(j pi/16) as sums of two doubles. The pole at j = 8 is -2^1024, so large that the addition formula for tangents turns
// into -1 / tan r; the zero is negative, since its sum with a zero then has the sign of that.
#include <cfloat>

#include "tools/tables/real.hpp"

int main() {
  const auto nearest = [](int j) { return static_cast<double>(tanpi(Real(j) / 16)); };
  table<double>("tangent16", 16, [=](int j) { return j == 0 ? -0.0 : j == 8 ? -DBL_MAX : nearest(j); });
  table<double>("tangentLow16", 16, [=](int j) -> Real {
    return j == 0 ? Real(-0.0) : j == 8 ? Real(-0x1p971) : tanpi(Real(j) / 16) - Real(nearest(j));
  });
}

// exp(x) E1(x) from 1/8 on, the exponential integral without what makes it fall.
#include "tools/tables/expansions.hpp"

int main() {
  Real::precision = 256;
  const auto scaled = [](const Real& x) { return -exp(x) * eint(-x); };
  expansions("scaledE1", -3, 200, scaled);
  expansions<float>("scaledE1Single", -3, 160, scaled);
}

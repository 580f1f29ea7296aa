// exp(x) E1(x) from 1/8 on, the exponential integral without what makes it fall.
#include "tools/tables/expansions.hpp"

int main() {
  Real::precision = 256;
  expansions("scaledE1", -3, 200, [](const Real& x) { return -exp(x) * eint(-x); });
}

// The sine at every 256th of a turn, with what a straight line through it needs. The slope is split into a power of
// two, whose products are exact, and the rest.
#include <cmath>

#include "tools/tables/real.hpp"

int main() {
  constexpr int steps = 256;
  table<float>("sineRows256", 4 * steps, [](int i) -> Real {
    const Real angle = Real(i / 4) / (steps / 2), value = sinpi(angle), slope = cospi(angle);
    const double s = static_cast<double>(slope);
    const double power = s == 0 ? 0 : std::copysign(std::exp2(std::floor(std::log2(std::fabs(s)) + 0.5)), s);
    switch (i % 4) {
      case 0:
        return value;
      case 1:
        return value - Real(static_cast<double>(static_cast<float>(value)));
      case 2:
        return power;
      default:
        return slope - Real(power);
    }
  });
}

// What of 1 / 2 pi counts for arguments of each size, and what a half turn and a degree are in radians, as sums of
// floating-point numbers.
#include <limits>
#include <utility>

#include "tools/tables/real.hpp"

/// What of 1 / 2 pi counts for |x| >= 2^exponent, as a sum of four numbers: the bits behind those that give whole
/// turns. The first number has a whole turn too many, so that it doesn't begin with zeros. Neither do the others, since
/// each takes over a last place of the one before.
template <class T>
Real partOfTurns(int part, int exponent) {
  const Real epsilon = std::numeric_limits<T>::epsilon(), wholeTurns = exp2(Real(exponent)) * epsilon;
  Real rest = Real(1) + fraction(wholeTurns / (Real(2) * Real::pi()));
  for (Real lastPlace = epsilon;; lastPlace = lastPlace * epsilon) {
    const Real number = rounded(rest, std::numeric_limits<T>::digits, MPFR_RNDZ) - lastPlace;
    if (part-- == 0) return number / wholeTurns;
    rest = rest - number;
  }
}

template <class T>
void unit(const char* name, const Real& radians) {
  const Real rest = radians - Real(static_cast<double>(static_cast<T>(radians)));
  specialised<T>(name, {}, 2, [&](int i) { return i == 0 ? radians : rest; });
}

int main() {
  // By columns, for every eighth exponent and every 32nd one from 1 up; too large by powers of two, since the last
  // numbers would be too small.
  table<float>("turnsSingle", 4 * 16,
               [](int i) { return partOfTurns<float>(i / 16, 8 * (i % 16) + 1) * exp2(Real(64)); });
  table<double>("turnsDouble", 4 * 32,
                [](int i) { return partOfTurns<double>(i / 32, 32 * (i % 32) + 1) * exp2(Real(256)); });

  for (const auto& [name, inTurn] : {std::pair("halfTurn", 1), std::pair("degree", 180)}) {
    std::printf("template <class> constexpr int %s = 0;\n", name);
    unit<float>(name, Real::pi() / inTurn);
    unit<double>(name, Real::pi() / inTurn);
  }
}

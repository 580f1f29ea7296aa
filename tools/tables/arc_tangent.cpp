// Sixteen slopes and their angles, in radians and in half turns. Slope i stands for the quotients of half an octave,
// from 2^(i/2) on, or 2^(i/2 - 8) from the eighth one on; the outermost ones for all smaller or greater quotients as
// well. And polynomials for what is left of a quotient.
#include <limits>

#include "minimax.hpp"

namespace {
enum Unit { Radians, HalfTurns };

/// The angle in half turns for Unit 1.
Real inUnit(const Real& radians, int unit) { return unit == Radians ? radians : radians / Real::pi(); }

template <class T>
void slopes() {
  constexpr int digits = std::numeric_limits<T>::digits;
  const auto slope = [](int i) {
    const int halfOctave = i < 8 ? i : i - 16;
    if (halfOctave == -8) return Real(0);
    if (halfOctave == 7) return exp2(Real(digits + 7));  // its angle rounds to a quarter turn
    return (halfOctave % 2 == 0 ? Real(1.25) : Real(1.625)) * exp2(Real(halfOctave >> 1));
  };
  member<T>("slopes", 16, slope);

  for (const Unit unit : {Radians, HalfTurns}) {
    const auto angle = [=](int i) { return inUnit(atan(slope(i)), unit); };
    // Half a turn is a multiple of this too, so that the upper parts can be taken from it without rounding.
    const Real step = exp2(Real((unit == Radians ? 2 : 0) - digits));
    const auto high = [=](int i) { return rint(angle(i) / step) * step; };
    member<T>("angles", 16, angle, unit);
    // Half turns in a unit so small that no sum with them is subnormal.
    const Real scale = unit == Radians ? Real(1) : exp2(Real(digits == 24 ? 64 : 128));
    member<T>(
        "anglesHigh", 16, [=](int i) { return high(i) * scale; }, unit);
    member<T>(
        "anglesLow", 16, [=](int i) { return (angle(i) - high(i)) * scale; }, unit);
  }
}

/// (atan(t)/t - 1) / t^2 by t^2, up to |t| = 0.111
template <class T>
void rest(std::initializer_list<int> terms) {
  for (const int n : terms) {
    const auto c =
        minimax([](const Real& z) { return (atan(sqrt(z)) / sqrt(z) - 1) / z; }, exp2(Real(-60)), Real(0.0123), n - 1);
    for (const Unit unit : {Radians, HalfTurns})
      member<T>(
          "arcTangentRest", n, [&](int i) { return inUnit(c[i], unit); }, unit);
  }
}
}  // namespace

int main() {
  Real::precision = 256;
  family("slopes");
  for (const char* name : {"angles", "anglesHigh", "anglesLow", "arcTangentRest"}) family(name, "int");
  slopes<float>();
  slopes<double>();
  rest<float>({1, 2});
  rest<double>({3, 6});
}

// Sixteen slopes and their angles, in radians (0) and in half turns (1), and polynomials for what is left of an angle.
// Slope i stands for the quotients of half an octave, those from 2^(i/2) on, or from 2^(i/2 - 8) on for i >= 8; the
// outermost ones stand for all smaller or greater quotients as well.
#include <limits>

#include "tools/tables/minimax.hpp"

namespace {
template <class T>
constexpr int digits = std::numeric_limits<T>::digits;

template <class T>
Real slope(int i) {
  const int halfOctave = i < 8 ? i : i - 16;
  if (halfOctave == -8) return 0;
  if (halfOctave == 7) return exp2(Real(digits<T> + 7));  // its angle rounds to a quarter turn
  return (halfOctave % 2 == 0 ? Real(1.25) : Real(1.625)) * exp2(Real(halfOctave >> 1));
}

template <class T, int unit>
void angles() {
  const Real radians = unit == 0 ? Real(1) : Real::pi();
  const auto angle = [&](int i) { return atan(slope<T>(i)) / radians; };
  member<T, unit>("angles", 16, angle);

  // Half a turn is a multiple of this too, so that the upper parts can be taken from it without rounding.
  const Real step = exp2(Real((unit == 0 ? 2 : 0) - digits<T>));
  const auto high = [&](int i) { return rint(angle(i) / step) * step; };
  member<T, unit>("anglesHigh", 16, high);
  member<T, unit>("anglesLow", 16, [&](int i) { return angle(i) - high(i); });
}

/// (atan(t)/t - 1) / t^2 by t^2, up to |t| = 0.111
Real rest(const Real& z) { return (atan(sqrt(z)) / sqrt(z) - 1) / z; }

template <class T>
void tables(int termsOfEP, int terms) {
  member<T>("slopes", 16, slope<T>);
  angles<T, 0>();
  angles<T, 1>();
  for (const int n : {termsOfEP, terms}) {
    const auto c = minimax(rest, exp2(Real(-60)), Real(0.0123), n - 1);
    member<T, 0>("arcTangentRest", n, [&](int i) { return c[i]; });
    member<T, 1>("arcTangentRest", n, [&](int i) { return c[i] / Real::pi(); });
  }
}
}  // namespace

/// (rest(z) + 1/3) / z, for those who need that third with more digits
Real restOfRest(const Real& z) { return (rest(z) + Real(1) / 3) / z; }

int main() {
  Real::precision = 256;
  family("slopes");
  for (const char* name : {"angles", "anglesHigh", "anglesLow", "arcTangentRest"}) family<1>(name);
  tables<float>(1, 2);
  tables<double>(3, 6);
  const auto c = minimax(restOfRest, exp2(Real(-20)), Real(0.0123), 6);
  table<double>("arcTangentTail", 7, [&](int i) { return c[i]; });
}

// Sines and cosines of the multiples of pi/16 and pi/256, with what the doubles lack.
#include <bit>
#include <cstdint>

#include "tools/tables/real.hpp"

namespace {
Real nearest(const Real& x) { return static_cast<double>(x); }
Real missing(const Real& x) { return x - nearest(x); }

std::uint64_t highHalf(const Real& x) { return std::bit_cast<std::uint64_t>(static_cast<double>(x)) >> 32; }
}  // namespace

int main() {
  const auto sine = [](int j, int steps) { return sinpi(Real(j) / steps); };
  const auto cosine = [](int j, int steps) { return cospi(Real(j) / steps); };

  table<double>("sine16", 16, [=](int j) { return sine(j, 16); });
  table<double>("cosine16", 16, [=](int j) { return cosine(j, 16); });
  // The upper half of what the cosine lacks above the upper half of what the sine lacks.
  table<double>("sineCosineLow16", 16, [=](int j) {
    return std::bit_cast<double>(highHalf(missing(cosine(j, 16))) << 32 | highHalf(missing(sine(j, 16))));
  });

  // A full turn in rows: the sine, what it lacks, the cosine, what it lacks.
  table<double>("sineCosine512", 4 * 512, [=](int i) {
    const Real value = i % 4 < 2 ? sine(i / 4, 256) : cosine(i / 4, 256);
    return i % 2 == 0 ? value : missing(value);
  });
}

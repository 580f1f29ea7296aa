// Sines and cosines of the multiples of pi/16, with what the doubles lack.
#include <bit>
#include <cstdint>

#include "tools/tables/real.hpp"

namespace {
Real nearest(const Real& x) { return static_cast<double>(x); }
Real missing(const Real& x) { return x - nearest(x); }

std::uint64_t highHalf(const Real& x) { return std::bit_cast<std::uint64_t>(static_cast<double>(x)) >> 32; }
}  // namespace

int main() {
  const auto sine = [](int j) { return sinpi(Real(j) / 16); };
  const auto cosine = [](int j) { return cospi(Real(j) / 16); };

  table<double>("sine16", 16, sine);
  table<double>("cosine16", 16, cosine);
  // The upper half of what the cosine lacks above the upper half of what the sine lacks.
  table<double>("sineCosineLow16", 16, [=](int j) {
    return std::bit_cast<double>(highHalf(missing(cosine(j))) << 32 | highHalf(missing(sine(j))));
  });
}

// Sines and cosines of the multiples of pi/16, with what the numbers lack, and polynomials for the angles between.
#include <bit>
#include <cstdint>

#include "tools/tables/angles.hpp"

namespace {
template <class T, class Bits>
void nodes() {
  const auto sine = [](int j) { return sinpi(Real(j) / 16); };
  const auto cosine = [](int j) { return cospi(Real(j) / 16); };
  specialised<T>("sine16", {}, 16, sine);
  specialised<T>("cosine16", {}, 16, cosine);
  // The upper half of what the cosine lacks above the upper half of what the sine lacks.
  const auto highHalf = [](const Real& x) {
    const Real missing = x - Real(static_cast<double>(static_cast<T>(x)));
    return std::bit_cast<Bits>(static_cast<T>(missing)) >> 4 * sizeof(T);
  };
  specialised<T>("sineCosineLow16", {}, 16, [=](int j) -> double {
    return std::bit_cast<T>(static_cast<Bits>(highHalf(cosine(j)) << 4 * sizeof(T) | highHalf(sine(j))));
  });
}

template <class T>
void polynomials(int steps, int degree, const Real& largestArgument) {
  polynomialOfRest<T>(
      "sineOfRest", [](const Real& r) { return sin(r) / r; }, steps, degree, largestArgument);
  polynomialOfRest<T>(
      "cosineOfRest", [](const Real& r) { return cos(r); }, steps, degree, largestArgument);
}
}  // namespace

int main() {
  for (const char* name : {"sine16", "cosine16", "sineCosineLow16"})
    std::printf("template <class> constexpr int %s = 0;\n", name);
  nodes<float, std::uint32_t>();
  nodes<double, std::uint64_t>();

  family("sineOfRest");
  family("cosineOfRest");
  polynomials<float>(16, 1, 0x1p19);
  polynomials<double>(16, 3, 0x1.8p46);
  polynomials<float>(2, 2, 0x1p19);
  polynomials<double>(2, 5, 0x1.8p46);
}

// Sines and cosines of the multiples of pi/16, with what the numbers lack.
#include <bit>
#include <cstdint>
#include <string>

#include "tools/tables/real.hpp"

namespace {
template <class T, class Bits>
void nodes(const char* type) {
  const auto print = [=](const char* name, auto formula) {
    std::printf("template <>\n");
    table<T>((std::string(name) + "<" + type + ">").c_str(), 16, formula);
  };
  const auto sine = [](int j) { return sinpi(Real(j) / 16); };
  const auto cosine = [](int j) { return cospi(Real(j) / 16); };
  print("sine16", sine);
  print("cosine16", cosine);
  // The upper half of what the cosine lacks above the upper half of what the sine lacks.
  const auto highHalf = [](const Real& x) {
    const Real missing = x - Real(static_cast<double>(static_cast<T>(x)));
    return std::bit_cast<Bits>(static_cast<T>(missing)) >> 4 * sizeof(T);
  };
  print("sineCosineLow16", [=](int j) -> double {
    return std::bit_cast<T>(static_cast<Bits>(highHalf(cosine(j)) << 4 * sizeof(T) | highHalf(sine(j))));
  });
}
}  // namespace

int main() {
  for (const char* name : {"sine16", "cosine16", "sineCosineLow16"})
    std::printf("template <class> constexpr int %s = 0;\n", name);
  nodes<float, std::uint32_t>("float");
  nodes<double, std::uint64_t>("double");
}

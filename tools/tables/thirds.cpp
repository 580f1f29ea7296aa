// For powers that are multiples of 1/3: 2^(j/3), and (1/c)^(p/3) for c = 1/2 + i/32 (single) or 1/2 + i/16 (double).
// Each value comes as the nearest one and what is missing from it.
#include <string>

#include "tools/tables/real.hpp"

template <class T, class Formula>
void pairs(const std::string& name, const std::string& parameters, int count, Formula exact) {
  const auto nearest = [=](int j) { return Real(static_cast<double>(static_cast<T>(exact(j)))); };
  const auto print = [=](const char* part, auto formula) {
    std::puts("template <>");
    table<T>((name + part + "<" + parameters + ">").c_str(), count, formula);
  };
  print("High", nearest);
  print("Low", [=](int j) { return exact(j) - nearest(j); });
}

template <class T>
void tables(const std::string& type, int lanes) {
  pairs<T>("thirds", type, lanes, [](int j) { return exp2(Real(j) / 3); });
  for (const int p : {-1, 1, 2})
    pairs<T>("steps", type + ", " + std::to_string(p), 2 * lanes,
             [=](int i) { return pow(Real(2 * lanes) / (lanes + i), Real(p) / 3); });
}

int main() {
  for (const char* part : {"High", "Low"})
    std::printf("template <class> constexpr int thirds%s = 0;\ntemplate <class, int> constexpr int steps%s = 0;\n",
                part, part);
  tables<float>("float", 16);
  tables<double>("double", 8);
}

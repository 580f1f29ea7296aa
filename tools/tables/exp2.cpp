// 2^(j/N): the nearest value, and what is missing from it as a fraction of it.
#include "tools/tables/real.hpp"

template <class T>
void powers(const char* high, const char* low, int n) {
  const auto exact = [n](int j) { return exp2(Real(j) / n); };
  const auto nearest = [=](int j) { return Real(static_cast<double>(static_cast<T>(exact(j)))); };
  table<T>(high, n, nearest);
  table<T>(low, n, [=](int j) { return (exact(j) - nearest(j)) / nearest(j); });
}

int main() {
  powers<float>("exp2High16", "exp2Low16", 16);
  powers<double>("exp2High8", "exp2Low8", 8);
  powers<double>("exp2High64", "exp2Low64", 64);
}

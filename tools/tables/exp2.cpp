// 2^(j/n): the nearest value, and what is missing from it as a fraction of it.
#include "tools/tables/real.hpp"

template <class T>
void powers(int n) {
  const auto exact = [n](int j) { return exp2(Real(j) / n); };
  const auto nearest = [=](int j) { return Real(static_cast<double>(static_cast<T>(exact(j)))); };
  member<T>("exp2High", n, nearest);
  member<T>("exp2Low", n, [=](int j) { return (exact(j) - nearest(j)) / nearest(j); });
}

int main() {
  family("exp2High");
  family("exp2Low");
  powers<float>(16);
  powers<float>(32);
  powers<double>(8);
  powers<double>(16);
  powers<double>(64);
}

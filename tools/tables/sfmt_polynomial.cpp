// The characteristic polynomial of SFMT19937's step from one 128-bit term to the next, as the exponents of its terms:
// the shortest linear recurrence that one bit of the terms obeys (Massey, Shift-register synthesis and BCH decoding).
#include <bitset>
#include <cstdio>
#include <ext/random>

int main() {
  constexpr int degree = 19968, length = 2 * degree;
  using Polynomial = std::bitset<degree + 1>;
  __gnu_cxx::sfmt19937 generator;

  // c_0 s_n + c_1 s_(n-1) + ... + c_order s_(n-order) = 0 so far; `previous` did the same before the order last grew.
  Polynomial c(1), previous(1), recent;
  int order = 0;
  for (int n = 0; n < length; ++n) {
    recent = recent << 1 | Polynomial(generator() & 1);
    generator.discard(3);
    previous <<= 1;
    if ((c & recent).count() % 2 == 0) continue;
    const Polynomial corrected = c ^ previous;
    if (2 * order <= n) {
      order = n + 1 - order;
      previous = c;
    }
    c = corrected;
  }
  if (order != degree) return 1;
  std::puts("inline constexpr unsigned sfmtPolynomial[] = {");
  for (int i = 0; i <= degree; ++i)
    if (c[degree - i]) std::printf("%d,\n", i);
  std::puts("};");
}

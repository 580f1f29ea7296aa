// How MRG32K3A's two recurrences go on for a block of terms at once: each term as a linear function of the six terms
// before the block. Many such functions agree on the sequence. They differ by a vector of a lattice, whose reduced
// basis leads to the one with small coefficients, so that doubles hold the sums exactly (Lenstra, Lenstra and Lovász,
// Factoring polynomials with rational coefficients; Babai, On Lovász' lattice reduction).
#include <array>
#include <cmath>
#include <cstdio>
#include <utility>

#include "vs/rng/powers.hpp"

namespace {

constexpr int terms = 6, block = 32;
using Vector = std::array<double, terms>;
using Basis = std::array<Vector, terms>;

double dot(const Vector& a, const Vector& b) {
  double sum = 0;
  for (int i = 0; i < terms; ++i) sum += a[i] * b[i];
  return sum;
}

void subtract(Vector& v, double factor, const Vector& b) {
  for (int i = 0; i < terms; ++i) v[i] -= factor * b[i];
}

// Each vector without its parts along those before it.
Basis orthogonal(Basis basis) {
  for (int i = 0; i < terms; ++i)
    for (int j = 0; j < i; ++j) subtract(basis[i], dot(basis[i], basis[j]) / dot(basis[j], basis[j]), basis[j]);
  return basis;
}

// Subtracts multiples of the first n vectors, which leaves at most half a vector along each.
void shorten(Vector& v, const Basis& basis, const Basis& o, int n) {
  for (int j = n - 1; j >= 0; --j) subtract(v, std::rint(dot(v, o[j]) / dot(o[j], o[j])), basis[j]);
}

void reduce(Basis& basis) {
  for (int k = 1; k < terms;) {
    const Basis o = orthogonal(basis);
    shorten(basis[k], basis, o, k);
    const double before = dot(o[k - 1], o[k - 1]), along = dot(basis[k], o[k - 1]) / before;
    if (dot(o[k], o[k]) >= (0.75 - along * along) * before) {
      ++k;
    } else {
      std::swap(basis[k], basis[k - 1]);
      k = std::max(k - 1, 1);
    }
  }
}

// Takes three successive terms to the three before them.
std::array<std::uint32_t, 9> threeBack(const rng::Recurrence& r) {
  std::uint64_t inverse = 1, square = r.c[2];  // c[2]^(m-2)
  for (std::uint32_t e = r.m - 2; e != 0; e /= 2, square = square * square % r.m)
    if (e % 2 == 1) inverse = inverse * square % r.m;
  const auto coefficient = [&](std::uint64_t c) { return static_cast<std::uint32_t>((r.m - c) * inverse % r.m); };
  const std::array<std::uint32_t, 9> back = {
      coefficient(r.c[1]), coefficient(r.c[0]), coefficient(r.m - 1), 1, 0, 0, 0, 1, 0};
  return rng::product(back.data(), rng::product(back.data(), back, r.m), r.m);
}

}  // namespace

int main() {
  std::puts("inline constexpr unsigned mrg32k3aBack[2][9] = {");
  for (const rng::Recurrence& r : rng::mrg32k3a) {
    std::printf("{");
    for (std::uint32_t entry : threeBack(r)) std::printf("%u, ", entry);
    std::puts("},");
  }
  std::puts("};");

  std::printf("alignas(64) inline constexpr double mrg32k3aBlock[2][%d][%d] = {\n", terms, block);
  for (const rng::Recurrence& r : rng::mrg32k3a) {
    // The functions that are 0 for every six successive terms: multiples of m, and the recurrence itself.
    Basis zero{};
    for (int i = 0; i < 3; ++i) {
      zero[i][i] = r.m;
      for (int lag = 1; lag <= 3; ++lag) zero[3 + i][3 + i - lag] = r.c[lag - 1];
      zero[3 + i][3 + i] = -1;
    }
    reduce(zero);
    const Basis o = orthogonal(zero);

    std::array<Vector, block> next;
    auto power = r.step();
    for (Vector& c : next) {
      c = {0, 0, 0, double(power[6]), double(power[7]), double(power[8])};
      shorten(c, zero, o, terms);
      double sum = 0;
      for (double x : c) sum += std::fabs(x);
      if (sum > 0x1p18) return 1;
      power = rng::product(power.data(), r.step(), r.m);
    }
    std::printf("{");
    for (int i = 0; i < terms; ++i) {
      std::printf("{");
      for (const Vector& c : next) std::printf("%.0f, ", c[i]);
      std::printf("},\n");
    }
    std::printf("},\n");
  }
  std::printf("};\n");
}

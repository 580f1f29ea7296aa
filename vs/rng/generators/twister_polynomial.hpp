#pragma once

#include <bitset>
#include <cstdint>

namespace rng {

/// The characteristic polynomial of a Mersenne twister of N words with the middle word M, b lower bits and a matrix
/// with the last row r: with A = x^N + x^M and B = x^(N-1) + x^(M-1),
///     A^(32-b) B^b + sum of r_i A^(31-i) for i >= b + sum of r_i A^(32-b) B^(b-1-i) for i < b.
/// Its degree is that of the period's exponent, 32 N - b.
template <int N, int M, int b>
std::bitset<32 * N - b + 1> twisterPolynomial(std::uint32_t r) {
  std::bitset<32 * N - b + 1> product(1), sum;
  for (int i = 31; i >= 0; --i) {
    if (r >> i & 1) sum ^= product;
    const int less = i < b;
    product = product << (N - less) ^ product << (M - less);
  }
  return sum ^ product;
}

}  // namespace rng

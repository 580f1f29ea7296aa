#pragma once

#include <cstdint>
#include <vector>

/// Seeds with 32 direction numbers of our own for every dimension.
inline std::vector<std::uint32_t> ownDirections(std::uint32_t dimension) {
  std::vector<std::uint32_t> seeds = {dimension, 1, 4};
  for (std::uint32_t i = 1; i <= 32 * dimension; ++i) seeds.push_back(i * 0x9E3779B9);
  return seeds;
}

/// Component j of point n that they stand for.
inline std::uint32_t component(const std::vector<std::uint32_t>& seeds, std::uint32_t n, std::uint32_t j) {
  std::uint32_t x = 0;
  for (int bit = 0; bit < 32; ++bit)
    if ((n ^ n >> 1) >> bit & 1) x ^= seeds[3 + 32 * j + bit];
  return x;
}

#pragma once

#include <cstddef>
#include <cstdint>

namespace rng {

/// Points of a digital sequence in base 2. Component j of point n is the exclusive or of the direction numbers V[j][c]
/// over all bits c of n's Gray code, and stands for that fraction of 2^32. So a step to the next point adds the
/// direction numbers of a single bit, and a step to any other point those of a few.
struct DigitalSequence {
  std::uint32_t dimension;
  std::uint32_t index;              // n
  std::uint32_t* point;             // point n, as it was left
  const std::uint32_t* directions;  // V[j][c] at j * dimensionStep + c * bitStep
  std::size_t dimensionStep, bitStep;

  DigitalSequence component(std::uint32_t j) const {
    return {1, index, point + j, directions + j * dimensionStep, 1, bitStep};
  }
  void moveTo(std::uint32_t n);
};

/// Writes the next n > 0 components as numbers from a to b, or as they are. The first `delivered` ones of the current
/// point were delivered before. The sequence stays where it is.
template <class T>
void deliver(const DigitalSequence& sequence, std::uint32_t delivered, int n, T* r, T a, T b);

}  // namespace rng

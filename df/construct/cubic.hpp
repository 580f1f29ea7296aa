#pragma once

#include <cstdint>

#include "df/task.hpp"

namespace df {

/// What holds at an end of a cubic spline besides the function's value.
enum class End { NotAKnot, Free, FirstDerivative, SecondDerivative, Periodic };
struct Ends {
  End left, right;
};

/// The ends that a boundary condition stands for; false when it stands for none.
inline bool readEnds(std::int64_t conditionType, Ends& ends) {
  // Bits: 4 and 8 for a first derivative on the left and on the right, 16 and 32 for a second one.
  switch (conditionType) {
    case 1:
      ends = {End::NotAKnot, End::NotAKnot};
      return true;
    case 2:
      ends = {End::Free, End::Free};
      return true;
    case 4 + 8:
      ends = {End::FirstDerivative, End::FirstDerivative};
      return true;
    case 4 + 32:
      ends = {End::FirstDerivative, End::SecondDerivative};
      return true;
    case 16 + 8:
      ends = {End::SecondDerivative, End::FirstDerivative};
      return true;
    case 16 + 32:
      ends = {End::SecondDerivative, End::SecondDerivative};
      return true;
    case 64:
      ends = {End::Periodic, End::Periodic};
      return true;
    default:
      return false;
  }
}

}  // namespace df

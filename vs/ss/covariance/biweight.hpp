#pragma once

#include <cstdint>

namespace ss::covariance {

/// Rocke's translated biweight: an observation at the distance d counts fully below `full`, not at all beyond
/// full + width, and (1 - ((d - full)/width)^2)^2 between them.
struct Biweight {
  double full, width;
};

/// The biweight for p variables that breaks down when more than `breakdown` of the observations are outliers, and gives
/// no weight to the part `rejected` of clean ones. Where there is none, all weights are 1 up to that distance.
Biweight chooseBiweight(std::int64_t p, double breakdown, double rejected);

}  // namespace ss::covariance

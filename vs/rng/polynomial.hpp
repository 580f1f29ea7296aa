#pragma once

#include <cstdint>

#include "platform/export.hpp"

/// x^n mod P over GF(2): bit i of `remainder` becomes the coefficient of x^i. P is given by the exponents of its terms,
/// the highest of which is its degree; terms that come twice cancel. The remainder takes ceil(degree / 32) words;
/// further ones are cleared. Returns 0, or a negative status with the remainder as it was.
OZT_EXPORT int __gakPolyRem(std::uint64_t n, std::int64_t degree, int terms, const std::uint32_t* exponents, int words,
                            std::uint32_t* remainder);

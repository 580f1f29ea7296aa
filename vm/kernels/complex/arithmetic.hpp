#pragma once

#include <cmath>
#include <type_traits>

#include "vm/frame/exports.hpp"

/// What products and quotients of complex numbers share, x + yi standing for the first one and u + vi for the second.
namespace vm {

/// Wide enough for exact products of T, and for quotients and sums of such products that are right when rounded to T.
/// Slow for doubles: only for elements that the vector code leaves.
template <class T>
using Exact = std::conditional_t<sizeof(T) == sizeof(float), double, __float128>;

template <class T>
bool isFinite(const std::complex<T>& z) {
  return std::isfinite(z.real()) && std::isfinite(z.imag());
}
template <class T>
bool hasInfinity(const std::complex<T>& z) {
  return std::isinf(z.real()) || std::isinf(z.imag());
}
template <class T>
bool hasNaN(const std::complex<T>& z) {
  return std::isnan(z.real()) || std::isnan(z.imag());
}

/// The direction of a number with an infinite part: such parts are 1, the others 0, with their signs.
template <class T>
std::complex<T> direction(const std::complex<T>& z) {
  const auto one = [](T x) { return std::copysign(std::isinf(x) ? T(1) : T(0), x); };
  return {one(z.real()), one(z.imag())};
}

/// What there is no result for. Infinities raise the invalid flag, NaNs pass through.
template <class T>
std::complex<T> withoutResult(const std::complex<T>& a, const std::complex<T>& b) {
  const T nan = (a.real() * 0 + a.imag() * 0) + (b.real() * 0 + b.imag() * 0);
  return {nan, nan};
}

/// The status of a result of finite numbers.
template <class T>
int overflow(const std::complex<T>& r) {
  return hasInfinity(r) ? TupStatusOverflow : TupStatusOk;
}

template <class T>
typename Vec<T>::Mask notFinite(Vec<std::complex<T>> z) {
  return isAny<Infinity | NotANumber>(z.re()) | isAny<Infinity | NotANumber>(z.im());
}

/// The lanes in which a part is zero, or so small or large that products and their rounding errors may leave the range
/// of doubles.
template <class... V>
Vec<double>::Mask isExtreme(V... parts) {
  constexpr std::uint64_t lowest = std::bit_cast<std::uint64_t>(0x1p-459),
                          limit = std::bit_cast<std::uint64_t>(0x1p471);
  return (((bits(parts) << 1) - Vec<std::uint64_t>(lowest << 1) >= Vec<std::uint64_t>((limit - lowest) << 1)) | ...);
}

/// The same, but zeros are welcome.
template <class... V>
Vec<double>::Mask isExtremeButZero(V... parts) {
  return ((isExtreme(parts) & ~isAny<Zero>(parts)) | ...);
}
}  // namespace vm

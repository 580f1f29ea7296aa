// Each function is its formula, which holds for most zeros, infinities and NaNs as well. What comes before it are the
// arguments for which it doesn't.
#include "vm/kernels/complex/scalar.hpp"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdint>

#include "vm/numerics/long_double.hpp"

namespace {
using namespace vm::extended;
using Real = long double;
using Complex = std::complex<double>;

constexpr double infinity = INFINITY, noValue = NAN;

bool isSubnormal(double x) {
  constexpr std::uint64_t lowest = std::bit_cast<std::uint64_t>(0x1p-1022);
  return (std::bit_cast<std::uint64_t>(x) << 1) - 1 < (lowest << 1) - 1;
}

/// Both parts rounded. That happens in the x87 unit, so the flags of the SSE unit take a step of their own.
Complex rounded(Real re, Real im) {
  const Complex r(static_cast<double>(re), static_cast<double>(im));
  if (isSubnormal(r.real()) || isSubnormal(r.imag())) {
    volatile double least = 0x1p-1022;
    least = least * least;
  }
  return r;
}

bool hasInfinity(Complex z) { return std::isinf(z.real()) || std::isinf(z.imag()); }

/// iz and -iz
Complex timesI(Complex z) { return {-z.imag(), z.real()}; }
Complex overI(Complex z) { return {z.imag(), -z.real()}; }

/// ln|z|. Next to the unit circle |z|^2 - 1 takes more digits than the unit has.
Real lnOfSize(Complex z) {
  if (hasInfinity(z)) return infinity;
  const Real x = std::fabs(z.real()), y = std::fabs(z.imag()), square = x * x + y * y;
  if (!std::isless(std::fabs(square - 1), 0.03L)) return ln(square) / 2;
  const __float128 greater = std::max(x, y), smaller = std::min(x, y);
  return ln1p(static_cast<Real>((greater - 1) * (greater + 1) + smaller * smaller)) / 2;
}
Real angleOf(Complex z) { return angle(z.imag(), z.real()); }

/// e^(x + iy)
Complex exponentialOf(Real x, Real y) {
  const Real size = exponential(x);
  if (y == 0) return rounded(size, y);
  if (!std::isfinite(y)) {
    if (std::isinf(x)) return x > 0 ? Complex(infinity, noValue) : Complex(0, std::isnan(y) ? 0 : std::copysign(0, y));
    const double none = static_cast<double>(x) * 0 + static_cast<double>(y) * 0;  // an infinity raises the invalid flag
    return {none, none};
  }
  const auto [sine, cosine] = sineCosine(y);
  return rounded(size * cosine, size * sine);
}

/// After Hull, Fairgrieve and Tang: with the distances r and s of the point (a, b) from -1 and 1, a and b not being
/// negative, acos(a + ib) is the angle of the point (a, height), less i times the logarithm.
struct ArcCosine {
  Real height, logarithm;
  ArcCosine(Real a, Real b) {
    const Real r = squareRoot((a + 1) * (a + 1) + b * b), s = squareRoot((a - 1) * (a - 1) + b * b);
    // r - (a + 1), s + |a - 1| and s - |a - 1|, none of them by a difference that cancels.
    const Real fromR = b * b / (r + (a + 1)), more = s + std::fabs(a - 1), less = more == 0 ? 0 : b * b / more;
    const Real mean = (r + s) / 2, meanLess1 = (fromR + (a < 1 ? less : more)) / 2;
    height = squareRoot((mean + a) * (fromR + (a < 1 ? more : less)) / 2);
    logarithm = ln1p(meanLess1 + squareRoot(meanLess1 * (mean + 1)));
  }
};

}  // namespace

OZT_EXPORT Complex ozt_tup_kernel_cexp_scalar(Complex z) { return exponentialOf(z.real(), z.imag()); }

OZT_EXPORT Complex ozt_tup_kernel_clog_scalar(Complex z) { return rounded(lnOfSize(z), angleOf(z)); }

OZT_EXPORT Complex ozt_tup_kernel_clog10_scalar(Complex z) {
  constexpr Real log10e = 0.434294481903251827651128918916605082L;
  // A pole, which raises the flag of a division by zero.
  const Real size = z == 0. ? -1 / std::fabs(z.real()) : lnOfSize(z);
  return rounded(size * log10e, angleOf(z) * log10e);
}

OZT_EXPORT Complex ozt_tup_kernel_cpow_scalar(Complex z, Complex w) {
  const Real u = w.real(), v = w.imag(), size = lnOfSize(z), angle = angleOf(z);
  return exponentialOf(u * size - v * angle, u * angle + v * size);
}

OZT_EXPORT Complex ozt_tup_kernel_csqrt_scalar(Complex z) {
  const Real x = z.real(), y = z.imag();
  if (std::isinf(y)) return {infinity, z.imag()};
  if (std::isinf(x) && std::isnan(y)) return x > 0 ? Complex(infinity, noValue) : Complex(noValue, infinity);
  const Real greater = squareRoot((squareRoot(x * x + y * y) + std::fabs(x)) / 2);
  const Real smaller = x == 0 ? greater : std::fabs(y) / (2 * greater);
  return std::signbit(x) ? rounded(smaller, std::copysign(greater, y)) : rounded(greater, std::copysign(smaller, y));
}

OZT_EXPORT Complex ozt_tup_kernel_ccosh_scalar(Complex z) {
  const double x = z.real(), y = z.imag();
  const auto [sinhX, coshX] = hyperbolicSineCosine(x);
  if (y == 0) return rounded(coshX, std::isnan(x) ? y : std::copysign(1, x) * y);
  if (!std::isfinite(y)) {
    if (x == 0) return {noValue, std::isnan(y) ? -x : x * std::copysign(1, y)};
    return rounded(std::isfinite(x) ? noValue : coshX, noValue);
  }
  const auto [sinY, cosY] = sineCosine(y);
  return rounded(coshX * cosY, sinhX * sinY);
}

OZT_EXPORT Complex ozt_tup_kernel_csinh_scalar(Complex z) {
  const double x = z.real(), y = z.imag();
  const auto [sinhX, coshX] = hyperbolicSineCosine(x);
  if (y == 0) return rounded(sinhX, y);
  if (!std::isfinite(y)) return rounded(x == 0 || !std::isfinite(x) ? sinhX : noValue, noValue);
  const auto [sinY, cosY] = sineCosine(y);
  return rounded(sinhX * cosY, coshX * sinY);
}

OZT_EXPORT Complex ozt_tup_kernel_ctanh_scalar(Complex z) {
  const double x = z.real(), y = z.imag();
  if (std::isnan(x)) return {x, y == 0 ? y : x};
  if (std::isinf(x) && !std::isfinite(y)) return {std::copysign(1, x), std::isnan(y) ? 0 : std::copysign(0, y)};
  // Beyond 1000 the result is the same, and the squares are finite up to there.
  const auto [sinhX, coshX] = hyperbolicSineCosine(std::clamp(x, -1000., 1000.));
  const auto [sinY, cosY] = sineCosine(y);
  const Real square = cosY * cosY + sinhX * sinhX;
  return rounded(sinhX * coshX / square, sinY * cosY / square);
}

OZT_EXPORT Complex ozt_tup_kernel_ccos_scalar(Complex z) { return ozt_tup_kernel_ccosh_scalar(timesI(z)); }
OZT_EXPORT Complex ozt_tup_kernel_csin_scalar(Complex z) { return overI(ozt_tup_kernel_csinh_scalar(timesI(z))); }
OZT_EXPORT Complex ozt_tup_kernel_ctan_scalar(Complex z) { return overI(ozt_tup_kernel_ctanh_scalar(timesI(z))); }

OZT_EXPORT Complex ozt_tup_kernel_cacos_scalar(Complex z) {
  const double x = z.real(), y = z.imag();
  if (hasInfinity(z)) return rounded(angle(std::fabs(y), x), std::isnan(y) ? infinity : std::copysign(infinity, -y));
  if (x == 0 && std::isnan(y)) return {M_PI_2, y};
  const ArcCosine r(std::fabs(x), std::fabs(y));
  return rounded(angle(r.height, x), std::copysign(r.logarithm, -y));
}

OZT_EXPORT Complex ozt_tup_kernel_cacosh_scalar(Complex z) {
  const double x = z.real(), y = z.imag();
  if (hasInfinity(z)) return rounded(infinity, angle(y, x));
  const ArcCosine r(std::fabs(x), std::fabs(y));
  return rounded(r.logarithm, std::copysign(angle(r.height, x), y));
}

OZT_EXPORT Complex ozt_tup_kernel_casinh_scalar(Complex z) {
  const double x = z.real(), y = z.imag();
  if (hasInfinity(z)) return rounded(std::isnan(x) ? infinity : std::copysign(infinity, x), angle(y, std::fabs(x)));
  if (std::isnan(x) && y == 0) return z;
  const ArcCosine r(std::fabs(y), std::fabs(x));
  return rounded(std::copysign(r.logarithm, x), angle(y, r.height));
}

OZT_EXPORT Complex ozt_tup_kernel_catanh_scalar(Complex z) {
  const Real x = z.real(), y = z.imag(), size = std::fabs(x);
  if (hasInfinity(z))
    return {std::isnan(x) ? 0 : std::copysign(0, z.real()), std::isnan(y) ? noValue : std::copysign(M_PI_2, z.imag())};
  if (x == 0 && std::isnan(y)) return z;
  const Real square = (size - 1) * (size - 1) + y * y;
  return rounded(std::copysign(ln1p(4 * size / square), x) / 4, (angle(y, 1 + x) + angle(y, 1 - x)) / 2);
}

OZT_EXPORT Complex ozt_tup_kernel_casin_scalar(Complex z) { return overI(ozt_tup_kernel_casinh_scalar(timesI(z))); }
OZT_EXPORT Complex ozt_tup_kernel_catan_scalar(Complex z) { return overI(ozt_tup_kernel_catanh_scalar(timesI(z))); }

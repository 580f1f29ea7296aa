#pragma once

#include <complex>

#include "platform/export.hpp"

/// Functions of one complex number, for elements that the vector kernels leave. They compute in the x87 unit, which has
/// to be set to 64 bits (X87Control), and round each part of the result once: it is within 0.51 ulp.
///
/// Nothing is reported. A result with a subnormal part raises the underflow flag.
OZT_EXPORT std::complex<double> ozt_tup_kernel_cexp_scalar(std::complex<double> z);
OZT_EXPORT std::complex<double> ozt_tup_kernel_clog_scalar(std::complex<double> z);
OZT_EXPORT std::complex<double> ozt_tup_kernel_clog10_scalar(std::complex<double> z);
OZT_EXPORT std::complex<double> ozt_tup_kernel_csqrt_scalar(std::complex<double> z);
OZT_EXPORT std::complex<double> ozt_tup_kernel_cpow_scalar(std::complex<double> z, std::complex<double> w);

OZT_EXPORT std::complex<double> ozt_tup_kernel_ccos_scalar(std::complex<double> z);
OZT_EXPORT std::complex<double> ozt_tup_kernel_csin_scalar(std::complex<double> z);
OZT_EXPORT std::complex<double> ozt_tup_kernel_ctan_scalar(std::complex<double> z);
OZT_EXPORT std::complex<double> ozt_tup_kernel_ccosh_scalar(std::complex<double> z);
OZT_EXPORT std::complex<double> ozt_tup_kernel_csinh_scalar(std::complex<double> z);
OZT_EXPORT std::complex<double> ozt_tup_kernel_ctanh_scalar(std::complex<double> z);

OZT_EXPORT std::complex<double> ozt_tup_kernel_cacos_scalar(std::complex<double> z);
OZT_EXPORT std::complex<double> ozt_tup_kernel_casin_scalar(std::complex<double> z);
OZT_EXPORT std::complex<double> ozt_tup_kernel_catan_scalar(std::complex<double> z);
OZT_EXPORT std::complex<double> ozt_tup_kernel_cacosh_scalar(std::complex<double> z);
OZT_EXPORT std::complex<double> ozt_tup_kernel_casinh_scalar(std::complex<double> z);
OZT_EXPORT std::complex<double> ozt_tup_kernel_catanh_scalar(std::complex<double> z);

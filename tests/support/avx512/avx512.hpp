#pragma once

/// The AVX-512 intrinsics in steps that any processor with AVX2 and FMA has. Included ahead of the kernel library's
/// sources, they make a copy of the library with the same results and flags as the real one, so that the tests say
/// something on such processors too. Only the estimates rcp14 and rsqrt14 have other last bits.
///
/// Here is what the library uses. Anything else isn't declared, so that the compiler names it: add it to the file of
/// its kind.
#define OZT_STAND_IN

#include <string_view>

#include "tests/support/avx512/conversions.hpp"
#include "tests/support/avx512/integer.hpp"
#include "tests/support/avx512/moves.hpp"
#include "tests/support/avx512/real.hpp"

// Who asks for the instructions finds them.
#define __builtin_cpu_supports(feature) \
  (std::string_view(feature).starts_with("avx512") || __builtin_cpu_supports(feature))

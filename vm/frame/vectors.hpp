#pragma once

#include "simd/elements.hpp"

/// Vector mathematics is written in vectors throughout and doesn't name their namespace.
namespace vm {
using namespace simd;
}

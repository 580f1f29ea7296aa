#pragma once

#include <algorithm>

#include "platform/export.hpp"
#include "simd/lanes.hpp"

/// What the streams of MCG31M1 and MCG59 compute their real numbers from: eight successive terms x, xA, ..., xA^7 of
/// the sequence, and the powers of the multiplier A that lead to those further on. It is a chunk of the stream.
struct Engine {
  std::uint32_t generator;  // 0 for MCG31M1, 1 for MCG59
  std::uint32_t reserved[15];
  simd::Vec<std::uint64_t> pending;
  simd::Vec<std::uint64_t> power[4];  // A^8, A^16, A^24, A^32, each in all lanes
};
static_assert(sizeof(Engine) == 384);

/// By generator: the factors that take its terms to [0, 1].
struct EngineProperty {
  alignas(64) std::uint32_t generator;
  alignas(64) float single_scale[16];
  double double_scale[8];
};
static_assert(sizeof(EngineProperty) == 192);
OZT_EXPORT const EngineProperty ozt_gak_sub_kernel_vrng_zelkavx512_engine_property[2];

/// What a step of k numbers returns: the terms that follow it, and the numbers. There is always a 128-bit vector of
/// them, of which a shorter step fills the first ones.
template <int k, class T>
struct EngineStep {
  static constexpr std::size_t bytes = k * sizeof(T), vector = 16;
  simd::Vec<std::uint64_t> pending;
  T number[std::max(bytes, vector) / sizeof(T)];

  /// Shifts or scales, one a number; a longer step goes through them again.
  static constexpr std::size_t laneBytes = std::clamp(bytes, vector, 4 * vector);
  typedef T Lanes __attribute__((vector_size(laneBytes)));
};

// One step from the terms that are given: of the engine, only the powers are used. The numbers are shift + scale·term.
#define ENGINE_STEP(generator, k, T)                                                            \
  OZT_EXPORT EngineStep<k, T> ozt_gak_sub_kernel_vrng_zelkavx512_##generator##_engine##k##_##T( \
      const Engine* engine, __m512i pending, EngineStep<k, T>::Lanes shift, EngineStep<k, T>::Lanes scale)
#define ENGINE_STEPS_OF(generator, T, STEP) \
  STEP(generator, 1, T)                     \
  STEP(generator, 2, T) STEP(generator, 4, T) STEP(generator, 8, T) STEP(generator, 16, T) STEP(generator, 32, T)
#define ENGINE_STEPS(STEP)              \
  ENGINE_STEPS_OF(mcg31m1, float, STEP) \
  ENGINE_STEPS_OF(mcg31m1, double, STEP) ENGINE_STEPS_OF(mcg59, float, STEP) ENGINE_STEPS_OF(mcg59, double, STEP)
#define DECLARE(generator, k, T) ENGINE_STEP(generator, k, T);
ENGINE_STEPS(DECLARE)
#undef DECLARE

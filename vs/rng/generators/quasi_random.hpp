#pragma once

#include <array>
#include <limits>

#include "platform/core.hpp"
#include "vs/rng/chunks.hpp"
#include "vs/rng/generator.hpp"
#include "vs/rng/generators/digital_sequence.hpp"

namespace rng {

/// Direction numbers of one dimension.
using Directions = std::array<std::uint32_t, 32>;

/// Streams of a digital sequence's components, point after point, from point 1 on. Sobol and Niederreiter streams
/// differ in their direction numbers, and in how many dimensions find room in the state; a caller's larger tables lie
/// in chunks. `Generator` has, besides seed():
///
///     bool findTables(DigitalSequence& sequence) const;     // points the sequence to the chunks, if there are any
template <class Generator, std::uint32_t maxDimension, std::uint32_t planeWords>
struct QuasiRandom : Stream {
  static constexpr std::uint32_t everyComponent = 0xFFFFFFFF;

  std::uint32_t pointIndex;  // of the current point
  std::uint32_t dimension;
  std::uint32_t leapfrogComponent;  // the only one to deliver, or everyComponent
  std::uint32_t pendingCount;       // last components of the current point that are still to come; 0 when all are
  std::uint32_t reserved[8];
  std::uint32_t currentPoint[planeWords];
  std::uint32_t directionTable[maxDimension][33];
  alignas(64) std::uint32_t bitPlanes[32][planeWords];  // the same table, by bits

  /// With one stream for every component, as many as the largest int, a stream gives component k of every point.
  int leapfrog(std::uint32_t k, int streams) {
    if (streams != std::numeric_limits<int>::max() || k >= dimension) return RngStatusNoLeapfrog;
    if (k == leapfrogComponent) return RngStatusOk;
    const bool delivered = pendingCount != 0 && k < dimension - pendingCount;
    DigitalSequence component = points().component(k);
    if (leapfrogComponent != everyComponent) {
      *component.point = 0;  // it was left behind at some earlier point
      component.index = 0;
    }
    if (leapfrogComponent != everyComponent || delivered) component.moveTo(++pointIndex);
    pendingCount = 0;
    leapfrogComponent = k;
    return RngStatusOk;
  }

  int skip(std::uint64_t count) {
    constexpr std::uint32_t last = 0xFFFFFFFE;
    const std::uint64_t whole = count / delivering().dimension;
    if (whole > last || whole + pointIndex > last) return RngStatusNoSkipAhead;
    advance(count);
    return RngStatusOk;
  }

  template <class T>
  int numbers(T* r, int n, T a, T b) {
    const std::int64_t end = std::int64_t{pointIndex} + n;
    if (end < 0 || end > std::numeric_limits<std::uint32_t>::max()) return RngStatusQrngCounterOverflow;
    if (n > 0) {
      const DigitalSequence sequence = delivering();
      deliver(sequence, delivered(sequence), n, r, a, b);
      advance(n);
    }
    return RngStatusOk;
  }

  int restore(bool) {
    const bool fits = dimension > 0 && (dimension <= maxDimension || points().point != currentPoint);
    const bool valid =
        fits && (leapfrogComponent == everyComponent ? pendingCount < dimension
                                                     : leapfrogComponent < dimension && pendingCount == 0);
    return valid ? RngStatusOk : RngStatusBadFileFormat;
  }

 protected:
  /// The dimension that the seeds ask for, where the built-in tables have it.
  static std::uint32_t builtInDimension(std::span<const std::uint32_t> seeds) {
    return seeds.empty() || seeds[0] - 1 >= maxDimension ? 1 : seeds[0];
  }

  /// Where tables go: a row of direction numbers for each dimension, the same by bits if that has a place, and point 1.
  struct Places {
    std::uint32_t* rows;
    std::size_t wordsPerRow;
    std::uint32_t* planes;
    std::size_t wordsPerPlane;
    std::uint32_t* point;
  };
  template <class DirectionsOf>
  static void writeTables(std::uint64_t dimension, const DirectionsOf& directionsOf, const Places& to) {
    for (std::uint64_t j = 0; j < dimension; ++j) {
      const Directions v = directionsOf(j);
      std::copy(v.begin(), v.end(), to.rows + j * to.wordsPerRow);
      to.point[j] = v[0];
      if (to.planes != nullptr)
        for (int c = 0; c < 32; ++c) to.planes[c * to.wordsPerPlane + j] = v[c];
    }
  }

  /// A new chunk for a stream of this dimension, or null.
  std::uint32_t* addTable(ChunkId id, std::uint64_t dimension, bool shared) {
    const std::uint64_t size = *chunkSize(id, dimension);
    void* const data = size > std::numeric_limits<std::uint32_t>::max() ? nullptr : allocate(size);
    if (data == nullptr) return nullptr;
    ChunkKey key = {0, 0};
    if (shared) __gakGenerateNewGlobalRODataTableEntryId(key, reinterpret_cast<std::uintptr_t>(data));
    if (__gakAddChunk(this, id, key, data, size) == RngStatusOk) return static_cast<std::uint32_t*>(data);
    ozt_serv_deallocate(data);
    return nullptr;
  }

  /// Starts a stream whose tables are in their chunks, or else one with these tables in its state.
  int start(std::uint32_t newDimension) {
    pointIndex = 1;
    dimension = newDimension;
    leapfrogComponent = everyComponent;
    pendingCount = 0;
    return RngStatusOk;
  }
  template <class DirectionsOf>
  int start(std::uint32_t newDimension, const DirectionsOf& directionsOf) {
    writeTables(newDimension, directionsOf, {directionTable[0], 33, bitPlanes[0], planeWords, currentPoint});
    return start(newDimension);
  }

 private:
  DigitalSequence points() {
    DigitalSequence sequence{dimension, pointIndex, currentPoint, bitPlanes[0], 1, planeWords};
    static_cast<const Generator*>(this)->findTables(sequence);
    return sequence;
  }
  /// What the stream delivers: one component alone is a sequence too.
  DigitalSequence delivering() {
    return leapfrogComponent == everyComponent ? points() : points().component(leapfrogComponent);
  }
  std::uint32_t delivered(const DigitalSequence& sequence) const {
    return pendingCount == 0 ? 0 : sequence.dimension - pendingCount;
  }
  void advance(std::uint64_t count) {
    DigitalSequence sequence = delivering();
    count += delivered(sequence);
    sequence.moveTo(pointIndex += count / sequence.dimension);
    const std::uint32_t started = count % sequence.dimension;
    pendingCount = started == 0 ? 0 : sequence.dimension - started;
  }
};

}  // namespace rng

#pragma once

#include <array>
#include <bit>
#include <limits>
#include <optional>

#include "platform/core.hpp"
#include "vs/rng/chunks.hpp"
#include "vs/rng/generator.hpp"
#include "vs/rng/generators/digital_sequence.hpp"

namespace rng {

/// Direction numbers V[0] to V[31] of one dimension.
using Directions = std::array<std::uint32_t, 32>;

/// Of a polynomial over GF(2), of which bit k is the coefficient of x^k.
constexpr int degree(std::uint32_t polynomial) { return std::bit_width(polynomial) - 1; }

/// Streams of a digital sequence's components, point after point, from point 1 on. Generators differ in their direction
/// numbers and in how many dimensions find room in the state; a caller's larger tables lie in chunks. A generator has
///
///     static Directions builtInDirections(std::uint64_t j);                         // of dimension j, from 0 on
///     int startWith(std::uint64_t dimension, const auto& directionsOf);             // a caller's direction numbers
///     std::optional<int> startWithPolynomials(std::uint32_t kind, std::uint64_t dimension,
///                                             std::span<const std::uint32_t> table);  // nothing when it isn't one
///     void findTables(DigitalSequence& sequence) const;   // leads it to the tables in chunks, if there are any
template <class Generator, std::uint32_t maxDimension, std::uint32_t planeWords>
struct QuasiRandom : Stream {
  static constexpr std::uint32_t everyComponent = 0xFFFFFFFF, lastPoint = 0xFFFFFFFE;
  static constexpr bool refusesEmptyCount = true;  // when skipping

  std::uint32_t pointIndex;  // of the current point
  std::uint32_t dimension;
  std::uint32_t leapfrogComponent;  // the only one to deliver, or everyComponent
  std::uint32_t pendingCount;       // last components of the current point that are still to come; 0 when all are
  std::uint32_t reserved[8];
  std::uint32_t currentPoint[planeWords];
  std::uint32_t directionTable[maxDimension][33];
  alignas(64) std::uint32_t bitPlanes[32][planeWords];  // the same table, by bits

  /// The seeds are the number of dimensions and, if the caller has tables of his own, a 1, their kind and the tables.
  /// Seeds that make no sense give the built-in tables.
  int seed(std::span<const std::uint32_t> seeds) {
    if (seeds.size() > 3 && static_cast<std::int32_t>(seeds[0]) > 0 && seeds[1] == 1) {
      constexpr std::uint32_t directionNumbers = 4;  // all 32 of every dimension
      const std::uint64_t d = seeds[0];
      const std::span<const std::uint32_t> table = seeds.subspan(3);
      if (seeds[2] == directionNumbers && table.size() >= 32 * d)
        return generator().startWith(d, [=](std::uint64_t j) {
          Directions v;
          std::copy_n(&table[32 * j], 32, v.begin());
          return v;
        });
      if (const auto status = generator().startWithPolynomials(seeds[2], d, table)) return *status;
    }
    const bool builtIn = !seeds.empty() && seeds[0] - 1 < maxDimension;
    return start(builtIn ? seeds[0] : 1, Generator::builtInDirections);
  }

  /// Of as many streams as the largest int says, each gives one component of every point.
  int leapfrog(std::uint32_t k, int streams) {
    if (streams != std::numeric_limits<int>::max() || k >= dimension) return RngStatusNoLeapfrog;
    if (!hasTables()) return StatusBadArgument;
    if (k == leapfrogComponent) return RngStatusOk;
    DigitalSequence component = points().component(k);
    bool delivered = pendingCount != 0 && k < dimension - pendingCount;
    if (leapfrogComponent != everyComponent) {
      // Component k was left behind at some earlier point, so it starts from the origin.
      *component.point = component.index = 0;
      delivered = true;
    }
    if (delivered) component.moveTo(pointIndex += pointIndex <= lastPoint);
    pendingCount = 0;
    leapfrogComponent = k;
    return RngStatusOk;
  }

  int skip(std::uint64_t count) {
    if (!hasTables()) return StatusBadArgument;
    DigitalSequence sequence = delivering();
    const std::uint64_t points = count / sequence.dimension;
    if (points > lastPoint || points + pointIndex > lastPoint) return RngStatusNoSkipAhead;
    advance(sequence, count);
    return RngStatusOk;
  }

  template <class T>
  int numbers(T* r, int n, T a, T b) {
    if (!hasTables()) return StatusBadArgument;
    const std::int64_t end = std::int64_t{pointIndex} + n;
    if (end < 0 || end > std::int64_t{lastPoint} + 1) return RngStatusQrngCounterOverflow;
    if (n > 0) {
      DigitalSequence sequence = delivering();
      deliver(sequence, delivered(sequence), n, r, a, b);
      advance(sequence, n);
    }
    return RngStatusOk;
  }

  int restore(bool) {
    const bool valid = leapfrogComponent == everyComponent ? pendingCount < dimension
                                                           : leapfrogComponent < dimension && pendingCount == 0;
    return hasTables() && valid ? RngStatusOk : RngStatusBadFileFormat;
  }

 protected:
  /// Where tables go: a row of direction numbers for each dimension, the same by bits if there is room, and point 1.
  struct Places {
    std::uint32_t* rows;
    std::size_t wordsPerRow;
    std::uint32_t* planes;
    std::size_t wordsPerPlane;
    std::uint32_t* point;
  };

  /// Starts a stream with these tables, which go to the state unless another place is given.
  template <class DirectionsOf>
  int start(std::uint64_t d, const DirectionsOf& directionsOf, const Places& to) {
    for (std::uint64_t j = 0; j < d; ++j) {
      const Directions v = directionsOf(j);
      std::copy(v.begin(), v.end(), to.rows + j * to.wordsPerRow);
      to.point[j] = v[0];
      if (to.planes != nullptr)
        for (int bit = 0; bit < 32; ++bit) to.planes[bit * to.wordsPerPlane + j] = v[bit];
    }
    pointIndex = 1;
    dimension = d;
    leapfrogComponent = everyComponent;
    pendingCount = 0;
    return RngStatusOk;
  }
  template <class DirectionsOf>
  int start(std::uint64_t d, const DirectionsOf& directionsOf) {
    return start(d, directionsOf, {directionTable[0], 33, bitPlanes[0], planeWords, currentPoint});
  }

  /// A new chunk for a stream of d dimensions, or null.
  std::uint32_t* addTable(ChunkId id, std::uint64_t d, bool shared) {
    const std::uint64_t size = *chunkSize(id, d);
    void* const data = size > std::numeric_limits<std::uint32_t>::max() ? nullptr : allocate(size);
    if (data == nullptr) return nullptr;
    ChunkKey key = {0, 0};
    if (shared) __gakGenerateNewGlobalRODataTableEntryId(key, reinterpret_cast<std::uintptr_t>(data));
    if (__gakAddChunk(this, id, key, data, size) == RngStatusOk) return static_cast<std::uint32_t*>(data);
    ozt_serv_deallocate(data);
    return nullptr;
  }

 private:
  Generator& generator() { return static_cast<Generator&>(*this); }

  /// False when seeding has failed, and when a stream has lost the chunks with its tables, as in a copy that ran out of
  /// memory. The tables in the state are too small then, or empty.
  bool hasTables() {
    const DigitalSequence sequence = points();
    if (dimension == 0 || (dimension > maxDimension && sequence.point == currentPoint)) return false;
    std::uint32_t any = 0;
    for (int bit = 0; bit < 32 && any == 0; ++bit) any = sequence.directions[bit * sequence.bitStep];
    return any != 0;
  }

  DigitalSequence points() {
    DigitalSequence sequence{dimension, pointIndex, currentPoint, bitPlanes[0], 1, planeWords};
    generator().findTables(sequence);
    return sequence;
  }
  /// What the stream delivers: one component alone is a sequence too.
  DigitalSequence delivering() {
    return leapfrogComponent == everyComponent ? points() : points().component(leapfrogComponent);
  }
  std::uint32_t delivered(const DigitalSequence& sequence) const {
    return pendingCount == 0 ? 0 : sequence.dimension - pendingCount;
  }
  void advance(DigitalSequence& sequence, std::uint64_t count) {
    count += delivered(sequence);
    sequence.moveTo(pointIndex += count / sequence.dimension);
    const std::uint32_t begun = count % sequence.dimension;
    pendingCount = begun == 0 ? 0 : sequence.dimension - begun;
  }
};

}  // namespace rng

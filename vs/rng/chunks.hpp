#pragma once

#include <optional>

#include "vs/rng/stream.hpp"

/// Data that outlives a call but doesn't fit into a stream record: a pending Gaussian number, a distribution's set-up,
/// a caller's tables. It is copied, saved and deleted with its stream.

/// 128-bit name of a block that several streams share; {0, 0} for one that belongs to its stream alone.
using ChunkKey = std::uint64_t[2];

struct Chunk {
  std::uint32_t id;
  std::uint32_t size;
  void* data;
  Chunk* next;
  ChunkKey key;
};
static_assert(sizeof(Chunk) == 40);

/// What the chunks hold. Only Sobol's tables are never written again, so only they can be shared.
enum ChunkId : std::uint32_t {
  ChunkGaussianSingle = 1,
  ChunkGaussianDouble = 2,
  ChunkPoisson = 3,
  ChunkNegbinomial = 4,
  ChunkBinomial = 5,
  ChunkHypergeometric = 6,
  ChunkGammaDouble = 7,
  ChunkGammaSingle = 8,
  ChunkSobolTable = 9,
  ChunkNiederreiterTable = 10,
  ChunkSobolPoint = 13,
  ChunkEngine = 14,
};

/// A block that streams share, and how many chunks refer to it.
struct SharedBlock {
  ChunkKey key;
  std::uint32_t references;
  std::uint32_t size;  // 0 when it isn't known
  void* data;
};
static_assert(sizeof(SharedBlock) == 32);

/// Gives the stream a chunk, which owns `data` from then on. With a key that a shared block of the same content has
/// already, the chunk refers to that block and `data` stays the caller's. A null key makes a private chunk.
OZT_EXPORT int __gakAddChunk(Stream* stream, std::uint32_t id, const std::uint64_t* key, void* data,
                             std::uint32_t size);
/// The data of the stream's newest chunk with this id, or null.
OZT_EXPORT void* __gakSearchChunk(const Stream* stream, std::uint32_t id);
OZT_EXPORT std::uint32_t __gakGetNumChunks(const Stream* stream);
OZT_EXPORT void __gakDeleteChunksById(Stream* stream, std::uint32_t id);
OZT_EXPORT void __gakDeleteChunks(Stream* stream);
/// Adds copies of all chunks; the list comes out in reverse order. On a failure the destination is left without chunks.
OZT_EXPORT int __gakCopyChunks(Stream* destination, const Stream* source);

OZT_EXPORT int __gakFindGlobRODataTableEntry(SharedBlock** out, const std::uint64_t* key);
OZT_EXPORT int __gakCreateGlobRODataTableEntry(SharedBlock** out, const std::uint64_t* key, void* data);
OZT_EXPORT void __gakRegisterGlobRODataReference(Chunk* chunk, const std::uint64_t* key);
OZT_EXPORT void __gakUnregisterGlobRODataReference(const std::uint64_t* key);
/// Fills in a key that no shared block has, with `value` as its second word.
OZT_EXPORT int __gakGenerateNewGlobalRODataTableEntryId(std::uint64_t* key, std::uint64_t value);

namespace rng {

/// A cleared block for a stream or a chunk, or null: what is never written must not reach a saved stream.
void* allocate(std::size_t size);

/// The bytes that a chunk has, in quasi-random streams those of this dimension; none when its holder chooses them.
std::optional<std::uint64_t> chunkSize(std::uint32_t id, std::uint64_t dimension = 0);

}  // namespace rng

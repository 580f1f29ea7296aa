// Chunks, and the table of blocks that streams share. The table's lock covers every look-up together with what follows
// from it.
#include "vs/rng/chunks.hpp"

#include <x86intrin.h>

#include <array>
#include <cstring>

#include "platform/memory.hpp"

namespace {

constinit std::array<SharedBlock, 128> table{};
constinit std::uint32_t blocks = 0;  // in use: the first ones of the table
constinit std::uint32_t tableLock = 0;

struct TableLock {
  TableLock() { ozt_serv_lock(&tableLock); }
  ~TableLock() { ozt_serv_unlock(&tableLock); }
  TableLock(const TableLock&) = delete;
};

bool isPrivate(const std::uint64_t* key) { return key == nullptr || (key[0] == 0 && key[1] == 0); }

// The three below run under the lock.
SharedBlock* find(const std::uint64_t* key) {
  if (isPrivate(key)) return nullptr;
  for (std::uint32_t i = 0; i < blocks; ++i) {
    SharedBlock& block = table[i];
    if (block.key[0] == key[0] && block.key[1] == key[1]) return &block;
  }
  return nullptr;
}

SharedBlock* enter(const std::uint64_t* key, void* data, std::uint32_t size) {
  SharedBlock& block = table[blocks++];
  block = {{key[0], key[1]}, 1, size, data};
  return &block;
}

// False when no block has the key. The last block fills the gap that a removed one leaves.
bool dropReference(const std::uint64_t* key) {
  SharedBlock* block = find(key);
  if (block == nullptr) return false;
  if (--block->references == 0) {
    core::release(block->data);
    *block = table[--blocks];
  }
  return true;
}

// A key can come from a saved stream, so it alone doesn't prove that two blocks are the same.
bool sameContent(const SharedBlock& block, const void* data, std::uint32_t size) {
  return data == nullptr || data == block.data || (size == block.size && std::memcmp(data, block.data, size) == 0);
}

void release(Chunk* chunk) {
  bool shared;
  {
    TableLock lock;
    shared = dropReference(chunk->key);
  }
  if (!shared) core::release(chunk->data);
  ozt_serv_deallocate(chunk);
}

}  // namespace

void* rng::allocate(std::size_t size) {
  void* block = ozt_serv_allocate(size, blockAlignment);
  return block == nullptr ? nullptr : std::memset(block, 0, size);
}

std::optional<std::uint64_t> rng::chunkSize(std::uint32_t id, std::uint64_t dimension) {
  // Sobol: a row of 32 direction numbers for each dimension, then the same as 32 planes of whole vectors.
  switch (id) {
    case ChunkGaussianSingle:
      return 2 * sizeof(float);
    case ChunkGaussianDouble:
      return 2 * sizeof(double);
    case ChunkPoisson:
      return 696;
    case ChunkNegbinomial:
      return 1328;
    case ChunkBinomial:
      return 544;
    case ChunkGammaDouble:
      return 2 * sizeof(double);
    case ChunkGammaSingle:
      return 2 * sizeof(float);
    case ChunkSobolTable:
      return 4 * (64 * dimension - 128 * (dimension % 16) + 2048);
    case ChunkNiederreiterTable:
      return 4 * 33 * dimension;
    case ChunkSobolPoint:
      return 4 * dimension;
    case ChunkEngine:
      return 384;
    default:
      return std::nullopt;
  }
}

OZT_EXPORT int __gakAddChunk(Stream* stream, std::uint32_t id, const std::uint64_t* key, void* data,
                             std::uint32_t size) {
  Chunk* chunk = static_cast<Chunk*>(rng::allocate(sizeof(Chunk)));
  if (chunk == nullptr) return RngStatusNoMemory;
  *chunk = {id, size, data, stream->chunks, {0, 0}};
  if (!isPrivate(key)) {
    TableLock lock;
    SharedBlock* block = find(key);
    bool shared = false;
    if (block == nullptr) {
      // The last place of the table is left to those who enter blocks themselves.
      shared = blocks < table.size() - 1;
      if (shared) enter(key, data, size);
    } else if (sameContent(*block, data, size)) {
      shared = true;
      ++block->references;
      chunk->data = block->data;
    }
    if (shared) std::memcpy(chunk->key, key, sizeof chunk->key);
  }
  stream->chunks = chunk;
  return RngStatusOk;
}

OZT_EXPORT void* __gakSearchChunk(const Stream* stream, std::uint32_t id) {
  for (const Chunk* chunk = stream->chunks; chunk != nullptr; chunk = chunk->next)
    if (chunk->id == id) return chunk->data;
  return nullptr;
}

OZT_EXPORT std::uint32_t __gakGetNumChunks(const Stream* stream) {
  std::uint32_t count = 0;
  for (const Chunk* chunk = stream->chunks; chunk != nullptr; chunk = chunk->next) ++count;
  return count;
}

OZT_EXPORT void __gakDeleteChunksById(Stream* stream, std::uint32_t id) {
  for (Chunk** link = &stream->chunks; *link != nullptr;) {
    Chunk* chunk = *link;
    if (chunk->id == id) {
      *link = chunk->next;
      release(chunk);
    } else {
      link = &chunk->next;
    }
  }
}

OZT_EXPORT void __gakDeleteChunks(Stream* stream) {
  while (Chunk* chunk = stream->chunks) {
    stream->chunks = chunk->next;
    release(chunk);
  }
}

OZT_EXPORT int __gakCopyChunks(Stream* destination, const Stream* source) {
  for (const Chunk* chunk = source->chunks; chunk != nullptr; chunk = chunk->next) {
    // The source's own reference keeps a shared block alive meanwhile.
    const bool shared = !isPrivate(chunk->key);
    void* data = shared ? chunk->data : ozt_serv_allocate(chunk->size, blockAlignment);
    if (data == nullptr || (!shared && ozt_serv_memcpy_s(data, chunk->size, chunk->data, chunk->size) != 0) ||
        __gakAddChunk(destination, chunk->id, chunk->key, data, chunk->size) < 0) {
      if (!shared) core::release(data);
      __gakDeleteChunks(destination);
      return RngStatusNoMemory;
    }
  }
  return RngStatusOk;
}

OZT_EXPORT int __gakFindGlobRODataTableEntry(SharedBlock** out, const std::uint64_t* key) {
  if (isPrivate(key)) return RngStatusNoTableEntry;
  TableLock lock;
  SharedBlock* block = find(key);
  if (block == nullptr) return RngStatusNoTableEntry;
  *out = block;
  return RngStatusOk;
}

OZT_EXPORT int __gakCreateGlobRODataTableEntry(SharedBlock** out, const std::uint64_t* key, void* data) {
  TableLock lock;
  if (blocks == table.size()) return RngStatusTableFull;
  *out = enter(key, data, 0);
  return RngStatusOk;
}

OZT_EXPORT void __gakRegisterGlobRODataReference(Chunk* chunk, const std::uint64_t* key) {
  TableLock lock;
  if (SharedBlock* block = find(key)) {
    ++block->references;
    chunk->data = block->data;
  }
}

OZT_EXPORT void __gakUnregisterGlobRODataReference(const std::uint64_t* key) {
  TableLock lock;
  dropReference(key);
}

OZT_EXPORT int __gakGenerateNewGlobalRODataTableEntryId(std::uint64_t* key, std::uint64_t value) {
  SharedBlock* taken;
  do {
    key[0] = __rdtsc();
    key[1] = value;
  } while (__gakFindGlobRODataTableEntry(&taken, key) == RngStatusOk);
  return RngStatusOk;
}

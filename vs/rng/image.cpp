// Saving streams to files and to memory, and loading them again.
//
// An image is a header, the generator's state and the chunks, newest first. Everything is little-endian and without
// gaps. Files come from anywhere, so loading believes nothing: sizes must be the known ones, and the generator checks
// its own state before the stream is handed out.
#include <sys/stat.h>

#include <cstdio>
#include <cstring>
#include <limits>

#include "platform/core.hpp"
#include "vs/rng/chunks.hpp"

namespace {

struct Header {
  std::uint8_t version;
  char magic[3];
  std::uint16_t size;  // of this header
  std::uint16_t reserved;
  std::uint32_t stateBytes;
  std::uint16_t chunks;
  std::uint16_t reserved2;
  std::uint32_t generator;
};
static_assert(sizeof(Header) == 20);

// Versions 0 and 1. Chunks had no keys in version 0.
struct OlderHeader {
  std::uint8_t version;
  char magic[3];
  std::uint16_t unused;
  std::uint16_t stateBytes;
  std::uint16_t chunks;
  std::uint16_t unused2;
  std::uint32_t generator;
};
static_assert(sizeof(OlderHeader) == 16);

constexpr int currentVersion = 2;
constexpr char magic[3] = {'R', 'N', 'G'};

constexpr std::size_t chunkHead = sizeof Chunk::id + sizeof Chunk::key + sizeof Chunk::size;

std::uint32_t stateBytes(const Stream& stream) { return rng::propertiesOf(stream).state_size - sizeof(Stream); }

// Where an image is written to: a file, or else memory.
struct Sink {
  std::FILE* file;
  char* memory;

  bool write(const void* data, std::size_t size) {
    if (file != nullptr) return std::fwrite(data, 1, size, file) == size;
    std::memcpy(memory, data, size);
    memory += size;
    return true;
  }
};

int save(const Stream& stream, Sink out) {
  const std::uint32_t chunks = __gakGetNumChunks(&stream);
  if (chunks > std::numeric_limits<std::uint16_t>::max()) return RngStatusBadFileFormat;
  Header header{currentVersion,  {}, sizeof header, 0, stateBytes(stream), static_cast<std::uint16_t>(chunks), 0,
                stream.generator};
  std::memcpy(header.magic, magic, sizeof magic);
  bool written = out.write(&header, sizeof header) && out.write(&stream + 1, header.stateBytes);
  for (const Chunk* chunk = stream.chunks; written && chunk != nullptr; chunk = chunk->next)
    written = out.write(&chunk->id, sizeof chunk->id) && out.write(&chunk->key, sizeof chunk->key) &&
              out.write(&chunk->size, sizeof chunk->size) && out.write(chunk->data, chunk->size);
  return written ? RngStatusOk : RngStatusFileWrite;
}

// Where an image is read from. What can still be read is known of a file, not of memory.
struct Source {
  std::FILE* file;
  const char* memory;
  std::uint64_t left = std::numeric_limits<std::uint64_t>::max();

  bool read(void* data, std::size_t size) {
    if (size > left) return false;
    left -= size;
    if (file != nullptr) return std::fread(data, 1, size, file) == size;
    std::memcpy(data, memory, size);
    memory += size;
    return true;
  }
};

int readHeader(Source& in, Header& header) {
  constexpr std::size_t start = sizeof header.version + sizeof header.magic;
  if (!in.read(&header, start)) return RngStatusFileRead;
  if (header.version == currentVersion) {
    if (!in.read(&header.size, sizeof header - start)) return RngStatusFileRead;
  } else {
    OlderHeader older;
    std::memcpy(&older, &header, start);
    if (!in.read(&older.unused, sizeof older - start)) return RngStatusFileRead;
    header = {older.version, {}, sizeof header, 0, older.stateBytes, older.chunks, 0, older.generator};
    std::memcpy(header.magic, older.magic, sizeof magic);
  }

  // Some writers put the version behind the three letters.
  char first[start];
  std::memcpy(first, &header, start);
  const bool versionFirst = std::memcmp(first + 1, magic, sizeof magic) == 0;
  if (!versionFirst && std::memcmp(first, magic, sizeof magic) != 0) return RngStatusBadFileFormat;
  if (static_cast<std::uint8_t>(first[versionFirst ? 0 : 3]) > currentVersion) return RngStatusBadFileVersion;

  GeneratorProperties properties;
  const bool valid = __gakGetBrngProperties(static_cast<int>(header.generator), &properties) == RngStatusOk &&
                     header.stateBytes == properties.state_size - sizeof(Stream) && header.size >= sizeof header;
  return valid ? RngStatusOk : RngStatusBadFileFormat;
}

int readChunk(Source& in, int version, Stream* stream) {
  std::uint32_t id, size;
  ChunkKey key = {0, 0};
  if (version > currentVersion || !in.read(&id, sizeof id) || (version > 0 && !in.read(key, sizeof key)) ||
      !in.read(&size, sizeof size) || size > in.left)
    return RngStatusFileRead;

  // Quasi-random streams have their dimension in the second word of the state.
  const std::uint32_t* state = reinterpret_cast<const std::uint32_t*>(stream + 1);
  const auto known = rng::chunkSize(id, stateBytes(*stream) < 8 ? 0 : state[1]);
  if (known && *known != size) return RngStatusBadFileFormat;
  if (id == ChunkHypergeometric && size < 3 * sizeof(double)) return RngStatusBadFileFormat;  // its parameters
  // What a stream writes to must stay its own, whatever key the image gives. Ids beyond ours are the caller's.
  if (id <= ChunkEngine && id != ChunkSobolTable) key[0] = key[1] = 0;

  void* data = rng::allocate(size);
  if (data == nullptr) return RngStatusNoMemory;
  const bool isRead = in.read(data, size);
  // The set-up of a distribution follows from its parameters. It is made anew rather than trusted.
  if (id >= ChunkPoisson && id <= ChunkHypergeometric) std::memset(data, 0, size);
  int status = isRead ? __gakAddChunk(stream, id, key, data, size) : RngStatusFileRead;
  const bool taken = status == RngStatusOk && stream->chunks->data == data;
  if (!taken) ozt_serv_deallocate(data);
  return status;
}

int load(Stream** out, Source in) {
  *out = nullptr;
  Header header;
  int status = readHeader(in, header);
  if (status < 0) return status;

  Stream* stream = nullptr;
  status = rng::allocateStream(&stream, header.generator);
  if (status < 0) return status;
  if (!in.read(stream + 1, header.stateBytes)) status = RngStatusFileRead;
  for (int i = 0; status == RngStatusOk && i < header.chunks; ++i) status = readChunk(in, header.version, stream);
  if (status == RngStatusOk) status = rng::restoreState(stream, in.file != nullptr);
  if (status == RngStatusOk)
    *out = stream;
  else
    __gakDeleteStream(&stream);
  return status;
}

// Opens the file, hands it to `use` and closes it.
template <class Use>
int withFile(const char* name, int length, const char* mode, Use use) {
  std::FILE* file;
  if (length < 0) {
    file = std::fopen(name, mode);
  } else {
    char* terminated = static_cast<char*>(rng::allocate(std::size_t{1} + length));
    if (terminated == nullptr) return RngStatusNoMemory;
    std::memcpy(terminated, name, length);
    file = std::fopen(terminated, mode);
    ozt_serv_deallocate(terminated);
  }
  if (file == nullptr) return RngStatusFileOpen;
  const int status = use(file);
  return std::fclose(file) == 0 ? status : RngStatusFileClose;
}

}  // namespace

OZT_EXPORT int __gakGetStreamSize(const Stream* stream) {
  std::size_t size = sizeof(Header) + stateBytes(*stream);
  for (const Chunk* chunk = stream->chunks; chunk != nullptr; chunk = chunk->next) size += chunkHead + chunk->size;
  return static_cast<int>(size);
}

OZT_EXPORT int __gakSaveStreamF(const Stream* stream, const char* name, int length) {
  return withFile(name, length, "wb", [&](std::FILE* file) { return save(*stream, {file, nullptr}); });
}

OZT_EXPORT int __gakSaveStreamM(const Stream* stream, void* memory) {
  return save(*stream, {nullptr, static_cast<char*>(memory)});
}

OZT_EXPORT int __gakLoadStreamF(Stream** out, const char* name, int length) {
  *out = nullptr;
  const int status = withFile(name, length, "rb", [&](std::FILE* file) {
    struct stat info;
    if (fstat(fileno(file), &info) != 0 || !S_ISREG(info.st_mode)) return load(out, {file, nullptr});
    return load(out, {file, nullptr, static_cast<std::uint64_t>(info.st_size)});
  });
  if (status < 0 && *out != nullptr) __gakDeleteStream(out);
  return status;
}

OZT_EXPORT int __gakLoadStreamM(Stream** out, const void* memory) {
  const int status = load(out, {nullptr, static_cast<const char*>(memory)});
  return status == RngStatusBadFileFormat || status == RngStatusBadFileVersion ? RngStatusBadMemoryFormat : status;
}

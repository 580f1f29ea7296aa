// Making, moving, copying and deleting streams.
#include "vs/rng/stream.hpp"

#include <cstring>

#include "platform/core.hpp"
#include "vs/rng/chunks.hpp"

namespace {

int newRecord(Stream** out, const GeneratorProperties& properties, int identifier) {
  *out = static_cast<Stream*>(rng::allocate(properties.state_size));
  if (*out == nullptr) return RngStatusNoMemory;
  **out = {static_cast<std::uint32_t>(identifier), 1, nullptr};
  return RngStatusOk;
}

// The state without the stream's head.
void copyState(Stream* destination, const Stream* source) {
  // Starting one Stream further on keeps the destination's identifier and chunk list. The size
  // comes from the source, so both must be of the same generator.
  std::memcpy(destination + 1, source + 1, rng::propertiesOf(*source).state_size - sizeof(Stream));
}

// The older and the current identifiers of one generator lead to the same functions and the same member.
bool sameGenerator(const Stream& a, const Stream& b) {
  // Compares what the rows hold, not where they lie: 7 and 0x500003 are in different tables but
  // name the same member.
  const GeneratorProperties &p = rng::propertiesOf(a), &q = rng::propertiesOf(b);
  return p.init_stream == q.init_stream && p.state_size == q.state_size && rng::memberOf(a) == rng::memberOf(b);
}

int init(int method, Stream* stream, int n, const void* params) {
  return rng::propertiesOf(*stream).init_stream(method, stream, n, params);
}

}  // namespace

OZT_EXPORT int __gakAllocateStream(Stream** out, const GeneratorProperties* table, int identifier, int row,
                                   int member) {
  const int status = __gakIsBrngValid(table, row, member);
  return status < 0 ? status : newRecord(out, table[row], identifier);
}

OZT_EXPORT int __gakNewStreamEx(Stream** out, int identifier, int n, const std::uint32_t* seeds) {
  int row, member;
  const GeneratorProperties* table = __gakGetBrngBaseOffset(identifier, &row, &member);
  // Must pass before table[row] is read, as a decoded row can lie outside the table: 0x7FF00000
  // gives row 2046, and there are 512.
  int status = __gakIsBrngValid(table, row, member);
  if (status < 0) return status;
  // Abstract streams take no seeds: they have constructors of their own.
  if (table[row].seed_words == 0) return RngStatusBadGenerator;
  status = newRecord(out, table[row], identifier);
  return status < 0 ? status : init(InitSeed, *out, n, seeds);
}

OZT_EXPORT int __gakLeapfrogStream(Stream* stream, int k, int streams) {
  // The number of streams travels as n and k by its address. Zero streams is left for the
  // generator to judge.
  return streams < 0 ? RngStatusBadStreamCount : init(InitLeapfrog, stream, streams, &k);
}

OZT_EXPORT int __gakSkipAheadStream(Stream* stream, std::uint64_t count) {
  return init(InitSkipAhead, stream, 2, &count);
}

OZT_EXPORT int __gakSkipAheadStreamEx(Stream* stream, int n, const std::uint64_t* count) {
  return init(InitSkipAheadEx, stream, n, count);
}

OZT_EXPORT int __gakDeleteStream(Stream** stream) {
  // The chunk list hangs from the stream's head, so it has to go before the block does.
  __gakDeleteChunks(*stream);
  ozt_serv_deallocate(*stream);
  *stream = nullptr;
  return RngStatusOk;
}

// The copy keeps the source's identifier in whichever form it was given. Its record starts without
// chunks, so there are none to delete before the source's are copied.
OZT_EXPORT int __gakCopyStream(Stream** out, const Stream* source) {
  const int status = rng::allocateStream(out, source->generator);
  if (status < 0) return status;
  copyState(*out, source);
  return __gakCopyChunks(*out, source);
}

OZT_EXPORT int __gakCopyStreamState(Stream* destination, const Stream* source) {
  // Otherwise the deletion below would take away the very chunks that are to be copied.
  if (destination == source) return RngStatusOk;
  if (!sameGenerator(*destination, *source)) return RngStatusBadGenerator;
  copyState(destination, source);
  // The head still holds the destination's old chunks, since copyState() passes over it.
  __gakDeleteChunks(destination);
  return __gakCopyChunks(destination, source);
}

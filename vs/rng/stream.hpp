#pragma once

#include <cstdint>

#include "platform/export.hpp"

/// Random streams as callers see them: the stream record, the registry of generators, the operations on streams.

/// Every function returns one of these, negative for a failure, unless it says otherwise.
enum RngStatus : int {
  RngStatusOk = 0,
  RngStatusBadInitMethod = -2,
  StatusBadArgument = -3,
  RngStatusNoMemory = -4,
  RngStatusNullPointer = -5,
  RngStatusBadGenerator = -1000,
  RngStatusNoLeapfrog = -1002,
  RngStatusNoSkipAhead = -1003,
  RngStatusNoSkipAheadEx = -1004,
  RngStatusBadStateSize = -1008,
  RngStatusBadWordSize = -1009,
  RngStatusBadSeedCount = -1010,
  RngStatusBadBitCount = -1011,
  RngStatusQrngCounterOverflow = -1012,
  RngStatusBadStreamCount = -1013,
  RngStatusBitsNotSupported = -1014,
  RngStatusFileClose = -1100,
  RngStatusFileOpen = -1101,
  RngStatusFileWrite = -1102,
  RngStatusFileRead = -1103,
  RngStatusBadFileFormat = -1110,
  RngStatusBadFileVersion = -1111,
  RngStatusCallbackFailed = -1120,
  RngStatusCallbackEmpty = -1121,
  RngStatusWrongStreamKind = -1122,
  RngStatusNoRdrand = -1130,
  RngStatusRdrandFailed = -1131,
  RngStatusNoAes = -1140,
  RngStatusBadProbabilities = -1150,
  RngStatusBadMemoryFormat = -1200,
  RngStatusNoTableEntry = -3000,
  RngStatusTableFull = -3001,
};

struct Chunk;

/// The head of every stream. The generator's state follows it in the same block; its size is in the registry.
struct Stream {
  std::uint32_t generator;  // the identifier that the caller gave, in its current or its older form
  std::uint32_t one;        // always 1
  Chunk* chunks;            // most recently added first
};
static_assert(sizeof(Stream) == 16);

/// What a generator's InitStream function is asked to do.
enum InitMethod : int { InitSeed, InitLeapfrog, InitSkipAhead, InitSkipAheadEx };

/// A row of the registry. Callers register generators of their own in this form.
struct GeneratorProperties {
  std::int32_t state_size;  // bytes of a whole stream, its head included
  std::int32_t seed_words;  // 32-bit words that seeding takes
  std::int32_t may_return_zero;
  std::int32_t word_bytes;  // of one integer output: 4, 8 or 16
  std::int32_t bit_count;   // significant bits of one integer output
  /// `params`: for InitSeed n seed words; for InitLeapfrog this stream's 32-bit number among n interleaved ones; for
  /// InitSkipAhead a 64-bit count (n is 2); for InitSkipAheadEx a count of n 64-bit words, the lowest first.
  int (*init_stream)(int method, Stream* stream, int n, const void* params);
  /// n uniform numbers on [a, b), or n raw words.
  int (*output_single)(Stream* stream, int n, float* r, float a, float b);
  int (*output_double)(Stream* stream, int n, double* r, double a, double b);
  int (*output_integer)(Stream* stream, int n, std::uint32_t* r);
};
static_assert(sizeof(GeneratorProperties) == 56);

// The registry has two tables. An identifier from 0x100000 up names row (identifier >> 20) - 1 of the current one and,
// in its low 20 bits, the member of the row's set; older identifiers, 0 to 278, name the rows of the other.
inline constexpr int registryRows = 512;
/// Finds the table, row and member of an identifier, valid or not.
OZT_EXPORT const GeneratorProperties* __gakGetBrngBaseOffset(int identifier, int* row, int* member);
OZT_EXPORT int __gakIsBrngValid(const GeneratorProperties* table, int row, int member);
OZT_EXPORT int __gakGetBrngProperties(int identifier, GeneratorProperties* properties);
/// Returns the new generator's identifier. Not to be called by two threads at once.
OZT_EXPORT int __gakRegisterBrng(const GeneratorProperties* properties);
OZT_EXPORT int __gakGetNumRegBrngs();
OZT_EXPORT int __gakGetStreamStateBrng(const Stream* stream);

// Streams. A refused identifier leaves *out as it was; a failed allocation makes it null; when the generator refuses,
// the stream is the caller's to delete.
OZT_EXPORT int __gakNewStreamEx(Stream** out, int identifier, int n, const std::uint32_t* seeds);
/// A stream whose state is still to be filled in (it is zero).
OZT_EXPORT int __gakAllocateStream(Stream** out, const GeneratorProperties* table, int identifier, int row, int member);
OZT_EXPORT int __gakDeleteStream(Stream** stream);
OZT_EXPORT int __gakCopyStream(Stream** out, const Stream* source);
/// Gives a stream the state and the chunks of another one of the same generator.
OZT_EXPORT int __gakCopyStreamState(Stream* destination, const Stream* source);
OZT_EXPORT int __gakLeapfrogStream(Stream* stream, int k, int streams);
OZT_EXPORT int __gakSkipAheadStream(Stream* stream, std::uint64_t count);
OZT_EXPORT int __gakSkipAheadStreamEx(Stream* stream, int n, const std::uint64_t* count);

// Abstract streams deliver the numbers that a callback writes into the caller's ring buffer of n numbers; those of the
// double and single kinds lie on [a, b). The callback gets the stream and the buffer, and the addresses of n, of the
// number of values wanted, of the number of free places and of the first free one. It returns how many it wrote, in
// order from there on, the place after the last one being the first. Buffer and callback must outlive the stream.
template <class T>
using RefillBuffer = int (*)(Stream* stream, int* n, T* buffer, int* wanted, int* free, int* place);
OZT_EXPORT int __gakiNewAbstractStream(Stream** out, int n, std::uint32_t* buffer, RefillBuffer<std::uint32_t> refill);
OZT_EXPORT int __gakdNewAbstractStream(Stream** out, int n, double* buffer, RefillBuffer<double> refill, double a,
                                       double b);
OZT_EXPORT int __gaksNewAbstractStream(Stream** out, int n, float* buffer, RefillBuffer<float> refill, float a,
                                       float b);

// Images: a stream saved in a file, or in memory of __gakGetStreamSize bytes. A file's name has the given length, or
// ends in a zero when the length is negative. A failed load makes *out null.
OZT_EXPORT int __gakSaveStreamF(const Stream* stream, const char* name, int length);
OZT_EXPORT int __gakLoadStreamF(Stream** out, const char* name, int length);
OZT_EXPORT int __gakSaveStreamM(const Stream* stream, void* memory);
OZT_EXPORT int __gakLoadStreamM(Stream** out, const void* memory);
OZT_EXPORT int __gakGetStreamSize(const Stream* stream);

// What the processor can do: non-zero for yes.
OZT_EXPORT int __gakCPUisRDRAND();
OZT_EXPORT int __gakCPUisAES();
OZT_EXPORT int __gakCPUisVAES();

/// The identifiers of the built-in generators, such as rng::id::MT19937; those of a set count up from here.
namespace rng::id {
enum Row {
#define GENERATOR(NAME, ...) Row##NAME,
#include "vs/rng/generators.def"
#undef GENERATOR
};
#define GENERATOR(NAME, ...) inline constexpr int NAME = (Row##NAME + 1) << 20;
#include "vs/rng/generators.def"
#undef GENERATOR
}  // namespace rng::id

namespace rng {

/// The registry row of a stream.
inline const GeneratorProperties& propertiesOf(const Stream& stream) {
  int row, member;
  const GeneratorProperties* table = __gakGetBrngBaseOffset(static_cast<int>(stream.generator), &row, &member);
  return table[row];
}

/// The stream's member number in its generator's set.
inline int memberOf(const Stream& stream) {
  int row, member;
  __gakGetBrngBaseOffset(static_cast<int>(stream.generator), &row, &member);
  return member;
}

/// __gakAllocateStream for an identifier that is yet to be decoded.
inline int allocateStream(Stream** out, std::uint32_t identifier) {
  int row, member;
  const GeneratorProperties* table = __gakGetBrngBaseOffset(static_cast<int>(identifier), &row, &member);
  return __gakAllocateStream(out, table, static_cast<int>(identifier), row, member);
}

/// Called when a stream has been loaded from an image: lets its generator check the state and rebuild what it must.
int restoreState(Stream* stream, bool fromFile);

}  // namespace rng

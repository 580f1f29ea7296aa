// The generators that streams can be made of: those of generators.def, and those that callers register.
#include <algorithm>
#include <array>

#include "vs/rng/stream.hpp"

// The functions of each generator stand in its own file.
#define GENERATOR(N, ...)                                                  \
  OZT_EXPORT int __gakBRng##N##InitStream(int, Stream*, int, const void*); \
  OZT_EXPORT int __gaksBRng##N(Stream*, int, float*, float, float);        \
  OZT_EXPORT int __gakdBRng##N(Stream*, int, double*, double, double);     \
  OZT_EXPORT int __gakiBRng##N(Stream*, int, std::uint32_t*);              \
  namespace rng {                                                          \
  int restore##N(Stream*, bool);                                           \
  }
#include "vs/rng/generators.def"
#undef GENERATOR

namespace {

// The order of generators.def fixes a generator's row here, in restore, in members and in rng::id,
// so moving an entry there changes identifiers.
#define GENERATOR(N, size, seeds, zero, bytes, bits, members) \
  {size, seeds, zero, bytes, bits, __gakBRng##N##InitStream, __gaksBRng##N, __gakdBRng##N, __gakiBRng##N},
constexpr GeneratorProperties builtIn[] = {
#include "vs/rng/generators.def"
};
#undef GENERATOR

#define GENERATOR(N, ...) rng::restore##N,
constexpr int (*restore[])(Stream*, bool) = {
#include "vs/rng/generators.def"
};
#undef GENERATOR

// Older identifiers: 0 to 3 are the first four rows, the Wichmann-Hill members one each, then Sobol and Niederreiter.
constexpr int wichmannHill = 4, wichmannHillMembers = 273, olderIdentifiers = wichmannHill + wichmannHillMembers + 2;

// 4 to 276 all give row 4, 277 gives 277 - 273 + 1 = 5, and 278 gives 6.
constexpr int currentRow(int olderIdentifier) {
  return olderIdentifier < wichmannHill ? olderIdentifier
                                        : std::max(wichmannHill, olderIdentifier - wichmannHillMembers + 1);
}

constexpr int firstIdentifier = 1 << 20;

using Table = std::array<GeneratorProperties, registryRows>;

// Writable, because registration fills the rows after the built-in ones.
constinit Table currentTable = [] {
  Table rows{};
  std::copy(std::begin(builtIn), std::end(builtIn), rows.begin());
  return rows;
}();

// One row for each older identifier, so the Wichmann-Hill row is repeated 273 times.
constexpr Table olderTable = [] {
  Table rows{};
  for (int i = 0; i < olderIdentifiers; ++i) rows[i] = builtIn[currentRow(i)];
  return rows;
}();

constinit int rowsInUse = std::size(builtIn);

// Of each row of the current table.
constinit int members[registryRows] = {
#define GENERATOR(N, size, seeds, zero, bytes, bits, members) members,
#include "vs/rng/generators.def"
#undef GENERATOR
};

}  // namespace

// Both forms of an identifier agree on the member: 0x500003 gives row 4, member 3 of the current
// table, and 7 gives row 4, member 3 of the older one. Nothing is refused here; a negative
// identifier comes out as a negative row, which __gakIsBrngValid() turns down.
OZT_EXPORT const GeneratorProperties* __gakGetBrngBaseOffset(int identifier, int* row, int* member) {
  if (identifier >= firstIdentifier) {
    *row = (identifier >> 20) - 1;
    *member = identifier & (firstIdentifier - 1);
    return currentTable.data();
  }
  const bool isWichmannHill = identifier >= wichmannHill && identifier < wichmannHill + wichmannHillMembers;
  *row = isWichmannHill ? wichmannHill : identifier;
  *member = isWichmannHill ? identifier - wichmannHill : 0;
  return olderTable.data();
}

OZT_EXPORT int __gakIsBrngValid(const GeneratorProperties* table, int row, int member) {
  // The table's address tells which limits hold. An older member needs no check, since it is
  // derived from an identifier already known to lie in the set's range.
  const bool valid = table == olderTable.data() ? row >= 0 && row < olderIdentifiers
                                                : row >= 0 && row < rowsInUse && member >= 0 && member < members[row];
  return valid ? RngStatusOk : RngStatusBadGenerator;
}

OZT_EXPORT int __gakGetBrngProperties(int identifier, GeneratorProperties* properties) {
  int row, member;
  const GeneratorProperties* table = __gakGetBrngBaseOffset(identifier, &row, &member);
  const int status = __gakIsBrngValid(table, row, member);
  if (status == RngStatusOk) *properties = table[row];
  return status;
}

// The checks come before any write, so a refused generator leaves the registry unchanged. The row
// is copied, so *p itself need not outlive the call.
OZT_EXPORT int __gakRegisterBrng(const GeneratorProperties* p) {
  if (p->state_size < static_cast<int>(sizeof(Stream))) return RngStatusBadStateSize;
  if (p->word_bytes != 4 && p->word_bytes != 8 && p->word_bytes != 16) return RngStatusBadWordSize;
  if (p->seed_words < 1) return RngStatusBadSeedCount;
  if (p->bit_count < 1) return RngStatusBadBitCount;
  if (!p->output_double || !p->output_single || !p->output_integer || !p->init_stream) return RngStatusNullPointer;
  const int row = rowsInUse;
  if (row == registryRows) return RngStatusTableFull;
  // A registered generator is a set of one: 0 is its only valid member.
  members[row] = 1;
  currentTable[row] = *p;
  // Raised last, since __gakIsBrngValid() accepts the rows below this number.
  rowsInUse = row + 1;
  return (row + 1) * firstIdentifier;
}

// Counts the built-in generators too.
OZT_EXPORT int __gakGetNumRegBrngs() { return rowsInUse; }

// The identifier as the stream holds it; an older one is not turned into its current form.
OZT_EXPORT int __gakGetStreamStateBrng(const Stream* stream) { return static_cast<int>(stream->generator); }

// restore has entries for the built-in rows alone, in the current order, so an older row is
// translated first: 278 becomes 6. A registered generator has no entry and counts as restored.
int rng::restoreState(Stream* stream, bool fromFile) {
  int row, member;
  if (__gakGetBrngBaseOffset(static_cast<int>(stream->generator), &row, &member) == olderTable.data())
    row = currentRow(row);
  return row < static_cast<int>(std::size(restore)) ? restore[row](stream, fromFile) : RngStatusOk;
}

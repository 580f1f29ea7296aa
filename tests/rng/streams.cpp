// The registry, and what streams do whatever their generator.
#include "tests/rng/support/streams.hpp"

#include <gtest/gtest.h>

#include <cstring>

namespace {

TEST(Registry, FindsGeneratorsByBothKindsOfIdentifier) {
  // Older identifiers count up from 0; newer ones have the row, from 1, in the bits from 20 up and
  // the member below. 4 to 276 are the 273 members of row 5: 276 - 4 = 272 = 0x110, so 276 and
  // 0x500110 name the same generator, and 0x500111 names none.
  const struct {
    int identifier, stateSize, member;  // a state size of 0: there is no such generator
  } cases[] = {
      {0, 24, 0},       {3, 32, 0},         {4, 48, 0},          {276, 48, 272},        {277, 11712, 0},
      {278, 84288, 0},  {0x100000, 24, 0},  {0x500110, 48, 272}, {0x901787, 312, 6023}, {0x1000000, 64, 0},
      {279, 0, 0},      {0x1000, 0, 0},     {-1, 0, 0},          {INT32_MIN, 0, 0},     {0x500111, 0, 0},
      {0x901788, 0, 0}, {0x7FF00000, 0, 0},
  };
  for (const auto& c : cases) {
    // Starts as zeros, so a failed lookup must leave the state size at the 0 that the table
    // expects.
    GeneratorProperties row{};
    EXPECT_EQ(__gakGetBrngProperties(c.identifier, &row), c.stateSize != 0 ? 0 : RngStatusBadGenerator) << c.identifier;
    EXPECT_EQ(row.state_size, c.stateSize) << c.identifier;
    const Stream stream{static_cast<std::uint32_t>(c.identifier), 1, nullptr};
    if (c.stateSize != 0) {
      EXPECT_EQ(rng::memberOf(stream), c.member) << c.identifier;
    }
  }
}

TEST(Registry, TakesGeneratorsUntilItIsFull) {
  // A counter that starts at its seed. Its word lies at s + 1, right behind the Stream header, and
  // has to fit into the 24 bytes of the state size. Methods other than InitSeed are refused.
  const GeneratorProperties good = {24,
                                    1,
                                    0,
                                    4,
                                    32,
                                    [](int method, Stream* s, int, const void* seeds) {
                                      if (method != InitSeed) return int{RngStatusNoSkipAhead};
                                      std::memcpy(s + 1, seeds, 4);
                                      return 0;
                                    },
                                    [](Stream*, int, float*, float, float) { return 0; },
                                    [](Stream*, int, double*, double, double) { return 0; },
                                    [](Stream* s, int n, std::uint32_t* r) {
                                      while (n-- > 0) *r++ = (*reinterpret_cast<std::uint32_t*>(s + 1))++;
                                      return 0;
                                    }};
  // Each fault spoils a fresh copy of good. The second one spoils the seed count along with the
  // word size, which shows that the word size is checked first.
  const struct {
    void (*spoil)(GeneratorProperties&);
    int status;
  } faults[] = {
      {[](GeneratorProperties& p) { p.state_size = 15; }, RngStatusBadStateSize},
      {[](GeneratorProperties& p) { p.word_bytes = 12, p.seed_words = 0; }, RngStatusBadWordSize},
      {[](GeneratorProperties& p) { p.seed_words = 0; }, RngStatusBadSeedCount},
      {[](GeneratorProperties& p) { p.bit_count = 0; }, RngStatusBadBitCount},
      {[](GeneratorProperties& p) { p.init_stream = nullptr; }, RngStatusNullPointer},
  };
  const int builtIn = __gakGetNumRegBrngs();
  for (const auto& fault : faults) {
    GeneratorProperties p = good;
    fault.spoil(p);
    EXPECT_EQ(__gakRegisterBrng(&p), fault.status);
  }
  // A refused registration must not take up a row.
  ASSERT_EQ(__gakGetNumRegBrngs(), builtIn);

  const int identifier = __gakRegisterBrng(&good);
  // Rows are numbered from 1, so the first new one is builtIn + 1.
  EXPECT_EQ(identifier, (builtIn + 1) << 20);
  // The seed, 41, has to come through the file: the loaded stream counts on from it.
  StreamPtr stream = loadFromFile(save(newStream(identifier, {41})), 0);
  EXPECT_EQ(integers(stream, 3), (std::vector<std::uint32_t>{41, 42, 43}));

  while (__gakGetNumRegBrngs() < registryRows) ASSERT_GT(__gakRegisterBrng(&good), 0);
  // Nothing here takes a registration back, so the table stays full for tests that run later in
  // the same process.
  EXPECT_EQ(__gakRegisterBrng(&good), RngStatusTableFull);
}

TEST(Streams, RefuseWhatMakesNoSense) {
  // An address to compare with, never to read from: a refused call must leave out as it was.
  Stream* const untouched = reinterpret_cast<Stream*>(1);
  for (int identifier : {rng::id::iAbstract, rng::id::dAbstract, rng::id::sAbstract, 280}) {
    Stream* out = untouched;
    EXPECT_EQ(__gakNewStreamEx(&out, identifier, 0, nullptr), RngStatusBadGenerator);
    EXPECT_EQ(out, untouched);
  }
  StreamPtr philox = newStream(rng::id::PHILOX4X32X10), hardware = newStream(rng::id::TRNG);
  EXPECT_EQ(__gakLeapfrogStream(philox.get(), 0, -1), RngStatusBadStreamCount);
  EXPECT_EQ(__gakCopyStreamState(hardware.get(), philox.get()), RngStatusBadGenerator);
  EXPECT_EQ(properties(rng::id::TRNG).init_stream(-1, hardware.get(), 0, nullptr), RngStatusBadInitMethod);
}

// An older identifier names the same generator; another member of a set is another generator.
TEST(Streams, TakeTheStateOfTheSameGeneratorOnly) {
  // Allocates from the table's row directly and sets no seeds. The stream keeps the identifier it
  // was given, so make(3) stays 3 although its generator is MCG59.
  const auto make = [](int identifier) {
    int row, member;
    const GeneratorProperties* table = __gakGetBrngBaseOffset(identifier, &row, &member);
    Stream* stream = nullptr;
    EXPECT_EQ(__gakAllocateStream(&stream, table, identifier, row, member), 0);
    return StreamPtr(stream);
  };
  StreamPtr older = make(3), current = make(rng::id::MCG59), first = make(rng::id::WH), second = make(rng::id::WH + 1);
  // The identifiers differ but lead to the same row and member, so the state is taken over; the
  // target's own identifier stays.
  EXPECT_EQ(__gakCopyStreamState(older.get(), current.get()), 0);
  EXPECT_EQ(older->generator, 3u);
  // Both lie in one row with states of equal size, so only the member tells them apart.
  EXPECT_EQ(__gakCopyStreamState(first.get(), second.get()), RngStatusBadGenerator);
}

}  // namespace

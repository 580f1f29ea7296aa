// The bytes of saved streams, and what is refused when they are loaded.
#include <gtest/gtest.h>

#include "tests/rng/support/streams.hpp"
#include "vs/rng/engine.hpp"

namespace {

// Two words make the key of Philox and four its counter, so all six seeds reappear unchanged at
// the start of the state in handmade.
const std::vector<std::uint32_t> seeds = {1, 2, 3, 4, 5, 6};

// The bytes go in as they lie in memory, and the type of the argument decides how many: callers
// write std::uint16_t{20} where two bytes are due. Tests that patch single bytes count on a
// little-endian machine.
template <class T>
void append(Image& image, T value) {
  image.insert(image.end(), reinterpret_cast<char*>(&value), reinterpret_cast<char*>(&value + 1));
}

// A saved Philox stream in the layout of `version`, with one chunk.
Image handmade(int version, std::uint32_t chunkId, std::uint64_t key, const std::vector<char>& chunk) {
  Image image = {static_cast<char>(version), 'R', 'N', 'G'};
  append(image, std::uint16_t{20});
  // Versions 0 and 1 give the state's size in 16 bits, version 2 in 32 bits after two bytes of
  // zero, so the state begins at byte 16 or 20. In version 2 the chunk's id follows at 68, its
  // keys at 72 and 80, its size at 88 and its bytes at 92.
  if (version == 2) {
    append(image, std::uint16_t{0});
    append(image, std::uint32_t{48});
  } else {
    append(image, std::uint16_t{48});
  }
  append(image, std::uint32_t{1});  // chunks
  append(image, std::uint32_t{rng::id::PHILOX4X32X10});
  for (std::uint32_t word : {1, 2, 3, 4, 5, 6, 0, 0, 0, 0, 0, 0}) append(image, word);
  append(image, chunkId);
  if (version > 0) {
    append(image, key);
    append(image, key);
  }
  append(image, static_cast<std::uint32_t>(chunk.size()));
  image.insert(image.end(), chunk.begin(), chunk.end());
  return image;
}

TEST(Images, HaveTheBytesThatOtherVersionsWroteAndRead) {
  StreamPtr stream = newStream(rng::id::PHILOX4X32X10, seeds);
  addChunk(stream, 100, {'a', 'b', 'c', 0});
  // Saving comes before the first draw, because drawing changes the state that the image must
  // show.
  EXPECT_EQ(save(stream), handmade(2, 100, 0, {'a', 'b', 'c', 0}));
  const std::vector<std::uint32_t> expected = integers(stream, 9);
  for (int version : {0, 1, 2}) {
    // The version doubles as the key. Version 0 has no room for one and must load as key 0, while
    // 1 and 2 must come back as written.
    const Image image = handmade(version, 100, version, {'a', 'b', 'c', 0});
    for (const StreamPtr& loaded : {loadFromMemory(image, 0), loadFromFile(image, 0)}) {
      ASSERT_NE(loaded, nullptr);
      EXPECT_STREQ(static_cast<char*>(__gakSearchChunk(loaded.get(), 100)), "abc");
      EXPECT_EQ(loaded->chunks->key[0], static_cast<std::uint64_t>(version));
      EXPECT_EQ(integers(loaded, 9), expected);
    }
  }
}

template <class... Fields>
Image fields(const Fields&... values) {
  Image image;
  (append(image, values), ...);
  return image;
}

// Other programs read and write these states too, with some words of a block still to come.
TEST(Images, HoldStatesWhereTheyAlwaysWere) {
  const auto expectState = [](const StreamPtr& stream, const Image& expected) {
    const Image image = save(stream);
    EXPECT_EQ(Image(image.begin() + 20, image.end()), expected);
  };
  const std::vector<std::uint32_t> eight = {1, 2, 3, 4, 5, 6, 7, 8};
  for (const int identifier : {rng::id::PHILOX4X32X10, rng::id::ARS5}) {
    const StreamPtr stream = newStream(identifier, eight);
    const std::vector<std::uint32_t> w = integers(newStream(identifier, eight), 8);
    // Six numbers take two blocks of four, so the counter goes up by 2, and w[6] and w[7] are
    // still to come. The state keeps their number, 2, and the whole second block, w[4] to w[7].
    integers(stream, 6);
    Image expected;
    for (std::uint32_t word : eight)
      if (identifier == rng::id::ARS5 || word <= 6) append(expected, word);
    // The counter follows two words of key in Philox and four in ARS5, hence bytes 8 and 16. Its
    // lowest byte goes from 3 to 5 or from 5 to 7, without a carry.
    expected[identifier == rng::id::ARS5 ? 16 : 8] += 2;  // the counter
    for (std::uint32_t word : {2u, w[4], w[5], w[6], w[7], 0u}) append(expected, word);
    expectState(stream, expected);
  }

  const StreamPtr twister = newStream(rng::id::SFMT19937, seeds);
  const std::vector<std::uint32_t> w = integers(newStream(rng::id::SFMT19937, seeds), 628);
  // 625 numbers need 157 blocks of four, that is 628 words. The state keeps the last 624, from
  // w[4] on, and the 628 - 625 = 3 words that wait.
  integers(twister, 625);
  Image expected;
  for (int i = 4; i < 628; ++i) append(expected, w[i]);
  for (std::uint32_t word : {624u, w[625], w[626], w[627], 0u, 3u}) append(expected, word);
  expectState(twister, expected);

  static double buffer[5];
  // Reports 4 new numbers for a buffer of 5. After three draws the saved fields read 5 for the
  // size, 3 for the numbers taken and 4 for those delivered.
  const RefillBuffer<double> refill = [](Stream*, int*, double*, int*, int*, int*) { return 4; };
  Stream* abstract = nullptr;
  ASSERT_EQ(__gakdNewAbstractStream(&abstract, 5, buffer, refill, -1, 2), 0);
  const StreamPtr owner(abstract);
  numbers<double>(owner, 3, 0, 1);
  expectState(owner, fields(5, 3, 4, 0, -1.0, 2.0, buffer + 0, refill));
}

TEST(Images, WithFaultyFieldsAreRefused) {
  const struct {
    // Counted in the version 2 layout of handmade. The value replaces one byte of a little-endian
    // field: at 8 the lowest of the state's size, at 19 the highest of the generator's identifier.
    int offset;
    char value;
    int fromFile, fromMemory;
  } cases[] = {
      {0, 3, RngStatusBadFileVersion, RngStatusBadMemoryFormat},
      {2, 'X', RngStatusBadFileFormat, RngStatusBadMemoryFormat},
      {4, 19, RngStatusBadFileFormat, RngStatusBadMemoryFormat},  // the header's size; a greater one is accepted
      {4, 24, 0, 0},
      {8, 56, RngStatusBadFileFormat, RngStatusBadMemoryFormat},  // the state's size
      {19, 2, RngStatusBadFileFormat, RngStatusBadMemoryFormat},  // the generator
      {44, 4, RngStatusBadFileFormat, RngStatusBadMemoryFormat},  // the number of words left over from a block
      {88, 7, RngStatusBadFileFormat, RngStatusBadMemoryFormat},  // the size of a chunk of known size
  };
  for (const auto& c : cases) {
    Image image = handmade(2, ChunkGaussianSingle, 0, std::vector<char>(8));
    image[c.offset] = c.value;
    loadFromFile(image, c.fromFile);
    loadFromMemory(image, c.fromMemory);
  }
  loadFromFile(handmade(2, ChunkHypergeometric, 0, std::vector<char>(16)), RngStatusBadFileFormat);
}

// Distributions that look for another number would do so for ever.
TEST(Images, WhoseNumbersWouldAllBeZeroAreRefused) {
  // Takes a copy, so one image can be spoiled in several places, one after the other.
  const auto expectRefused = [](Image image, std::size_t offset, std::size_t bytes) {
    std::fill_n(image.begin() + offset, bytes, 0);
    loadFromFile(image, RngStatusBadFileFormat);
  };
  constexpr std::size_t state = 20;
  // Zeros in one part of a state are enough: for MRG32K3A 12 bytes are the three words of its
  // first recurrence, and the second one stays as it was.
  const struct {
    int identifier;
    std::size_t bytes;
  } cases[] = {{rng::id::MCG31M1, 4},       {rng::id::MCG59, 8},       {rng::id::MRG32K3A, 12},      {rng::id::WH, 4},
               {rng::id::MT19937, 4 * 624}, {rng::id::MT2203, 4 * 69}, {rng::id::SFMT19937, 4 * 624}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.identifier);
    expectRefused(save(newStream(c.identifier)), state, c.bytes);
  }

  const Image image = save(newStream(rng::id::MCG59));
  expectRefused(image, image.size() - sizeof(Engine) + 64, 8);  // where the next real numbers begin
  // With its lowest byte cleared the multiplier is a multiple of 256, so its eighth power is a
  // multiple of 2^64, which is 0 modulo 2^59.
  expectRefused(image, state + 8, 1);                           // an even multiplier, whose powers come to 0
}

// A key from an image lets streams share only what none of them writes to.
TEST(Images, ShareTablesButNotWhatStreamsWriteTo) {
  // 8192 + 1024 - 2048 = 7168 bytes, all zero. The size has to go with the dimension that is
  // patched in below.
  const std::vector<char> tables(8192 + 4 * 64 * 4 - 4 * 128 * 4);  // Sobol's, of dimension 4
  Image image = handmade(2, ChunkSobolTable, 77, tables);
  image[24] = 4;  // where quasi-random streams have their dimension
  StreamPtr a = loadFromMemory(image, 0), b = loadFromFile(image, 0);
  SharedBlock* block = nullptr;
  ASSERT_EQ(__gakFindGlobRODataTableEntry(&block, a->chunks->key), 0);
  // One reference for a and one for b: the second load found the block by its key, 77.
  EXPECT_EQ(block->references, 2u);
  EXPECT_EQ(a->chunks->data, b->chunks->data);
  for (const auto& [id, size] : {std::pair(ChunkGaussianSingle, 8), {ChunkHypergeometric, 24}}) {
    const Image own = handmade(2, id, 78, std::vector<char>(size));
    StreamPtr c = loadFromMemory(own, 0), d = loadFromMemory(own, 0);
    EXPECT_NE(c->chunks->data, d->chunks->data);
  }
}

TEST(Images, ReportWhatTheFileSystemSays) {
  StreamPtr stream = newStream(rng::id::PHILOX4X32X10, seeds);
  Stream* out = nullptr;
  EXPECT_EQ(__gakLoadStreamF(&out, "/nonexistent", -1), RngStatusFileOpen);
  EXPECT_EQ(__gakLoadStreamF(&out, "/tmp", 0), RngStatusFileOpen);
  EXPECT_EQ(__gakSaveStreamF(stream.get(), "/nonexistent/file", -1), RngStatusFileOpen);
  // Opening /dev/full succeeds and writing to it fails, so an error after the opening has to be
  // reported too.
  EXPECT_LT(__gakSaveStreamF(stream.get(), "/dev/full", -1), 0);
  // The name is the first characters only.
  const std::string name = testing::TempDir() + "ozt_stream_" + std::to_string(getpid());
  // The length cuts off XYZ. The load below passes -1, which takes the name up to its terminating
  // null, and finds the file only if the cut was made.
  EXPECT_EQ(__gakSaveStreamF(stream.get(), (name + "XYZ").c_str(), static_cast<int>(name.size())), 0);
  EXPECT_EQ(__gakLoadStreamF(&out, name.c_str(), -1), 0);
  EXPECT_EQ(unlink(name.c_str()), 0);
  EXPECT_EQ(integers(StreamPtr(out), 5), integers(stream, 5));
}

}  // namespace

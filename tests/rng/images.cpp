// The bytes of saved streams, and what is refused when they are loaded.
#include <gtest/gtest.h>

#include "tests/rng/support/streams.hpp"

namespace {

const std::vector<std::uint32_t> seeds = {1, 2, 3, 4, 5, 6};

template <class T>
void append(Image& image, T value) {
  image.insert(image.end(), reinterpret_cast<char*>(&value), reinterpret_cast<char*>(&value + 1));
}

// A saved Philox stream in the layout of `version`, with one chunk.
Image handmade(int version, std::uint32_t chunkId, std::uint64_t key, const std::vector<char>& chunk) {
  Image image = {static_cast<char>(version), 'R', 'N', 'G'};
  append(image, std::uint16_t{20});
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
  EXPECT_EQ(save(stream), handmade(2, 100, 0, {'a', 'b', 'c', 0}));
  const std::vector<std::uint32_t> expected = integers(stream, 9);
  for (int version : {0, 1, 2}) {
    const Image image = handmade(version, 100, version, {'a', 'b', 'c', 0});
    for (const StreamPtr& loaded : {loadFromMemory(image, 0), loadFromFile(image, 0)}) {
      ASSERT_NE(loaded, nullptr);
      EXPECT_STREQ(static_cast<char*>(__gakSearchChunk(loaded.get(), 100)), "abc");
      EXPECT_EQ(loaded->chunks->key[0], static_cast<std::uint64_t>(version));
      EXPECT_EQ(integers(loaded, 9), expected);
    }
  }
}

TEST(Images, WithFaultyFieldsAreRefused) {
  const struct {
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
}

// A key from an image lets streams share only what none of them writes to.
TEST(Images, ShareTablesButNotWhatStreamsWriteTo) {
  const std::vector<char> tables(8192 + 4 * 64 * 4 - 4 * 128 * 4);  // Sobol's, of dimension 4
  Image image = handmade(2, ChunkSobolTable, 77, tables);
  image[24] = 4;  // where quasi-random streams have their dimension
  StreamPtr a = loadFromMemory(image, 0), b = loadFromFile(image, 0);
  SharedBlock* block = nullptr;
  ASSERT_EQ(__gakFindGlobRODataTableEntry(&block, a->chunks->key), 0);
  EXPECT_EQ(block->references, 2u);
  EXPECT_EQ(a->chunks->data, b->chunks->data);
  for (const ChunkId id : {ChunkGaussianSingle, ChunkHypergeometric}) {
    const Image own = handmade(2, id, 78, std::vector<char>(8));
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
  EXPECT_LT(__gakSaveStreamF(stream.get(), "/dev/full", -1), 0);
  // The name is the first characters only.
  const std::string name = testing::TempDir() + "ozt_stream_" + std::to_string(getpid());
  EXPECT_EQ(__gakSaveStreamF(stream.get(), (name + "XYZ").c_str(), static_cast<int>(name.size())), 0);
  EXPECT_EQ(__gakLoadStreamF(&out, name.c_str(), -1), 0);
  EXPECT_EQ(unlink(name.c_str()), 0);
  EXPECT_EQ(integers(StreamPtr(out), 5), integers(stream, 5));
}

}  // namespace

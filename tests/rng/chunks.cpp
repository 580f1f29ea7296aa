// Chunks of a stream, and the blocks that streams share.
#include "vs/rng/chunks.hpp"

#include <gmock/gmock.h>

#include <thread>

#include "tests/rng/support/streams.hpp"
#include "tests/support/allocations.hpp"

namespace {

using testing::ElementsAre;

// All bytes of a chunk hold the same value, so its first byte is enough to recognize it.
void add(const StreamPtr& stream, std::uint32_t id, char value, const std::uint64_t* key = nullptr, int size = 8) {
  addChunk(stream, id, std::vector<char>(size, value), key);
}

// Lists the ids from the head of the list and checks on the way that the reported number of chunks
// agrees.
std::vector<int> ids(const StreamPtr& stream) {
  std::vector<int> all;
  for (const Chunk* chunk = stream->chunks; chunk != nullptr; chunk = chunk->next) all.push_back(chunk->id);
  EXPECT_EQ(__gakGetNumChunks(stream.get()), all.size());
  return all;
}

StreamPtr copy(const StreamPtr& stream) {
  Stream* out = nullptr;
  EXPECT_EQ(__gakCopyStream(&out, stream.get()), 0);
  return StreamPtr(out);
}

// Gives 0 for a missing chunk, so tests use letters as values.
char valueOf(const StreamPtr& stream, std::uint32_t id) {
  const char* data = static_cast<char*>(__gakSearchChunk(stream.get(), id));
  return data == nullptr ? 0 : *data;
}

TEST(Chunks, FormAListWithTheNewestFirst) {
  StreamPtr stream = newStream(rng::id::TRNG);
  EXPECT_EQ(__gakSearchChunk(stream.get(), 5), nullptr);
  for (int i = 0; i < 5; ++i) add(stream, i % 3, 'a' + i);  // 0 1 2 0 1
  // Id 0 was added with 'a' and again with 'd'; the search starts at the newest.
  EXPECT_EQ(valueOf(stream, 0), 'd');
  StreamPtr other = copy(stream);
  // Copying turns the order round. The original reads 1 0 2 1 0 and the copy 0 1 2 0 1, so a
  // search in the copy finds the oldest, 'a'.
  EXPECT_THAT(ids(other), ElementsAre(0, 1, 2, 0, 1));
  EXPECT_EQ(valueOf(other, 0), 'a');
  // An id that isn't there changes nothing; an id that occurs twice loses both chunks.
  __gakDeleteChunksById(stream.get(), 7);
  __gakDeleteChunksById(stream.get(), 1);
  EXPECT_THAT(ids(stream), ElementsAre(0, 2, 0));
  __gakDeleteChunks(stream.get());
  EXPECT_EQ(stream->chunks, nullptr);
  // The copy has chunks of its own and outlives those of the original.
  EXPECT_EQ(valueOf(other, 1), 'b');
}

// Not every core library takes back a block that is none.
TEST(Chunks, GiveBackNoBlocksThatTheyDontHave) {
  const int live = Allocations::live, nulls = Allocations::nulls;
  const std::uint64_t key[] = {6, 6};
  {
    StreamPtr stream = newStream(rng::id::TRNG);
    for (const std::uint64_t* of : {static_cast<const std::uint64_t*>(nullptr), key})
      ASSERT_EQ(__gakAddChunk(stream.get(), 5, of, nullptr, 0), 0);
    add(stream, 5, 'a');
    Stream* out = nullptr;
    Allocations::failing = 1;  // the first one is the copy itself
    EXPECT_EQ(__gakCopyStream(&out, stream.get()), RngStatusNoMemory);
    // The failed copy still hands out a stream, which the caller must delete. It has no chunks,
    // not half of a list.
    EXPECT_EQ(StreamPtr(out)->chunks, nullptr);
  }
  EXPECT_EQ(Allocations::live, live);
  EXPECT_EQ(Allocations::nulls, nulls);
}

SharedBlock* find(const std::uint64_t* key) {
  SharedBlock* block = nullptr;
  const int status = __gakFindGlobRODataTableEntry(&block, key);
  // A block and a status of 0 must come together, and so must no block and the missing entry.
  EXPECT_EQ(status, block != nullptr ? 0 : RngStatusNoTableEntry);
  return block;
}

TEST(SharedBlocks, LiveAsLongAsSomeStreamRefersToThem) {
  const std::uint64_t key[] = {7, 8}, other[] = {7, 9};
  StreamPtr a = newStream(rng::id::TRNG);
  add(a, 9, 'x', other);
  add(a, 9, 'y', key);
  ASSERT_NE(find(key), nullptr);
  {
    StreamPtr b = copy(a), c = newStream(rng::id::TRNG);
    EXPECT_EQ(find(key)->references, 2u);
    // The copy is in reverse order, so its second chunk matches the first of the original. Both
    // point to the same data, which was not copied.
    EXPECT_EQ(b->chunks->next->data, a->chunks->data);
    add(c, 9, 'y', key);
    EXPECT_EQ(find(key)->references, 3u);
    // The same key for other data, or for more of it: that chunk keeps its own.
    add(c, 9, 'z', key);
    // Reusing a key for different content must not show one stream the data of another. The count
    // stays at 3 for a, b and c.
    EXPECT_EQ(valueOf(c, 9), 'z');
    add(c, 9, 'y', key, 16);
    EXPECT_EQ(find(key)->references, 3u);
  }
  // Streams b and c are gone with the block above, and each gave back its references.
  EXPECT_EQ(find(key)->references, 1u);
  __gakDeleteChunksById(a.get(), 9);
  EXPECT_EQ(find(key), nullptr);
  EXPECT_EQ(find(other), nullptr);
}

TEST(SharedBlocks, BecomePrivateWhenTheTableIsFull) {
  StreamPtr stream = newStream(rng::id::TRNG), first = newStream(rng::id::TRNG);
  std::uint64_t key[] = {1, 0};
  add(first, 9, 'a', key);
  // Keys 1 to 127 fill the places open to chunks, so the chunk for 128 stays private, which its
  // zero key shows.
  for (key[0] = 2; key[0] <= 128; ++key[0]) add(stream, 9, 'a', key);
  EXPECT_EQ(stream->chunks->key[0], 0u);
  EXPECT_EQ(stream->chunks->next->key[0], 127u);
  first.reset();  // the others must be found in spite of the gap
  for (key[0] = 2; key[0] < 128; ++key[0]) ASSERT_NE(find(key), nullptr);

  // The last place is only for those who enter blocks themselves.
  SharedBlock* block = nullptr;
  // The key is 128 here. Of 128 places, 126 are still taken by keys 2 to 127; 128 and 129 take the
  // gap and the last place, so 130 finds none.
  for (; key[0] < 130; ++key[0])
    ASSERT_EQ(__gakCreateGlobRODataTableEntry(&block, key, ozt_serv_allocate(8, blockAlignment)), 0);
  EXPECT_EQ(__gakCreateGlobRODataTableEntry(&block, key, nullptr), RngStatusTableFull);
  while (--key[0] >= 128) __gakUnregisterGlobRODataReference(key);
}

TEST(SharedBlocks, StayConsistentBetweenThreads) {
  static const std::uint64_t key[] = {5, 5};
  std::vector<std::thread> threads;
  for (int t = 0; t < 4; ++t)
    threads.emplace_back([] {
      for (int i = 0; i < 5000; ++i) {
        StreamPtr a = newStream(rng::id::TRNG);
        add(a, 9, 'q', key);
        StreamPtr b = copy(a);
        // Dropping the original while the copy still refers to the block makes threads enter,
        // share and remove the same entry at once.
        a.reset();
        ASSERT_EQ(valueOf(b, 9), 'q');
      }
    });
  for (auto& thread : threads) thread.join();
  // After all threads have joined, each reference must have been given back exactly once, or the
  // entry would still be there.
  EXPECT_EQ(find(key), nullptr);
}

}  // namespace

// Streams of the caller's numbers, and of the processor's.
#include <gtest/gtest.h>

#include <functional>

#include "tests/rng/support/streams.hpp"

namespace {

constexpr int size = 4;

// The callback counts on from 0, `atMost` numbers at a time, after `meddle` had its way with what it was given.
struct Caller {
  // A result of 0 or more is returned at once and no numbers are made; -1 means that the callback
  // works normally.
  int next = 0, atMost = size, calls = 0, result = -1;
  std::function<void(int& n, int& free, int& place)> meddle = [](int&, int&, int&) {};
} caller;

template <class T>
int refill(Stream*, int* n, T* buffer, int* wanted, int* free, int* place) {
  ++caller.calls;
  EXPECT_GE(*wanted, 1);
  // The stream must ask for at least one number and never for more than there is room for.
  EXPECT_LE(*wanted, *free);
  if (caller.result >= 0) return caller.result;
  const int made = std::min(caller.atMost, *free);
  // The buffer is a ring: from place 3 of 4, two numbers go to places 3 and 0.
  for (int i = 0; i < made; ++i) buffer[(*place + i) % *n] = static_cast<T>(caller.next++);
  caller.meddle(*n, *free, *place);
  return made;
}

template <class Create, class T, class... Bounds>
StreamPtr abstractStream(Create create, T* buffer, Bounds... bounds) {
  // The callback knows only this one global, so each new stream starts the count again at 0. Tests
  // therefore set their own limits after creating the stream.
  caller = {};
  Stream* stream = nullptr;
  EXPECT_EQ(create(&stream, size, buffer, refill<T>, bounds...), 0);
  return StreamPtr(stream);
}

TEST(AbstractStreams, DeliverTheCallersNumbersInOrder) {
  std::uint32_t buffer[size];
  // A callback that makes fewer numbers than wanted has to be called again. The count runs on
  // across requests, empty ones and ones larger than the buffer included, so a lost or repeated
  // number shows.
  for (int atMost : {1, 2, 3, 4}) {
    StreamPtr stream = abstractStream(__gakiNewAbstractStream, buffer);
    caller.atMost = atMost;
    std::uint32_t expected = 0;
    for (int n : {0, 1, 3, 10, 2, 4, 5, 7, 1, 16})
      for (std::uint32_t x : integers(stream, n)) ASSERT_EQ(x, expected++) << atMost << ' ' << n;
  }
}

TEST(AbstractStreams, MoveNumbersToTheIntervalAskedFor) {
  double buffer[size];
  float singles[size];
  StreamPtr stream = abstractStream(__gakdNewAbstractStream, buffer, 0.0, 8.0);
  // The caller's interval 0 to 8 is stretched to 10 to 26, a factor of 2, so 0, 1 and 2 become 10,
  // 12 and 14.
  EXPECT_EQ(numbers<double>(stream, 3, 10, 26), (std::vector<double>{10, 12, 14}));
  EXPECT_EQ(properties(rng::id::dAbstract).output_single(stream.get(), 1, singles, 0, 1), RngStatusWrongStreamKind);
  stream = abstractStream(__gaksNewAbstractStream, singles, -1.0f, 1.0f);
  // From -1 to 1 onto 0 to 1 means (x + 1) / 2: 0 gives 0.5 and 1 gives 1.
  EXPECT_EQ(numbers<float>(stream, 2, 0, 1), (std::vector<float>{0.5f, 1.0f}));

  Stream* out = nullptr;
  // An interval without length is refused, and so is a negative buffer size; neither may write the
  // handle.
  EXPECT_EQ(__gakdNewAbstractStream(&out, size, buffer, refill<double>, 1, 1), StatusBadArgument);
  EXPECT_EQ(__gakdNewAbstractStream(&out, -1, buffer, refill<double>, 0, 1), StatusBadArgument);
  EXPECT_EQ(out, nullptr);
}

TEST(AbstractStreams, LoseNothingThatIsLeftAfterAFailedRequest) {
  std::uint32_t buffer[size], r[9];
  const auto draw = [&](const StreamPtr& s) { return properties(rng::id::iAbstract).output_integer(s.get(), 9, r); };
  // Zero means that the caller has no more numbers. More than the buffer holds can't be true and
  // counts as a failure.
  const struct { int result, status; } failures[] = {{0, RngStatusCallbackEmpty}, {size + 1, RngStatusCallbackFailed}};
  for (const auto& failure : failures)
    for (int made = 0; made <= size; ++made) {
      StreamPtr stream = abstractStream(__gakiNewAbstractStream, buffer);
      integers(stream, 1);  // 1, 2 and 3 are left
      // The callback makes so many numbers, in the places of the oldest, and fails when it is called again.
      const auto fail = [&](int&, int&, int&) { caller.result = failure.result; };
      caller.atMost = made;
      // meddle runs after the numbers are written, so the first refill succeeds and the next one
      // fails.
      caller.meddle = fail;
      // With nothing made, an ordinary refill would return 0 in both cases, so the failure is set
      // from the start.
      if (made == 0) caller.result = failure.result;
      EXPECT_EQ(draw(stream), failure.status);
      caller = {.next = caller.next};
      // The refill begins in the place of 0, which was already delivered. If 3 are made, 4, 5 and
      // 6 replace 0, 1 and 2, and the next request starts with 3. With one or none, 1 is still
      // there.
      std::uint32_t expected = std::max(made, 1);
      for (std::uint32_t x : integers(stream, 9)) EXPECT_EQ(x, expected++) << made;
    }

  // Whatever the callback writes to its arguments, only the buffer is read.
  StreamPtr stream = abstractStream(__gakiNewAbstractStream, buffer);
  caller.meddle = [](int& n, int&, int&) { n = 1 << 30; };
  EXPECT_EQ(draw(stream), RngStatusCallbackFailed);
  caller.meddle = [](int&, int& free, int&) { free = 1 << 30; };
  EXPECT_EQ(draw(stream), RngStatusCallbackFailed);
  caller.meddle = [](int&, int&, int& place) { place = -5; };
  EXPECT_EQ(draw(stream), RngStatusCallbackFailed);
}

TEST(AbstractStreams, AreNotMadeFromNothing) {
  double buffer[size];
  const StreamPtr stream = abstractStream(__gakdNewAbstractStream, buffer, 0.0, 1.0);  // with room for every kind
  for (int identifier : {rng::id::iAbstract, rng::id::dAbstract, rng::id::sAbstract})
    EXPECT_EQ(properties(identifier).init_stream(InitSeed, stream.get(), 0, nullptr), RngStatusNullPointer);
}

// A file can come from another process, where the addresses in it mean nothing.
TEST(AbstractStreams, LoseTheirBufferInFilesOnly) {
  std::uint32_t buffer[size], r[1];
  StreamPtr stream = abstractStream(__gakiNewAbstractStream, buffer);
  // The buffer was filled with 0 to 3, so 2 and 3 still wait there for the copy made in memory.
  integers(stream, 2);
  const Image image = save(stream);
  StreamPtr near = loadFromMemory(image, 0), far = loadFromFile(image, 0);
  EXPECT_EQ(integers(near, 2), (std::vector<std::uint32_t>{2, 3}));
  EXPECT_EQ(properties(rng::id::iAbstract).output_integer(far.get(), 1, r), RngStatusNullPointer);
}

TEST(HardwareGenerator, GivesNumbersWhileTheProcessorHasSome) {
  if (!__gakCPUisRDRAND()) GTEST_SKIP();
  StreamPtr stream = newStream(rng::id::TRNG, {9, 1000});
  const std::vector<std::uint32_t> words = integers(stream, 1001), more = integers(stream, 1001);
  EXPECT_NE(words, more);
  const std::vector<double> x = numbers<double>(stream, 1001, 2, 3);
  const std::vector<float> y = numbers<float>(stream, 1001, 2, 3);
  double sum = 0;
  for (int i = 0; i < 1001; ++i) {
    // Single precision may round up to the end of the interval, so y may equal 3 while x may not.
    ASSERT_TRUE(x[i] >= 2 && x[i] < 3 && y[i] >= 2 && y[i] <= 3);
    // Both numbers have the mean 2.5, so the sum should stay near zero.
    sum += x[i] + y[i] - 5;
  }
  EXPECT_NEAR(sum / 2002, 0, 0.05);  // nine standard deviations

  // The second seed word, or ten, is the number of attempts for one value.
  const auto attempts = [](const StreamPtr& s) { return reinterpret_cast<std::uint32_t*>(s.get() + 1) + 1; };
  EXPECT_EQ(*attempts(stream), 1000u);
  EXPECT_EQ(*attempts(newStream(rng::id::TRNG, {9, 0})), 10u);
  *attempts(stream) = 0;
  std::uint32_t r[1];
  EXPECT_EQ(properties(rng::id::TRNG).output_integer(stream.get(), 1, r), RngStatusRdrandFailed);
  EXPECT_EQ(__gakSkipAheadStream(stream.get(), 1), RngStatusNoSkipAhead);
}

}  // namespace

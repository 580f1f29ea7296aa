/*
 * Opens, feeds, draws from, saves and reloads streams for the generator tests, checking the
 * library's status along the way. Drawing goes through the generator's own functions, which are
 * looked up by the number in the stream, and moves the stream on. A stream of given numbers reads
 * them from static storage, one per element type, so making another of that type takes the numbers
 * away from the older one.
 */
#pragma once

#include <gtest/gtest.h>
#include <unistd.h>

#include <memory>
#include <optional>
#include <vector>

#include "platform/core.hpp"
#include "tests/support/guarded_array.hpp"
#include "vs/rng/chunks.hpp"

/// Streams that delete themselves, and draws from them.

struct DeleteStream {
  // unique_ptr calls this just for a pointer that isn't null, so a load that gave no stream needs
  // no care here.
  void operator()(Stream* stream) const { __gakDeleteStream(&stream); }
};
using StreamPtr = std::unique_ptr<Stream, DeleteStream>;

inline StreamPtr newStream(int identifier, const std::vector<std::uint32_t>& seeds = {}) {
  Stream* stream = nullptr;
  EXPECT_EQ(__gakNewStreamEx(&stream, identifier, static_cast<int>(seeds.size()), seeds.data()), 0);
  return StreamPtr(stream);
}

inline GeneratorProperties properties(int identifier) {
  GeneratorProperties row{};
  EXPECT_EQ(__gakGetBrngProperties(identifier, &row), 0);
  return row;
}

/// Gives the stream a chunk with a copy of these bytes.
inline void addChunk(const StreamPtr& stream, std::uint32_t id, const std::vector<char>& bytes,
                     const std::uint64_t* key = nullptr) {
  void* data = ozt_serv_allocate(bytes.size(), blockAlignment);
  std::copy(bytes.begin(), bytes.end(), static_cast<char*>(data));
  ASSERT_EQ(__gakAddChunk(stream.get(), id, key, data, bytes.size()), 0);
  // The head of the list shows who owns the buffer now: if it holds our pointer the stream took it
  // over, else ours is still ours to free.
  if (stream->chunks->data != data) ozt_serv_deallocate(data);
}

using Image = std::vector<char>;

inline Image save(const StreamPtr& stream) {
  Image image(__gakGetStreamSize(stream.get()));
  EXPECT_EQ(__gakSaveStreamM(stream.get(), image.data()), 0);
  return image;
}

/// Loads an image that ends where readable memory does. It must give `status`, if one is asked for.
inline StreamPtr loadFromMemory(const Image& image, std::optional<int> status = {}) {
  const GuardedArray<char> memory(image.size());
  std::ranges::copy(image, memory.begin());
  Stream* stream = nullptr;
  const int got = __gakLoadStreamM(&stream, memory.data());
  // Without a wanted status, got is compared with itself and passes. A negative status must come
  // with no stream, zero or a positive one with a stream.
  EXPECT_EQ(got, status.value_or(got));
  EXPECT_EQ(stream == nullptr, got < 0);
  return StreamPtr(stream);
}

inline StreamPtr loadFromFile(const Image& image, std::optional<int> status = {}) {
  char name[] = "/tmp/ozt_stream_XXXXXX";
  const int file = mkstemp(name);
  EXPECT_EQ(write(file, image.data(), image.size()), static_cast<ssize_t>(image.size()));
  close(file);
  Stream* stream = nullptr;
  const int got = __gakLoadStreamF(&stream, name, -1);
  // The name can go before the checks, so a failing one leaves no file behind.
  unlink(name);
  EXPECT_EQ(got, status.value_or(got));
  EXPECT_EQ(stream == nullptr, got < 0);
  return StreamPtr(stream);
}

/// The next n raw outputs, cut into 32-bit words.
inline std::vector<std::uint32_t> integers(const StreamPtr& stream, int n) {
  const GeneratorProperties row = properties(static_cast<int>(stream->generator));
  // An output may be wider than a word: 5 outputs of 8 bytes make 10 words.
  std::vector<std::uint32_t> words(n * row.word_bytes / 4);
  EXPECT_EQ(row.output_integer(stream.get(), n, words.data()), 0);
  return words;
}

template <class T>
std::vector<T> numbers(const StreamPtr& stream, int n, T a, T b) {
  const GeneratorProperties row = properties(static_cast<int>(stream->generator));
  std::vector<T> x(n);
  if constexpr (sizeof(T) == sizeof(float))
    EXPECT_EQ(row.output_single(stream.get(), n, x.data(), a, b), 0);
  else
    EXPECT_EQ(row.output_double(stream.get(), n, x.data(), a, b), 0);
  return x;
}

/// A stream of these numbers, meant to lie on [0, 1), which fails behind the last one. There can be one of each type.
template <class T>
StreamPtr streamOf(const std::vector<T>& numbers) {
  static std::vector<T> rest;
  static T buffer[16];
  // Reversed, so that pop_back hands them out in the order given.
  rest.assign(numbers.rbegin(), numbers.rend());
  const auto refill = [](Stream*, int* n, T* buffer, int*, int* free, int* place) {
    int count = 0;
    // The buffer is a ring: with 16 places, place 14 and 4 of them free, this fills 14, 15, 0 and
    // 1. Once the numbers run out the count falls short, down to 0.
    for (; count < *free && !rest.empty(); ++count, rest.pop_back()) buffer[(*place + count) % *n] = rest.back();
    return count;
  };
  Stream* stream = nullptr;
  if constexpr (sizeof(T) == sizeof(float))
    EXPECT_EQ(__gaksNewAbstractStream(&stream, std::size(buffer), buffer, refill, 0, 1), 0);
  else
    EXPECT_EQ(__gakdNewAbstractStream(&stream, std::size(buffer), buffer, refill, 0, 1), 0);
  return StreamPtr(stream);
}

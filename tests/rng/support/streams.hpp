#pragma once

#include <gtest/gtest.h>

#include <memory>
#include <vector>

#include "vs/rng/chunks.hpp"

/// Streams that delete themselves, and draws from them.

struct DeleteStream {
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

/// The next n raw outputs, cut into 32-bit words.
inline std::vector<std::uint32_t> integers(const StreamPtr& stream, int n) {
  const GeneratorProperties row = properties(static_cast<int>(stream->generator));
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

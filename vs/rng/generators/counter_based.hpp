#pragma once

#include "vs/rng/generator.hpp"

namespace rng {

using Block = std::array<std::uint32_t, 4>;

/// 128 bits, the low half first.
struct Counter {
  std::uint64_t low, high;

  Counter& operator+=(unsigned __int128 n) {
    const unsigned __int128 sum = (static_cast<unsigned __int128>(high) << 64 | low) + n;
    low = static_cast<std::uint64_t>(sum);
    high = static_cast<std::uint64_t>(sum >> 64);
    return *this;
  }
};

/// Generators whose numbers are the words of F(key, c), F(key, c + 1), ... (Salmon et al., Parallel random numbers: as
/// easy as 1, 2, 3). F has
///     using Key = std::array<std::uint32_t, ...>;
///     static constexpr bool keepsNext;       // is the block at hand that of the next word, or that of the last one?
///     static Block block(const Key& key, Counter c);
///     static void blocks(const Key& key, Counter c, std::uint32_t* r, int count);   // `count` blocks from c on
template <class F>
struct CounterBased : Stream {
  typename F::Key key;
  Counter counter;       // of the next block to compute
  std::uint32_t unread;  // this many words of the block at hand, its last ones, are still to come
  Block atHand;
  std::uint32_t reserved;

  template <class T>
  using Number = FromMiddle<T>;

  int seed(std::span<const std::uint32_t> seeds) {
    std::array<std::uint32_t, std::tuple_size_v<typename F::Key> + 4> all{};  // missing ones are 0
    std::copy_n(seeds.begin(), std::min(seeds.size(), all.size()), all.begin());
    std::copy_n(all.begin(), key.size(), key.begin());
    std::memcpy(&counter, &all[key.size()], sizeof counter);
    unread = 0;
    atHand = {};
    return RngStatusOk;
  }

  int restore(bool) { return unread <= 4 - !F::keepsNext ? RngStatusOk : RngStatusBadFileFormat; }

  int skip(std::uint64_t count) { return skip(1, &count); }

  int skip(int n, const std::uint64_t* count) {
    // Three words are more than the period; a negative n stands for all of them.
    std::uint64_t word[3] = {};
    std::copy_n(count, std::min(static_cast<unsigned>(n), 3u), word);
    if (word[1] == 0 && word[2] == 0 && word[0] <= unread) {
      unread -= word[0];
      return RngStatusOk;
    }
    // Words to pass beyond the block at hand, but for the one that the new block is kept for: 4 blocks + rest.
    const unsigned __int128 high = static_cast<unsigned __int128>(word[2]) << 64 | word[1];
    const int rest = static_cast<int>(word[0] % 4) - static_cast<int>(unread) - !F::keepsNext;
    counter += (high << 62) + word[0] / 4 + (rest >> 2);
    atHand = F::block(key, counter);
    counter += 1;
    unread = 4 - !F::keepsNext - (rest & 3);
    return RngStatusOk;
  }

  int words(std::uint32_t* r, int n) {
    const CounterBased before = *this;
    skip(n);
    const int old = std::min<int>(before.unread, n);
    r = std::copy_n(before.atHand.end() - before.unread, old, r);
    if (n == old) return RngStatusOk;
    const int last = 4 - unread, whole = n - old - last;
    F::blocks(key, before.counter, r, whole / 4);
    std::copy_n(atHand.begin(), last, r + whole);
    return RngStatusOk;
  }
};

}  // namespace rng

#pragma once

#include <algorithm>
#include <cmath>
#include <cstring>
#include <span>

#include "vs/rng/stream.hpp"

/* How to add a generator

   1. generators.def has its row: name, sizes, members. The registry and the exported names follow from it.
   2. generators/<name>.cpp holds its type and, at the end, EXPORT_GENERATOR(NAME, Type), all in namespace rng:

        struct Lehmer : Stream {                 // exactly the stream's bytes: they are copied, saved and loaded
          std::uint32_t x, multiplier;

          template <class T> using Number = FromLowerBound<T>;       // how a word becomes a number on [a, b)

          int seed(std::span<const std::uint32_t> seeds);            // there may be none
          int leapfrog(std::uint32_t k, int streams);
          int skip(std::uint64_t count);
          int skip(int n, const std::uint64_t* count);               // n words, the lowest first
          int words(std::uint32_t* r, int n);                        // the next n raw outputs, n > 0
          int restore(bool fromFile);
        };
        EXPORT_GENERATOR(LEHMER, Lehmer)

      All return a status; what a type leaves out is answered with the status for it. The record is cleared before
      seeding.

      The single and double outputs call words() for pieces of at most 2,047 words, each at least 1,024 unless it is the
      only one. So a generator that tidies its state after a long request leaves the state that one call for all would.

      A generator whose numbers don't come from 32-bit words has, instead of Number,

          template <class T> int numbers(T* r, int n, T a, T b);     // any n

      and its words() may take a pointer to another type of output. Without words(), numbers() gives the raw outputs
      too, for a T of std::uint32_t.

      restore() is called when a stream has been loaded from an image, chunks and all. Nothing in an image can be
      trusted: it refuses with RngStatusBadFileFormat any field that later serves as an index, a count or a size and is
      out of its range, checks that the chunks it needs are there, and rebuilds what follows from the rest.
   3. tests/rng/generators.cpp and bench/random.cpp each have a table of generators: add a row with an independent
      reference. The general tests (splitting requests, skipping, copying, saving, loading) then run for it too.

   memberOf(*this) is the member number in a set such as MT2203. Chunks (chunks.hpp) hold what the record can't. */

namespace rng {

/// GCC converts signed numbers faster, and a double holds either.
template <class T>
using Convertible = std::conditional_t<std::is_same_v<T, double>, std::int64_t, std::uint32_t>;

/// a + (b - a) w / 2^32.
template <class T>
struct FromLowerBound {
  T scale, lower;
  FromLowerBound(T a, T b) : scale((b - a) * T(0x1p-32)), lower(a) {}
  T operator()(std::uint32_t word) const { return std::fma(static_cast<T>(Convertible<T>{word}), scale, lower); }
};

/// The word is read as signed and counts from the middle of [a, b). The bounds may be combined in a wider type.
template <class T, class Wide = T>
struct FromMiddle {
  T scale, middle;
  FromMiddle(T a, T b)
      : scale(static_cast<T>((Wide(b) - Wide(a)) * Wide(0x1p-32))),
        middle(static_cast<T>((Wide(a) + Wide(b)) * Wide(0.5))) {}
  T operator()(std::uint32_t word) const {
    return std::fma(static_cast<T>(static_cast<std::int32_t>(word)), scale, middle);
  }
};

/// Long requests are served in pieces that stay in the first-level cache, with their results: this is the next one's
/// length.
constexpr int nextPiece(int n) {
  constexpr int piece = 1024;
  return n < 2 * piece ? n : piece;
}
constexpr int longestPiece = 2047;

/// The functions of a registry row, over a generator's type.
template <class G>
int initStream(int method, Stream* stream, int n, const void* params) {
  G& g = static_cast<G&>(*stream);
  switch (method) {
    case InitSeed:
      return g.seed({static_cast<const std::uint32_t*>(params), static_cast<std::size_t>(std::max(n, 0))});
    case InitLeapfrog:
      if constexpr (requires { g.leapfrog(0u, n); }) return g.leapfrog(*static_cast<const std::uint32_t*>(params), n);
      return RngStatusNoLeapfrog;
    case InitSkipAhead:
      if constexpr (requires { G::refusesEmptyCount; })
        if (n < 1) return RngStatusNoSkipAhead;
      if constexpr (requires(std::uint64_t count) { g.skip(count); }) {
        std::uint64_t count;
        std::memcpy(&count, params, sizeof count);  // callers may pass two 32-bit words
        return g.skip(count);
      }
      return RngStatusNoSkipAhead;
    case InitSkipAheadEx:
      if constexpr (requires(const std::uint64_t* count) { g.skip(n, count); })
        return g.skip(n, static_cast<const std::uint64_t*>(params));
      return RngStatusNoSkipAheadEx;
    default:
      return RngStatusBadInitMethod;
  }
}

template <class G>
int restore(Stream* stream, bool fromFile) {
  G& g = static_cast<G&>(*stream);
  if constexpr (requires { g.restore(fromFile); }) return g.restore(fromFile);
  return RngStatusOk;
}

template <class G, class Base, class Word>
int rawOutput(G& g, int n, void* r, int (Base::*words)(Word*, int)) {
  return n > 0 ? (g.*words)(static_cast<Word*>(r), n) : RngStatusOk;
}

template <class G>
int output(Stream* stream, int n, std::uint32_t* r) {
  G& g = static_cast<G&>(*stream);
  if constexpr (requires { &G::words; })
    return rawOutput(g, n, r, &G::words);
  else if constexpr (requires { g.numbers(r, n, 0u, 0u); })
    return g.numbers(r, n, 0u, 0u);
  else
    return RngStatusWrongStreamKind;
}

template <class G, class T>
int output(Stream* stream, int n, T* r, T a, T b) {
  G& g = static_cast<G&>(*stream);
  if constexpr (requires { g.numbers(r, n, a, b); }) {
    return g.numbers(r, n, a, b);
  } else if constexpr (requires { typename G::template Number<T>; }) {
    alignas(64) std::uint32_t words[longestPiece];
    const typename G::template Number<T> number(a, b);
    for (int count; n > 0; r += count, n -= count) {
      count = nextPiece(n);
      if (const int status = g.words(words, count); status < 0) return status;
      for (int i = 0; i < count; ++i) r[i] = number(words[i]);
    }
    return RngStatusOk;
  }
  return RngStatusWrongStreamKind;
}

/// The size that generators.def gives.
#define GENERATOR(NAME, size, ...) inline constexpr std::size_t sizeOf##NAME = size;
#include "vs/rng/generators.def"
#undef GENERATOR

}  // namespace rng

#define EXPORT_GENERATOR(NAME, Type)                                                             \
  static_assert(sizeof(Type) == sizeOf##NAME);                                                   \
  int restore##NAME(Stream* s, bool fromFile) { return restore<Type>(s, fromFile); }             \
  OZT_EXPORT int __gakBRng##NAME##InitStream(int method, Stream* s, int n, const void* params) { \
    return initStream<Type>(method, s, n, params);                                               \
  }                                                                                              \
  OZT_EXPORT int __gaksBRng##NAME(Stream* s, int n, float* r, float a, float b) {                \
    return output<Type>(s, n, r, a, b);                                                          \
  }                                                                                              \
  OZT_EXPORT int __gakdBRng##NAME(Stream* s, int n, double* r, double a, double b) {             \
    return output<Type>(s, n, r, a, b);                                                          \
  }                                                                                              \
  OZT_EXPORT int __gakiBRng##NAME(Stream* s, int n, std::uint32_t* r) { return output<Type>(s, n, r); }

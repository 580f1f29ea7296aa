// Streams of numbers that the caller makes: they come out of a ring buffer, which a callback refills.
#include <concepts>
#include <functional>

#include "vs/rng/generator.hpp"

namespace rng {
namespace {

template <class T>
struct Interval {
  T lower, upper;
};
template <>
struct Interval<std::uint32_t> {};

// What a new stream gets in place of seed words: addresses, as those of all seeds go through one pointer.
template <class T>
struct Source {
  const int* size;
  T* buffer;
  const T *lower, *upper;
  RefillBuffer<T> refill;
};
template <>
struct Source<std::uint32_t> {
  const int* size;
  std::uint32_t* buffer;
  RefillBuffer<std::uint32_t> refill;
};

template <class T>
struct Abstract : Stream {
  std::int32_t size;                           // of the buffer
  std::int32_t position;                       // of the next number
  std::int32_t free;                           // places that were read; the other numbers are still to come
  [[no_unique_address]] Interval<T> interval;  // where the caller's numbers lie
  T* buffer;
  RefillBuffer<T> refill;

  static constexpr bool isInteger = std::same_as<T, std::uint32_t>;

  int seed(std::span<const std::uint32_t> words) {
    if (words.data() == nullptr) return RngStatusNullPointer;
    Source<T> source;
    std::memcpy(&source, words.data(), sizeof source);
    size = free = *source.size;
    position = 0;
    if constexpr (!isInteger) interval = {*source.lower, *source.upper};
    buffer = source.buffer;
    refill = source.refill;
    return RngStatusOk;
  }

  int restore(bool fromFile) {
    if (size < 1 || position < 0 || position >= size || free < 0 || free > size) return RngStatusBadFileFormat;
    if (fromFile) {  // another process's addresses
      buffer = nullptr;
      refill = nullptr;
    }
    return RngStatusOk;
  }

  int words(std::uint32_t* r, int n) requires isInteger {
    return serve(r, n, [](std::uint32_t x) { return x; });
  }

  int numbers(T* r, int n, T a, T b) requires(!isInteger) {
    const T scale = (b - a) / (interval.upper - interval.lower);
    return serve(r, n, [=, this](T x) { return std::fma(x - interval.lower, scale, a); });
  }

 private:
  // A request that fails has served nothing.
  template <class Convert>
  int serve(T* r, int n, Convert convert) {
    if (buffer == nullptr) return RngStatusNullPointer;
    int at = position, nowFree = free, length = size;
    const auto take = [&](int count) {
      for (; count > 0; --count) {
        *r++ = convert(buffer[at]);
        at = at + 1 < length ? at + 1 : 0;
      }
    };
    int remaining = std::max(n, 0);
    const int old = std::min(remaining, size - free);
    take(old);
    remaining -= old;
    nowFree += old;

    int place = at;
    while (remaining > 0) {
      int wanted = std::min(remaining, length);
      const int made = refill(this, &length, buffer, &wanted, &nowFree, &place);
      if (made == 0) return RngStatusCallbackEmpty;
      // The callback may have written to any of these.
      if (length < 1 || length > size || nowFree > length || place < 0 || place >= length || made < 0 || made > nowFree)
        return RngStatusCallbackFailed;
      place = static_cast<int>((std::int64_t{place} + made) % length);
      const int taken = std::min(made, remaining);
      take(taken);
      remaining -= taken;
      nowFree -= made - taken;
      // If the request fails after all, the newest numbers are still to come, as many as the buffer has.
      const int unread = made + std::min(size - free, length - made);
      position = (place - unread + length) % length;
      free = size - unread;
    }
    position = at;
    free = nowFree;
    return RngStatusOk;
  }
};

// A NaN bound passes, as it does everywhere.
template <class T, class... Bounds>
int create(Stream** out, int identifier, int n, T* buffer, RefillBuffer<T> refill, const Bounds&... bounds) {
  if (n < 1 || buffer == nullptr) return StatusBadArgument;
  if constexpr (sizeof...(bounds) == 2)
    if (std::greater_equal{}(bounds...)) return StatusBadArgument;
  if (refill == nullptr) return StatusBadArgument;
  const int status = allocateStream(out, identifier);
  if (status < 0) return status;
  const Source<T> source{&n, buffer, &bounds..., refill};
  return propertiesOf(**out).init_stream(InitSeed, *out, sizeof source / sizeof(std::uint32_t), &source);
}

}  // namespace

EXPORT_GENERATOR(iAbstract, Abstract<std::uint32_t>)
EXPORT_GENERATOR(dAbstract, Abstract<double>)
EXPORT_GENERATOR(sAbstract, Abstract<float>)

}  // namespace rng

OZT_EXPORT int __gakiNewAbstractStream(Stream** out, int n, std::uint32_t* buffer, RefillBuffer<std::uint32_t> refill) {
  return rng::create(out, rng::id::iAbstract, n, buffer, refill);
}
OZT_EXPORT int __gakdNewAbstractStream(Stream** out, int n, double* buffer, RefillBuffer<double> refill, double a,
                                       double b) {
  return rng::create(out, rng::id::dAbstract, n, buffer, refill, a, b);
}
OZT_EXPORT int __gaksNewAbstractStream(Stream** out, int n, float* buffer, RefillBuffer<float> refill, float a,
                                       float b) {
  return rng::create(out, rng::id::sAbstract, n, buffer, refill, a, b);
}

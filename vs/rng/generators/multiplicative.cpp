// The multiplicative congruential generators MCG31M1 and MCG59: every term is the one before it times A, mod M
// (Lehmer, Mathematical methods in large-scale computing units).
#include "platform/core.hpp"
#include "vs/rng/chunks.hpp"
#include "vs/rng/engine.hpp"
#include "vs/rng/generator.hpp"
#include "vs/rng/generators/lanes.hpp"
#include "vs/rng/powers.hpp"

namespace rng {
namespace {

struct MCG31M1 {
  using Word = std::uint32_t;
  static constexpr int number = 0;
  static constexpr Word modulus = 0x7FFFFFFF, multiplier = 1132489760;
  static constexpr float singleScale = 0x1p-31f;
  static constexpr double doubleScale = 1. / modulus;
  static constexpr auto power = __gakiPowMod2P31M1;

  // 2^31 is 1 here, so the upper bits of a product count like the lower ones.
  static Lanes times(Lanes a, Lanes b) {
    const Lanes product = _mm512_mul_epu32(a.v, b.v), sum = (product & modulus) + (product >> 31);
    return min(sum, sum - modulus);
  }
  static Lanes term(Lanes x) { return x; }
};

struct MCG59 {
  using Word = std::uint64_t;
  static constexpr int number = 1;
  static constexpr Word modulus = Word{1} << 59, multiplier = 302875106592253;  // 13^13
  static constexpr float singleScale = 0x1p-59f;
  static constexpr double doubleScale = 0x1p-59;
  static constexpr auto power = __gakiPowMod2P59;

  // The upper five bits have no influence on the others: term() drops them.
  static Lanes times(Lanes a, Lanes b) { return a * b; }
  static Lanes term(Lanes x) { return x & (modulus - 1); }
};

template <class M>
Engine engineAt(std::uint64_t x, std::uint64_t multiplier) {
  // Saved streams have always had the upper bits of the original multiplier's powers.
  const auto kept = [=](Lanes power) { return multiplier == M::multiplier ? power : M::term(power); };
  Lanes ratio = multiplier;
  const Lanes pending = M::term(geometric(Lanes(x), ratio, M::times)), square = M::times(ratio, ratio);
  return {M::number,
          {},
          pending,
          {kept(ratio), kept(square), kept(M::times(square, ratio)), kept(M::times(square, square))}};
}

/// Delivers the first n <= 32 terms from `pending` on and returns the eight after them.
template <class M, class Output, class T>
[[gnu::always_inline]] inline Lanes step(const Engine& engine, Lanes pending, const Output& output, T* r, int n) {
  Lanes x = pending, next = pending;
  for (int i = 0; i < n; i += 8) {
    x = next;
    output.store(x, r, i, n);
    next = M::term(M::times(pending, engine.power[i / 8]));
  }
  return following(x, next, n);
}

template <class M, class Output, class T>
Lanes deliver(const Engine& engine, const Output& output, T* r, int n) {
  Lanes pending = engine.pending;
  for (; n >= 32; n -= 32, r += 32) pending = step<M>(engine, pending, output, r, 32);
  return n > 0 ? step<M>(engine, pending, output, r, n) : pending;
}

template <class M>
struct Multiplicative : Stream {
  using Word = typename M::Word;
  Word x, multiplier;

  int seed(std::span<const std::uint32_t> seeds) {
    x = 0;
    for (std::size_t i = 0; i < std::min(seeds.size(), sizeof x / 4); ++i) x |= Word{seeds[i]} << 32 * i;
    x %= M::modulus;
    if (x == 0) x = 1;
    multiplier = M::multiplier;
    return addEngine();
  }

  int leapfrog(std::uint32_t k, int streams) {
    pass(k);
    multiplier = M::power(multiplier, streams);
    return placeEngine();
  }

  int skip(std::uint64_t count) {
    pass(count);
    return placeEngine();
  }

  /// The engine stays where it is: the next real numbers start there.
  int words(Word* r, int n) {
    x = first(deliver<M>(engineAt<M>(x, multiplier), Words(), r, n));
    return RngStatusOk;
  }

  template <class T>
  int numbers(T* r, int n, T a, T b) {
    Engine* engine = findEngine();
    if (engine == nullptr) return RngStatusNoMemory;
    if (n <= 0) return RngStatusOk;
    const T scale = (b - a) * (sizeof(T) == sizeof(float) ? M::singleScale : M::doubleScale);
    engine->pending = deliver<M>(*engine, Numbers<T>{scale, a}, r, n);
    x = first(engine->pending);
    return RngStatusOk;
  }

  int restore(bool) {
    x %= M::modulus;
    multiplier %= M::modulus;
    if (multiplier == 0) multiplier = M::multiplier;
    // Powers of MCG59's multiplier are 1 mod 4. Others may lead to 0 or back to the same few numbers, and a
    // distribution that refuses these would draw for ever.
    const bool isPower = M::modulus % 2 != 0 || multiplier % 4 == 1;
    if (x == 0 || !isPower) return RngStatusBadFileFormat;
    Engine* engine = findEngine();
    if (engine == nullptr) return addEngine();
    const std::uint64_t pending = engine->pending.v[0] % M::modulus;
    if (engine->generator != M::number || pending == 0) return RngStatusBadFileFormat;
    *engine = engineAt<M>(pending, multiplier);
    return RngStatusOk;
  }

 private:
  static std::uint64_t first(Lanes terms) { return terms.v[0]; }
  void pass(std::uint64_t count) { x = std::uint64_t{x} * M::power(multiplier, count) % M::modulus; }
  Engine* findEngine() const { return static_cast<Engine*>(__gakSearchChunk(this, ChunkEngine)); }

  int placeEngine() {
    Engine* engine = findEngine();
    if (engine == nullptr) return RngStatusNoMemory;
    *engine = engineAt<M>(x, multiplier);
    return RngStatusOk;
  }

  int addEngine() {
    void* engine = allocate(sizeof(Engine));
    if (engine == nullptr) return RngStatusNoMemory;
    const int status = __gakAddChunk(this, ChunkEngine, nullptr, engine, sizeof(Engine));
    if (status == RngStatusOk) return placeEngine();
    ozt_serv_deallocate(engine);
    return status;
  }
};

/// Delivers numbers that have a shift and a scale each, as Numbers does it for common ones.
template <class T, class V>
struct EachNumber {
  V scale, shift;

  static simd::Vec<T> lanesFrom(V v, int i) {
    __m512i all;
    if constexpr (sizeof v == 16)
      all = _mm512_castsi128_si512((__m128i)v);
    else if constexpr (sizeof v == 32)
      all = _mm512_castsi256_si512((__m256i)v);
    else
      all = (__m512i)v;
    if (i * sizeof(T) % sizeof v != 0) all = _mm512_shuffle_i64x2(all, all, 0b1110);
    return simd::Vec<T>(typename simd::Vec<T>::Bits(all));
  }
  void store(Lanes word, T* r, int i, int n) const {
    Numbers<T>{lanesFrom(scale, i), lanesFrom(shift, i)}.store(word, r, i, n);
  }
};

template <class M>
constexpr EngineProperty property() {
  EngineProperty p{M::number, {}, {}};
  std::fill(std::begin(p.single_scale), std::end(p.single_scale), M::singleScale);
  std::fill(std::begin(p.double_scale), std::end(p.double_scale), M::doubleScale);
  return p;
}

}  // namespace

EXPORT_GENERATOR(MCG31M1, Multiplicative<MCG31M1>)
EXPORT_GENERATOR(MCG59, Multiplicative<MCG59>)

using mcg31m1 = MCG31M1;
using mcg59 = MCG59;
#define STEP(generator, k, T)                                                      \
  ENGINE_STEP(generator, k, T) {                                                   \
    EngineStep<k, T> result;                                                       \
    const EachNumber<T, EngineStep<k, T>::Lanes> numbers = {scale, shift};         \
    result.pending = step<generator>(*engine, pending, numbers, result.number, k); \
    return result;                                                                 \
  }
ENGINE_STEPS(STEP)

}  // namespace rng

constinit const EngineProperty ozt_gak_sub_kernel_vrng_zelkavx512_engine_property[] = {rng::property<rng::MCG31M1>(),
                                                                                       rng::property<rng::MCG59>()};

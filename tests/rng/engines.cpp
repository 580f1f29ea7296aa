// The engines of MCG31M1 and MCG59.
#include <gtest/gtest.h>

#include <cmath>

#include "tests/rng/support/streams.hpp"
#include "tests/support/allocations.hpp"

#ifndef OZT_STAND_IN
  #pragma GCC target("avx512f,avx512dq,avx512bw,avx512vl")
#endif
#include "vs/rng/engine.hpp"

namespace {

using Words = std::vector<std::uint32_t>;

Engine* engineOf(const StreamPtr& s) { return static_cast<Engine*>(__gakSearchChunk(s.get(), ChunkEngine)); }

TEST(Engines, HoldPowersOfTheMultiplier) {
  const struct {
    int identifier;
    std::uint64_t power[4], squared;
  } cases[] = {
      {rng::id::MCG31M1, {1286028348, 1918607382, 30702993, 837482658}, 1918607382},
      // All 64 bits at first, which saved streams show; 59 of them count.
      {rng::id::MCG59,
       {0x8971CF606D8C09A1, 0xA19C238DA274B741, 0xD8B628042A6488E1, 0x5EFD90BEDA15FE81},
       0x19C238DA274B741},
  };
  for (const auto& c : cases) {
    const StreamPtr s = newStream(c.identifier);
    for (int i = 0; i < 4; ++i)
      for (int lane : {0, 7}) EXPECT_EQ(static_cast<std::uint64_t>(engineOf(s)->power[i].v[lane]), c.power[i]);
    EXPECT_EQ(__gakLeapfrogStream(s.get(), 0, 2), 0);
    EXPECT_EQ(static_cast<std::uint64_t>(engineOf(s)->power[0].v[0]), c.squared);
  }
}

TEST(Engines, StayWhereIntegersAreDrawn) {
  for (int identifier : {rng::id::MCG31M1, rng::id::MCG59}) {
    const StreamPtr s = newStream(identifier), t = newStream(identifier);
    integers(s, 5);
    EXPECT_EQ(numbers(s, 7, 0., 1.), numbers(t, 7, 0., 1.));
    EXPECT_EQ(integers(s, 5), integers(t, 5));
    integers(s, 5);
    EXPECT_EQ(__gakSkipAheadStream(s.get(), 10), 0);  // from where the integers end
    EXPECT_EQ(__gakSkipAheadStream(t.get(), 15), 0);
    EXPECT_EQ(numbers(s, 7, 0., 1.), numbers(t, 7, 0., 1.));
  }
}

// Every one of them against the words that follow.
template <int k, class T, class Step>
void expectStep(int identifier, Step step) {
  const StreamPtr s = newStream(identifier, {1234567});
  const Words words = integers(s, k + 8);
  const int width = words.size() / (k + 8);
  const auto term = [&](int i) { return width == 1 ? words[i] : std::uint64_t{words[2 * i + 1]} << 32 | words[2 * i]; };

  typename EngineStep<k, T>::Lanes shift, scale;
  constexpr int lanes = sizeof shift / sizeof(T);
  for (int i = 0; i < lanes; ++i) {
    shift[i] = T(i) / 3;
    scale[i] = T(0x1p-59) / (i + 1);
  }
  const EngineStep<k, T> got = step(engineOf(s), engineOf(s)->pending.v, shift, scale);
  for (int i = 0; i < k; ++i)
    EXPECT_EQ(got.number[i], std::fma(static_cast<T>(double(term(i))), scale[i % lanes], shift[i % lanes])) << i;
  for (int i = 0; i < 8; ++i) EXPECT_EQ(static_cast<std::uint64_t>(got.pending.v[i]), term(k + i)) << i;
}

TEST(Engines, GiveTheNextNumbersAndTerms) {
  constexpr int mcg31m1 = rng::id::MCG31M1, mcg59 = rng::id::MCG59;
#define EXPECT_STEP(generator, k, T) \
  expectStep<k, T>(generator, ozt_gak_sub_kernel_vrng_zelkavx512_##generator##_engine##k##_##T);
  ENGINE_STEPS(EXPECT_STEP)
  const EngineProperty* property = ozt_gak_sub_kernel_vrng_zelkavx512_engine_property;
  EXPECT_EQ(property[0].single_scale[15], 0x1p-31f);
  EXPECT_EQ(property[0].double_scale[7], 4.656612875245797e-10);
  EXPECT_EQ(property[1].generator, 1u);
  EXPECT_EQ(property[1].single_scale[0], 0x1p-59f);
  EXPECT_EQ(property[1].double_scale[0], 0x1p-59);
}

// An image says where the engine is and what the multiplier is; the rest follows.
TEST(Engines, AreRebuiltFromImages) {
  for (int identifier : {rng::id::MCG31M1, rng::id::MCG59}) {
    const StreamPtr s = newStream(identifier);
    integers(s, 3);
    const Image image = save(s);
    const std::size_t engine = image.size() - sizeof(Engine),
                      multiplier = engine - 24 - properties(identifier).word_bytes;
    const std::vector<double> expected = numbers(s, 100, 0., 1.);

    Image changed = image;
    std::fill(changed.begin() + engine + 72, changed.end(), 0x55);
    std::fill(changed.begin() + multiplier, changed.begin() + engine - 24, 0);  // stands for the original one
    const StreamPtr loaded = loadFromMemory(changed, 0);
    EXPECT_EQ(save(loaded), image);
    EXPECT_EQ(numbers(loaded, 100, 0., 1.), expected);

    changed[engine] ^= 1;  // the engine of the other generator
    loadFromMemory(changed, RngStatusBadMemoryFormat);

    Image bare(image.begin(), image.begin() + engine - 24);
    bare[12] = 0;
    EXPECT_EQ(integers(loadFromMemory(bare, 0), 10), integers(loadFromMemory(image, 0), 10));
    EXPECT_EQ(numbers(loadFromMemory(bare, 0), 97, 0., 1.), std::vector(expected.begin() + 3, expected.end()));
  }
}

TEST(Engines, CanBeMissed) {
  for (int identifier : {rng::id::MCG31M1, rng::id::MCG59})
    for (int failing : {1, 2}) {
      const int live = Allocations::live;
      Allocations::failing = failing;
      Stream* stream = nullptr;
      EXPECT_EQ(__gakNewStreamEx(&stream, identifier, 0, nullptr), RngStatusNoMemory);
      Allocations::failing = -1;
      ASSERT_NE(stream, nullptr);
      const GeneratorProperties row = properties(identifier);
      float single = 5;
      double number = 5;
      EXPECT_EQ(row.output_single(stream, 1, &single, 0, 1), RngStatusNoMemory);
      EXPECT_EQ(row.output_double(stream, 1, &number, 0, 1), RngStatusNoMemory);
      EXPECT_EQ(single + number, 10);
      EXPECT_EQ(__gakSkipAheadStream(stream, 1), RngStatusNoMemory);
      EXPECT_EQ(__gakLeapfrogStream(stream, 0, 2), RngStatusNoMemory);
      std::uint64_t word = 0;
      EXPECT_EQ(row.output_integer(stream, 1, reinterpret_cast<std::uint32_t*>(&word)), 0);
      EXPECT_EQ(word, identifier == rng::id::MCG31M1 ? 1132489760 : 302875106592253);
      __gakDeleteStream(&stream);
      EXPECT_EQ(Allocations::live, live);
    }
}

}  // namespace

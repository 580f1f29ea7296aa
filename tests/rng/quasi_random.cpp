// What only quasi-random streams do: tables of the caller's, single components, an end, and threads.
#include <dlfcn.h>
#include <gtest/gtest.h>
#include <omp.h>

#include <string_view>
#include <utility>
#include <vector>

#include "platform/threads.hpp"
#include "tests/rng/support/points.hpp"
#include "tests/rng/support/streams.hpp"
#include "tests/support/allocations.hpp"

/// Takes the place of the core library's loop. Only the lower half of a callback's number means something.
OZT_EXPORT void ozt_gak_serv_threader_for(std::uint32_t count, std::int64_t threads, void* context,
                                          ThreadCallback callback) {
  // A callback that doesn't cut its number down to 32 bits works with an absurd index.
  constexpr std::int64_t rubbish = std::int64_t{0x5EED} << 32;
#pragma omp parallel for
  for (std::int64_t i = 0; i < count; ++i) callback(rubbish | i, omp_get_thread_num(), threads, context);
}

static std::string_view missing;  // a function that the core library doesn't have

OZT_EXPORT void* ozt_serv_load_thread_fun(const char* name) {
  return name == missing ? nullptr : dlsym(RTLD_DEFAULT, name);
}

namespace {

using Words = std::vector<std::uint32_t>;

constexpr int everyStream = 0x7FFFFFFF;  // as many leapfrog streams as deliver one component each

TEST(QuasiRandom, TakesTheDimensionAndTablesFromItsSeeds) {
  // The first seed is the dimension; with the seeds below, more than 40 for Sobol or 318 for
  // Niederr becomes 1. A second seed of 1 announces tables, and the third says which: 1
  // polynomials, 2 initial values, 3 both. Sobol's start with the second dimension, so two
  // polynomials do for dimension 3 but not for 4; Niederr's start with the first. Incomplete
  // tables give way to the built-in ones.
  const struct {
    int identifier;
    Words seeds;
    std::uint32_t dimension;  // whose built-in tables these seeds amount to
  } cases[] = {
      {rng::id::Sobol, {}, 1},
      {rng::id::Sobol, {0}, 1},
      {rng::id::Sobol, {40}, 40},
      {rng::id::Sobol, {41}, 1},
      {rng::id::Sobol, {10, 1, 4}, 10},          // no tables
      {rng::id::Sobol, {3, 1, 1, 0x3, 0x7}, 3},  // polynomials
      {rng::id::Sobol, {4, 1, 1, 0x3, 0x7}, 4},  // one is missing
      {rng::id::Sobol, {41, 1, 1, 0x3, 0x7}, 1},
      {rng::id::Sobol, {4, 1, 2, 3, 1, 0, 0, 1, 1, 0, 1, 3, 7}, 4},                 // initial values
      {rng::id::Sobol, {4, 1, 3, 0x3, 0x7, 0xB, 3, 1, 0, 0, 1, 1, 0, 1, 3, 7}, 4},  // both
      {rng::id::Niederr, {318}, 318},
      {rng::id::Niederr, {319}, 1},
      {rng::id::Niederr, {5, 1}, 5},
      {rng::id::Niederr, {4, 1, 1, 0x2, 0x3, 0x7, 0xB}, 4},
      {rng::id::Niederr, {4, 1, 1, 0x2, 0x3, 0x7}, 4},
  };
  for (const auto& test : cases) {
    const StreamPtr s = newStream(test.identifier, test.seeds), expected = newStream(test.identifier, {test.dimension});
    EXPECT_EQ(integers(s, 1000), integers(expected, 1000))
        << test.identifier << ' ' << testing::PrintToString(test.seeds);
  }
  // With polynomials for all dimensions the first one is the built-in second.
  const Words all = integers(newStream(rng::id::Sobol, {2, 1, 11, 0x3, 0x7, 2, 1, 0, 1, 1}), 200);
  // The 8 in 11 = 8 + 2 + 1 says that the first dimension has its own entries too. Its polynomial
  // 0x3 is that of the built-in second dimension, so component 0 of two here equals component 1 of
  // three there.
  const Words builtIn = integers(newStream(rng::id::Sobol, {3}), 300);
  for (int i = 0; i < 100; ++i) {
    EXPECT_EQ(all[2 * i], builtIn[3 * i + 1]);
    EXPECT_EQ(all[2 * i + 1], builtIn[3 * i + 2]);
  }
}

TEST(QuasiRandom, RefusesPolynomialsWithoutEnoughInitialValues) {
  // A polynomial needs as many initial values as its degree, which must be at least 1. 0x1 has
  // degree 0; 0x7 has degree 2 but gets one value; 0x211 has degree 9. The third case gives two
  // values a dimension, where the fourth dimension needs three.
  const std::pair<int, Words> cases[] = {
      {rng::id::Sobol, {3, 1, 1, 0x3, 0x1}},
      {rng::id::Sobol, {3, 1, 1, 0x3, 0x211}},
      {rng::id::Sobol, {4, 1, 2, 2, 1, 0, 1, 1, 1, 3}},
      {rng::id::Sobol, {2, 1, 3, 0x7, 1, 1}},
      {rng::id::Sobol, {1, 1, 11, 0x0, 1, 1}},
      {rng::id::Niederr, {2, 1, 1, 0x2, 0x1}},
  };
  for (const auto& [identifier, seeds] : cases) {
    // A stream is handed out in spite of the bad status. It refuses to work and leaves the
    // caller's number alone, but it still has to be deleted.
    Stream* s = nullptr;
    EXPECT_EQ(__gakNewStreamEx(&s, identifier, static_cast<int>(seeds.size()), seeds.data()), StatusBadArgument)
        << testing::PrintToString(seeds);
    double number = 5;
    EXPECT_EQ(rng::propertiesOf(*s).output_double(s, 1, &number, 0, 1), StatusBadArgument);
    EXPECT_EQ(__gakSkipAheadStream(s, 1), StatusBadArgument);
    EXPECT_EQ(number, 5);
    __gakDeleteStream(&s);
  }
}

TEST(QuasiRandom, RefusesToGoOnWithoutItsTables) {
  for (const auto& [identifier, dimension] :
       {std::pair{rng::id::Sobol, 3}, {rng::id::Sobol, 41}, {rng::id::Niederr, 319}}) {
    const StreamPtr s = newStream(identifier, ownDirections(dimension));
    const auto expectRefusal = [](Stream* lost) {
      double number = 5;
      EXPECT_EQ(rng::propertiesOf(*lost).output_double(lost, 1, &number, 0, 1), StatusBadArgument);
      EXPECT_EQ(number, 5);
      EXPECT_EQ(__gakSkipAheadStream(lost, 1), StatusBadArgument);
      EXPECT_EQ(__gakLeapfrogStream(lost, 1, everyStream), StatusBadArgument);
    };
    Stream* copy = nullptr;
    // Counting starts at 0, so the copy itself is made and the memory for its tables is refused.
    Allocations::failing = 1;  // the first one is the stream's own
    EXPECT_EQ(__gakCopyStream(&copy, s.get()), RngStatusNoMemory);
    expectRefusal(StreamPtr(copy).get());
    // Comes last, because the copy above is taken from the tables that go here.
    __gakDeleteChunks(s.get());
    expectRefusal(s.get());
  }
}

// Other programs read saved streams too.
TEST(QuasiRandom, KeepsItsStateWhereItAlwaysWas) {
  const StreamPtr s = newStream(rng::id::Niederr, {318});
  // Reads the stream as raw words, with 16 bytes in front of the state. A saved image has 20
  // there, so byte 20 here is byte 24 of an image.
  const auto word = [&](std::size_t byte) { return reinterpret_cast<const std::uint32_t*>(s.get())[byte / 4]; };
  const std::uint32_t ones = 0xFFE00000;  // the polynomial's degree is 11
  integers(s, 317);
  EXPECT_EQ(Words({word(16), word(20), word(24), word(28)}), Words({1, 318, 0xFFFFFFFF, 1}));
  // The point lies at 64, a table with 33 words for each dimension at 1344, and one with 320 words
  // for each bit at 43328: 1344 + 132 * 318 = 43320, raised to a multiple of 64.
  EXPECT_EQ(Words({word(64 + 4 * 317), word(1344 + 132 * 317), word(43328 + 4 * 317)}), Words({ones, ones, ones}));
  // Bit 31 of dimension 1 in both tables: the second has the numbers of the first with rows and
  // columns exchanged.
  EXPECT_EQ(word(43328 + 1280 * 31 + 4), word(1344 + 132 + 4 * 31));

  const StreamPtr t = newStream(rng::id::Sobol, ownDirections(17));
  const auto* tables = static_cast<const std::uint32_t*>(__gakSearchChunk(t.get(), ChunkSobolTable));
  const auto* point = static_cast<const std::uint32_t*>(__gakSearchChunk(t.get(), ChunkSobolPoint));
  EXPECT_EQ(tables[32 * 16 + 5], ownDirections(17)[3 + 32 * 16 + 5]);
  // Behind the 32 * 17 words by dimension the same numbers follow by direction, in rows of 32
  // words although there are 17 dimensions. This is row 5, column 16.
  EXPECT_EQ(tables[32 * 17 + 5 * 32 + 16], tables[32 * 16 + 5]);
  // Nothing has been drawn yet, and the point already holds the first direction.
  EXPECT_EQ(point[16], tables[32 * 16]);
}

class QuasiRandomComponents : public testing::TestWithParam<std::pair<int, std::uint32_t>> {
 protected:
  // Has to stay ahead of seeds, which is initialised from it.
  const std::uint32_t dimension = GetParam().second;
  const Words seeds = ownDirections(dimension);
  StreamPtr stream() const { return newStream(GetParam().first, seeds); }
  void expectComponent(const StreamPtr& s, std::uint32_t j, std::uint32_t firstPoint) const {
    const Words x = integers(s, 300);
    for (std::uint32_t i = 0; i < x.size(); ++i) ASSERT_EQ(x[i], component(seeds, firstPoint + i, j)) << i;
  }
};

TEST_P(QuasiRandomComponents, ComeInOrderHoweverMany) {
  const StreamPtr s = stream();
  const Words x = integers(s, 100'000);
  // Points are numbered from 1. With 21 components x[20] ends point 1 and x[21] opens point 2.
  for (std::uint32_t i = 0; i < x.size(); ++i) ASSERT_EQ(x[i], component(seeds, 1 + i / dimension, i % dimension)) << i;
}

TEST_P(QuasiRandomComponents, ComeAlone) {
  const std::uint32_t last = dimension - 1;
  StreamPtr s = stream();
  // A number of streams other than everyStream is refused; with it, the index is a component from
  // 0 to dimension - 1.
  EXPECT_EQ(__gakLeapfrogStream(s.get(), 0, 1000), RngStatusNoLeapfrog);
  EXPECT_EQ(__gakLeapfrogStream(s.get(), dimension, everyStream), RngStatusNoLeapfrog);
  ASSERT_EQ(__gakLeapfrogStream(s.get(), last, everyStream), 0);
  expectComponent(s, last, 1);
  ASSERT_EQ(__gakLeapfrogStream(s.get(), last, everyStream), 0);
  // Points 1 to 300 are spent. In this mode a skip counts points, so 301 + 1000 = 1301 comes next.
  ASSERT_EQ(__gakSkipAheadStream(s.get(), 1000), 0);
  expectComponent(s, last, 1301);
  // Point 1601 is next for the last component, and the components before that one count as passed.
  // Component 1 therefore goes on with point 1602.
  ASSERT_EQ(__gakLeapfrogStream(s.get(), 1, everyStream), 0);
  expectComponent(s, 1, 1602);

  // Of a point that was begun, the first component has been delivered and the last one hasn't.
  for (std::uint32_t j : {0u, last}) {
    s = stream();
    integers(s, 5 * dimension + 1);
    ASSERT_EQ(__gakLeapfrogStream(s.get(), j, everyStream), 0);
    expectComponent(s, j, j == 0 ? 7 : 6);
  }
}

TEST_P(QuasiRandomComponents, EndAfterTheLastPoint) {
  const std::uint32_t last = 0xFFFFFFFE;
  const StreamPtr s = stream();
  // Passes points 1 to last - 3. The product doesn't fit into 32 bits.
  ASSERT_EQ(__gakSkipAheadStream(s.get(), (last - 3) * std::uint64_t{dimension}), 0);
  const Words x = integers(s, 2);
  EXPECT_EQ(x, Words({component(seeds, last - 2, 0), component(seeds, last - 2, 1)}));
  ASSERT_EQ(__gakLeapfrogStream(s.get(), 0, everyStream), 0);
  // Two points are left, yet a skip to just behind them is refused.
  EXPECT_EQ(__gakSkipAheadStream(s.get(), 2), RngStatusNoSkipAhead);
  Words r(3, 77);
  const GeneratorProperties row = properties(GetParam().first);
  // Asking for one point too many must not move the stream: the request for 2 still finds points
  // last - 1 and last, and r[2] keeps its 77.
  EXPECT_EQ(row.output_integer(s.get(), 3, r.data()), RngStatusQrngCounterOverflow);
  EXPECT_EQ(row.output_integer(s.get(), 2, r.data()), 0);
  EXPECT_EQ(r, Words({component(seeds, last - 1, 0), component(seeds, last, 0), 77}));
  ASSERT_EQ(__gakLeapfrogStream(s.get(), 1, everyStream), 0);
  EXPECT_EQ(row.output_integer(s.get(), 1, r.data()), RngStatusQrngCounterOverflow);
}

// In the state, and in chunks of both generators.
INSTANTIATE_TEST_SUITE_P(Tables, QuasiRandomComponents,
                         testing::Values(std::pair(rng::id::Niederr, 3u), std::pair(rng::id::Sobol, 21u),
                                         std::pair(rng::id::Niederr, 320u)));

// Whole points that come from several threads keep the lowest bit of their components.
TEST(QuasiRandom, SpreadsLargeRequestsOverThreads) {
  // 998 numbers are drawn first, so 5 finish a point, 64 whole points follow and 17 numbers begin
  // another: 64214 in all.
  const std::uint32_t dimension = 1003, points = 64, begun = 5, n = begun + points * dimension + 17;
  const Words seeds = ownDirections(dimension);
  const int threads = omp_get_max_threads();
  const struct {
    int limit;
    const char* missing;
  } cases[] = {{1, ""}, {3, ""}, {3, "ozt_gak_serv_threader_for"}, {3, "ozt_gak_serv_threader_get_num_threads_limit"}};
  for (int identifier : {rng::id::Sobol, rng::id::Niederr})
    for (const auto& c : cases) {
      omp_set_num_threads(c.limit);
      missing = c.missing;
      // If either function can't be found, the request is served as with a limit of 1.
      const bool isSpread = c.limit > 1 && missing.empty();
      const StreamPtr s = newStream(identifier, seeds);
      integers(s, dimension - begun);
      const std::vector<double> x = numbers<double>(s, n, -1, 1);
      for (std::uint32_t i = 0; i < n; ++i) {
        const std::uint32_t place = dimension - begun + i;
        const std::uint32_t word = component(seeds, 1 + place / dimension, place % dimension);
        const bool whole = i >= begun && i < begun + points * dimension;
        // A word of 3 becomes 3 * 2^-31 - 1 in a whole point from the threads and 2 * 2^-31 - 1
        // elsewhere.
        ASSERT_EQ(x[i], (isSpread && whole ? word : word & ~1u) * 0x1p-31 - 1) << &c - cases << ' ' << i;
      }
      // 998 + 64214 = 65 * 1003 + 17, so component 17 of point 66 is next.
      EXPECT_EQ(integers(s, 1)[0], component(seeds, 2 + points, 17));
    }
  // Both settings outlive the test and would change what later ones see.
  missing = {};
  omp_set_num_threads(threads);
}

}  // namespace

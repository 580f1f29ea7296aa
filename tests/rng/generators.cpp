// Every generator against an independent reference, and what holds for all of them.
#include <Random123/ars.h>
#include <Random123/philox.h>
#include <gsl/gsl_qrng.h>
#include <gtest/gtest.h>

#include <cmath>
#include <ext/random>
#include <numeric>
#include <ostream>
#include <sstream>
#include <vector>

#include "tests/rng/support/points.hpp"
#include "tests/rng/support/streams.hpp"

namespace {

using Words = std::vector<std::uint32_t>;

enum Ability { None = 0, Leapfrog = 1, Skip = 2, SkipEx = 4, Ends = 8 };  // Ends: after 2^32 points

// A generator, and what it must give for some seeds.
struct Generator {
  const char* name;
  int identifier, abilities;
  Words seeds;
  Words (*reference)(const Words& seeds, int n);  // the first n raw outputs, cut into 32-bit words
  double (*unit)(const std::uint32_t* output);    // the number on [0, 1) that a raw output stands for
};

void PrintTo(const Generator& generator, std::ostream* out) { *out << generator.name; }

double fromLowerBound(const std::uint32_t* word) { return *word * 0x1p-32; }
double fromMiddle(const std::uint32_t* word) { return 0.5 + static_cast<std::int32_t>(*word) * 0x1p-32; }

Words philox(const Words& s, int n) {
  r123::Philox4x32 function;
  r123::Philox4x32::ctr_type counter = {{s[2], s[3], s[4], s[5]}};
  Words words;
  for (; static_cast<int>(words.size()) < n; counter.incr())
    for (std::uint32_t word : function(counter, {{s[0], s[1]}})) words.push_back(word);
  words.resize(n);
  return words;
}

Words ars5(const Words& s, int n) {
  r123::ARS4x32_R<5> function;
  r123::ARS4x32_R<5>::ctr_type counter = {{s[4], s[5], s[6], s[7]}};
  Words words;
  for (; static_cast<int>(words.size()) < n; counter.incr())
    for (std::uint32_t word : function(counter, {{s[0], s[1], s[2], s[3]}})) words.push_back(word);
  words.resize(n);
  return words;
}

Words r250(const Words& seeds, int n) {
  Words words = seeds;
  for (int i = 0; i < n; ++i) words.push_back(words[i] ^ words[i + 250 - 147]);
  return {words.begin() + 250, words.end()};
}

// The C++ library's engine, started with the words of our seeded state.
template <class Engine, int identifier, int size>
Words engine(const Words& seeds, int n) {
  const StreamPtr s = newStream(identifier, seeds);
  const std::uint32_t* state = reinterpret_cast<const std::uint32_t*>(s.get() + 1);
  std::stringstream text;
  for (int i = 0; i < size; ++i) text << state[i] << ' ';
  text << size;
  Engine engine;
  text >> engine;
  Words words(n);
  std::generate(words.begin(), words.end(), engine);
  return words;
}

template <std::uint32_t row, std::uint32_t mask7, std::uint32_t mask15>
using Twister2203 =
    std::mersenne_twister_engine<std::uint32_t, 32, 69, 34, 5, row, 12, ~0u, 7, mask7, 15, mask15, 18, 1812433253>;

// A number of more than 32 bits comes as several words.
template <class Engine>
Words congruential(const Words& seeds, int n) {
  Engine engine(seeds[0]);
  Words words;
  for (int i = 0; i < n; ++i) {
    const std::uint64_t x = i == 0 ? seeds[0] : engine();
    words.push_back(static_cast<std::uint32_t>(x));
    if (Engine::modulus >> 32 != 0) words.push_back(x >> 32);
  }
  return words;
}
using Lehmer31 = std::linear_congruential_engine<std::uint64_t, 1132489760, 0, 0x7FFFFFFF>;
using Lehmer59 = std::linear_congruential_engine<std::uint64_t, 302875106592253, 0, std::uint64_t{1} << 59>;
double fromLehmer59(const std::uint32_t* x) { return (x[1] * 0x1p32 + x[0]) * 0x1p-59; }

// Written down as published.
constexpr double m1 = 4294967087, m2 = 4294944443;
Words mrg32k3a(const Words& s, int n) {
  std::vector<double> x(s.begin(), s.begin() + 3), y(s.begin() + 3, s.end());
  const auto residue = [](double p, double m) { return p - std::floor(p / m) * m; };
  Words words;
  for (int i = 0; i < n; ++i) {
    x.push_back(residue(1403580 * x[i + 1] - 810728 * x[i], m1));
    y.push_back(residue(527612 * y[i + 2] - 1370589 * y[i], m2));
    const double difference = x.back() - y.back();
    words.push_back(static_cast<std::uint32_t>(difference > 0 ? difference : difference + m1));
  }
  return words;
}

template <int a0, int a1, int a2, int a3, int m0, int m1, int m2, int m3>
struct WichmannHill {
  static Words words(const Words& seeds, int n) {
    const std::uint64_t a[] = {a0, a1, a2, a3}, m[] = {m0, m1, m2, m3};
    Words words = seeds;
    while (static_cast<int>(words.size()) < 4 * n) {
      const std::size_t i = words.size() % 4;
      words.push_back(words[words.size() - 4] * a[i] % m[i]);
    }
    return words;
  }
  static double fraction(const std::uint32_t* x) {
    const double sum = 1. * x[0] / m0 + 1. * x[1] / m1 + 1. * x[2] / m2 + 1. * x[3] / m3;
    return sum - std::floor(sum);
  }
};
using WichmannHillFirst = WichmannHill<125, 117, 127, 126, 16770647, 16770643, 16770623, 16770617>;
using WichmannHillLast = WichmannHill<126, 127, 125, 124, 16766363, 16766359, 16766327, 16766231>;

// GSL's points without the origin, which some of its sequences begin with.
template <const gsl_qrng_type*& type>
Words points(const Words& seeds, int n) {
  gsl_qrng* sequence = gsl_qrng_alloc(type, seeds[0]);
  std::vector<double> x(seeds[0]);
  Words words;
  while (static_cast<int>(words.size()) < n) {
    gsl_qrng_get(sequence, x.data());
    if (x[0] != 0 || !words.empty())
      for (double fraction : x) words.push_back(static_cast<std::uint32_t>(fraction * 0x1p32));
  }
  gsl_qrng_free(sequence);
  words.resize(n);
  return words;
}
double fromUpperBits(const std::uint32_t* x) { return (*x >> 1) * 0x1p-31; }

Words pointsOfOwnDirections(const Words& seeds, int n) {
  Words words(n);
  for (std::uint32_t i = 0; i < words.size(); ++i) words[i] = component(seeds, 1 + i / seeds[0], i % seeds[0]);
  return words;
}

Words manySeeds(int n) {
  Words seeds(n);
  std::iota(seeds.begin(), seeds.end(), 0x9E3779B9);
  return seeds;
}

const Generator generators[] = {
    {"MCG31M1",
     rng::id::MCG31M1,
     Leapfrog | Skip,
     {777},
     congruential<Lehmer31>,
     [](const std::uint32_t* x) { return *x / 2147483647.; }},
    {"MCG59", rng::id::MCG59, Leapfrog | Skip, {0x87654321}, congruential<Lehmer59>, fromLehmer59},
    {"MRG32K3A", rng::id::MRG32K3A, Skip | SkipEx, Words(6, 12345), mrg32k3a,
     [](const std::uint32_t* z) { return *z / m1; }},
    {"WHFirst",
     rng::id::WH,
     Leapfrog | Skip,
     {12345, 67890, 13579, 24680},
     WichmannHillFirst::words,
     WichmannHillFirst::fraction},
    {"WHLast", rng::id::WH + 272, Leapfrog | Skip, {1, 2, 3, 4}, WichmannHillLast::words, WichmannHillLast::fraction},
    {"R250", rng::id::R250, None, manySeeds(250), r250, fromLowerBound},
    {"Sobol3", rng::id::Sobol, Skip | Ends, {3}, points<gsl_qrng_sobol>, fromUpperBits},
    {"Sobol40", rng::id::Sobol, Skip | Ends, {40}, points<gsl_qrng_sobol>, fromUpperBits},
    {"SobolOwnTables", rng::id::Sobol, Skip | Ends, ownDirections(21), pointsOfOwnDirections, fromUpperBits},
    {"Niederreiter12", rng::id::Niederr, Skip | Ends, {12}, points<gsl_qrng_niederreiter_2>, fromUpperBits},
    {"NiederreiterOwnTables", rng::id::Niederr, Skip | Ends, ownDirections(319), pointsOfOwnDirections, fromUpperBits},
    {"MT19937", rng::id::MT19937, Skip, {5, 6}, engine<std::mt19937, rng::id::MT19937, 624>, fromLowerBound},
    {"MT2203First", rng::id::MT2203, Skip, manySeeds(100),
     engine<Twister2203<0xAF81055F, 0xDD7EEF80, 0xEFD78000>, rng::id::MT2203, 69>, fromLowerBound},
    {"MT2203Last",
     rng::id::MT2203 + 6023,
     Skip,
     {},
     engine<Twister2203<0xE8761D4B, 0x72967680, 0xEFEB0000>, rng::id::MT2203 + 6023, 69>,
     fromLowerBound},
    {"SFMT19937", rng::id::SFMT19937, Skip, {7}, engine<__gnu_cxx::sfmt19937, rng::id::SFMT19937, 624>, fromMiddle},
    // The counters' lower 64 and 96 bits run over on the way.
    {"ARS5", rng::id::ARS5, Skip | SkipEx, {1, 23, 456, 7890, 0xFFFFFE80, ~0u, 5, 6}, ars5, fromMiddle},
    {"PHILOX4X32X10", rng::id::PHILOX4X32X10, Skip | SkipEx, {12, 345, 0xFFFFFF00, ~0u, ~0u, 6}, philox, fromMiddle},
};

class EveryGenerator : public testing::TestWithParam<Generator> {
 protected:
  const Generator& g = GetParam();
  const int width = properties(g.identifier).word_bytes / 4;

  StreamPtr stream() const { return newStream(g.identifier, g.seeds); }
  Words draw(StreamPtr& s, int n) const { return integers(s, n); }
  // What the stream gives after `n` outputs.
  Words after(int n, int count) const {
    const Words all = g.reference(g.seeds, n + count);
    return {all.begin() + n * width, all.end()};
  }
};

TEST_P(EveryGenerator, GivesTheReferencesNumbers) {
  constexpr int n = 5000;
  const Words expected = g.reference(g.seeds, n);
  StreamPtr s = stream();
  EXPECT_EQ(draw(s, n), expected);

  StreamPtr t = stream(), u = stream();
  const std::vector<double> x = numbers<double>(t, n, 10, 20);
  const std::vector<float> y = numbers<float>(u, n, 10, 20);
  for (int i = 0; i < n; ++i) {
    const double number = 10 + 10 * g.unit(&expected[i * width]);
    ASSERT_NEAR(x[i], number, 2e-14) << i;
    ASSERT_NEAR(y[i], number, 3e-6) << i;
  }
}

TEST_P(EveryGenerator, GivesTheSameHoweverRequestsAreSplit) {
  const int parts[] = {0, 1, 3, 5, 69, 70, 623, 1, 624, 625, 1000, 2047, 2048, 2049, 4097, 31, 2};
  const int n = std::accumulate(std::begin(parts), std::end(parts), 0);
  StreamPtr whole = stream(), split = stream(), mixed = stream();
  const std::vector<double> expected = numbers<double>(whole, n, 0, 1);
  std::vector<double> got;
  for (int part : parts) {
    const std::vector<double> more = numbers<double>(split, part, 0, 1);
    got.insert(got.end(), more.begin(), more.end());
    numbers<float>(mixed, part, 0, 1);
  }
  // Short and long requests may round differently.
  for (int i = 0; i < n; ++i) ASSERT_NEAR(got[i], expected[i], 1e-15) << i;
  EXPECT_EQ(numbers<double>(mixed, 100, 0, 1), numbers<double>(whole, 100, 0, 1));
}

TEST_P(EveryGenerator, SkipsAsIfDrawn) {
  for (int before : {0, 3, 1000})
    for (std::uint64_t count : {0, 1, 2, 3, 6, 700, 12345}) {
      StreamPtr s = stream(), t = stream();
      draw(s, before);
      draw(t, before);
      const std::uint64_t longCount[] = {count, 0};
      EXPECT_EQ(__gakSkipAheadStream(s.get(), count), g.abilities & Skip ? 0 : RngStatusNoSkipAhead);
      EXPECT_EQ(__gakSkipAheadStreamEx(t.get(), 2, longCount), g.abilities & SkipEx ? 0 : RngStatusNoSkipAheadEx);
      EXPECT_EQ(draw(s, 50), after(before + (g.abilities & Skip ? count : 0), 50)) << before << " + " << count;
      EXPECT_EQ(draw(t, 50), after(before + (g.abilities & SkipEx ? count : 0), 50)) << before << " + " << count;
    }
}

TEST_P(EveryGenerator, AddsUpLongSkips) {
  if (!(g.abilities & Skip)) GTEST_SKIP();
  const int shorter = g.abilities & Ends ? 32 : 0;
  const std::uint64_t a = 0x123456789ABCDEF >> shorter, b = 0xFEDCBA987654321 >> shorter;
  StreamPtr once = stream(), twice = stream();
  draw(once, 5);
  draw(twice, 5);
  ASSERT_EQ(__gakSkipAheadStream(once.get(), a + b), 0);
  ASSERT_EQ(__gakSkipAheadStream(twice.get(), a), 0);
  ASSERT_EQ(__gakSkipAheadStream(twice.get(), b), 0);
  EXPECT_EQ(draw(once, 100), draw(twice, 100));
  if (!(g.abilities & SkipEx)) return;
  // 2^64 + 1 further: in one step, and as 2^64 - 1 and 2.
  const std::uint64_t count[] = {1, 1};
  ASSERT_EQ(__gakSkipAheadStreamEx(once.get(), 2, count), 0);
  ASSERT_EQ(__gakSkipAheadStream(twice.get(), ~std::uint64_t{0}), 0);
  ASSERT_EQ(__gakSkipAheadStream(twice.get(), 2), 0);
  EXPECT_EQ(draw(once, 100), draw(twice, 100));
}

TEST_P(EveryGenerator, DealsItsNumbersOutToLeapfrogStreams) {
  const int streams = 3;
  const Words all = g.reference(g.seeds, 300);
  for (int k = 0; k < streams; ++k) {
    StreamPtr s = stream();
    const int status = __gakLeapfrogStream(s.get(), k, streams);
    ASSERT_EQ(status, g.abilities & Leapfrog ? 0 : RngStatusNoLeapfrog);
    if (status < 0) return;
    const Words got = draw(s, 100);
    for (int i = 0; i < 100 * width; ++i)
      ASSERT_EQ(got[i], all[(i / width * streams + k) * width + i % width]) << k << ' ' << i;
  }
}

TEST_P(EveryGenerator, GoesOnWhenCopiedOrSavedAndLoaded) {
  StreamPtr original = stream(), state = stream();
  __gakLeapfrogStream(original.get(), 5, 6);  // both where it can
  __gakSkipAheadStream(original.get(), 1000000);
  numbers<double>(original, 1003, 0, 1);
  Stream* copy = nullptr;
  ASSERT_EQ(__gakCopyStream(&copy, original.get()), 0);
  ASSERT_EQ(__gakCopyStreamState(state.get(), original.get()), 0);
  std::vector<StreamPtr> others;
  others.emplace_back(copy);
  others.push_back(std::move(state));
  others.push_back(loadFromMemory(save(original), 0));
  others.push_back(loadFromFile(save(original), 0));
  const std::vector<double> expected = numbers<double>(original, 3000, 0, 1);
  for (const StreamPtr& other : others) EXPECT_EQ(numbers<double>(other, 3000, 0, 1), expected);
}

// Damage to a number just gives another stream. Damage to anything that steers the program must be noticed, or be
// harmless: this test would crash otherwise.
TEST_P(EveryGenerator, SurvivesDamagedImages) {
  StreamPtr original = stream();
  numbers<double>(original, 1003, 0, 1);
  const Image image = save(original);
  const std::size_t interesting = 96;  // the sizes and positions lie near the ends
  const std::size_t step = 61 + image.size() / 512;
  for (std::size_t i = 0; i < image.size(); i += i < interesting || i + interesting > image.size() ? 1 : step) {
    for (int damage : {0x01, 0x80, 0xFF}) {
      Image damaged = image;
      damaged[i] ^= damage;
      // Memory has no end that loading could know, so there the number of chunks has to be right.
      const bool endsElsewhere = i == 12 || i == 13;
      for (const StreamPtr& s : {endsElsewhere ? nullptr : loadFromMemory(damaged), loadFromFile(damaged)}) {
        if (s == nullptr) continue;
        const GeneratorProperties row = properties(s->generator);
        std::vector<double> r(5000 * row.word_bytes / 4);
        row.output_double(s.get(), 3000, r.data(), 0, 1);
        row.output_integer(s.get(), 5000, reinterpret_cast<std::uint32_t*>(r.data()));
        __gakSkipAheadStream(s.get(), 1000);
      }
    }
    EXPECT_EQ(loadFromFile(Image(image.begin(), image.begin() + i), RngStatusFileRead), nullptr) << i;
  }
}

INSTANTIATE_TEST_SUITE_P(Generators, EveryGenerator, testing::ValuesIn(generators),
                         [](const auto& info) { return std::string(info.param.name); });

// The generators differ in where a number rounds on its way from the word to [a, b).
template <class T>
T fromLowerBound(std::uint32_t word, T a, T b) {
  return std::fma(static_cast<T>(word), (b - a) * T(0x1p-32), a);
}
template <class T>
T inTwoSteps(std::uint32_t word, T a, T b) {
  return static_cast<T>(word * ((double{b} - a) * 0x1p-32) + a);
}
template <class T>
T fromMiddle(std::uint32_t word, T a, T b) {
  const T scale = static_cast<T>((double{b} - a) * 0x1p-32), middle = static_cast<T>((double{a} + b) * 0.5);
  return std::fma(static_cast<T>(static_cast<std::int32_t>(word)), scale, middle);
}

TEST(Generators, RoundAsTheyShould) {
  const struct {
    int identifier;
    double (*toDouble)(std::uint32_t, double, double);
    float (*toSingle)(std::uint32_t, float, float);
  } cases[] = {
      {rng::id::R250, inTwoSteps, inTwoSteps},           {rng::id::MT19937, fromLowerBound, fromLowerBound},
      {rng::id::MT2203, fromLowerBound, fromLowerBound}, {rng::id::SFMT19937, fromMiddle, fromMiddle},
      {rng::id::ARS5, fromMiddle, fromMiddle},           {rng::id::PHILOX4X32X10, fromMiddle, fromMiddle},
  };
  const int n = 3000;
  const float a = 1 / 3.f, b = 7;
  for (const auto& c : cases) {
    const Words words = integers(newStream(c.identifier), n);
    const std::vector<double> x = numbers<double>(newStream(c.identifier), n, a, b);
    const std::vector<float> y = numbers<float>(newStream(c.identifier), n, a, b);
    for (int i = 0; i < n; ++i) {
      ASSERT_EQ(x[i], c.toDouble(words[i], a, b)) << c.identifier << ' ' << i;
      ASSERT_EQ(y[i], c.toSingle(words[i], a, b)) << c.identifier << ' ' << i;
    }
  }
}

}  // namespace

// The members of the Wichmann-Hill set. Each has four primes below 2^24 and, as a prime's multiplier, the greatest of
// its primitive roots up to 127 that the member doesn't use yet. No prime occurs twice. The halves of a member's primes
// less one have no common factor, so its period is the longest possible.
#include <algorithm>
#include <cstdint>
#include <cstdio>
#include <map>
#include <numeric>
#include <vector>

namespace {

using Numbers = std::vector<std::uint32_t>;

constexpr int members = 273;
constexpr std::uint32_t smallest = 16718909, largest = 16776971;

// These are fixed; the primes of the others are chosen here.
std::map<int, Numbers> rows = {{0, {16770647, 16770643, 16770623, 16770617}},
                               {1, {16770311, 16770283, 16770263, 16770209}},
                               {2, {16769807, 16769771, 16769749, 16769663}},
                               {100, {16726343, 16726337, 16726279, 16726247}},
                               {272, {16766363, 16766359, 16766327, 16766231}}};

Numbers primeFactors(std::uint32_t n) {
  Numbers factors;
  for (std::uint32_t d = 2; d * d <= n; ++d)
    for (; n % d == 0; n /= d) factors.push_back(d);
  if (n > 1) factors.push_back(n);
  return factors;
}

std::uint64_t power(std::uint64_t a, std::uint32_t exponent, std::uint32_t m) {
  if (exponent == 0) return 1;
  return power(a * a % m, exponent / 2, m) * (exponent % 2 == 1 ? a : 1) % m;
}

// The primitive roots of a prime from 127 down to 112.
Numbers primitiveRoots(std::uint32_t prime) {
  Numbers roots;
  const Numbers factors = primeFactors(prime - 1);
  for (std::uint32_t a = 127; a >= 112; --a)
    if (std::ranges::all_of(factors, [=](std::uint32_t f) { return power(a, (prime - 1) / f, prime) != 1; }))
      roots.push_back(a);
  return roots;
}
std::map<std::uint32_t, Numbers> rootsOf;

// One for each prime; none at all when they don't suffice.
Numbers multipliers(const Numbers& primes) {
  Numbers used;
  for (std::uint32_t prime : primes) {
    const Numbers& roots = rootsOf[prime];
    const auto root = std::ranges::find_if(roots, [&](std::uint32_t a) { return std::ranges::count(used, a) == 0; });
    if (root == roots.end()) return {};
    used.push_back(*root);
  }
  return used;
}

// Takes the first prime that is free and the next three that go with it.
Numbers takeMember(Numbers& free) {
  Numbers member;
  for (auto prime = free.begin(); member.size() < 4;) {
    Numbers longer = member;
    longer.push_back(*prime);
    std::ranges::sort(longer, std::greater());
    const bool fits = !multipliers(longer).empty() && std::ranges::all_of(member, [=](std::uint32_t other) {
      return std::gcd((*prime - 1) / 2, (other - 1) / 2) == 1;
    });
    if (fits) member = longer;
    prime = fits ? free.erase(prime) : prime + 1;
  }
  return member;
}

template <class Entries>
void print(const char* type, const char* name, Entries entries) {
  std::printf("constexpr %s %s[%d][4] = {\n", type, name, members);
  for (const auto& [number, primes] : rows) {
    std::printf("{");
    for (auto entry : entries(primes)) std::printf("%.17g, ", static_cast<double>(entry));
    std::printf("},\n");
  }
  std::printf("};\n");
}

}  // namespace

int main() {
  Numbers free;
  for (std::uint32_t n = smallest; n <= largest; n += 2)
    if (primeFactors(n).size() == 1) {
      rootsOf[n] = primitiveRoots(n);
      const bool taken = std::ranges::any_of(rows, [=](const auto& row) { return std::ranges::count(row.second, n); });
      if (!taken && !rootsOf[n].empty()) free.push_back(n);
    }

  // One member holds the smallest primes, the others the greatest ones.
  const Numbers last = takeMember(free);
  std::ranges::reverse(free);
  for (int i = 0; i < members; ++i)
    if (!rows.contains(i)) rows[i] = i == members - 2 ? last : takeMember(free);

  print("std::uint8_t", "_gak_WH_A", multipliers);
  print("std::uint32_t", "_gak_WH_M", [](const Numbers& primes) { return primes; });
  print("double", "_gakdWH_IM_Tab", [](const Numbers& primes) {
    std::vector<double> reciprocals;
    for (std::uint32_t prime : primes) reciprocals.push_back(1. / prime);
    return reciprocals;
  });
}

// The mode that the environment asks for: OZT_TUP_MODE, such as "TUP_LA,TUP_ERRMODE_ERRNO".
#include <string_view>

#include "platform/core.hpp"
#include "vm/frame/mode.hpp"

namespace {
struct Keyword {
  std::string_view name;
  // Bits joined into the mode. DEFAULT_PRECISION adds none, so firstMode then fills in HA unless
  // another token names an accuracy.
  std::uint32_t value;
};

// No name is the beginning of another.
constexpr Keyword keywords[] = {
    {"LA", 1},
    {"HA", 2},
    {"EP", 3},
    {"DEFAULT_PRECISION", 0},
    {"FLOAT_CONSISTENT", 0x10},
    {"DOUBLE_CONSISTEN", 0x20},
    {"RESTORE", 0x30},
    {"ERRMODE_IGNORE", ERRMODE_IGNORE},
    {"ERRMODE_ERRNO", ERRMODE_ERRNO},
    {"ERRMODE_STDERR", ERRMODE_STDERR},
    {"ERRMODE_EXCEPT", ERRMODE_EXCEPT},
    {"ERRMODE_CALLBACK", ERRMODE_CALLBACK},
    {"ERRMODE_NOERR", ERRMODE_NOERR},
    {"ERRMODE_DEFAULT", ERRMODE_ERRNO | ERRMODE_EXCEPT | ERRMODE_CALLBACK},
    {"TRAP_INVALID", TRAP_INVALID},
    {"TRAP_DIVBYZERO", TRAP_DIVBYZERO},
    {"TRAP_OVERFLOW", TRAP_OVERFLOW},
    {"TRAP_UNDERFLOW", TRAP_UNDERFLOW},
};

// The prefix is required and the case counts: TUP_LA gives 1, while LA, tup_la, an empty token or
// one with a blank around it gives modeUnset.
std::uint64_t valueOf(std::string_view token) {
  constexpr std::string_view prefix = "TUP_";
  if (token.starts_with(prefix)) {
    token.remove_prefix(prefix.size());
    for (const Keyword& keyword : keywords)
      if (token == keyword.name) return keyword.value;
  }
  return modeUnset;
}

std::uint32_t environmentLock = 0;
}  // namespace

// One token that isn't known makes the whole setting count as unset.
std::uint64_t ozt_tup_kernel_ReadEnvVarMode() {
  char buffer[256];
  ozt_serv_lock(&environmentLock);
  // Only the read is under the lock; the text is parsed from a buffer on this call's own stack.
  const int length = ozt_serv_getenv("OZT_TUP_MODE", buffer, sizeof buffer);
  ozt_serv_unlock(&environmentLock);
  if (length <= 0) return modeUnset;

  std::uint64_t mode = 0;
  std::string_view rest = buffer;
  while (true) {
    const std::size_t comma = rest.find(',');
    // Without a comma, substr takes all that is left. Values are joined, not replaced:
    // TUP_LA,TUP_HA gives 1 | 2 = 3, the value of EP.
    mode |= valueOf(rest.substr(0, comma));
    if (comma == rest.npos || mode == modeUnset) return mode;
    rest.remove_prefix(comma + 1);
  }
}

// The numbered messages of the vector-math error handler, on the standard error stream.
#include <cstdarg>
#include <cstdio>

#include "platform/core.hpp"
#include "platform/export.hpp"

namespace {
// Looks up a message by its number and prints it with the caller's values. Each entry pairs a
// format with the kind of values it takes, and the print function compares that kind with the
// caller's count before it touches the variable arguments. An unknown number or a wrong count
// prints nothing and gives -1; otherwise the result is that of vfprintf.
struct Message {
  int number;
  const char* text;
  enum { Name, NameAndIndex, IndexAndValue } values;
};

constexpr Message messages[] = {
    {748, "%s: invalid argument at element %d\n", Message::NameAndIndex},
    {749, "%s: memory can't be accessed\n", Message::Name},
    {750, "%s: argument outside the domain\n", Message::Name},
    {751, "%s: singularity\n", Message::Name},
    {752, "%s: overflow\n", Message::Name},
    {753, "%s: underflow\n", Message::Name},
    {754, "%s: unknown error\n", Message::Name},
    {755, "  argument [%d] = %.17g\n", Message::IndexAndValue},
    {756, "  result [%d] = %.17g\n", Message::IndexAndValue},
    {757, "  argument [%d] = %.17g\n", Message::IndexAndValue},
    {758, "  result 1 [%d] = %.17g\n", Message::IndexAndValue},
    {759, "  result 2 [%d] = %.17g\n", Message::IndexAndValue},
    {760, "  argument 1 [%d] = %.17g\n", Message::IndexAndValue},
    {761, "  argument 2 [%d] = %.17g\n", Message::IndexAndValue},
    {762, "  result [%d] = %.17g\n", Message::IndexAndValue},
    {763, "  argument 1 [%d] = %.17g\n", Message::IndexAndValue},
    {764, "  argument 2 [%d] = %.17g\n", Message::IndexAndValue},
    {765, "  result 1 [%d] = %.17g\n", Message::IndexAndValue},
    {766, "  result 2 [%d] = %.17g\n", Message::IndexAndValue},
};
}  // namespace

OZT_EXPORT int ozt_serv_print(int, int number, int count, ...) {
  std::va_list values;
  va_start(values, count);
  int printed = -1;
  for (const Message& message : messages) {
    // The search goes on after a hit, so numbers have to stay unique: the first print uses up the
    // values.
    if (message.number != number) continue;
    // The count guards the format: "%s" alone takes one value, the other kinds take two.
    if (count != (message.values == Message::Name ? 1 : 2)) break;
    printed = std::vfprintf(stderr, message.text, values);
  }
  va_end(values);
  return printed;
}

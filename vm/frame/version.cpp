#include "platform/export.hpp"

/// The number by which the core library knows the processors that this library is built for.
OZT_EXPORT int dll_cpu_version() { return 9; }

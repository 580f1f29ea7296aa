#pragma once

/// Marks a symbol of the library's interface; everything else stays hidden.
#define OZT_EXPORT extern "C" __attribute__((visibility("default")))

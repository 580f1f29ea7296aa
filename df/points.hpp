#pragma once

#include <cstdint>

#include "df/grid.hpp"

/// What callers pass to search, interpolation and integration alike: points, where they lie, and integers about them.
namespace df {

/// Point hints.
inline constexpr std::int64_t evenPoints = 4;       // only the two ends of evenly spaced points are given
inline constexpr std::int64_t sortedPoints = 0x40;  // the points ascend

/// The points from `first` on: where they are, or made in `room` when only their ends are given.
template <class T>
const T* pointsFrom(const Grid<T>& points, std::int64_t first, std::int64_t count, T* room) {
  if (!points.uniform) return points.x + first;
  for (std::int64_t i = 0; i < count; ++i) room[i] = points[first + i];
  return room;
}

/// A caller's array of integers, of 64 or 32 bits.
struct Integers {
  const void* first;
  bool wide;

  std::int64_t operator[](std::int64_t i) const {
    return wide ? static_cast<const std::int64_t*>(first)[i] : static_cast<const std::int32_t*>(first)[i];
  }
};

enum Region { Left, Inside, Right };

template <class T>
Region regionOf(const Grid<T>& nodes, T t) {
  return t < nodes.first() ? Left : t > nodes.last() ? Right : Inside;
}

}  // namespace df

#pragma once

/// The units in which inverse trigonometric functions give angles.
namespace vm {

enum Unit { Radians, HalfTurns };

/// 1/pi as a sum.
template <class T>
inline constexpr int halfTurnsPerRadian = 0;
template <>
inline constexpr float halfTurnsPerRadian<float>[] = {0x1.45f306p-2, 0x1.b9391p-27};
template <>
inline constexpr double halfTurnsPerRadian<double>[] = {0x1.45f306dc9c883p-2, -0x1.6b01ec5417056p-56};

/// Half a turn: the nearest number and what it lacks.
template <Unit, class T>
inline constexpr T halfTurn[] = {1, 0};
template <>
inline constexpr float halfTurn<Radians, float>[] = {0x1.921fb6p1, -0x1.777a5cp-24};
template <>
inline constexpr double halfTurn<Radians, double>[] = {0x1.921fb54442d18p1, 0x1.1a62633145c07p-53};
}  // namespace vm

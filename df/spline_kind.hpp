#pragma once

#include <cstdint>

#include "df/exports.hpp"

namespace df {

/// What a task's functions are. With order 0 and a type that isn't a step or a look-up, only the caller's call-backs
/// know them, and all three must be there.
template <class T>
DfStatus chooseKind(const DFTask1D<T>& task, bool allCallBacks, DFSplineKind& kind) {
  using enum DFSplineKind;
  const std::int64_t type = task.splineType;
  const auto choose = [&kind](bool known, DFSplineKind choice) {
    kind = choice;
    return known ? DfStatusOk : DfStatusUnsupportedSpline;
  };
  switch (task.order) {
    case 0:
      return type == 6 || type == 7 || type == 8 ? choose(true, type == 6   ? LookUp
                                                                : type == 7 ? StepRight
                                                                            : StepLeft)
                                                 : choose(allCallBacks, Arbitr);
    case 2:
      return choose(true, Linear);
    case 3:
      return choose(type == 0 || type == 1, type == 0 ? Quadratic : QuadSubb);
    case 4:
      return choose((type >= 0 && type <= 5 && type != 1) || type == 9, Cubic);
    default:
      return choose(task.order >= 5, Arbitr);
  }
}

/// How many derivatives of such functions, with the value as the first, aren't 0 everywhere.
inline std::int64_t derivativesOf(DFSplineKind kind, std::int64_t order) {
  const bool polynomial = kind <= DFSplineKind::Arbitr;
  return polynomial ? order : 1;
}

/// Whether everything is there that functions of this kind are computed from.
template <class T>
DfStatus checkFunctions(const DFTask1D<T>& task, DFSplineKind kind) {
  const bool fromValues = kind >= DFSplineKind::StepLeft;
  return fromValues ? task.checkValues() : task.order == 0 ? DfStatusOk : task.checkCoefficients();
}

}  // namespace df

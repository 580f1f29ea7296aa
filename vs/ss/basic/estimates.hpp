#pragma once

#include "vs/ss/basic/kernels.hpp"
#include "vs/ss/basic/request.hpp"

namespace ss::basic {

/// Variable j's average of (x - m)^(k+2), from those of x to x^(k+2): m, a2, a3 and a4.
template <class T>
T centralFromRaw(const State<T>& state, int k, std::int64_t j);

/// Gives the task what it wants of the estimates, for the selected variables.
template <class T>
void writeEstimates(SSTask& task, const Request& request, Orders keep, const State<T>& state);

}  // namespace ss::basic

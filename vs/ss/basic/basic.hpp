#pragma once

#include "vs/ss/compute.hpp"

namespace ss::basic {

/// _gakdSSBasic or _gaksSSBasic, for estimates that are made from basic ones.
template <class T>
int compute(SSTask* task, std::uint64_t estimates, std::uint64_t method, const ThreadingServices* services);

}  // namespace ss::basic

#pragma once

#include "vs/ss/compute.hpp"

namespace ss::basic {

/// _gakdSSBasic or _gaksSSBasic, for estimates that are made from basic ones. These need exact means: short data may be
/// added up like long ones.
template <class T>
int compute(SSTask* task, std::uint64_t estimates, std::uint64_t method, const ThreadingServices* services,
            bool likeLongData = false);

}  // namespace ss::basic

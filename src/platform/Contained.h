#pragma once

#include "platform/Error.h"

#include <exception>
#include <type_traits>

namespace platform {

/// For all that makes threads or queues, which the system can refuse: an exception then counts as a failure like any
/// other. `body` returns a Result.
template <class Body>
std::invoke_result_t<Body> contained(const Body& body) {
    try {
        return body();
    } catch (const std::exception& fault) {
        return fail(fault.what());
    }
}

} // namespace platform

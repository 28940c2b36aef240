#pragma once

namespace platform {

/// One function object of several lambdas, for std::visit:
///     std::visit(Overloaded{[](const Ping&) { … }, [](const auto&) { … }}, message);
template <class... F>
struct Overloaded : F... {
    using F::operator()...;
};

} // namespace platform

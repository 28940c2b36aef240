#pragma once

#include <string_view>

namespace kestovane {

/// Lets the host application choose, by source file, which framework messages are written. Called on the
/// thread that logs.
class KRLogFilterProtocol {
public:
    virtual ~KRLogFilterProtocol() = default;
    /// Called first, for every message.
    virtual void prepare(std::string_view file) = 0;
    virtual bool shouldLog(std::string_view file) = 0;
};

} // namespace kestovane

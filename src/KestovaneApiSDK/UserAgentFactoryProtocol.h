#pragma once

#include <string>

namespace kestovane {

/// Knows what the API's servers are told of the program.
class UserAgentFactoryProtocol {
public:
    virtual ~UserAgentFactoryProtocol() = default;
    virtual std::string createApiClientUserAgent() const = 0;
};

} // namespace kestovane

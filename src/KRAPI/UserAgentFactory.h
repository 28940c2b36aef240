/*
 * Supplies the API client's user agent through the SDK's factory interface.
 */
#pragma once

#include "KestovaneApiSDK/UserAgentFactoryProtocol.h"

namespace kestovane {

class UserAgentFactory final : public UserAgentFactoryProtocol {
public:
    std::string createApiClientUserAgent() const override;
};

} // namespace kestovane

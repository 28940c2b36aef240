#pragma once
// What the SDK puts into every request before it leaves.

#include "KestovaneApiSDK/KVApiHostData.h"
#include "KestovaneApiSDK/UserAgentFactoryProtocol.h"
#include "platform/http/Request.h"

namespace kestovane {

struct KVRequestHostAdaptorError {
    static const platform::Error errorAdaptingURL;
};

/// Scheme and host. Some services have a host of their own, told by the beginning of the path.
struct KVRequestHostAdaptor {
    std::shared_ptr<const KVApiHostData> apiHostData;
    platform::Result<> adapt(platform::http::Request&) const;
};

struct KVCustomUserAgentAdaptor {
    std::shared_ptr<const UserAgentFactoryProtocol> userAgentFactory;
    platform::Result<> adapt(platform::http::Request&) const;
};

} // namespace kestovane

#pragma once

#include "AsyncVanto/Atomic.h"
#include "platform/http/Request.h"

namespace kestovane {

/// Where the REST API is reached now.
struct APIHost {
    platform::http::Url url;                // its scheme and host count
    std::optional<std::string> hostHeader{}; // what to ask for there, when that is not the URL's host
    bool isRestricted = false;              // stands in for the main one, which can't be reached
};

/// Holds the API's host, which may change at any time: requests take the one that is current when they leave. Safe from
/// any thread.
class APIHostManager {
public:
    /// The installation's, until somebody knows better.
    APIHostManager();
    explicit APIHostManager(APIHost host) : current_(std::move(host)) {}

    APIHost current() const { return current_.value(); }
    void setCurrent(APIHost host) { current_.swap(std::move(host)); }

    /// Puts scheme and host into a request that has only path and query.
    platform::Result<> adapt(platform::http::Request&) const;

private:
    Atomic<APIHost> current_;
};

} // namespace kestovane

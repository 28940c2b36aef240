#pragma once
// What a server was asked, for tests to look at.

#include "platform/http/Request.h"

#include <functional>
#include <mutex>

namespace peer {

namespace http = platform::http;

struct ReceivedRequest {
    std::string listener; // "TCP 17000"
    std::string protocol; // "HTTP/1.1"
    std::string serverName;                    // in the TLS handshake
    std::vector<std::string> offeredProtocols; // likewise
    http::Request request;

    std::string body() const { return std::string(platform::textOf(request.body.value_or(platform::Bytes()))); }
};

class RequestLog {
public:
    void add(ReceivedRequest);
    std::vector<ReceivedRequest> all() const;
    void clear();
    /// The first request for this path, waited for.
    platform::Result<ReceivedRequest> waitFor(std::string_view path, const platform::Context&) const;

private:
    mutable std::mutex mutex_;
    mutable std::condition_variable added_;
    std::vector<ReceivedRequest> requests_;
};

} // namespace peer

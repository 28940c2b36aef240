#pragma once
// HTTP as a server speaks it on one TLS connection.

#include "peer/TlsStream.h"
#include "platform/http/Request.h"

namespace peer {

namespace http = platform::http;

/// For one thread: a request is answered before the next one is taken.
class HttpConnection {
public:
    virtual ~HttpConnection() = default;
    /// Nothing when the client has hung up.
    virtual platform::Result<std::optional<http::Request>> next(const platform::Context&) = 0;
    /// Sends the response to the last request; half of its body only when it is `cut`.
    virtual platform::Result<> answer(const http::Response&, bool cut, const platform::Context&) = 0;
};

std::unique_ptr<HttpConnection> newHttp1Connection(TlsStream&);
std::unique_ptr<HttpConnection> newHttp2Connection(TlsStream&);

} // namespace peer

#pragma once
// What HTTP/3 can do beyond the records that all transports share: bodies that are read while they travel, extended
// CONNECT, trailers of requests, and word of a request's progress.

#include "engine/quic/http3/Errors.h"
#include "engine/quic/net/BlockingStream.h"
#include "platform/http/Request.h"

namespace engine::http3 {

using platform::Bytes;
using platform::ByteView;
using platform::http::Headers;
using platform::http::Request;
using platform::http::Response;
using quic::StreamProgress;

class Body {
public:
    virtual ~Body() = default;
    /// Waits until there is something. The end is ErrEOF; nothing without an error means: read on.
    virtual StreamProgress Read(std::span<std::uint8_t> buffer) = 0;
    /// Nobody wants the rest. Does no harm after the end, a second time, or while another thread reads.
    virtual void Close() = 0;
};

/// Hooks that tell how a request gets on, each called on the thread that works on it just then. Any may be absent.
struct ClientTrace {
    struct Connection {
        platform::SocketAddress local, remote;
        bool reused; // it had been there before the request
    };
    std::function<void(const std::string& authority)> getConnection;
    std::function<void(const Connection&)> gotConnection;

    // Of the transport's own dialler.
    std::function<void(const std::string& network, const std::string& address)> connectStart;
    std::function<void()> tlsHandshakeStart;
    std::function<void(const platform::http::TlsState&, const Result<>&)> tlsHandshakeDone;
    std::function<void(const std::string& network, const std::string& address, const Result<>&)> connectDone;

    std::function<void(const std::string& name, const std::vector<std::string>& values)> wroteHeaderField;
    std::function<void()> wroteHeaders;
    std::function<void(const Result<>&)> wroteRequest; // its body included
    std::function<void()> gotFirstResponseByte;
    std::function<void()> got100Continue;
    std::function<void(int status, const Headers&)> got1xxResponse;
};

struct RequestExtras {
    /// Makes a CONNECT request an extended one (RFC 9220).
    std::string Protocol;
    /// Sent after the body. Names that may not travel there are left out.
    Headers Trailers;

    /// In place of the request's own body: sent while it is read, on a thread of its own, and closed in the end.
    std::shared_ptr<http3::Body> Body;
    std::int64_t ContentLength = 0; // of `Body`; 0 or less when it isn't known
    /// `Body` from its beginning, in case the request has to be sent once more.
    std::function<Result<std::shared_ptr<http3::Body>>()> GetBody;

    ClientTrace Trace;
};

/// A response whose body is still to be read. It may be dropped at any time.
struct StreamedResponse {
    Response head; // all but body and trailers
    std::vector<std::string> announcedTrailers;
    std::int64_t contentLength = -1; // of the body; -1 when it isn't known
    bool uncompressed = false;       // the client asked for gzip by itself, and undoes it
    std::shared_ptr<Body> body;
    std::shared_ptr<const Headers> trailers; // complete at the end of the body
};

/// Calls a hook unless it is absent.
template <class... Parameters, class... Arguments>
void notify(const std::function<void(Parameters...)>& hook, Arguments&&... arguments) {
    if (hook) hook(std::forward<Arguments>(arguments)...);
}

} // namespace engine::http3

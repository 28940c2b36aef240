#pragma once
// One HTTP exchange as records, and the interface of whatever carries it: HTTP/1.1 and HTTP/2 on TCP
// (platform/http/Transport.h), HTTP/3 on QUIC, or a handler around either.

#include "platform/Bytes.h"
#include "platform/Context.h"
#include "platform/http/Headers.h"
#include "platform/http/Tls.h"
#include "platform/http/Url.h"

#include <optional>

namespace platform::http {

/// Whether a kept answer will do.
enum class CachePolicy {
    useProtocolCachePolicy = 0,
    reloadIgnoringLocalCacheData = 1,
    reloadIgnoringLocalAndRemoteCacheData = 4,
};

struct Request {
    std::string method = "GET";
    Url url;
    Headers headers;
    /// The Host field, or ":authority"; the URL's host when empty. Never among `headers`.
    std::string host;
    std::optional<Bytes> body;
    /// On TCP, undo whichever coding of an "Accept-Encoding" among the headers the server chooses.
    bool decode = false;
    /// For a transport that keeps answers; none of ours does.
    CachePolicy cachePolicy = CachePolicy::useProtocolCachePolicy;
    /// Close the connection after the response.
    bool close = false;
    /// Ends the exchange: by cancellation, or as its time-out, which covers everything from dialling to the
    /// last byte of the response.
    Context context = Context();
    /// A longer response body, counted after decompression, ends the exchange with `bodyTooLong`.
    std::size_t maxBodySize = 1 << 20;
};

struct Response {
    int status = 0;
    std::string statusLine; // "404 Not Found"
    std::string protocol;   // "HTTP/1.1", "HTTP/2.0", "HTTP/3.0"
    Headers headers;
    Headers trailers;
    /// Complete, and decompressed when the transport itself had asked for compression; "Content-Encoding" is
    /// then gone from the headers.
    Bytes body;
    TlsState tls;
};

/// Safe for use by several threads at once.
class RoundTripper {
public:
    virtual ~RoundTripper() = default;

    /// Blocks until the whole response is here, or the request's context ends: then its error, within a few
    /// milliseconds. What fails after the header section has arrived is a `bodyFailure`.
    virtual Result<Response> roundTrip(const Request& request) = 0;

    /// Closes the connections that carry no request now.
    virtual void closeIdleConnections() {}
};

/// Marks an error as one that cut the response's body short; the text stays.
struct BodyFailure {};
inline Error bodyFailure(const Error& cause) { return Error::with(BodyFailure{}, cause.text(), {cause}); }

/// "response body is longer than N bytes"
Error bodyTooLong(std::size_t limit);

} // namespace platform::http

#pragma once

#include "platform/http/Request.h"

namespace platform::http {

/// Decompresses a gzip body (RFC 1952, several members in a row too). More than `limit` bytes of result fail
/// with `bodyTooLong`.
Result<Bytes> gunzip(ByteView compressed, std::size_t limit);

/// Whether a transport asks for gzip by itself: the request names no encoding and wants the whole body.
bool wantsTransparentGzip(const Request& request);

/// Decompresses the body in place when the server chose gzip, and takes the two fields that no longer hold
/// out of the headers. For requests that `wantsTransparentGzip` was true for.
Result<> undoTransparentGzip(Response& response, std::size_t limit);

} // namespace platform::http

#pragma once
// Accepts a server only when the pinned root vouches for it, and a response only when such a server has signed exactly
// this body for exactly this request. Comes on top of what TLS verifies. Every failure begins with "pqs verify: ".

#include "engine/certificates/Certificate.h"
#include "engine/http-client/request_options/Option.h"

namespace engine::http_client {

/// Checks the certificates of a new connection, so that no request goes to a server that could not sign its response.
platform::Result<> VerifyServer(const http::TlsState& connection, const certificates::Certificate& pinnedRoot,
                                platform::Date now);

/// Wraps `next`: a fresh nonce goes out with the request, and hash, signature and certificates of the response are
/// checked. The failures of `next` stay as they are.
RequestHandler NewPQSVerifyTransport(RequestHandler next, certificates::Certificate pinnedRoot);

/// SHA-256 of both in a row.
platform::Bytes pqsHash(platform::ByteView nonce, platform::ByteView body);

} // namespace engine::http_client

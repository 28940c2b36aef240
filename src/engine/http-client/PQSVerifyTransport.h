#pragma once
// Accepts a response only when a server that the pinned root vouches for has signed exactly this body for exactly
// this request. Comes on top of what TLS verifies.

#include "engine/certificates/Certificate.h"
#include "engine/http-client/request_options/Option.h"

namespace engine::http_client {

/// Wraps `next`: a fresh nonce goes out with the request, and hash, signature and certificates of the response are
/// checked. Every failure begins with "pqs verify: ", but for those of `next`.
RequestHandler NewPQSVerifyTransport(RequestHandler next, certificates::Certificate pinnedRoot);

/// SHA-256 of both in a row.
platform::Bytes pqsHash(platform::ByteView nonce, platform::ByteView body);

} // namespace engine::http_client

#pragma once
// Accepts a response only when a server that the pinned root vouches for has signed exactly this body for exactly this
// request. Comes on top of what TLS verifies. Every failure begins with "pqs verify: ".

#include "engine/certificates/Certificate.h"
#include "engine/http-client/request_options/Option.h"

namespace engine::http_client {

/// A detail of the error when the root doesn't vouch for what a server shows.
struct UnprovenServer {};

/// Checks the certificates of a new connection, so that no request goes to a server that shows none from the pinned
/// root. They are public: whoever can pass TLS under the server's name can show them too. Only a signed response proves
/// it.
platform::Result<> VerifyServer(const http::TlsState& connection, const certificates::Certificate& pinnedRoot,
                                platform::Date now);

/// Wraps `next`: a fresh nonce goes out with the request, and hash, signature and certificates of the response are
/// checked. The failures of `next` stay as they are.
RequestHandler NewPQSVerifyTransport(RequestHandler next, certificates::Certificate pinnedRoot);

/// SHA-256 of both in a row.
platform::Bytes pqsHash(platform::ByteView nonce, platform::ByteView body);

} // namespace engine::http_client

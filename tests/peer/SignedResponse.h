#pragma once
// The server's half of the signed-response check, whatever carries the response.

#include "peer/Faults.h"
#include "peer/authority/Authority.h"
#include "platform/http/Request.h"

namespace peer {

/// Adds the hash of the request's nonce and the body, and its signature; with the faults that concern them.
void signResponse(const Identity& signer, const Faults&, const platform::http::Request&, platform::http::Response&);

} // namespace peer

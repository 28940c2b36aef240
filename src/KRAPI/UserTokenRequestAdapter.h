#pragma once

#include "KRAPI/Endpoint/Endpointable.h"
#include "platform/http/Session.h"

namespace kestovane {

/// Where the user's tokens come from, on the thread of each request. May block, while one is renewed for instance,
/// until the context ends; but without a lock, as the request that renews it asks here too. When the service refuses a
/// token (401), only the request's caller hears of it.
using TokenSource = std::function<platform::Result<std::string>(KRAPIAuthorizationTokenType, const platform::Context&)>;

/// Puts in the token that a request's marker asks for. What is no JWT fails the request; the error doesn't hold it.
http::Adapter userTokenRequestAdapter(TokenSource source);
/// Takes the markers out.
http::Adapter customHTTPHeadersCleaner();

} // namespace kestovane

#pragma once
// The REST API as clients should ask it: one table of operations.

#include "peer/Responder.h"

namespace peer {

struct ApiOperation {
    std::string_view method;
    std::string_view target; // path and query; "*" at the end stands for anything
    std::string_view token;  // the one that must come along; "" for none
    std::string_view headers; // those that an operation adds, between blanks; no others may come
    std::string_view body;   // JSON; a form counts as an object
    std::string_view answer;
};

inline constexpr std::string_view regularToken = "eyJhbGciOiJub25lIn0.eyJ1c2UiOiJyZWd1bGFyIn0.c2lnbmF0dXJl";
inline constexpr std::string_view refreshToken = "eyJhbGciOiJub25lIn0.eyJ1c2UiOiJyZWZyZXNoIn0.c2lnbmF0dXJl";

/// The operation that the request is for; an error says what is wrong with it.
platform::Result<const ApiOperation*> findApiOperation(const http::Request&);

/// Answers from the table. Requests that are not in it get the status 400 and the reason.
http::Response apiService(const http::Request&);

} // namespace peer

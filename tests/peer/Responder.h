#pragma once
// What a server does with a request, whatever carried it here: HTTP/1.1, HTTP/2 or HTTP/3.

#include "peer/Adjustable.h"
#include "peer/Faults.h"
#include "peer/RequestLog.h"
#include "peer/ServerIdentity.h"

namespace peer {

/// Answers one request; called on several threads at once.
using Service = std::function<http::Response(const http::Request&)>;

/// A response with this status and a JSON body.
http::Response respond(int status, std::string_view body = "");

struct Responder {
    const Adjustable<Faults>& faults;
    RequestLog& log;
    Service service;

    /// Notes the request, has the service answer it, and signs the response, with the faults in force. An error means
    /// that nothing is answered.
    platform::Result<http::Response> answer(const ReceivedRequest&, const Identity& signer,
                                            const platform::Context&) const;
};

} // namespace peer

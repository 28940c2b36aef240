/*
 * Logs a request, gets a response from the service and signs it, with faults read once at the
 * start so that one answer is consistent.
 */
#include "peer/Responder.h"

#include "peer/SignedResponse.h"

namespace peer {

http::Response respond(int status, std::string_view body) {
    http::Response response;
    response.status = status;
    response.headers.set("Content-Type", "application/json");
    response.body.assign(body.begin(), body.end());
    return response;
}

platform::Result<http::Response> Responder::answer(const ReceivedRequest& received, const Identity& signer,
                                                   const platform::Context& context) const {
    const Faults now = faults.get();
    // Logged before any silence or delay, so that a test can wait for a request that gets no
    // answer.
    log.add(received);
    if (now.silent) {
        (void)context.sleep(std::chrono::hours(1));
        return platform::fail("silent");
    }
    if (now.delayMilliseconds) (void)context.sleep(std::chrono::milliseconds(*now.delayMilliseconds));
    // A forced status bypasses the service, and with it any effect the request would have had.
    http::Response response = now.status ? respond(*now.status) : service(received.request);
    if (now.location) response.headers.set("Location", *now.location);
    if (now.body) response.body.assign(now.body->begin(), now.body->end());
    // Cuts or pads with spaces: {"a":1} becomes {"a at length 3 and gains three spaces at 10.
    if (now.length) response.body.resize(static_cast<std::size_t>(*now.length), ' ');
    if (now.contentEncoding) response.headers.set("Content-Encoding", *now.contentEncoding);
    signResponse(signer, now, received.request, response);
    response.headers.set("Content-Length", std::to_string(response.body.size()));
    return response;
}

} // namespace peer

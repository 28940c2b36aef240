#include "peer/ControlPlane.h"

#include "coding/Json.h"

namespace peer {

using namespace engine::vpn_models;

namespace {

/// Reads the message, lets `handle` answer it, and writes that as the response.
template <class Message, class Handle>
http::Response serve(const http::Request& request, const Handle& handle) {
    auto message = coding::fromJson<Message>(platform::textOf(request.body.value_or(platform::Bytes())));
    if (!message) return respond(400);
    auto answer = handle(*message);
    if (!answer) return respond(answer.error());
    if constexpr (std::is_void_v<typename decltype(answer)::value_type>)
        return respond(200);
    else
        return respond(200, coding::toJson(*answer));
}

} // namespace

Service controlPlane(Sessions& sessions) {
    return [&sessions](const http::Request& request) {
        const std::string& path = request.url.path;
        if (path == "/check") return respond(request.method == "GET" ? 200 : 405);
        if (request.method != "POST") return respond(405);
        if (path == "/connect")
            return serve<ConnectClientMessage>(request, [&](const auto& message) { return sessions.open(message); });
        if (path == "/rekey")
            return serve<RekeyClientMessage>(request, [&](const auto& message) { return sessions.rekey(message); });
        if (path == "/update")
            return serve<UpdateClientMessage>(request, [&](const auto& message) { return sessions.update(message); });
        if (path == "/disconnect")
            return serve<DisconnectClientMessage>(request,
                                                  [&](const auto& message) { return sessions.close(message); });
        return respond(404);
    };
}

Service selfHealingService(const Adjustable<SelfHealingSettings>& settings) {
    return [&settings](const http::Request& request) {
        if (request.url.path != "/selfheal") return respond(404);
        return serve<SelfhealingRequest>(request, [&](const SelfhealingRequest& message) {
            return std::expected<SelfhealingResponse, int>(
                SelfhealingResponse{settings.get().addresses[message.target]});
        });
    };
}

} // namespace peer

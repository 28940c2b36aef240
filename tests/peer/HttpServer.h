#pragma once
// An HTTPS server on one address and port.

#include "peer/Responder.h"
#include "platform/Descriptor.h"
#include "platform/Task.h"

#include <list>

namespace peer {

class HttpServer {
public:
    struct Settings {
        std::string name; // in the request log
        std::string address;
        std::uint16_t port = 0; // 0: any free one
        ServerIdentities& identities;
        const Adjustable<Faults>& faults;
        RequestLog& log;
        Service service;
        std::vector<std::string> protocols = {"http/1.1"}; // to choose from, best first; "h2" too
    };

    static platform::Result<std::unique_ptr<HttpServer>> start(Settings);
    /// Refuses new connections, breaks the open ones and waits for their threads.
    ~HttpServer();

    std::uint16_t port() const { return port_; }

private:
    explicit HttpServer(Settings settings)
        : settings_(std::move(settings)), responder_{settings_.faults, settings_.log, settings_.service} {}
    void acceptConnections(const platform::Context&);
    platform::Result<> serve(platform::Descriptor socket, const platform::Context&) const;

    const Settings settings_;
    const Responder responder_;
    platform::Descriptor listener_;
    std::uint16_t port_ = 0;
    std::list<platform::Task<>> connections_; // touched by the accepting thread, and after its end
    platform::Task<> accepting_;
};

} // namespace peer

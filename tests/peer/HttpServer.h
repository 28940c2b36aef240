#pragma once
// An HTTPS server on one address and port. What it answers is a Service's business; that every response is signed
// and which faults it has is settled here.

#include "peer/Adjustable.h"
#include "peer/RequestLog.h"
#include "peer/TlsStream.h"
#include "platform/Task.h"

#include <list>

namespace peer {

/// Answers one request; called on several threads at once.
using Service = std::function<http::Response(const http::Request&)>;

/// A response with this status and a JSON body.
http::Response respond(int status, std::string_view body = "");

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
    };

    static platform::Result<std::unique_ptr<HttpServer>> start(Settings);
    /// Refuses new connections, breaks the open ones and waits for their threads.
    ~HttpServer();

    std::uint16_t port() const { return port_; }

private:
    explicit HttpServer(Settings settings) : settings_(std::move(settings)) {}
    void acceptConnections(const platform::Context&);
    platform::Result<> serve(platform::Descriptor socket, const platform::Context&);
    platform::Result<> answer(TlsStream&, const Faults&, const ServerIdentity&, const http::Request&,
                              const platform::Context&);

    const Settings settings_;
    platform::Descriptor listener_;
    std::uint16_t port_ = 0;
    std::list<platform::Task<>> connections_; // touched by the accepting thread, and after its end
    platform::Task<> accepting_;
};

} // namespace peer

/*
 * Accepts clients on one IPv4 address and serves each on a task of its own. The accepting task
 * hands every socket to serve, where requests go one by one from the connection to the responder
 * and back, until the client hangs up, a step fails or a cut body has been sent. The connection
 * tasks share only constant settings and the responder; the list of them belongs to the accepting
 * task until the destructor has joined it.
 */
#include "peer/HttpServer.h"

#include "peer/HttpConnection.h"

#include <arpa/inet.h>
#include <csignal>
#include <poll.h>
#include <sys/socket.h>

namespace peer {

using platform::Context;
using platform::Descriptor;
using platform::fail;
using platform::Result;

Result<std::unique_ptr<HttpServer>> HttpServer::start(Settings settings) {
    std::signal(SIGPIPE, SIG_IGN); // clients hang up when they like
    std::unique_ptr<HttpServer> server(new HttpServer(std::move(settings)));
    const Settings& s = server->settings_;
    server->listener_ = Descriptor(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    int descriptor = server->listener_.get(), on = 1;
    ::setsockopt(descriptor, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(s.port);
    if (inet_pton(AF_INET, s.address.c_str(), &address.sin_addr) != 1) return fail("not an IPv4 address: " + s.address);
    socklen_t length = sizeof address;
    // getsockname overwrites `address` with what was really bound, so that port 0 turns into the
    // port the system chose.
    if (::bind(descriptor, reinterpret_cast<sockaddr*>(&address), length) || ::listen(descriptor, 64) ||
        ::getsockname(descriptor, reinterpret_cast<sockaddr*>(&address), &length))
        return fail(platform::lastPosixError("listen on " + s.address + ":" + std::to_string(s.port)));
    server->port_ = ntohs(address.sin_port);
    // Started last, because the task reads the listener at once. Its plain pointer stays good: the
    // destructor joins the task before any member goes.
    server->accepting_ = platform::Task<>(
        "accept", [server = server.get()](const Context& context) { server->acceptConnections(context); });
    return server;
}

// Accepting ends first, since that task also changes the list. Then all connections are cancelled
// before the list is destroyed, so that they wind down together and not one after another.
HttpServer::~HttpServer() {
    accepting_ = {}; // joined
    for (auto& connection : connections_) connection.cancel();
}

void HttpServer::acceptConnections(const Context& context) {
    while (!context.done()) {
        // Without a timeout, it is the context's descriptor that wakes this wait when the task is
        // cancelled.
        pollfd waits[] = {{listener_.get(), POLLIN, 0}, {context.descriptor(), POLLIN, 0}};
        ::poll(waits, 2, -1);
        // The listener doesn't block: a wake-up with no client waiting gives an empty descriptor,
        // and no task is made.
        auto socket =
            std::make_shared<Descriptor>(::accept4(listener_.get(), nullptr, nullptr, SOCK_CLOEXEC | SOCK_NONBLOCK));
        connections_.remove_if([](const auto& connection) { return connection.isFinished(); });
        if (*socket)
            connections_.emplace_back("connection", [this, socket](const Context& connection) {
                (void)serve(std::move(*socket), connection); // what breaks a connection ends it, and it alone
            });
    }
}

Result<> HttpServer::serve(Descriptor socket, const Context& context) const {
    const Faults faults = settings_.faults.get();
    if (faults.silentHandshake) {
        (void)context.sleep(std::chrono::hours(1));
        return {};
    }
    auto identity = settings_.identities.get(faults.certificates);
    if (!identity) return fail(identity.error());
    auto stream = TlsStream::accept(std::move(socket), {*identity, faults.classicalOnly, settings_.protocols}, context);
    if (!stream) return fail(stream.error());

    const bool isHttp2 = (*stream)->protocol() == "h2";
    auto connection = isHttp2 ? newHttp2Connection(**stream) : newHttp1Connection(**stream);
    for (;;) {
        auto request = connection->next(context);
        if (!request) return fail(request.error());
        // No error, but no request either: the client hung up, and the stream is closed in good
        // order.
        if (!*request) break;
        auto response = responder_.answer({settings_.name, isHttp2 ? "HTTP/2.0" : "HTTP/1.1", (*stream)->serverName(),
                                           (*stream)->offeredProtocols(), **request},
                                          identity->signer, context);
        if (!response) return fail(response.error());
        // Read anew for each response, unlike the handshake's faults, so that a test can change it
        // on an open connection.
        const bool cut = settings_.faults.get().cutBody;
        if (auto answered = connection->answer(*response, cut, context); !answered || cut) return answered;
    }
    (*stream)->close();
    return {};
}

} // namespace peer

/*
 * Opens non-blocking sockets and lets threads block on them for no longer than a context allows.
 * Dialling and listening share the steps of opening, the caller's control hook and binding; a TCP
 * dial then waits for the outcome of its connect. Reading and writing try the system call first
 * and poll only when it would block, watching the context's descriptor beside the socket. Host
 * names go to the system's resolver, which knows nothing of contexts, so `resolve` hands that
 * lookup to `waitFor`, while literal addresses skip it.
 */
#include "platform/Dial.h"

#include "platform/Background.h"
#include "platform/Number.h"

#include <algorithm>
#include <arpa/inet.h>
#include <cctype>
#include <cerrno>
#include <netdb.h>
#include <poll.h>
#include <sys/socket.h>

namespace platform {

namespace {

Result<Descriptor> openSocket(int family, int type, const DialOptions& options) {
    Descriptor socket(::socket(family, type | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    if (!socket) return fail(lastPosixError("socket"));
    // Runs while the socket is neither bound nor connected, so that options which steer the route
    // can still take effect. On an error the descriptor closes as it goes out of scope.
    if (options.control)
        if (auto controlled = options.control(socket.get()); !controlled) return fail(controlled.error());
    return socket;
}

Result<> bindSocket(const Descriptor& socket, in_addr source) {
    // The port stays 0, which lets the system pick a free one.
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr = source;
    if (::bind(socket.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) < 0)
        return fail(lastPosixError("bind"));
    return {};
}

Result<Descriptor> connectSocket(int type, const SocketAddress& address, const DialOptions& options) {
    auto socket = openSocket(address.family(), type, options);
    if (!socket) return socket;
    // Without a source, the system chooses the address that suits the route when it connects.
    if (options.source.s_addr != INADDR_ANY)
        if (auto bound = bindSocket(*socket, options.source); !bound) return fail(bound.error());
    // A non-blocking TCP connect normally reports EINPROGRESS; `dialTcp` waits for the result. For
    // UDP, connect only fixes the peer and sends nothing.
    if (::connect(socket->get(), address.data(), address.size()) < 0 && errno != EINPROGRESS)
        return fail(lastPosixError("connect"));
    return socket;
}

/// Blocks until the socket has one of `events`, or an error.
Result<> await(const Descriptor& socket, short events, const Context& context) {
    while (true) {
        // Asked in every round, since poll also returns for a cancellation, a signal or a timeout
        // that may be shorter than the deadline: the system clock waits at most 60 seconds at a
        // time.
        if (auto ended = context.error()) return fail(*ended);
        pollfd watched[] = {{socket.get(), events, 0}, {context.descriptor(), POLLIN, 0}};
        if (::poll(watched, 2, context.pollTimeout()) < 0 && errno != EINTR) return fail(lastPosixError("poll"));
        // Also true for POLLERR and POLLHUP, which poll reports unasked; the caller's next call on
        // the socket finds the error. After a signal the field is still the 0 from above, and the
        // loop goes on.
        if (watched[0].revents) return {};
    }
}

/// Repeats `call`, which returns a count or sets errno, until the socket was ready for it.
template <class Call>
Result<std::size_t> whenReady(const Descriptor& socket, short events, const Context& context, std::string_view name,
                              Call call) {
    while (true) {
        // A socket that is always ready must not outlast the context.
        if (auto ended = context.error()) return fail(*ended);
        // Zero counts as success: it is the end of a stream, or an empty datagram.
        if (const ssize_t count = call(); count >= 0) return static_cast<std::size_t>(count);
        if (errno == EINTR) continue;
        // EAGAIN alone means that waiting helps; after the wait the call is tried again, because
        // readiness is no promise that it succeeds.
        if (errno != EAGAIN) return fail(lastPosixError(name));
        if (auto ready = await(socket, events, context); !ready) return fail(ready.error());
    }
}

} // namespace

Result<Descriptor> dialTcp(const SocketAddress& address, const DialOptions& options, const Context& context) {
    auto socket = connectSocket(SOCK_STREAM, address, options);
    if (!socket) return socket;
    if (auto ready = await(*socket, POLLOUT, context); !ready) return fail(ready.error());
    // A socket becomes writable when its connect fails as well as when it succeeds. SO_ERROR tells
    // which: 0 for a connection, otherwise the errno of the failure.
    int error = 0;
    socklen_t length = sizeof error;
    ::getsockopt(socket->get(), SOL_SOCKET, SO_ERROR, &error, &length);
    if (error) return fail("connect", posixError(error));
    return socket;
}

Result<Descriptor> dialUdp(const SocketAddress& address, const DialOptions& options) {
    return connectSocket(SOCK_DGRAM, address, options);
}

Result<Descriptor> listenUdp(const DialOptions& options) {
    auto socket = openSocket(AF_INET, SOCK_DGRAM, options);
    if (!socket) return socket;
    if (auto bound = bindSocket(*socket, options.source); !bound) return fail(bound.error());
    return socket;
}

Result<std::size_t> receive(const Descriptor& socket, std::span<std::uint8_t> buffer, const Context& context) {
    // A datagram longer than the buffer is cut, and its rest is lost.
    return whenReady(socket, POLLIN, context, "receive",
                     [&] { return ::recv(socket.get(), buffer.data(), buffer.size(), 0); });
}

Result<> send(const Descriptor& socket, ByteView data, const Context& context) {
    // The test comes last so that empty data still makes one call, which on a UDP socket sends an
    // empty datagram.
    do {
        // MSG_NOSIGNAL turns a write to a closed connection into an EPIPE error; otherwise SIGPIPE
        // would end the process by default.
        auto sent = whenReady(socket, POLLOUT, context, "send",
                              [&] { return ::send(socket.get(), data.data(), data.size(), MSG_NOSIGNAL); });
        if (!sent) return fail(sent.error());
        // A stream may take less than offered: of 1000 bytes with 600 accepted, the next round
        // sends the last 400. A datagram goes whole.
        data = data.subspan(*sent);
    } while (!data.empty());
    return {};
}

std::optional<in_addr> parseIPv4(const std::string& text) {
    in_addr address{};
    // inet_pton wants all four decimal parts, so a short form such as "10.1" is refused.
    if (::inet_pton(AF_INET, text.c_str(), &address) != 1) return std::nullopt;
    return address;
}

std::string textOf(in_addr address) {
    char buffer[INET_ADDRSTRLEN];
    return ::inet_ntop(AF_INET, &address, buffer, sizeof buffer);
}

bool isHostName(const std::string& text) {
    // Takes an unsigned char, because isalnum is undefined for negative values, which bytes above
    // 127 can be in a plain char. Only the characters are checked, not the length or the labels.
    const auto fits = [](unsigned char c) { return std::isalnum(c) || c == '-' || c == '.' || c == '_'; };
    return !text.empty() && std::ranges::all_of(text, fits);
}

Result<std::vector<SocketAddress>> lookUp(const std::string& host, const std::string& service, int family) {
    const addrinfo hints{.ai_family = family, .ai_socktype = SOCK_DGRAM}; // of any one type: each address once
    addrinfo* found = nullptr;
    // The resolver takes a null service for none, and the addresses then carry port 0.
    if (int status = ::getaddrinfo(host.c_str(), service.empty() ? nullptr : service.c_str(), &hints, &found);
        status != 0)
        return fail(Error("resolver", status, ::gai_strerror(status)));
    std::vector<SocketAddress> addresses;
    for (const addrinfo* entry = found; entry; entry = entry->ai_next) addresses.emplace_back(entry->ai_addr);
    ::freeaddrinfo(found);
    // Not empty: getaddrinfo reports a host without addresses as an error. `resolveHost` relies on
    // this when it takes the front.
    return addresses;
}

Result<in_addr> resolveHost(const std::string& host) {
    if (auto literal = parseIPv4(host)) return *literal;
    auto found = lookUp(host, "", AF_INET);
    if (!found) return fail("resolve " + host, found.error());
    // The cast holds because AF_INET was asked for, so each entry is a sockaddr_in.
    return reinterpret_cast<const sockaddr_in*>(found->front().data())->sin_addr;
}

Result<sockaddr_in> resolve(const std::string& hostAndPort, const Context& context) {
    const std::size_t colon = hostAndPort.rfind(':');
    std::optional<std::uint16_t> port;
    if (colon != hostAndPort.npos) port = numberIn<std::uint16_t>(std::string_view(hostAndPort).substr(colon + 1));
    if (!port) return fail("\"" + hostAndPort + "\" is no host with a port");

    const std::string name = hostAndPort.substr(0, colon);
    Result<in_addr> host;
    // A literal needs no wait. The lookup of a name gets its own copy of the text, so it does not
    // depend on this call's variables.
    if (auto literal = parseIPv4(name))
        host = *literal;
    else
        host = waitFor(context, "resolve", [=] { return resolveHost(name); });
    if (!host) return fail(host.error());
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(*port);
    address.sin_addr = *host;
    return address;
}

} // namespace platform

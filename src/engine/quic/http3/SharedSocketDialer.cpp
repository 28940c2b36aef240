/*
 * Dials QUIC connections over a single UDP socket that `create` opens and the transport then owns.
 * `Dial` resolves the authority first, then has the transport connect, and tells the trace about
 * both ends of the attempt.
 */
#include "engine/quic/http3/SharedSocketDialer.h"

#include "platform/Background.h"
#include "platform/Dial.h"

#include <algorithm>
#include <sys/socket.h>

namespace engine::http3 {

namespace {

using platform::SocketAddress;

Result<SocketAddress> lookUp(const std::string& host, const std::string& port, int preferredFamily) {
    auto found = platform::lookUp(host, port);
    if (!found) return fail("lookup " + host, found.error());
    // The family is a preference, not a demand: if the host has no address of that kind, the first
    // one found is used.
    const auto preferred = std::ranges::find(*found, preferredFamily, &SocketAddress::family);
    return preferred == found->end() ? found->front() : *preferred;
}

/// For both families or, where the system has no IPv6, for IPv4.
Result<platform::Descriptor> anySocket() {
    platform::Descriptor socket(::socket(AF_INET6, SOCK_DGRAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
    const int off = 0;
    const SocketAddress any = *SocketAddress::from("::", 0);
    // IPV6_V6ONLY has to be turned off before the bind for the socket to carry IPv4 as well. If
    // any of these steps fails, the IPv4 socket below takes its place.
    if (socket && ::setsockopt(socket.get(), IPPROTO_IPV6, IPV6_V6ONLY, &off, sizeof off) == 0 &&
        ::bind(socket.get(), any.data(), any.size()) == 0)
        return socket;
    return platform::listenUdp({});
}

} // namespace

Result<SocketAddress> resolveUDPAddr(const platform::Context& context, const std::string& address) {
    const platform::http::Url url{.host = address};
    if (url.port().empty()) return fail("address " + address + ": missing port in address");
    // "[::1]:443" prefers IPv6 and "localhost:443" prefers IPv4.
    const int family = address.find('[') == address.npos ? AF_INET : AF_INET6;
    // Captures copies, so the lookup doesn't depend on this call's variables should the context
    // end first.
    return platform::waitFor(context, "resolve", [=] { return lookUp(url.hostname(), url.port(), family); });
}

Result<std::unique_ptr<SharedSocketDialer>> SharedSocketDialer::create() {
    auto socket = anySocket();
    if (!socket) return fail(socket.error());
    auto transport = quic::Transport::create(std::move(*socket), {});
    if (!transport) return fail(transport.error());
    // The constructor is private, which std::make_unique couldn't reach.
    return std::unique_ptr<SharedSocketDialer>(new SharedSocketDialer(std::move(*transport)));
}

Result<std::shared_ptr<quic::SharedConnection>> SharedSocketDialer::Dial(const platform::Context& context,
                                                                         const std::string& authority,
                                                                         const platform::http::TlsSettings& tls,
                                                                         const quic::Config& config,
                                                                         const ClientTrace& trace) const {
    Result<SocketAddress> address = resolveUDPAddr(context, authority);
    if (!address) return fail(address.error());
    // QUIC connects and does its TLS handshake in one go, so the two pairs of events enclose the
    // same call. Both are completed on failure too, then with an empty TLS state and the error. A
    // failed lookup returns earlier and reports neither.
    notify(trace.connectStart, "udp", address->text());
    notify(trace.tlsHandshakeStart);
    auto conn = transport_->DialEarly(context, *address, "", tls, config);
    const Result<> dialled = conn ? Result<>() : fail(conn.error());
    notify(trace.tlsHandshakeDone, conn ? (*conn)->ConnectionState().TLS : platform::http::TlsState(), dialled);
    notify(trace.connectDone, "udp", address->text(), dialled);
    return conn;
}

} // namespace engine::http3

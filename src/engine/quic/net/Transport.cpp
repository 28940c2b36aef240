#include "engine/quic/net/Transport.h"

#include "engine/quic/net/ConnRunner.h"
#include "engine/quic/wire/Header.h"
#include "platform/Background.h"
#include "platform/Random.h"

#include <poll.h>

namespace engine::quic {

using platform::Context;

namespace {

constexpr int defaultConnectionIDLength = 4;
constexpr int maxPacketsPerTurn = 32; // then others may use the thread
constexpr std::size_t tokenLength = std::tuple_size_v<StatelessResetToken>;
// One byte of header and the 16 of the token make 17.
constexpr std::size_t minStatelessResetSize = 1 + tokenLength; // as far as we recognise them
// 26 random bytes and the 16 of the token. As only larger packets are answered, the smallest that
// gets a reset has 43 bytes.
constexpr std::size_t statelessResetSize = 42;

struct TransportClosed {};

platform::Error transportClosed(const platform::Error& cause) {
    return platform::Error::with(TransportClosed{}, errTransportClosed.text() + ": " + cause.text(),
                                 {errTransportClosed, cause});
}

/// The name that the server's certificate must have.
std::string serverNameFor(const SocketAddress& remote, const std::string& host) {
    if (host.empty()) return remote.host();
    // The last colon starts a port if it is the only one or follows a bracket. "example.com:443"
    // gives "example.com" and "[::1]:443" gives "::1", while a bare "::1" stays whole. A colon at
    // index 0 is also the first, so host[colon - 1] isn't reached.
    const std::size_t colon = host.rfind(':');
    const bool hasPort = colon != host.npos && (host.find(':') == colon || host[colon - 1] == ']');
    const std::string name = hasPort ? host.substr(0, colon) : host;
    return name.starts_with('[') && name.ends_with(']') ? name.substr(1, name.size() - 2) : name;
}

} // namespace

const platform::Error errTransportClosed =
    platform::Error::with(TransportClosed{}, "quic: transport closed", {ErrClosed});

Result<std::shared_ptr<Transport>> Transport::create(platform::Descriptor socket, Settings settings) {
    auto conn = RawConn::wrapConn(std::move(socket), defaultLogger());
    if (!conn) return fail(conn.error());
    auto resetter = StatelessResetter::create(settings.StatelessResetKey);
    if (!resetter) return fail(resetter.error());
    if (!settings.ConnectionIDGenerator)
        settings.ConnectionIDGenerator = std::make_shared<DefaultConnectionIDGenerator>(
            settings.ConnectionIDLength == 0 ? defaultConnectionIDLength : settings.ConnectionIDLength);
    // Packets with a short header don't state the length of their connection ID. handlePacket
    // parses them with this one, so it has to be the same for every ID and within QUIC's limit.
    const int idLength = settings.ConnectionIDGenerator->ConnectionIDLen();
    if (idLength < 0 || idLength > maxConnectionIDLen) return fail("invalid conn id length");
    std::shared_ptr<Transport> transport(new Transport(std::move(*conn), std::move(settings), std::move(*resetter)));
    // The callback holds a plain pointer: a shared one would keep the transport alive through its
    // own watch. The destructor calls close, which cancels the watch.
    transport->queue_.sync([&] {
        transport->reading_ = transport->queue_.watch(transport->conn_.descriptor(), POLLIN,
                                                      [self = transport.get()](short) { self->listen(); });
    });
    return transport;
}

Transport::Transport(RawConn conn, Settings settings, StatelessResetter resetter)
    : conn_(std::move(conn)), settings_(std::move(settings)), statelessResetter_(std::move(resetter)),
      logger_(defaultLogger()), handlers_(logger_), queue_("quic-transport") {}

Transport::~Transport() { close(errTransportClosed); }

// MARK: dialling

Result<std::shared_ptr<Conn>> Transport::Dial(const Context& context, const SocketAddress& remote,
                                              const std::string& host, platform::http::TlsSettings tls, Config config) {
    return dial(context, remote, host, std::move(tls), std::move(config), false);
}
Result<std::shared_ptr<Conn>> Transport::DialEarly(const Context& context, const SocketAddress& remote,
                                                   const std::string& host, platform::http::TlsSettings tls,
                                                   Config config) {
    return dial(context, remote, host, std::move(tls), std::move(config), true);
}

Result<std::shared_ptr<Conn>> Transport::dial(const Context& context, const SocketAddress& remote,
                                              const std::string& host, platform::http::TlsSettings tls, Config config,
                                              bool early) {
    if (auto valid = validateConfig(config); !valid) return fail(valid.error());
    if (tls.serverName.empty()) tls.serverName = serverNameFor(remote, host);
    config = populateConfig(std::move(config));
    // Taken out now, because config is moved away in the next statement.
    const Version version = config.Versions.front();
    auto runner = ConnRunner::create(
        shared_from_this(), remote,
        {.config = std::move(config), .tls = std::move(tls), .version = version, .allow0RTT = early}, context.clock());
    if (!runner) return fail(runner.error());
    (*runner)->start();
    if (auto done = (*runner)->finishDial(context, early); !done) return fail(done.error());
    return std::make_shared<Conn>(std::move(*runner));
}

Result<ConnectionID> Transport::addConnectionID(std::weak_ptr<packetHandler> handler) {
    auto id = settings_.ConnectionIDGenerator->GenerateConnectionID();
    // Also returns here when the generator failed, with its error in `id`.
    if (!id || handlers_.Add(*id, std::move(handler))) return id;
    std::lock_guard guard(mutex_);
    // Add refuses for two reasons, and closeErr_ tells them apart: close sets it before it closes
    // the map, so a refusal by a closed map finds the cause here.
    return fail(closeErr_.value_or(platform::Error("connection ID " + id->String() + " is in use")));
}

// MARK: datagrams

Result<> Transport::WriteTo(ByteView data, const SocketAddress& remote) const {
    auto written = conn_.WritePacket(data, remote);
    if (!written) return fail(written.error());
    return *written ? Result<>() : fail("the socket is full");
}

void Transport::listen() {
    for (int i = 0; i < maxPacketsPerTurn; ++i) {
        auto packet = conn_.ReadPacket();
        // ReadPacket already skips the errors that the network can provoke, so one that gets here
        // concerns the socket and ends the whole transport.
        if (!packet) return close(transportClosed(packet.error()));
        if (!*packet) return;
        handlePacket(std::move(**packet));
    }
}

void Transport::handlePacket(receivedPacket packet) {
    // A first byte of 0x00 to 0x3f has neither bit and is dropped; 0x40 to 0x7f is a short header,
    // 0x80 and above a long one.
    const bool isLong = packet.data[0] & 0x80, hasFixedBit = packet.data[0] & 0x40;
    if (!isLong && !hasFixedBit) return; // not QUIC
    const auto id = ParseConnectionID(packet.data, settings_.ConnectionIDGenerator->ConnectionIDLen());
    if (!id) {
        logger_.Debugf("error parsing connection ID on packet from {}: {}", packet.remoteAddr.text(),
                       id.error().text());
        return drop(packet, "header_parse_error");
    }
    // Replies from the address and interface the packet arrived at, where the peer expects its
    // answer from. A failure is ignored: the datagram might as well have been lost on the way.
    const auto answer = [&](ByteView data) {
        (void)conn_.WritePacket(data, packet.remoteAddr, ECN::Unsupported, packet.info);
    };
    if (handlers_.Handle(*id, packet, answer)) return;
    // A stateless reset looks like a packet with a short header, so long ones are neither checked
    // for a token nor answered with one.
    if (isLong) {
        logger_.Debugf("received a packet with an unexpected connection ID {}", id->String());
        return drop(packet, "unknown_connection_id");
    }
    // Comes before the sending below, so that a reset meant for one of our connections ends it
    // instead of drawing a reset in return.
    if (maybeHandleStatelessReset(packet.data)) return;
    // An answer must be smaller than its cause, or two endpoints could answer each other for ever.
    if (settings_.StatelessResetKey && packet.data.size() > statelessResetSize) return sendStatelessReset(packet, *id);
    drop(packet, "unknown_connection_id", "1RTT");
}

void Transport::drop(const receivedPacket& packet, std::string_view trigger, std::string_view packetType) const {
    if (settings_.Tracer)
        settings_.Tracer->RecordEvent(
            trace::PacketDropped{.Header = {.PacketType = packetType},
                                 .Raw = {.Length = static_cast<ByteCount>(packet.data.size())},
                                 .Trigger = trigger});
}

bool Transport::maybeHandleStatelessReset(ByteView datagram) {
    // Also ensures that last() has enough bytes to take.
    if (datagram.size() < minStatelessResetSize) return false;
    const ByteView token = datagram.last(tokenLength);
    const auto handler = handlers_.FindByResetToken(token);
    if (!handler) return false;
    logger_.Debugf("Received a stateless reset. Closing connection.");
    handler->destroy(StatelessResetError);
    return true;
}

void Transport::sendStatelessReset(const receivedPacket& packet, const ConnectionID& id) const {
    const StatelessResetToken token = statelessResetter_.GetStatelessResetToken(id);
    const std::string remote = packet.remoteAddr.text();
    logger_.Debugf("Sending stateless reset to {} (connection ID: {})", remote, id.String());
    std::array<std::uint8_t, statelessResetSize> reset;
    Result<> sent = platform::fillRandom(std::span(reset).first(statelessResetSize - tokenLength));
    // Clears the long-header bit and sets the fixed bit, leaving the other six random: 0x9a
    // becomes 0x5a.
    reset[0] = (reset[0] & 0x7f) | 0x40; // as any packet after the handshake begins
    // The token goes to the very end, where a receiver looks for it, as maybeHandleStatelessReset
    // does.
    std::ranges::copy(token, reset.end() - tokenLength);
    if (sent)
        if (auto written = conn_.WritePacket(reset, packet.remoteAddr, ECN::Unsupported, packet.info); !written)
            sent = fail(written.error());
    // Reports either failure: without random bytes nothing was written at all.
    if (!sent) logger_.Debugf("Error sending Stateless Reset to {}: {}", remote, sent.error().text());
}

// MARK: the end

void Transport::replaceWithClosed(const std::vector<ConnectionID>& ids, ByteView closePacket,
                                  const SocketAddress& remote, Duration expiry) {
    auto closed = std::make_shared<closedConn>(ids, Bytes(closePacket.begin(), closePacket.end()), remote);
    // Put in place before the timer starts, so that the removal can't come first.
    handlers_.ReplaceWithClosed(closed);
    const auto kept = platform::contained([&] {
        platform::runInBackground("quic-closed", platform::AtExit::abandon,
                                  [self = shared_from_this(), closed, expiry](const Context& exit) {
                                      // The task's `self` keeps the transport, and with it the
                                      // map, alive for as long as this waits.
                                      exit.sleep(expiry);
                                      self->handlers_.RemoveClosed(*closed);
                                  });
    });
    // Without the task nobody would remove the entries later, so they go at once.
    if (!kept) handlers_.RemoveClosed(*closed);
}

// close tells all connections to end before the loop waits for the first, so they wind down side
// by side. When the transport was closed already, close returns early, but the waiting still takes
// place.
void Transport::Close() {
    close(errTransportClosed);
    for (const auto& handler : handlers_.Close()) handler->waitForEnd();
}

void Transport::close(const platform::Error& error) {
    {
        // Held only for the check and the assignment. The first error wins, and later calls leave
        // before the teardown.
        std::lock_guard guard(mutex_);
        if (closeErr_) return;
        closeErr_ = error;
    }
    queue_.sync([this] {
        reading_.cancel();
        if (settings_.Tracer) settings_.Tracer->Close(); // a packet under way may have been its last event
    });
    // Follows the end of reading, so that listen hands no more datagrams to connections being
    // destroyed.
    for (const auto& handler : handlers_.Close()) handler->destroy(error);
}

} // namespace engine::quic

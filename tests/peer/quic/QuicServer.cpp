/*
 * Serves QUIC connections over one UDP socket that doesn't block, with OpenSSL's listener. Each
 * round of serve() accepts new connections, lets serveConnection() move every one of them on,
 * drops those closed by both sides, and sleeps until a datagram, a timer or the end. The service
 * is called from within such a round and answers through QuicConnection. What a stream can't take
 * yet waits in `unsent` for a later round, and so does a close().
 */
#include "peer/quic/QuicServer.h"

#include "platform/Dial.h"

#include <list>
#include <openssl/err.h>
#include <openssl/quic.h>
#include <poll.h>
#include <stdexcept>
#include <sys/socket.h>

namespace peer {

// MARK: a connection

StreamID QuicConnection::openUniStream() {
    SslPointer stream(SSL_new_stream(ssl_.get(), SSL_STREAM_FLAG_UNI | SSL_STREAM_FLAG_NO_BLOCK));
    if (!stream) return -1;
    const auto id = static_cast<StreamID>(SSL_get_stream_id(stream.get()));
    // The client can't send on this stream, so it counts as read to its end and serveConnection()
    // doesn't try.
    streams_.emplace(id, Stream{.ssl = std::move(stream), .readEnded = true});
    return id;
}

// The end of the stream comes after all that is still unsent, so empty data with `fin` is enough
// to finish it. An id that isn't among the streams throws.
void QuicConnection::write(StreamID id, std::string_view data, bool fin) {
    Stream& stream = streams_.at(id);
    stream.unsent += data;
    stream.fin = fin;
    flush(stream);
}

// Sends as much as the stream takes. If 60,000 of 100,000 bytes go, 40,000 stay in `unsent`, and
// serveConnection() tries them again in its next round.
void QuicConnection::flush(Stream& stream) {
    while (!stream.unsent.empty()) {
        std::size_t written = 0;
        if (SSL_write_ex(stream.ssl.get(), stream.unsent.data(), stream.unsent.size(), &written) != 1) return;
        stream.unsent.erase(0, written);
    }
    // The exchange makes sure that a stream is concluded once, though flush() runs every round.
    if (std::exchange(stream.fin, false)) SSL_stream_conclude(stream.ssl.get(), 0);
}

void QuicConnection::reset(StreamID id, std::uint64_t code) {
    const SSL_STREAM_RESET_ARGS arguments{code};
    SSL_stream_reset(streams_.at(id).ssl.get(), &arguments, sizeof arguments);
}

// Only noted: the service may call this while serveConnection() is still going through the
// streams. The next round does it.
void QuicConnection::close(std::uint64_t code, std::string reason) { closing_ = {code, std::move(reason)}; }

std::string QuicConnection::serverName() const {
    const char* name = SSL_get_servername(ssl_.get(), TLSEXT_NAMETYPE_host_name);
    // The name is null when the client sent none, and a string can't be made from that.
    return name ? name : "";
}

// MARK: the server

QuicServer::QuicServer(std::shared_ptr<QuicService> service, SslContextPointer tls, const Settings& settings)
    : service_(std::move(service)), context_(std::move(tls)),
      socket_(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0)) {
    address_ = {.sin_family = AF_INET,
                .sin_port = htons(settings.port),
                .sin_addr = platform::parseIPv4(settings.address).value()};
    // The same variable holds what to bind and then what was bound, so that with port 0 address()
    // tells the port that the system chose.
    socklen_t length = sizeof address_;
    if (::bind(socket_.get(), reinterpret_cast<sockaddr*>(&address_), sizeof address_) != 0 ||
        ::getsockname(socket_.get(), reinterpret_cast<sockaddr*>(&address_), &length) != 0)
        throw std::runtime_error(platform::lastPosixError("QUIC server").text());
    // The listener validates addresses with a Retry unless this flag turns it off.
    listener_.reset(SSL_new_listener(context_.get(), settings.retry ? 0 : SSL_LISTENER_FLAG_NO_VALIDATE));
    if (!listener_ || SSL_set_fd(listener_.get(), socket_.get()) != 1 ||
        SSL_set_blocking_mode(listener_.get(), 0) != 1 || SSL_listen(listener_.get()) != 1)
        throw std::runtime_error("QUIC server: " + std::string(ERR_reason_error_string(ERR_get_error())));
    // Last, because serve() uses the socket and the listener from its start.
    thread_ = platform::Task<>("quic-server", [this](const platform::Context& context) { serve(context); });
}

QuicServer::~QuicServer() = default;

void QuicServer::serve(const platform::Context& context) {
    std::list<std::unique_ptr<QuicConnection>> connections;
    while (!context.done()) {
        SSL_handle_events(listener_.get());
        while (SSL* accepted = SSL_accept_connection(listener_.get(), SSL_ACCEPT_CONNECTION_NO_BLOCK)) {
            // The connection object carries no stream itself; each stream of the client's is
            // fetched with SSL_accept_stream().
            SSL_set_default_stream_mode(accepted, SSL_DEFAULT_STREAM_MODE_NONE);
            SSL_set_incoming_stream_policy(accepted, SSL_INCOMING_STREAM_POLICY_ACCEPT, 0);
            // What a full stream didn't take is tried again from another place, with more behind it.
            SSL_set_mode(accepted, SSL_MODE_ENABLE_PARTIAL_WRITE | SSL_MODE_ACCEPT_MOVING_WRITE_BUFFER);
            connections.emplace_back(new QuicConnection(SslPointer(accepted)));
        }
        // The longest sleep, which wakeWithin() shortens to the earliest timer of any connection
        // or of the listener.
        timeval timeout{1, 0};
        auto wakeWithin = [&](SSL* ssl) {
            timeval next;
            int never = 0;
            if (SSL_get_event_timeout(ssl, &next, &never) == 1 && !never && timercmp(&next, &timeout, <))
                timeout = next;
        };
        for (auto& connection : connections) {
            serveConnection(*connection);
            wakeWithin(connection->ssl_.get());
        }
        // One flag isn't enough: a side that has closed may still have to tell the other or hear
        // from it.
        std::erase_if(connections, [](auto& c) {
            return SSL_get_shutdown(c->ssl_.get()) == (SSL_SENT_SHUTDOWN | SSL_RECEIVED_SHUTDOWN);
        });
        connectionCount_ = static_cast<int>(connections.size());
        wakeWithin(listener_.get());
        // The second descriptor ends the sleep when the server is to stop. Microseconds are
        // rounded up below: 1,500 become 2 ms, and 1 becomes 1 ms instead of a poll that returns
        // at once.
        std::array<pollfd, 2> events{{{socket_.get(), POLLIN, 0}, {context.descriptor(), POLLIN, 0}}};
        ::poll(events.data(), events.size(), static_cast<int>(timeout.tv_sec * 1000 + (timeout.tv_usec + 999) / 1000));
    }
}

void QuicServer::serveConnection(QuicConnection& connection) {
    SSL* ssl = connection.ssl_.get();
    SSL_handle_events(ssl);
    // From here on the connection is neither read nor written. The shutdown is called again each
    // round, as it can take several until both sides are done.
    if (connection.closing_) {
        const SSL_SHUTDOWN_EX_ARGS arguments{connection.closing_->first, connection.closing_->second.c_str()};
        SSL_shutdown_ex(ssl, 0, &arguments, sizeof arguments);
        return;
    }
    if (!SSL_is_init_finished(ssl)) return;
    // Once for each connection, after the handshake and before any data, so the service can set up
    // its session here.
    if (!std::exchange(connection.announced_, true)) service_->connected(connection);
    while (SSL* accepted = SSL_accept_stream(ssl, SSL_ACCEPT_STREAM_NO_BLOCK)) {
        const auto id = static_cast<StreamID>(SSL_get_stream_id(accepted));
        connection.streams_.emplace(id, QuicConnection::Stream{.ssl = SslPointer(accepted)});
    }
    // The service may open streams during this loop; adding to a map leaves its iterators valid.
    for (auto& [id, stream] : connection.streams_) {
        std::array<char, 16384> buffer;
        std::size_t size = 0;
        while (!stream.readEnded && SSL_read_ex(stream.ssl.get(), buffer.data(), buffer.size(), &size) == 1)
            service_->received(connection, id, {buffer.data(), size}, false);
        // A failed read means either that nothing is there now or that nothing more will come; the
        // state tells which. A stream that the client finished is reported with `fin`, one that it
        // reset just stops being read.
        if (!stream.readEnded && SSL_get_stream_read_state(stream.ssl.get()) != SSL_STREAM_STATE_OK) {
            stream.readEnded = true;
            if (SSL_get_stream_read_state(stream.ssl.get()) == SSL_STREAM_STATE_FINISHED)
                service_->received(connection, id, {}, true);
        }
        // Also for streams that got nothing new, since they may have more unsent from earlier
        // rounds.
        connection.flush(stream);
    }
    // Works on the connection once more after the service has written, before serve() goes to
    // sleep.
    SSL_handle_events(ssl);
}

} // namespace peer

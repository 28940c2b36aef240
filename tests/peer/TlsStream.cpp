/*
 * Runs the server side of a TLS 1.3 connection over a socket that is polled together with the
 * caller's context. The handshake, reads and writes all go through repeat(), which retries an
 * OpenSSL call until it succeeds, fails or the context ends. During the handshake OpenSSL calls
 * chooseProtocol(), which records the client's offer and the choice in the stream.
 */
#include "peer/TlsStream.h"

#include <algorithm>
#include <openssl/err.h>
#include <poll.h>

namespace peer {

using platform::Context;
using platform::fail;
using platform::Result;

namespace {

// The default text stands when OpenSSL has queued no error, as when the peer just drops the
// connection.
platform::Error tlsError(std::string_view what) {
    char text[256] = "connection broken";
    if (unsigned long code = ERR_get_error()) ERR_error_string_n(code, text, sizeof text);
    ERR_clear_error();
    return platform::wrap(what, platform::Error(text));
}

} // namespace

Result<std::unique_ptr<TlsStream>> TlsStream::accept(platform::Descriptor socket, const TlsServerSettings& settings,
                                                     const Context& context) {
    std::unique_ptr<TlsStream> stream(new TlsStream);
    stream->socket_ = std::move(socket);
    stream->protocols_ = settings.protocols;
    stream->context_.reset(SSL_CTX_new(TLS_server_method()));
    SSL_CTX* tls = stream->context_.get();
    SSL_CTX_set_min_proto_version(tls, TLS1_3_VERSION);
    // Partial writes let SSL_write return after part of the data, which is why write() loops.
    SSL_CTX_set_mode(tls, SSL_MODE_ENABLE_PARTIAL_WRITE | SSL_MODE_ACCEPT_MOVING_WRITE_BUFFER);
    // The callback keeps this raw pointer, so the stream must stay at one address; it lives on the
    // heap for that.
    SSL_CTX_set_alpn_select_cb(tls, chooseProtocol, stream.get());
    if (!SSL_CTX_set1_groups_list(tls, settings.classicalOnly ? "X25519:P-256" : "X25519MLKEM768:X25519") ||
        !settings.identity.useIn(tls))
        return fail(tlsError("TLS settings"));

    stream->ssl_.reset(SSL_new(tls));
    // SSL_set_fd doesn't take ownership: socket_ still closes the descriptor, and is destroyed
    // after ssl_.
    SSL_set_fd(stream->ssl_.get(), stream->socket_.get());
    if (auto done = stream->repeat(context, [&] { return SSL_accept(stream->ssl_.get()); }); !done)
        return fail("handshake", done.error());
    return stream;
}

TlsStream::~TlsStream() = default;

/// Runs an operation again whenever the socket is ready for it.
template <class Operation>
Result<int> TlsStream::repeat(const Context& context, const Operation& operation) {
    for (;;) {
        if (auto ended = context.error()) return fail(*ended);
        // SSL_get_error also looks at this thread's error queue, so a stale entry would make a
        // mere wait look like a failure.
        ERR_clear_error();
        int result = operation();
        if (result > 0) return result;
        short events = 0;
        switch (SSL_get_error(ssl_.get(), result)) {
        case SSL_ERROR_WANT_READ: events = POLLIN; break;
        case SSL_ERROR_WANT_WRITE: events = POLLOUT; break;
        case SSL_ERROR_ZERO_RETURN: return 0;
        default: return fail(tlsError("tls"));
        }
        // Waiting on the context's descriptor too lets its end wake the poll. The result isn't
        // needed, because the loop checks the context and tries the operation again.
        pollfd waits[] = {{socket_.get(), events, 0}, {context.descriptor(), POLLIN, 0}};
        ::poll(waits, 2, context.pollTimeout());
    }
}

Result<std::size_t> TlsStream::read(std::span<std::uint8_t> buffer, const Context& context) {
    auto count = repeat(context, [&] { return SSL_read(ssl_.get(), buffer.data(), static_cast<int>(buffer.size())); });
    if (!count) return fail(count.error());
    return static_cast<std::size_t>(*count);
}

Result<> TlsStream::write(platform::ByteView bytes, const Context& context) {
    while (!bytes.empty()) {
        auto count =
            repeat(context, [&] { return SSL_write(ssl_.get(), bytes.data(), static_cast<int>(bytes.size())); });
        if (!count) return fail(count.error());
        if (*count == 0) return fail("connection closed");
        bytes = bytes.subspan(static_cast<std::size_t>(*count));
    }
    return {};
}

// Sends the closing alert without waiting for the client's.
void TlsStream::close() { SSL_shutdown(ssl_.get()); }

std::string TlsStream::serverName() const {
    const char* name = SSL_get_servername(ssl_.get(), TLSEXT_NAMETYPE_host_name);
    return name ? name : "";
}

int TlsStream::chooseProtocol(SSL*, const unsigned char** chosen, unsigned char* length, const unsigned char* offered,
                              unsigned offeredLength, void* self) {
    auto& stream = *static_cast<TlsStream*>(self);
    stream.offered_.clear();
    // Each name follows a byte with its length: for "h2" and "http/1.1", i goes 0, 3, 12, and 12
    // is the end.
    for (unsigned i = 0; i < offeredLength; i += 1u + offered[i])
        stream.offered_.emplace_back(reinterpret_cast<const char*>(offered + i + 1), offered[i]);
    // The outer loop goes over the server's list, so its order decides, not the client's.
    for (const std::string& protocol : stream.protocols_) {
        if (std::find(stream.offered_.begin(), stream.offered_.end(), protocol) == stream.offered_.end()) continue;
        // OpenSSL reads the name after this function returns, so it must point into a member.
        stream.protocol_ = protocol;
        *chosen = reinterpret_cast<const unsigned char*>(stream.protocol_.data());
        *length = static_cast<unsigned char>(protocol.size());
        return SSL_TLSEXT_ERR_OK;
    }
    // The handshake goes on without an agreed protocol.
    return SSL_TLSEXT_ERR_NOACK;
}

} // namespace peer

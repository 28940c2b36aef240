#pragma once
// The server's end of a TLS connection.

#include "peer/ServerIdentity.h"
#include "platform/Bytes.h"
#include "platform/Context.h"
#include "platform/Descriptor.h"

#include <openssl/ssl.h>

namespace peer {

struct TlsServerSettings {
    ServerIdentity identity;
    bool classicalOnly = false;
    std::vector<std::string> protocols = {"http/1.1"}; // to choose from, best first
};

/// Used by one thread; each operation ends with its context.
class TlsStream {
public:
    /// Takes the handshake's part of the server.
    static platform::Result<std::unique_ptr<TlsStream>> accept(platform::Descriptor socket, const TlsServerSettings&,
                                                               const platform::Context&);
    ~TlsStream();

    /// How many bytes came; 0 at the end.
    platform::Result<std::size_t> read(std::span<std::uint8_t> buffer, const platform::Context&);
    platform::Result<> write(platform::ByteView, const platform::Context&);
    /// Says goodbye properly; without it the connection just breaks.
    void close();

    const std::string& protocol() const { return protocol_; }                     // the chosen one
    const std::vector<std::string>& offeredProtocols() const { return offered_; } // by the client
    std::string serverName() const;                                               // as the client gave it

private:
    TlsStream() = default;
    template <class Operation>
    platform::Result<int> repeat(const platform::Context&, const Operation&);
    static int chooseProtocol(SSL*, const unsigned char** chosen, unsigned char* length, const unsigned char* offered,
                              unsigned offeredLength, void* self);

    platform::Descriptor socket_;
    std::unique_ptr<SSL_CTX, void (*)(SSL_CTX*)> context_{nullptr, SSL_CTX_free};
    std::unique_ptr<SSL, void (*)(SSL*)> ssl_{nullptr, SSL_free};
    std::vector<std::string> protocols_;
    std::vector<std::string> offered_;
    std::string protocol_;
};

} // namespace peer

#pragma once
// A QUIC server for tests, on OpenSSL's own QUIC: it shares no code with the client except TLS. One thread serves
// all connections.

#include "platform/Descriptor.h"
#include "platform/Task.h"

#include <atomic>
#include <functional>
#include <map>
#include <netinet/in.h>
#include <openssl/ssl.h>
#include <optional>

namespace peer {

struct SslDeleter {
    void operator()(SSL* ssl) const { SSL_free(ssl); }
    void operator()(SSL_CTX* context) const { SSL_CTX_free(context); }
};
using SslPointer = std::unique_ptr<SSL, SslDeleter>;
using SslContextPointer = std::unique_ptr<SSL_CTX, SslDeleter>;

using StreamID = std::int64_t;

/// The server's end of a connection; only for use within the callbacks of a QuicService.
class QuicConnection {
public:
    /// A new stream from the server to the client; -1 when there can be none now.
    StreamID openUniStream();
    void write(StreamID, std::string_view data, bool fin = false);
    void reset(StreamID, std::uint64_t code);
    void close(std::uint64_t code, std::string reason = "");
    /// As the client gave it.
    std::string serverName() const;

    /// What the service keeps for this connection.
    std::shared_ptr<void> session;

private:
    friend class QuicServer;
    struct Stream {
        SslPointer ssl;
        std::string unsent{};
        bool fin = false;
        bool readEnded = false;
    };
    explicit QuicConnection(SslPointer ssl) : ssl_(std::move(ssl)) {}
    void flush(Stream&);

    SslPointer ssl_;
    std::map<StreamID, Stream> streams_;
    std::optional<std::pair<std::uint64_t, std::string>> closing_;
    bool announced_ = false;
};

/// What the server does with its connections. Called on its thread.
class QuicService {
public:
    virtual ~QuicService() = default;
    virtual void connected(QuicConnection&) {}
    /// More of a stream of the client's, until `fin`.
    virtual void received(QuicConnection&, StreamID, std::string_view data, bool fin) = 0;
};

/// Sends back what it gets.
class QuicEcho : public QuicService {
public:
    void received(QuicConnection& connection, StreamID id, std::string_view data, bool fin) override {
        if (!(id & 2)) connection.write(id, data, fin);
    }
};

class QuicServer {
public:
    struct Settings {
        bool retry = false; // makes every client prove its address first
        std::string address = "127.0.0.1";
        std::uint16_t port = 0; // any free one
    };
    /// `tls` must have been made for OSSL_QUIC_server_method(). Throws when the port is taken.
    QuicServer(std::shared_ptr<QuicService> service, SslContextPointer tls, const Settings& settings);
    ~QuicServer();

    const sockaddr_in& address() const { return address_; }
    int connectionCount() const { return connectionCount_; }

private:
    void serve(const platform::Context&);
    void serveConnection(QuicConnection&);

    const std::shared_ptr<QuicService> service_;
    SslContextPointer context_;
    platform::Descriptor socket_;
    SslPointer listener_;
    sockaddr_in address_{};
    std::atomic<int> connectionCount_ = 0;
    platform::Task<> thread_;
};

} // namespace peer

#pragma once
// HTTP/3 for the project's HTTP clients: keeps one connection per host and port, and sends a request once more on
// a new one where that is safe.

#include "engine/quic/conn/Config.h"
#include "engine/quic/http3/ClientConn.h"
#include "engine/quic/http3/QuicSession.h"

namespace engine::http3 {

class Transport final : public platform::http::RoundTripper {
public:
    /// Opens a connection to "host:port"; returns it once requests may be sent, or when the context ends.
    using Dial = std::function<Result<std::shared_ptr<QuicSession>>(
        const platform::Context& context, const std::string& authority, const platform::http::TlsSettings& tls,
        const quic::Config& config)>;
    struct Settings {
        platform::http::TlsSettings TLSClientConfig; // "h3" is the only protocol that will be offered
        /// Without one, connections are kept alive.
        std::optional<quic::Config> QUICConfig;
        /// Without one, a connection has a socket that nobody else sees.
        http3::Transport::Dial Dial;
        bool EnableDatagrams = false; // HTTP datagrams (RFC 9297), which need those of QUIC
        std::map<std::uint64_t, std::uint64_t> AdditionalSettings; // sent on every connection
        std::size_t MaxResponseHeaderBytes = 10 << 20;
        bool DisableCompression = false;
        quic::Logger Logger{};
    };
    explicit Transport(Settings settings);
    ~Transport() override { Close(); }

    struct RoundTripOptions {
        bool OnlyCachedConn = false; // fail rather than dial
        RequestExtras Extras{};
    };
    Result<Response> RoundTripOpt(const Request& request, const RoundTripOptions& options);
    Result<Response> roundTrip(const Request& request) override { return RoundTripOpt(request, {}); }

    void closeIdleConnections() override;
    /// Ends all connections; every later request fails.
    void Close();

private:
    struct Client;
    using ClientPointer = std::shared_ptr<Client>;
    class Use;

    Result<> init();
    Result<Response> doRoundTrip(const Request& request, const RoundTripOptions& options, bool isRetry);
    Result<ClientPointer> getClient(const Request& request, const std::string& authority, bool onlyCached);
    Result<> dial(Client& client, const std::string& authority) const;
    void removeClient(const std::string& authority);

    Settings settings_;
    Result<> initialized_;

    std::mutex mutex_;
    std::map<std::string, ClientPointer> clients_; // by host and port
    bool closed_ = false;
};

/// Host and port to dial for a URL's host: port 443 unless it names one, names in ASCII, IPv6 in brackets.
std::string authorityAddr(const std::string& host);

} // namespace engine::http3

#pragma once
// HTTP/3 for the project's HTTP clients: keeps one connection per host and port, and sends a request once more on
// a new one where that is safe.

#include "engine/quic/conn/Config.h"
#include "engine/quic/http3/ClientConn.h"
#include "engine/quic/http3/SharedSocketDialer.h"
#include "platform/http/Transport.h"

namespace engine::http3 {

class Transport final : public platform::http::RoundTripper {
public:
    /// Opens a connection to "host:port"; returns it once requests may be sent, or when the context ends.
    using Dialer = std::function<Result<std::shared_ptr<quic::SharedConnection>>(
        const platform::Context& context, const std::string& authority, const platform::http::TlsSettings& tls,
        const quic::Config& config)>;
    struct Settings {
        platform::http::TlsSettings TLSClientConfig; // "h3" is the only protocol that will be offered
        /// Without one, connections are kept alive.
        std::optional<quic::Config> QUICConfig;
        /// Without one, all connections share a socket of the transport's own.
        Dialer Dial;
        bool EnableDatagrams = false; // HTTP datagrams (RFC 9297), which need those of QUIC
        std::map<std::uint64_t, std::uint64_t> AdditionalSettings; // sent on every connection
        std::int64_t MaxResponseHeaderBytes = 0;                   // 10 MiB unless positive
        bool DisableCompression = false;
        quic::Logger Logger{};
    };
    explicit Transport(Settings settings) : settings_(std::move(settings)) {}
    ~Transport() override { Close(); }

    struct RoundTripOptions {
        bool OnlyCachedConn = false; // fail rather than dial
        RequestExtras Extras{};
    };
    /// Returns as soon as the response's header section is here. What is left of it doesn't keep the connection from
    /// being idle. A request body in the options is closed in any case.
    Result<StreamedResponse> RoundTripOpt(const Request& request, const RoundTripOptions& options);
    Result<Response> roundTrip(const Request& request) override;

    void closeIdleConnections() override;
    /// Ends all connections; every later request fails.
    void Close();

private:
    struct Client;
    using ClientPointer = std::shared_ptr<Client>;
    class Use;
    struct Served;

    Result<> init();
    Result<Served> serve(const Request& request, const RoundTripOptions& options);
    Result<Served> doRoundTrip(const Request& request, const RoundTripOptions& options, bool isRetry);
    Result<std::unique_ptr<Use>> getClient(const Request& request, const RoundTripOptions& options,
                                           const std::string& authority);
    Result<> dial(Client& client, const std::string& authority, const ClientTrace& trace,
                  const SharedSocketDialer* dialer) const;
    void removeClient(const std::string& authority);

    Settings settings_;
    std::once_flag initOnce_;
    Result<> initialized_;

    std::mutex mutex_; // guards what follows
    std::shared_ptr<const SharedSocketDialer> dialer_; // unless the settings have one; until Close
    std::map<std::string, ClientPointer> clients_; // by host and port
    bool closed_ = false;
};

/// Host and port to dial for a URL's host: port 443 unless it names one, names in ASCII, IPv6 in brackets.
std::string authorityAddr(const std::string& host);

/// What to send once more on another connection after `error`, if the server has certainly done nothing with the
/// request; otherwise an error.
Result<RequestExtras> canRetryRequest(const platform::Error& error, const RequestExtras& extras);

} // namespace engine::http3

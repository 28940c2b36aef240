#pragma once
// The engine's HTTPS client, for the control plane and the self-healing service.
//
//     HTTPClient client;
//     client.BaseURL = "https://192.0.2.7:17000";
//     client.ServerName = "vpn.tellun.example";
//     client.PQSOnly = true;
//     client.PQSRootCert = certificates::pinnedRootCertificate();
//     client.Construct();
//     client.SendRequestWithContext(context, "POST", "/connect", {}, body, options);

#include "engine/certificates/Certificate.h"
#include "engine/http-client/request_options/Option.h"
#include "platform/http/Transport.h"

#include <map>

namespace engine::http_client {

using platform::Context;
using platform::Result;

/// Configured, constructed once, then safe for use by several threads. Every request opens its own connection or
/// reuses an idle one.
class HTTPClient {
public:
    HTTPClient() = default;
    HTTPClient(const HTTPClient&) = delete;

    std::string BaseURL; // scheme, host and port
    std::map<std::string, std::string> AuthHeaders;
    std::int64_t Timeout = 0; // seconds for a whole request; 0 or less: 60
    std::string Encodings;    // for "Accept-Encoding"
    std::string ForwardSocket; // a local stream socket that every connection goes through
    std::string ServerName;    // for TLS
    /// TLS 1.3 with a post-quantum key exchange only. The server must show certificates from the pinned root before it
    /// gets a request, and sign every response, which alone proves that they are its own.
    bool PQSOnly = false;
    std::string PQSRootFile; // the pinned root: a PEM file, or
    std::string PQSRootCert; // its text
    bool EnableHTTP3 = false;
    std::vector<std::string> NextProtos; // application protocols to offer after the standard ones

    Result<> Construct();

    /// Runs on every socket before it connects or binds, on the thread that sends the request. Set once, between
    /// `Construct` and the first request.
    http::SocketControl control;
    /// The same for a host's hook, whose answer does not matter. It may be absent.
    void SetSocketHook(std::function<bool(int descriptor)> hook);

    /// Blocks until the response is complete, the time-out has passed or the context has ended.
    Result<http::Response> SendRequestWithContext(const Context&, const std::string& method, const std::string& path,
                                                  const std::map<std::string, std::string>& query, platform::Bytes body,
                                                  const Options& extraOptions) const;
    void CloseIdleConnections() const;

private:
    Result<http::Response> sendRequest(const http::Request&) const;
    Result<certificates::Certificate> loadRootCert() const;

    certificates::Certificate root_;
    std::unique_ptr<http::RoundTripper> client_;
    Options options_;
};

/// The base URL with another path, or the path alone as the URL; with the query parameters merged in.
Result<http::Url> formatURL(const std::string& base, const std::string& path,
                            const std::map<std::string, std::string>& query);
std::string escapePath(std::string_view path);

} // namespace engine::http_client

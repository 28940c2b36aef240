#include "engine/http-client/HTTPClient.h"

#include "engine/http-client/HTTP3Transport.h"
#include "engine/http-client/PQSVerifyTransport.h"
#include "engine/http-client/request_options/HeadersOption.h"
#include "engine/http-encoding/Encoding.h"

#include <algorithm>

namespace engine::http_client {

using platform::fail;

Result<> HTTPClient::Construct() {
    if (EnableHTTP3 && !ForwardSocket.empty())
        return fail("http3: incompatible with ForwardSocket (Unix socket has no QUIC transport)");

    http::TransportOptions transport;
    transport.tls.serverName = ServerName;
    // The owner sets the hook later.
    transport.control = [this](const std::string& network, const std::string& address, int descriptor) -> Result<> {
        return control ? control(network, address, descriptor) : Result<>();
    };
    if (PQSOnly) {
        auto root = loadRootCert();
        if (!root) return fail("load pqs root cert", root.error());
        root_ = *root;
        transport.tls.onlyTls13 = true;
        transport.tls.groups = {"X25519MLKEM768"};
        transport.acceptServer = [this](const http::TlsState& connection) {
            return VerifyServer(connection, root_, platform::Clock::system().date());
        };
    }
    if (EnableHTTP3) {
        client_ = newHTTP3Transport(std::move(transport));
    } else if (!ForwardSocket.empty()) {
        client_ = std::make_unique<http::Transport>(http::TransportOptions{.forwardSocket = ForwardSocket});
    } else {
        transport.tls.applicationProtocols = NextProtos;
        client_ = std::make_unique<http::Transport>(std::move(transport));
    }
    options_ = {
        std::make_shared<HeadersOption>(std::map<std::string, std::string>{{"Content-Type", "application/json"}})};
    if (!AuthHeaders.empty()) options_.push_back(std::make_shared<AuthHeadersOption>(AuthHeaders));
    return {};
}

void HTTPClient::SetSocketHook(std::function<bool(int descriptor)> hook) {
    if (!hook) return;
    control = [hook = std::move(hook)](const auto&, const auto&, int descriptor) -> Result<> {
        hook(descriptor);
        return {};
    };
}

Result<certificates::Certificate> HTTPClient::loadRootCert() const {
    return PQSRootFile.empty() ? certificates::LoadCertFromString(PQSRootCert) : certificates::LoadCert(PQSRootFile);
}

Result<http::Response> HTTPClient::SendRequestWithContext(const Context& context, const std::string& method,
                                                          const std::string& path,
                                                          const std::map<std::string, std::string>& query,
                                                          platform::Bytes body, const Options& extraOptions) const {
    if (!client_) return fail("http client is not constructed");
    Result<http::Url> url = formatURL(BaseURL, path, query);
    if (!url) return fail(url.error());
    http::Request request;
    request.method = method;
    request.url = std::move(*url);
    if (!body.empty()) request.body = std::move(body);
    request.context = context.withTimeout(std::chrono::seconds(Timeout > 0 ? Timeout : 60));
    if (!Encodings.empty()) request.headers.add("Accept-Encoding", Encodings);

    Options options = extraOptions;
    options.insert(options.end(), options_.begin(), options_.end());
    std::ranges::stable_sort(options, {}, [](const auto& option) { return option->GetPriority(); });
    RequestHandler handler = [this](http::Request& ready) { return sendRequest(ready); };
    for (const auto& option : options) handler = option->Apply(std::move(handler));
    if (PQSOnly) handler = NewPQSVerifyTransport(std::move(handler), root_);
    return handler(request);
}

Result<http::Response> HTTPClient::sendRequest(const http::Request& request) const {
    Result<http::Response> response = client_->roundTrip(request);
    if (!response) return response;
    if (auto decoded = http_encoding::Decompress(*response); !decoded) return fail(decoded.error());
    return response;
}

void HTTPClient::CloseIdleConnections() const {
    if (client_) client_->closeIdleConnections();
}

Result<http::Url> formatURL(const std::string& base, const std::string& path,
                            const std::map<std::string, std::string>& query) {
    Result<http::Url> url = http::Url::parse(base.empty() ? path : base);
    if (!url) return url;
    if (!base.empty()) url->path = escapePath(path);
    url->setQueryValues(query);
    return url;
}

std::string escapePath(std::string_view path) {
    std::string escaped;
    for (std::size_t start = 0;;) {
        std::size_t end = std::min(path.find('/', start), path.size());
        escaped += http::escapePathSegment(path.substr(start, end - start));
        if (end == path.size()) return escaped;
        escaped += '/';
        start = end + 1;
    }
}

} // namespace engine::http_client

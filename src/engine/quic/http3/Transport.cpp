#include "engine/quic/http3/Transport.h"

#include "platform/Promise.h"

#include <fmt/format.h>

namespace engine::http3 {

using namespace std::chrono_literals;

/// A connection that is being dialled or stands. Removed from the table, it serves those who use it to their end.
struct Transport::Client {
    explicit Client(const platform::Context& context) : dialScope(context.withCancel()), dialing(context.clock()) {}

    const platform::Context dialScope; // ends with the request that dials
    const platform::Promise<> dialing;
    // Set before `dialing` settles.
    std::shared_ptr<QuicSession> session;
    std::shared_ptr<ClientConn> conn;
    int useCount = 0; // requests under way; guarded by the transport's mutex

    ~Client() { Close(); }
    void Close() {
        dialScope.cancel();
        if (dialing.wait() && session) session->CloseWithError(0, "");
    }
};

/// A request's claim on a connection: while there is one, the connection isn't idle.
class Transport::Use {
public:
    Use(Transport& transport, ClientPointer client) : transport_(transport), client_(std::move(client)) {}
    Use(const Use&) = delete;
    Use& operator=(const Use&) = delete;
    ~Use() {
        std::lock_guard guard(transport_.mutex_);
        --client_->useCount;
    }

private:
    Transport& transport_;
    const ClientPointer client_;
};

std::string authorityAddr(const std::string& host) {
    platform::http::Url url{.host = host};
    std::string name = url.hostname(), port = url.port();
    bool isBareIPv6 = !host.starts_with('[') && std::count(host.begin(), host.end(), ':') > 1;
    if (isBareIPv6) {
        name = host;
        port.clear();
    }
    name = toASCII(name).value_or(name);
    if (name.find(':') != std::string::npos) name = "[" + name + "]";
    return name + ":" + (port.empty() ? "443" : port);
}

Transport::Transport(Settings settings) : settings_(std::move(settings)), initialized_(init()) {}

Result<> Transport::init() {
    if (!settings_.QUICConfig) {
        settings_.QUICConfig = quic::Config{.KeepAlivePeriod = 10s, .EnableDatagrams = settings_.EnableDatagrams};
    }
    quic::Config& config = *settings_.QUICConfig;
    if (settings_.EnableDatagrams && !config.EnableDatagrams) {
        return fail("HTTP Datagrams enabled, but QUIC Datagrams disabled");
    }
    if (config.Versions.empty()) config.Versions = {quic::supportedVersions.front()};
    if (config.Versions.size() != 1) return fail("can only use a single QUIC version for dialing a HTTP/3 connection");
    if (config.MaxIncomingStreams == 0) config.MaxIncomingStreams = -1; // servers have no use for them
    if (!settings_.Dial) {
        settings_.Dial = [](auto& context, auto& authority, auto& tls, auto& dialled) {
            return dialQuic(context, authority, tls, dialled);
        };
    }
    return {};
}

// MARK: requests

namespace {

Result<> check(const Request& request) {
    if (request.url.scheme != "https") return fail("http3: unsupported protocol scheme: " + request.url.scheme);
    if (request.url.host.empty()) return fail("http3: no Host in request URL");
    if (!request.method.empty() && !platform::http::isToken(request.method)) {
        return fail(fmt::format("http3: invalid method {:?}", request.method));
    }
    for (const Field& field : request.headers) {
        if (!platform::http::isToken(field.name)) {
            return fail(fmt::format("http3: invalid http header field name {:?}", field.name));
        }
        if (!platform::http::isFieldValue(field.value)) {
            return fail(fmt::format("http3: invalid http header field value {:?} for key {}", field.value, field.name));
        }
    }
    return {};
}

/// Has the server certainly done nothing with the request?
bool canRetryRequest(const platform::Error& error) {
    const auto* http = error.as<Error>();
    return error.as<ConnUnusable>() || (http && http->ErrorCode == ErrCode::H3_REQUEST_REJECTED);
}

Result<Response> exchange(QuicSession& session, ClientConn& conn, const Request& request, const RequestExtras& extras) {
    Result<ClientConn::ExchangePointer> begun = fail(quic::ErrClosed);
    session.with([&](quic::StreamConnection&) { begun = conn.Begin(request, extras); });
    if (!begun) return fail(begun.error());
    session.wait(request.context, [&] { return (*begun)->Outcome().has_value(); });
    Result<Response> outcome = fail(platform::ErrCanceled);
    session.with([&](quic::StreamConnection&) {
        conn.Cancel(*begun); // unless it is over
        outcome = *(*begun)->Outcome();
    });
    return outcome;
}

} // namespace

Result<Response> Transport::RoundTripOpt(const Request& request, const RoundTripOptions& options) {
    if (!initialized_) return fail(initialized_.error());
    if (Result<> checked = check(request); !checked) return fail(checked.error());
    return doRoundTrip(request, options, false);
}

Result<Response> Transport::doRoundTrip(const Request& request, const RoundTripOptions& options, bool isRetry) {
    const std::string authority = authorityAddr(request.url.host);
    Result<ClientPointer> client = getClient(request, authority, options.OnlyCachedConn);
    if (!client) return fail(client.error());
    Use use(*this, *client);

    Result<> dialled = (*client)->dialing.wait(request.context);
    if (auto ended = request.context.error(); ended && !dialled) return fail(*ended);
    if (!dialled) {
        removeClient(authority);
        return fail(dialled.error());
    }

    Result<Response> response = exchange(*(*client)->session, *(*client)->conn, request, options.Extras);
    if (response) return response;
    if (auto ended = request.context.error()) return fail(*ended);
    if (isRetry || response.error().as<platform::http::BodyFailure>()) return response;
    removeClient(authority);
    if (!canRetryRequest(response.error())) return response;
    return doRoundTrip(request, options, true);
}

// MARK: connections

Result<Transport::ClientPointer> Transport::getClient(const Request& request, const std::string& authority,
                                                      bool onlyCached) {
    ClientPointer client;
    {
        std::lock_guard guard(mutex_);
        if (closed_) return fail("http3: transport is closed");
        if (auto found = clients_.find(authority); found != clients_.end()) {
            client = found->second;
            Result<> dialled = client->dialing.isSettled() ? client->dialing.wait() : Result<>();
            if (!dialled) { // nobody was left to remove it
                clients_.erase(found);
                return fail(dialled.error());
            }
            ++client->useCount;
            return client;
        }
        if (onlyCached) return fail("http3: no cached connection was available");
        client = std::make_shared<Client>(request.context);
        client->useCount = 1;
        clients_.emplace(authority, client);
    }
    client->dialing.settle(dial(*client, authority)); // the others wait for it
    return client;
}

Result<> Transport::dial(Client& client, const std::string& authority) const {
    platform::http::TlsSettings tls = settings_.TLSClientConfig;
    if (tls.serverName.empty()) tls.serverName = platform::http::Url{.host = authority}.hostname();
    tls.applicationProtocols = {"h3"};
    auto session = settings_.Dial(client.dialScope, authority, tls, *settings_.QUICConfig);
    if (!session) return fail(session.error());

    client.session = std::move(*session);
    client.session->with([&](quic::StreamConnection& connection) {
        client.conn = std::make_shared<ClientConn>(
            connection, ClientConn::Settings{.EnableDatagrams = settings_.EnableDatagrams,
                                             .AdditionalSettings = settings_.AdditionalSettings,
                                             .Requests = {.MaxResponseHeaderBytes = settings_.MaxResponseHeaderBytes,
                                                          .DisableCompression = settings_.DisableCompression},
                                             .Logger = settings_.Logger});
    });
    client.session->setApplication(client.conn);
    return {};
}

void Transport::removeClient(const std::string& authority) {
    std::unique_lock lock(mutex_);
    auto removed = clients_.extract(authority);
    lock.unlock(); // nobody may use it any more: then it closes here, which takes a moment
}

void Transport::closeIdleConnections() {
    std::vector<ClientPointer> idle;
    {
        std::lock_guard guard(mutex_);
        std::erase_if(clients_, [&](auto& entry) {
            if (entry.second->useCount > 0) return false;
            idle.push_back(entry.second);
            return true;
        });
    }
    for (auto& client : idle) client->Close();
}

void Transport::Close() {
    std::map<std::string, ClientPointer> clients;
    {
        std::lock_guard guard(mutex_);
        closed_ = true;
        clients.swap(clients_);
    }
    for (auto& [authority, client] : clients) client->Close();
}

} // namespace engine::http3

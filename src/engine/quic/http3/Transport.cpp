/*
 * Sends HTTP/3 requests over a table of connections keyed by host and port. serve runs init once,
 * checks the request and passes it to doRoundTrip, which claims a connection through getClient,
 * waits for its dial to settle and sends; after a failure the request may go out a second time.
 * The request that adds an entry dials on its own thread, while others wait on the entry's
 * promise. mutex_ guards the table, the use counts, dialer_ and closed_, and isn't held while
 * dialling or closing connections.
 */
#include "engine/quic/http3/Transport.h"

#include "engine/quic/http3/HeaderFields.h"
#include "platform/Promise.h"

#include <array>
#include <fmt/format.h>

namespace engine::http3 {

using namespace std::chrono_literals;

/// A connection that is being dialled or stands. Removed from the table, it serves those who use it to their end, and
/// closes with the last of them.
struct Transport::Client {
    // The scope derives from the context of the request that dials, so cancelling that request
    // also ends the dial for those who wait along with it.
    explicit Client(const platform::Context& context) : dialScope(context.withCancel()), dialing(context.clock()) {}

    const platform::Context dialScope; // ends with the request that dials
    // Settled by getClient with the result of dial. Only after a successful wait may conn and
    // clientConn be used, and then without the mutex.
    const platform::Promise<> dialing;
    // Set before `dialing` settles.
    std::shared_ptr<quic::SharedConnection> conn;
    std::unique_ptr<ClientConn> clientConn;
    int useCount = 0; // requests under way; guarded by the transport's mutex

    void Close() const {
        // Cancelled first, or the wait below could last as long as the dial. After a failed dial
        // there is no conn to close.
        dialScope.cancel();
        if (dialing.wait()) conn->CloseWithError(0, "");
    }
};

/// A request's claim on a connection: while there is one, the connection isn't idle.
class Transport::Use {
public:
    // Takes over a count that getClient has already raised under the mutex; it doesn't raise it
    // itself.
    Use(Transport& transport, ClientPointer client, bool reused)
        : client(std::move(client)), reused(reused), transport_(transport) {}
    Use(const Use&) = delete;
    Use& operator=(const Use&) = delete;
    ~Use() {
        // Takes the mutex, so a Use must not be destroyed by a thread that holds it.
        std::lock_guard guard(transport_.mutex_);
        --client->useCount;
    }

    const ClientPointer client;
    const bool reused; // it stood before the request

private:
    Transport& transport_;
};

// Keeps the claim next to the response: the connection counts as used for as long as this object
// lives.
struct Transport::Served {
    StreamedResponse response;
    std::unique_ptr<Use> use;
};

std::string authorityAddr(const std::string& host) {
    platform::http::Url url{.host = host};
    std::string name = url.hostname(), port = url.port();
    // More than one colon without a bracket can't be host and port: "::1" has two and becomes
    // "[::1]:443", while "localhost:8443" has one and keeps its port.
    bool isBareIPv6 = !host.starts_with('[') && std::count(host.begin(), host.end(), ':') > 1;
    if (isBareIPv6) {
        name = host;
        port.clear();
    }
    // A name that can't be converted is used as it stands.
    name = toASCII(name).value_or(name);
    if (name.find(':') != std::string::npos) name = "[" + name + "]";
    return name + ":" + (port.empty() ? "443" : port);
}

// Runs once, before the first request. Its result is kept, so a failure here is what every later
// request gets as well.
Result<> Transport::init() {
    if (!settings_.QUICConfig) {
        // The default takes over EnableDatagrams, so the mismatch below can only come from a
        // config that the settings brought along.
        settings_.QUICConfig = quic::Config{.KeepAlivePeriod = 10s, .EnableDatagrams = settings_.EnableDatagrams};
    }
    quic::Config& config = *settings_.QUICConfig;
    if (settings_.EnableDatagrams && !config.EnableDatagrams) {
        return fail("HTTP Datagrams enabled, but QUIC Datagrams disabled");
    }
    if (config.Versions.empty()) config.Versions = {quic::supportedVersions.front()};
    if (config.Versions.size() != 1) return fail("can only use a single QUIC version for dialing a HTTP/3 connection");
    if (settings_.MaxResponseHeaderBytes <= 0) settings_.MaxResponseHeaderBytes = 10 << 20;
    if (config.MaxIncomingStreams == 0) config.MaxIncomingStreams = -1; // servers have no use for them
    if (settings_.Dial) return {};
    auto dialer = SharedSocketDialer::create();
    if (!dialer) return fail(dialer.error());
    // Needed although init runs once, because Close may swap dialer_ from another thread.
    std::lock_guard guard(mutex_);
    dialer_ = std::move(*dialer);
    return {};
}

// MARK: requests

namespace {

// Refuses a request before any connection is looked up or dialled. An empty method passes.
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

/// The rest of a response; no longer than `limit`.
Result<Response> readWhole(StreamedResponse response, std::size_t limit) {
    Response whole = std::move(response.head);
    std::array<std::uint8_t, 16384> buffer;
    for (;;) {
        auto [count, error] = response.body->Read(buffer);
        // Compares with the room left, which can't overflow as a sum could: with a limit of 10 and
        // 8 bytes kept, 3 more are refused.
        if (count > limit - whole.body.size()) return fail(platform::http::bodyTooLong(limit));
        quic::append(whole.body, {buffer.data(), count});
        if (!error) continue;
        if (!error->is(quic::ErrEOF)) return fail(*error);
        // Copied only after ErrEOF, since the trailers aren't complete earlier.
        whole.trailers = *response.trailers;
        return whole;
    }
}

} // namespace

Result<RequestExtras> canRetryRequest(const platform::Error& error, const RequestExtras& extras) {
    // Here the same body goes out again; after a rejection it may have been read in part, so a new
    // one has to come from GetBody.
    if (error.as<ConnUnusable>()) return extras;
    const auto* http = error.as<Error>();
    if (!http || http->ErrorCode != ErrCode::H3_REQUEST_REJECTED) return fail(error);
    if (!extras.Body) return extras;
    if (!extras.GetBody) {
        return fail(platform::Error::with(
            std::monostate(),
            fmt::format(
                "http3: Transport: cannot retry err [{}] after Request.Body was written; define Request.GetBody "
                "to avoid this error",
                error.text()),
            {error}));
    }
    auto body = extras.GetBody();
    if (!body) return fail(body.error());
    RequestExtras again = extras;
    again.Body = std::move(*body);
    return again;
}

Result<StreamedResponse> Transport::RoundTripOpt(const Request& request, const RoundTripOptions& options) {
    Result<Served> served = serve(request, options);
    if (!served) return fail(served.error());
    // The claim is dropped with `served` on return, while the body may still be unread.
    return std::move(served->response);
}

Result<Response> Transport::roundTrip(const Request& request) {
    Result<Served> served = serve(request, {});
    if (!served) return fail(served.error());
    // `served` still holds the claim here, so closeIdleConnections leaves the connection alone
    // until the body has been read.
    Result<Response> whole = readWhole(std::move(served->response), request.maxBodySize);
    if (whole) return whole;
    // If the request's context has ended, its error outranks the one that the body gave.
    if (auto ended = request.context.error()) return fail(*ended);
    return fail(platform::http::bodyFailure(whole.error()));
}

Result<Transport::Served> Transport::serve(const Request& request, const RoundTripOptions& options) {
    // Requests that come in at the same time wait here until init is done.
    std::call_once(initOnce_, [this] { initialized_ = init(); });
    Result<> ready = initialized_ ? check(request) : initialized_;
    Result<Served> served = ready ? doRoundTrip(request, options, false) : fail(ready.error());
    // Failures of init and check pass here too, so the body is closed even if no connection was
    // tried.
    if (!served && options.Extras.Body) options.Extras.Body->Close();
    return served;
}

Result<Transport::Served> Transport::doRoundTrip(const Request& request, const RoundTripOptions& options,
                                                 bool isRetry) {
    const ClientTrace& trace = options.Extras.Trace;
    const std::string authority = authorityAddr(request.url.host);
    notify(trace.getConnection, authority);
    Result<std::unique_ptr<Use>> use = getClient(request, options, authority);
    if (!use) return fail(use.error());
    const Client& client = *(*use)->client;

    Result<> dialled = client.dialing.wait(request.context);
    // The entry stays in the table, as the dial may still succeed for others. If it fails with
    // nobody waiting, getClient clears it away later.
    if (auto ended = request.context.error(); ended && !dialled) return fail(*ended);
    if (!dialled) {
        // Lets the next request for this authority dial anew instead of meeting the old failure.
        removeClient(authority);
        return fail(dialled.error());
    }
    if (trace.gotConnection) trace.gotConnection({client.conn->LocalAddr(), client.conn->RemoteAddr(), (*use)->reused});

    Result<StreamedResponse> response = client.clientConn->RoundTrip(request, options.Extras);
    if (response) return Served{std::move(*response), std::move(*use)};
    // A second failure is final, which limits a request to two attempts.
    if (isRetry || request.context.done()) return fail(response.error());
    // Happens even if no retry follows. Requests still under way on the connection hold their own
    // pointers to it.
    removeClient(authority);
    Result<RequestExtras> again = canRetryRequest(response.error(), options.Extras);
    if (!again) return fail(again.error());
    // OnlyCachedConn still applies: the entry has just been removed, so this attempt fails unless
    // another request has added one meanwhile.
    Result<Served> served = doRoundTrip(request, {options.OnlyCachedConn, *again}, true);
    if (!served && again->Body) again->Body->Close();
    return served;
}

// MARK: connections

Result<std::unique_ptr<Transport::Use>> Transport::getClient(const Request& request, const RoundTripOptions& options,
                                                             const std::string& authority) {
    ClientPointer client;
    std::shared_ptr<const SharedSocketDialer> dialer;
    bool isNew = false, stands = false;
    {
        std::lock_guard guard(mutex_);
        if (closed_) return fail("http3: transport is closed");
        if (auto found = clients_.find(authority); found != clients_.end()) {
            client = found->second;
            stands = client->dialing.isSettled();
            // Waits only on a settled promise, which returns at once; a dial under way must not be
            // waited for under the mutex.
            if (Result<> dialled = stands ? client->dialing.wait() : Result<>(); !dialled) {
                clients_.erase(found); // nobody was left to remove it
                return fail(dialled.error());
            }
        } else {
            if (options.OnlyCachedConn) return fail("http3: no cached connection was available");
            client = std::make_shared<Client>(request.context);
            clients_.emplace(authority, client);
            // A copy of its own, so that Close can let go of dialer_ while this dial runs.
            dialer = dialer_;
            isNew = true;
        }
        // Raised under the same lock as the lookup; otherwise closeIdleConnections could take the
        // entry before it is claimed.
        ++client->useCount;
    }
    // The test of `stands` comes first because clientConn is null until the dial has succeeded.
    auto use = std::make_unique<Use>(*this, client, stands && client->clientConn->HandshakeComplete());
    // The others wait for it.
    if (isNew) client->dialing.settle(dial(*client, authority, options.Extras.Trace, dialer.get()));
    return use;
}

Result<> Transport::dial(Client& client, const std::string& authority, const ClientTrace& trace,
                         const SharedSocketDialer* dialer) const {
    platform::http::TlsSettings tls = settings_.TLSClientConfig;
    // The authority carries a port, which doesn't belong in the server name: "example.com:443"
    // gives "example.com".
    if (tls.serverName.empty()) tls.serverName = platform::http::Url{.host = authority}.hostname();
    tls.applicationProtocols = {"h3"};
    // With a Dial in the settings, init has made no dialer and the pointer is null.
    auto conn = settings_.Dial ? settings_.Dial(client.dialScope, authority, tls, *settings_.QUICConfig)
                               : dialer->Dial(client.dialScope, authority, tls, *settings_.QUICConfig, trace);
    if (!conn) return fail(conn.error());
    client.conn = std::move(*conn);
    client.clientConn = std::make_unique<ClientConn>(
        client.conn, ClientConn::Settings{.Connection = {.EnableDatagrams = settings_.EnableDatagrams,
                                                         .AdditionalSettings = settings_.AdditionalSettings,
                                                         .MaxResponseHeaderBytes =
                                                             static_cast<std::size_t>(settings_.MaxResponseHeaderBytes),
                                                         .Logger = settings_.Logger},
                                          .DisableCompression = settings_.DisableCompression});
    return {};
}

void Transport::removeClient(const std::string& authority) {
    std::unique_lock lock(mutex_);
    // The extracted node keeps the client alive past the unlock. If another request has removed
    // the entry already, the node is empty.
    auto removed = clients_.extract(authority);
    lock.unlock(); // nobody may use it any more: then it closes here, which takes a moment
}

void Transport::closeIdleConnections() {
    std::vector<ClientPointer> idle;
    {
        std::lock_guard guard(mutex_);
        std::erase_if(clients_, [&](auto& entry) {
            // An entry being dialled is in use by the request that dials it, so it stays.
            if (entry.second->useCount > 0) return false;
            idle.push_back(entry.second);
            return true;
        });
    }
    for (auto& client : idle) client->Close();
}

void Transport::Close() {
    std::shared_ptr<const SharedSocketDialer> dialer; // ends the connections that are not in the table any more
    std::map<std::string, ClientPointer> clients;
    {
        std::lock_guard guard(mutex_);
        // getClient checks this under the same mutex, so no entry can be added once the table has
        // been emptied.
        closed_ = true;
        dialer.swap(dialer_);
        clients.swap(clients_);
    }
    // Includes connections in use. A second call, such as the destructor's, finds an empty table.
    for (auto& [authority, client] : clients) client->Close();
}

} // namespace engine::http3

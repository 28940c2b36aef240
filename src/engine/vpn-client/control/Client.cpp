/*
 * Speaks the server's control protocol: JSON messages over HTTPS, on one transport chosen when the
 * client is made. NewClient sets up the HTTP client once, and the requests all go through send,
 * which adds the common options and logs the status. Connect and Rekey read a session message from
 * the answer and take the rekey schedule from it; the other requests look only at the status. That
 * schedule is the state the session manager asks for later.
 */
#include "engine/vpn-client/control/Client.h"

#include "coding/Json.h"
#include "engine/certificates/PinnedRoot.h"
#include "engine/http-client/request_options/RequestOption.h"
#include "engine/log/Logger.h"

#include <algorithm>
#include <ctime>

namespace engine::control {

using platform::Bytes;
using platform::fail;
using platform::http::Response;
using namespace vpn_models;

namespace {

Bytes bytesOf(ByteView view) { return Bytes(view.begin(), view.end()); }

std::string localTime(std::int64_t seconds) {
    // The conversion to time_t gives localtime_r the type it needs. If the time can't be broken
    // down, the text stays empty; it is only used in the log.
    std::time_t time = seconds;
    std::tm parts{};
    char text[64] = "";
    if (::localtime_r(&time, &parts)) std::strftime(text, sizeof text, "%Y-%m-%d %H:%M:%S %z", &parts);
    return text;
}

/// A server's number of seconds must not carry the sums out of their range.
std::int64_t withinTenYears(std::int64_t seconds) {
    // 10 * 365 * 86400 = 315,360,000 seconds. A current time plus two such numbers stays far
    // inside 64 bits, while an unclamped value near the largest integer would overflow.
    constexpr std::int64_t tenYears = 10 * 365 * 86400LL;
    return std::clamp(seconds, -tenYears, tenYears);
}

Result<> expectSuccess(const Response& response) {
    // Only 200 counts: another status of the 2xx range, such as 204, is an error too. The error
    // carries the status as a Refusal beside its text.
    if (response.status == 200) return {};
    return fail(
        platform::Error::with(Refusal{response.status}, "unexpected status code " + std::to_string(response.status)));
}

/// For requests whose answer says nothing but its status.
Result<> expectSuccess(const Result<Response>& response) {
    // A request that got no answer passes its own error on, without a Refusal made here.
    return response ? expectSuccess(*response) : fail(response.error());
}

} // namespace

Result<std::shared_ptr<Client>> Client::NewClient(TransportType transport, const std::string& serverHostname,
                                                  const std::string& serverAddress, std::int64_t timeoutSeconds,
                                                  ServerConnCallback callback) {
    std::shared_ptr<Client> client(new Client);
    auto made = client->newHTTPClient(transport, serverHostname, serverAddress, timeoutSeconds, std::move(callback));
    // A client whose setup failed is released here, so callers only ever get one that was
    // constructed.
    if (!made) return fail("new client", made.error());
    return client;
}

Result<> Client::newHTTPClient(TransportType transport, const std::string& serverHostname,
                               const std::string& serverAddress, std::int64_t timeoutSeconds,
                               ServerConnCallback callback) {
    // The URL holds the server's address, while the host name goes separately into ServerName. The
    // port follows from the transport.
    client_.BaseURL = "https://" + serverAddress + ":" + std::to_string(portOf(transport));
    client_.ServerName = serverHostname;
    client_.Timeout = timeoutSeconds;
    client_.PQSOnly = true;
    client_.PQSRootCert = certificates::pinnedRootCertificate();
    // One transport runs over HTTP/3; the others offer a protocol name of their own instead.
    if (transport == TransportType::quic443)
        client_.EnableHTTP3 = true;
    else
        client_.NextProtos = {"tellun/1"};
    // The fields above are the input of Construct, so they must be set before it.
    if (auto constructed = client_.Construct(); !constructed) return fail("construct", constructed.error());
    client_.SetSocketHook(std::move(callback));
    // Built once and shared by the requests, since the host name stays the same for this client's
    // life.
    options_ = {std::make_shared<http_client::RequestOption>(serverHostname, true)};
    return {};
}

Result<Response> Client::send(const Context& context, const std::string& method, const std::string& path,
                              std::string_view body) const {
    auto response =
        client_.SendRequestWithContext(context, method, path, {}, bytesOf(platform::bytesOf(body)), options_);
    // Fails only when no answer came. An answer with an error status is returned as a success, and
    // the callers must check it.
    if (!response) return fail("send", response.error());
    log::Info("Status code from \"{}\": {}", path, response->status);
    return response;
}

template <class Message>
Result<Response> Client::post(const Context& context, const std::string& path, const Message& message) const {
    return send(context, "POST", path, coding::toJson(message));
}

Result<SessionServerMessage> Client::Connect(const Context& context, const std::string& username,
                                             const std::string& password, std::int64_t workerCount,
                                             std::int64_t linkMTU, ByteView curveKey, ByteView kemKey,
                                             crypto::Algorithm algorithm) {
    // The same worker count is asked for in both directions, encrypting and decrypting, while the
    // reader counts are fixed at one.
    auto response = post(context, "/connect",
                         ConnectClientMessage{.username = username,
                                              .password = password,
                                              .curveKey = bytesOf(curveKey),
                                              .kemKey = bytesOf(kemKey),
                                              .linkMTU = linkMTU,
                                              .encryptionAlgorithm = static_cast<std::int64_t>(algorithm),
                                              .encryptTransportCount = workerCount,
                                              .decryptTransportCount = workerCount,
                                              .tunReaderCount = 1,
                                              .udpReaderCount = 1,
                                              .expectedMultistream = 1});
    if (!response) return fail(response.error());
    return handleSessionServerMessageResponse(context, *response);
}

Result<SessionServerMessage> Client::Rekey(const Context& context, const std::string& username,
                                           const std::string& password, const std::string& sessionID, ByteView curveKey,
                                           ByteView kemKey) {
    // A connection kept from an earlier request may have died while idle. Closing the idle ones
    // first makes this request open a new one.
    client_.CloseIdleConnections();
    RekeyClientMessage message;
    message.sessionID = sessionID;
    message.username = username;
    message.password = password;
    message.curveKey = bytesOf(curveKey);
    message.kemKey = bytesOf(kemKey);
    auto response = post(context, "/rekey", message);
    if (!response) return fail(response.error());
    // Handled like the answer to a connect, so a successful rekey also moves the due time and the
    // deadline forward.
    return handleSessionServerMessageResponse(context, *response);
}

Result<> Client::Reconnect(const Context& context, const std::string& sessionID, const std::string& username,
                           const std::string& password) {
    // Idle connections were opened before the address changed and may lead nowhere now.
    client_.CloseIdleConnections();
    return expectSuccess(post(context, "/update", UpdateClientMessage{sessionID, username, password}));
}

Result<> Client::Disconnect(const std::string& sessionID, const std::string& username, const std::string& password,
                            const Context& context) {
    client_.CloseIdleConnections(); // a request that was cut short may have left half of one
    return expectSuccess(post(context, "/disconnect", DisconnectClientMessage{username, password, sessionID}));
}

// Needs no session or credentials: it only shows whether the server answers over this transport.
Result<> Client::Check(const Context& context) { return expectSuccess(send(context, "GET", "/check", "")); }

Result<SessionServerMessage> Client::handleSessionServerMessageResponse(const Context& context,
                                                                        const Response& response) {
    // After a refusal or unreadable JSON the method returns before it touches the times, so an
    // earlier schedule stays in force.
    if (auto accepted = expectSuccess(response); !accepted) return fail(accepted.error());
    auto message = coding::fromJson<SessionServerMessage>(platform::textOf(response.body));
    if (!message) return fail("unmarshal", message.error());
    log::Debug("Session server response received; Got rekey interval: {}, rekey grace period: {}",
               message->rekeyIntervalSeconds, message->rekeyGracePeriod);
    auto now = static_cast<std::int64_t>(context.clock().date().secondsSince1970);
    // A grace period of zero or less becomes 60 seconds. At time 1000, an interval of 600 and a
    // grace of 0 give a next rekey at 1600 and a deadline of 1660.
    std::int64_t grace = message->rekeyGracePeriod > 0 ? withinTenYears(message->rekeyGracePeriod) : 60;
    // The interval has no such default: with zero or less the key is due at once.
    std::int64_t next = now + withinTenYears(message->rekeyIntervalSeconds);
    nextRekeyTime_ = next;
    rekeyDeadline_ = next + grace;
    log::Debug("Next rekey expected at: {} ({}), rekey deadline: {} ({})", localTime(next), next,
               localTime(next + grace), next + grace);
    return *message;
}

void Client::MarkExpired(platform::Date now) {
    // Both times become now and not 0, because the rekey step takes a next time of 0 to mean that
    // there is nothing to renew.
    nextRekeyTime_ = rekeyDeadline_ = static_cast<std::int64_t>(now.secondsSince1970);
}

} // namespace engine::control

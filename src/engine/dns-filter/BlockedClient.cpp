/*
 * Asks a server about one domain per request and decodes the JSON verdict. A lookup takes hold of
 * the current settings under the lock and then runs without it, so that lookups can overlap.
 * Changing a setting swaps in a new object and waits until the last lookup with the old one has
 * let go.
 */
#include "engine/dns-filter/BlockedClient.h"

#include "coding/Json.h"
#include "platform/SocketAddress.h"

namespace engine::dns_filter {

using platform::fail;
using platform::Result;
namespace http = platform::http;

namespace {

/// The server's URL with the path "/blocked", and the domain as "name" beside the query's other values.
Result<http::Url> formatURL(const std::string& serverUrl, const std::string& domain) {
    Result<http::Url> url = http::Url::parse(serverUrl);
    if (!url) return fail("parse base url", url.error());
    url->path = "/blocked";
    url->setQueryValues({{"name", domain}});
    return url;
}

} // namespace

BlockedClient::BlockedClient(std::unique_ptr<http::RoundTripper> transport, std::string url,
                             std::chrono::seconds timeout, platform::Clock& clock)
    : transport_(std::move(transport)), url_(std::move(url)), context_(clock),
      settings_(std::make_shared<const Settings>(Settings{{}, timeout})) {}

Result<blockedResponse> BlockedClient::IsBlocked(const std::string& domain, const http::Headers& headers) {
    Result<http::Url> url = formatURL(url_, domain);
    if (!url) return fail(url.error());

    std::unique_lock lock(mutex_);
    std::shared_ptr<const Settings> settings = settings_;
    lock.unlock();
    http::Request request;
    request.url = std::move(*url);
    request.headers = headers;
    for (const auto& [name, value] : settings->authHeaders) request.headers.set(name, value);
    // With a timeout of zero or less, the lookup runs under the client's own context, which Close
    // cancels.
    request.context =
        settings->timeout > platform::Duration::zero() ? context_.withTimeout(settings->timeout) : context_;

    Result<http::Response> response = transport_->roundTrip(request);
    lock.lock();
    // Released under the lock, since `change` tests for expiry under it: otherwise the
    // notification could fall between that test and the wait, and be lost. It comes before the
    // response is looked at, so failed lookups release their settings too.
    settings.reset();
    released_.notify_all();
    lock.unlock();

    if (!response) {
        transport_->closeIdleConnections(); // they may lead to nowhere too, as after a change of the network
        return fail("http req send", response.error());
    }
    if (response->status != 200)
        return fail(platform::Error::with(RefusedLookup{response->status},
                                          "got response status code " + std::to_string(response->status)));
    auto verdict = coding::fromJson<blockedResponse>(platform::textOf(response->body), coding::Rest::ignored);
    if (!verdict) return fail("http resp decode", verdict.error());
    return verdict;
}

void BlockedClient::change(const std::function<void(Settings&)>& edit) {
    std::unique_lock lock(mutex_);
    auto next = std::make_shared<Settings>(*settings_);
    edit(*next);
    // Only a weak pointer is kept, so that this function does not itself hold up the expiry it
    // waits for. If two lookups still hold the old settings, the first to finish leaves one holder
    // and the wait goes on; the second ends it. The wait frees the lock, so new lookups can start
    // with the new settings meanwhile.
    const std::weak_ptr<const Settings> old = std::exchange(settings_, std::move(next));
    released_.wait(lock, [&] { return old.expired(); });
}

void BlockedClient::SetAuthHeaders(http::Headers headers) {
    change([&](Settings& settings) { settings.authHeaders = std::move(headers); });
}

void BlockedClient::SetTimeout(platform::Duration timeout) {
    change([&](Settings& settings) { settings.timeout = timeout; });
}

std::string BlockedClient::GetServerDomain() const {
    const auto url = http::Url::parse(url_);
    // A URL that cannot be parsed also gives "".
    const std::string host = url ? url->hostname() : "";
    return platform::SocketAddress::from(host, 0) ? "" : host;
}

void BlockedClient::Close() {
    context_.cancel();
    transport_->closeIdleConnections();
}

} // namespace engine::dns_filter

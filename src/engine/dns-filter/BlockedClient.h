#pragma once
// Asks the web-filter service whether a domain belongs to categories that the user has blocked.

#include "coding/Record.h"
#include "platform/http/Request.h"

#include <condition_variable>
#include <memory>
#include <mutex>

namespace engine::dns_filter {

struct blockedResponse {
    std::optional<bool> blocked;          // the service's own verdict; the filter goes by the next
    std::optional<std::uint64_t> matched; // the categories asked for that the domain belongs to
    CODING_RECORD(blockedResponse, blocked, matched)
};

/// A detail of the error when the service answers with another status than 200.
struct RefusedLookup {
    int status = 0;
};

/// Safe from any thread; lookups run side by side. Follows no redirect: the credentials would travel along.
class BlockedClient {
public:
    /// `timeout` covers a whole lookup; 0 means none.
    BlockedClient(std::unique_ptr<platform::http::RoundTripper> transport, std::string url,
                  std::chrono::seconds timeout, platform::Clock& clock = platform::Clock::system());

    platform::Result<blockedResponse> IsBlocked(const std::string& domain, const platform::http::Headers& headers);

    /// Headers for every request, in place of those given earlier. These two return when the lookups that still use
    /// the old values have ended: that may take as long as a lookup, so never call them on a queue that others use.
    void SetAuthHeaders(platform::http::Headers headers);
    void SetTimeout(platform::Duration timeout);

    /// The server's host name; "" when the URL names an IP address.
    std::string GetServerDomain() const;

    /// Ends the lookups under way, and all later ones.
    void Close();

private:
    struct Settings {
        platform::http::Headers authHeaders;
        platform::Duration timeout;
    };
    void change(const std::function<void(Settings&)>& edit);

    const std::unique_ptr<platform::http::RoundTripper> transport_;
    const std::string url_;
    const platform::Context context_;

    std::mutex mutex_;
    std::condition_variable released_;
    std::shared_ptr<const Settings> settings_; // each lookup holds those that it began with
};

} // namespace engine::dns_filter

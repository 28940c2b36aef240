#pragma once
// Decides whether a DNS query asks for a blocked name, and answers it if so. Serves the DNS-only tunnel and the VPN's
// own filter.

#include "engine/dns-filter/BlockedClient.h"
#include "engine/dns-filter/Cache.h"
#include "engine/dns-filter/FilterError.h"
#include "engine/dns-filter/FilterEventQueue.h"
#include "engine/dns/Message.h"

#include <atomic>

namespace engine::dns_filter {

/// A field left at zero takes its default.
struct FilterOptions {
    std::string ServerURL;         // the installation's web-filter service
    std::string ServerName;        // in the TLS handshake; the URL's host
    int ServerTimeout = 0;         // seconds for a lookup; 5
    int CacheUnusedEntryTTL = 0;   // seconds; 3,600
    std::uint32_t BlockedEntryTTL = 0; // seconds, for cache entries and blocked answers; 3,600
    dns_filter::BlockedCallback BlockedCallback{}; // gets the domains that were blocked

    std::string serverURL() const;
    int serverTimeout() const { return ServerTimeout ? ServerTimeout : 5; }
    int cacheUnusedEntryTTL() const { return CacheUnusedEntryTTL ? CacheUnusedEntryTTL : 3'600; }
    std::uint32_t blockedEntryTTL() const { return BlockedEntryTTL ? BlockedEntryTTL : 3'600; }

    platform::Result<> Validate() const;
};

/// Every error means: let the query pass. Safe from any thread.
class Filter {
public:
    /// For valid options only; `NewFilterWithOptions` checks them.
    Filter(const FilterOptions& options, platform::Clock& clock);
    ~Filter() { Close(); }

    /// What the web-filter service says of the request's name: the blocked categories that it belongs to. May wait.
    platform::Result<std::uint64_t> LookUp(const dns::Message& request);
    /// The answer that takes the place of the real one, when there are such categories. Reports the name as blocked.
    platform::Result<dns::Message> ResolveBlocked(const dns::Message& request, std::uint64_t matched);
    /// The same from what the service said earlier; never waits.
    platform::Result<dns::Message> ResolveBlockedLocally(const dns::Message& request);

    /// User name and password, joined by a colon. Returns when the lookups under way have ended.
    platform::Result<> SetCredentials(std::string_view credentials);
    /// Holds for every query that comes later.
    void SetCategories(std::uint64_t categories);
    std::uint64_t Categories() const { return categories_; }
    void InvalidateCache() { cache_.Clear(); }
    /// 0 means none. Returns when the lookups under way have ended.
    void SetResolverTimeout(int seconds) { resolver_.SetTimeout(std::chrono::seconds(seconds)); }

    /// Ends lookups under way. From then on every query passes.
    void Close();

private:
    platform::Result<std::string> getRequestedDomain(const dns::Message& request) const;
    dns::Message blockedResponse(const dns::Message& request) const;

    BlockedClient resolver_;
    Cache cache_;
    std::atomic<bool> closed_ = false;
    std::atomic<std::uint64_t> categories_ = 0;
    const std::uint32_t blockedTTL_;
    const std::string excludedDomain_; // the service's own name, which must never wait for the service
    std::optional<FilterEventQueue> events_;
};

platform::Result<std::unique_ptr<Filter>> NewFilterWithOptions(const FilterOptions& options,
                                                               platform::Clock& clock = platform::Clock::system());

} // namespace engine::dns_filter

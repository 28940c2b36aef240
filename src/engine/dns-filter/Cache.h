#pragma once
// What the web-filter service said about each domain, for as long as that holds and somebody asks.

#include "platform/Task.h"

#include <functional>
#include <string>
#include <unordered_map>

namespace engine::dns_filter {

/// Keeps entries in two generations. At each rotation the older one goes, so what nobody asked for in one to two
/// periods disappears. A full generation is rotated early. Safe from any thread.
class Cache {
public:
    static constexpr std::size_t mostNames = 25'000; // of a generation

    explicit Cache(platform::Clock& clock = platform::Clock::system()) : clock_(clock) {}

    /// Does nothing while rotation runs.
    void StartRotate(std::chrono::seconds period);
    void StopRotate();
    void Clear();

    /// Stores the categories that matched, 0 included, for `ttl` seconds. When `isStillValid` is given, it decides
    /// under the cache's lock, so that nothing outdated is stored after a `Clear`. The host by which filtering is
    /// checked is never stored.
    void Set(const std::string& domain, std::uint64_t flags, std::uint32_t ttl,
             const std::function<bool()>& isStillValid = {});
    /// Nothing when there is no entry, or an expired one.
    std::optional<std::uint64_t> Get(const std::string& domain);

private:
    struct Entry {
        std::uint64_t matchedFlags;
        std::int64_t expiry; // seconds since 1970
    };
    using Generation = std::unordered_map<std::string, Entry>;

    std::int64_t seconds() const { return static_cast<std::int64_t>(clock_.date().secondsSince1970); }
    Generation rotate();

    platform::Clock& clock_;
    std::mutex mutex_;
    Generation current_, previous_;
    platform::Task<> rotation_;
};

} // namespace engine::dns_filter

/*
 * Holds matched categories in two maps: Set fills the current one, and Get falls back to the
 * previous one and copies what it finds there forward. One mutex guards both maps and the rotation
 * task.
 */
#include "engine/dns-filter/Cache.h"

#include "platform/Deployment.h"

namespace engine::dns_filter {

// Generations may be large: they are destroyed after the lock is released.

void Cache::StartRotate(std::chrono::seconds period) {
    std::lock_guard guard(mutex_);
    if (rotation_) return;
    rotation_ =
        platform::Task<>("dns cache", platform::Context(clock_), [this, period](const platform::Context& context) {
            while (context.sleep(period)) {
                Generation dropped;
                std::lock_guard guard(mutex_);
                dropped = rotate();
            }
        });
}

void Cache::StopRotate() {
    // Declared before the guard, so the task is destroyed after the lock is free; its body takes
    // the same lock.
    platform::Task<> ended;
    std::lock_guard guard(mutex_);
    std::swap(ended, rotation_);
}

/// With the lock held. Returns the older generation.
Cache::Generation Cache::rotate() { return std::exchange(previous_, std::exchange(current_, {})); }

void Cache::Clear() {
    Generation current, previous;
    std::lock_guard guard(mutex_);
    current.swap(current_);
    previous.swap(previous_);
}

void Cache::Set(const std::string& domain, std::uint64_t flags, std::uint32_t ttl,
                const std::function<bool()>& isStillValid) {
    if (domain == platform::Deployment::current().statusCheckHost) return;
    const Entry entry{flags, seconds() + ttl};
    Generation dropped;
    std::lock_guard guard(mutex_);
    if (isStillValid && !isStillValid()) return;
    // The set that finds 25,000 names moves them all to the previous generation and starts the
    // current one with its own entry.
    if (current_.size() >= mostNames) dropped = rotate();
    current_.insert_or_assign(domain, entry);
}

std::optional<std::uint64_t> Cache::Get(const std::string& domain) {
    std::lock_guard guard(mutex_);
    auto found = current_.find(domain);
    if (found == current_.end()) {
        const auto older = previous_.find(domain);
        if (older == previous_.end()) return std::nullopt;
        // Asked for: it stays until it expires.
        found = current_.size() < mostNames ? current_.insert(*older).first : older;
    }
    // Stored at second 1000 with a ttl of 60, an entry is returned up to 1059 and not at 1060.
    // Copying it forward leaves the expiry as it was.
    if (seconds() >= found->second.expiry) return std::nullopt;
    return found->second.matchedFlags;
}

} // namespace engine::dns_filter

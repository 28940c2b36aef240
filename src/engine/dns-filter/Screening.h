#pragma once
// Takes DNS queries past the filter without ever holding up a name. What the filter knows is decided at once; the
// others wait for the web-filter service, but not for long, and not at all while it is silent.

#include "engine/dns-filter/Filter.h"

namespace engine::dns_filter {

struct Query {
    platform::Bytes packet; // the whole IP packet
    dns::Message message;
};

/// For the VPN's own filter and for the DNS-only tunnel. Safe from any thread.
class Screening {
public:
    /// The answer that takes the place of the real one; or why the query passes.
    using Verdict = platform::Result<dns::Message>;

    /// `late` gets the queries that had to wait, each once, from several threads.
    Screening(std::shared_ptr<Filter> filter, std::function<void(const Query&, const Verdict&)> late);
    ~Screening() { Close(); }

    /// Never waits. Nothing means that `late` gets the query, within a second.
    std::optional<Verdict> screen(const Query& query);

    /// Also closes the filter. `late` has got all that waited when this returns, and is not called any more.
    void Close();

private:
    struct Lookup;
    using Lookups = platform::Channel<std::shared_ptr<Lookup>>;
    void lookUp(Lookup& lookup);
    void decide(Lookup& lookup, const Verdict& verdict) const;
    bool isTimeToTryAgain();

    const std::shared_ptr<Filter> filter_;
    const std::function<void(const Query&, const Verdict&)> late_;
    Lookups lookups_{512};
    Lookups waiting_{4'096}; // in the order of their time
    std::atomic<bool> isSilent_ = false; // the service: a lookup has timed out, and none has ended since
    std::atomic<platform::Instant> nextTrial_{}; // while it is silent
    std::mutex closing_;
    std::vector<platform::Task<>> threads_;
};

} // namespace engine::dns_filter

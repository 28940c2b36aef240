#pragma once
// Takes DNS queries past the filter. What the filter knows is decided at once; the others wait until the web-filter
// service has said what it thinks of their name, but not for long, and not at all while it is silent.

#include "engine/dns-filter/Filter.h"
#include "platform/Queue.h"

#include <condition_variable>
#include <deque>
#include <map>

namespace engine::dns_filter {

struct Query {
    platform::Bytes packet; // the whole IP packet
    dns::Message message;
    platform::Instant arrival = platform::Clock::system().now();
};

/// For the VPN's own filter and for the DNS-only tunnel. Safe from any thread.
class Screening {
public:
    /// The answer that takes the place of the real one; or why the query passes.
    using Verdict = platform::Result<dns::Message>;

    /// `late` gets the queries that had to wait, each once, from several threads. `log` gets a line when one of these
    /// starts or stops: "1 - started".
    Screening(std::shared_ptr<Filter> filter, std::function<void(const Query&, const Verdict&)> late,
              std::function<void(const std::string&)> log);
    ~Screening() { Close(); }

    /// Never waits. Nothing means that `late` gets the query.
    std::optional<Verdict> screen(const Query& query);

    /// Also closes the filter. `late` has got all that waited when this returns, and is not called any more.
    void Close();

private:
    struct Lookup;
    using Key = std::pair<std::string, std::uint64_t>; // a name, and the categories that are asked for
    using Lookups = std::map<Key, std::shared_ptr<Lookup>>;

    Lookups::iterator add(const Key&, const dns::Message& request);
    void startThread();
    void lookUpNames(const platform::Context&);
    void finish(Lookup&, const platform::Result<std::uint64_t>& matched);
    void giveUp(Lookup&);
    void noteSilence(const Lookup&, std::vector<Query>& passing);
    std::vector<Query> takeWaiting(Lookup&);

    const std::shared_ptr<Filter> filter_;
    const std::function<void(const Query&, const Verdict&)> late_;
    const std::function<void(const std::string&)> log_;

    std::mutex closing_;
    std::mutex mutex_; // over the following
    std::condition_variable_any added_;
    Lookups lookups_; // until they end
    std::deque<std::shared_ptr<Lookup>> queue_; // those that no thread has begun
    std::size_t waiting_ = 0; // queries
    platform::Instant lastAnswer_{}; // of the service
    std::optional<platform::Instant> nextTrial_; // only while it is silent
    bool isClosed_ = false;
    std::size_t idleThreads_ = 0;
    std::vector<platform::Task<>> threads_; // as many as were needed at once

    std::optional<platform::Queue> patience_; // ends the waiting
};

} // namespace engine::dns_filter

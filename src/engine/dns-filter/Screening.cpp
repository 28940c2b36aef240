#include "engine/dns-filter/Screening.h"

#include "engine/log/Logger.h"
#include "platform/Outcome.h"

#include <algorithm>

namespace engine::dns_filter {

using namespace std::chrono_literals;
using platform::Clock;
using platform::fail;
using platform::Result;

namespace {

constexpr std::size_t mostAtOnce = 64;     // lookups
constexpr std::size_t mostWaiting = 2'048; // queries: a thousand names, with IPv4 and IPv6 addresses
constexpr auto longestWait = 2s;           // for a lookup under way
constexpr auto trialInterval = 3s;         // while the service is silent

} // namespace

/// What the service is asked about a name, for all queries that want to know.
struct Screening::Lookup {
    const Key key;
    const dns::Message request;
    bool isLate; // nobody waits for it, or not any more
    std::vector<Query> waiting{};
    platform::Instant begin{};
};

Screening::Screening(std::shared_ptr<Filter> filter, std::function<void(const Query&, const Verdict&)> late,
                     std::function<void(const std::string&)> log)
    : filter_(std::move(filter)), late_(std::move(late)), log_(std::move(log)),
      patience_(std::in_place, "dns filter wait") {
    startThread();
}

void Screening::Close() {
    std::lock_guard closing(closing_);
    std::unique_lock lock(mutex_);
    isClosed_ = true;
    queue_.clear();
    auto threads = std::exchange(threads_, {});
    lock.unlock();
    filter_->Close(); // ends the lookups under way
    threads.clear();
    patience_.reset();
    for (const auto& [key, lookup] : lookups_)
        for (const Query& query : takeWaiting(*lookup)) late_(query, fail(ErrNoLocalData));
    lookups_.clear();
}

// MARK: queries

std::optional<Screening::Verdict> Screening::screen(const Query& query) {
    Verdict known = filter_->ResolveBlockedLocally(query.message);
    if (known || !known.error().is(ErrNoLocalData)) return known;

    const Key key(dns::lowerCased(query.message.Question.front().Name), filter_->Categories());
    std::lock_guard guard(mutex_);
    if (isClosed_ || waiting_ == mostWaiting) {
        isClosed_ ? log::Warn("queue closed") : log::Warn("queue full");
        return known;
    }
    auto lookup = lookups_.find(key);
    if (lookup == lookups_.end()) {
        if (nextTrial_ && Clock::system().now() < *nextTrial_) return known;
        lookup = add(key, query.message);
    }
    if (lookup->second->isLate) return known;
    lookup->second->waiting.push_back(query);
    ++waiting_;
    return std::nullopt;
}

std::vector<Query> Screening::takeWaiting(Lookup& lookup) {
    waiting_ -= lookup.waiting.size();
    return std::exchange(lookup.waiting, {});
}

// MARK: lookups

/// While the service is silent, a lookup only shows whether it answers again.
Screening::Lookups::iterator Screening::add(const Key& key, const dns::Message& request) {
    if (nextTrial_) nextTrial_ = Clock::system().after(trialInterval);
    const std::shared_ptr<Lookup> lookup(new Lookup{key, request, nextTrial_.has_value()});
    queue_.push_back(lookup);
    if (queue_.size() > idleThreads_ && threads_.size() < mostAtOnce)
        (void)platform::contained([&] { startThread(); }); // without another one it takes longer
    added_.notify_one();
    return lookups_.emplace(key, lookup).first;
}

void Screening::startThread() {
    threads_.emplace_back("dns filter", [this, number = threads_.size() + 1](const platform::Context& context) {
        log_(fmt::format("{} - started", number));
        lookUpNames(context);
        log_(fmt::format("{} - stopped", number));
    });
}

void Screening::lookUpNames(const platform::Context& context) {
    std::unique_lock lock(mutex_);
    while (true) {
        ++idleThreads_;
        const bool isAdded = added_.wait(lock, context.token(), [&] { return !queue_.empty(); });
        --idleThreads_;
        if (!isAdded) return;
        const std::shared_ptr<Lookup> lookup = queue_.front();
        queue_.pop_front();
        lookup->begin = Clock::system().now();
        lock.unlock();
        patience_->after(longestWait, [this, lookup] { giveUp(*lookup); });
        finish(*lookup, filter_->LookUp(lookup->request));
        lock.lock();
    }
}

void Screening::finish(Lookup& lookup, const Result<std::uint64_t>& matched) {
    std::unique_lock lock(mutex_);
    lookups_.erase(lookup.key);
    std::vector<Query> waiting = takeWaiting(lookup);
    if (!matched && matched.error().is(platform::ErrDeadlineExceeded)) {
        noteSilence(lookup, waiting);
    } else {
        lastAnswer_ = Clock::system().now();
        nextTrial_.reset();
    }
    lock.unlock();
    for (const Query& query : waiting)
        late_(query, matched ? filter_->ResolveBlocked(query.message, *matched) : fail(matched.error()));
}

/// The lookup itself goes on: what it brings to light serves the next query.
void Screening::giveUp(Lookup& lookup) {
    std::unique_lock lock(mutex_);
    lookup.isLate = true;
    std::vector<Query> waiting = takeWaiting(lookup);
    if (!queue_.empty()) noteSilence(lookup, waiting); // or the others would wait just as long, and in vain
    lock.unlock();
    for (const Query& query : waiting) late_(query, fail(platform::ErrDeadlineExceeded));
}

/// For a lookup that got no answer. When no other has got one since it began, names pass from now on, and `passing`
/// gets the queries whose lookups haven't begun.
void Screening::noteSilence(const Lookup& lookup, std::vector<Query>& passing) {
    if (nextTrial_ || lastAnswer_ >= lookup.begin) return;
    log::Warn("the web-filter service is silent, names pass");
    nextTrial_ = Clock::system().now(); // with the next name: it may be well again
    for (const auto& next : std::exchange(queue_, {})) {
        lookups_.erase(next->key);
        std::ranges::move(takeWaiting(*next), std::back_inserter(passing));
    }
}

} // namespace engine::dns_filter

#include "engine/dns-filter/Screening.h"

#include "engine/log/Logger.h"

namespace engine::dns_filter {

using namespace std::chrono_literals;
using platform::Clock;
using platform::Context;
using platform::fail;

namespace {

constexpr auto longestWait = 1s;   // of a query for the service
constexpr auto trialInterval = 3s; // while the service is silent

} // namespace

struct Screening::Lookup {
    const Query query;
    const bool isTrial = false; // nobody waits for it: it shows whether the service answers again
    const platform::Instant latest = Clock::system().after(longestWait);
    std::atomic<bool> isDecided = isTrial;
};

Screening::Screening(std::shared_ptr<Filter> filter, std::function<void(const Query&, const Verdict&)> late)
    : filter_(std::move(filter)), late_(std::move(late)) {
    for (unsigned count = std::max(2u, std::thread::hardware_concurrency()); count > 0; --count)
        threads_.emplace_back("dns filter", [this](const Context& context) {
            while (auto lookup = lookups_.take(context)) lookUp(**lookup);
        });
    threads_.emplace_back("dns filter wait", [this](const Context& context) {
        while (auto lookup = waiting_.take(context)) {
            Clock::system().sleepUntil((*lookup)->latest, context.token());
            decide(**lookup, fail(ErrNoLocalData));
        }
    });
}

void Screening::Close() {
    std::lock_guard guard(closing_);
    lookups_.close();
    waiting_.close();
    filter_->Close();
    threads_.clear();
    while (auto lookup = waiting_.tryTake()) decide(**lookup, fail(ErrNoLocalData));
}

std::optional<Screening::Verdict> Screening::screen(const Query& query) {
    Verdict known = filter_->ResolveBlockedLocally(query.message);
    if (known || !known.error().is(ErrNoLocalData)) return known;
    if (isSilent_) {
        if (isTimeToTryAgain()) lookups_.tryPut(std::shared_ptr<Lookup>(new Lookup{query, true}));
        return known;
    }
    const std::shared_ptr<Lookup> lookup(new Lookup{query});
    if (waiting_.tryPut(lookup) && lookups_.tryPut(lookup)) return std::nullopt;
    log::Warn("{}", lookups_.isClosed() ? "queue closed" : "queue full");
    return lookup->isDecided.exchange(true) ? std::nullopt : std::optional(known);
}

bool Screening::isTimeToTryAgain() {
    const platform::Instant now = Clock::system().now();
    platform::Instant due = nextTrial_;
    return now >= due && nextTrial_.compare_exchange_strong(due, now + trialInterval);
}

void Screening::lookUp(Lookup& lookup) {
    if (isSilent_ && !lookup.isTrial) return decide(lookup, fail(ErrNoLocalData)); // it waited since before the silence
    const Verdict verdict = filter_->ResolveBlocked(lookup.query.message);
    const bool isSilent = !verdict && verdict.error().is(platform::ErrDeadlineExceeded);
    if (!isSilent_.exchange(isSilent) && isSilent) {
        nextTrial_ = Clock::system().after(trialInterval);
        log::Warn("the web-filter service is silent, names pass: {}", verdict.error().text());
    }
    decide(lookup, verdict);
}

void Screening::decide(Lookup& lookup, const Verdict& verdict) const {
    if (!lookup.isDecided.exchange(true)) late_(lookup.query, verdict);
}

} // namespace engine::dns_filter

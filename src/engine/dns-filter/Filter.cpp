/*
 * Answers DNS queries for blocked names with loopback addresses, going by verdicts that a remote
 * service gives and a cache keeps. ResolveBlockedLocally tries the cache and fails with
 * ErrNoLocalData when it knows nothing; LookUp then asks the service and stores what it says, and
 * ResolveBlocked turns a value other than 0 into an answer and an event. The first two start with
 * getRequestedDomain, which turns queries away before they reach cache or service. A verdict
 * belongs to the categories it was asked for, so new categories empty the cache.
 */
#include "engine/dns-filter/Filter.h"

#include "coding/Text.h"
#include "platform/Deployment.h"
#include "platform/http/Transport.h"

namespace engine::dns_filter {

using dns::Message;
using platform::fail;
using platform::Result;

namespace {

constexpr std::uint16_t internetClass = 1;
constexpr std::size_t waitingEvents = 128;

std::unique_ptr<platform::http::RoundTripper> transportFor(const std::string& serverName) {
    platform::http::TransportOptions options;
    options.tls.serverName = serverName;
    return std::make_unique<platform::http::Transport>(std::move(options));
}

} // namespace

std::string FilterOptions::serverURL() const {
    return ServerURL.empty() ? platform::Deployment::current().webFilterUrl : ServerURL;
}

Result<> FilterOptions::Validate() const {
    if (auto url = platform::http::Url::parse(serverURL()); !url) return fail("parse url: " + url.error().text());
    // A field of 0 has become 3,600 by now, so this turns away negative values.
    if (cacheUnusedEntryTTL() <= 0) return fail("cache entry ttl must be greater than zero");
    return {};
}

Result<std::unique_ptr<Filter>> NewFilterWithOptions(const FilterOptions& options, platform::Clock& clock) {
    if (auto valid = options.Validate(); !valid) return fail(valid.error());
    return std::make_unique<Filter>(options, clock);
}

// The excluded domain is read from resolver_, which works because resolver_ is declared, and so
// initialised, before it.
Filter::Filter(const FilterOptions& options, platform::Clock& clock)
    : resolver_(transportFor(options.ServerName), options.serverURL(), std::chrono::seconds(options.serverTimeout()),
                clock),
      cache_(clock), blockedTTL_(options.blockedEntryTTL()),
      excludedDomain_(dns::lowerCased(resolver_.GetServerDomain())) {
    cache_.StartRotate(std::chrono::seconds(options.cacheUnusedEntryTTL()));
    if (options.BlockedCallback) events_.emplace(options.BlockedCallback, waitingEvents);
}

Result<Message> Filter::ResolveBlockedLocally(const Message& request) {
    const Result<std::string> domain = getRequestedDomain(request);
    if (!domain) return fail(domain.error());
    // A stored 0 is knowledge too and ends in ErrNotBlocked; ErrNoLocalData is kept for names
    // without an entry.
    const auto matched = cache_.Get(*domain);
    if (!matched) return fail(ErrNoLocalData);
    return ResolveBlocked(request, *matched);
}

// Reads the first question unchecked when something matched, so the request must have passed
// getRequestedDomain.
Result<Message> Filter::ResolveBlocked(const Message& request, std::uint64_t matched) {
    if (matched == 0) return fail(ErrNotBlocked);
    if (events_) events_->Handle({dns::lowerCased(request.Question.front().Name), matched});
    return blockedResponse(request);
}

Result<std::uint64_t> Filter::LookUp(const Message& request) {
    const Result<std::string> domain = getRequestedDomain(request);
    if (!domain) return fail(domain.error());
    if (const auto known = cache_.Get(*domain)) return *known;

    // Read once, so that the header sent and the check before storing mean the same categories,
    // even if SetCategories runs meanwhile.
    const std::uint64_t categories = categories_;
    const auto verdict = resolver_.IsBlocked(*domain, {{"WF-Categories", std::to_string(categories)}});
    if (!verdict) return fail(verdict.error());
    // No match is stored as 0, which spares names that aren't blocked another lookup.
    const std::uint64_t matched = verdict->matched.value_or(0);
    // What was said about other categories than today's holds for this query alone.
    cache_.Set(*domain, matched, blockedTTL_, [&] { return categories == categories_; });
    return matched;
}

Result<std::string> Filter::getRequestedDomain(const Message& request) const {
    if (closed_) return fail(ErrFilterClosed);
    if (request.Question.size() != 1) return fail(ErrInvalidQuestion);
    const dns::Question& question = request.Question.front();
    std::string domain = dns::lowerCased(question.Name);
    if (domain == excludedDomain_) return fail(ErrNotBlocked);
    if (question.Class != internetClass) return fail(ErrInvalidClass);
    return domain;
}

Message Filter::blockedResponse(const Message& request) const {
    Message response = dns::NewResponse(request);
    const dns::Question& question = request.Question.front();
    dns::ResourceRecordHeader header(question.Name, internetClass, blockedTTL_);
    switch (question.Type) {
    case dns::CNAME::typeCode: response.Answer = {dns::CNAME{std::move(header), "localhost"}}; break;
    // Sixteen bytes, zero but for the last, are the IPv6 loopback address ::1.
    case dns::AAAA::typeCode: {
        platform::Bytes loopback(16);
        loopback.back() = 1;
        response.Answer = {dns::AAAA{std::move(header), std::move(loopback)}};
        break;
    }
    default: response.Answer = {dns::A{std::move(header), {127, 0, 0, 1}}};
    }
    return response;
}

Result<> Filter::SetCredentials(std::string_view credentials) {
    if (!credentials.contains(':')) return fail(ErrInvalidCredentials);
    resolver_.SetAuthHeaders({{"WF-Authorization", "Basic " + coding::base64(platform::bytesOf(credentials))}});
    return {};
}

void Filter::SetCategories(std::uint64_t categories) {
    // The new value must be in place before the cache is emptied: the other way round, a lookup
    // ending in between could still store a verdict for the old categories.
    if (categories_.exchange(categories) != categories) cache_.Clear();
}

// The destructor calls this again after an explicit call, so each step has to bear repetition.
void Filter::Close() {
    closed_ = true;
    resolver_.Close();
    cache_.StopRotate();
    cache_.Clear();
    if (events_) events_->Close();
}

} // namespace engine::dns_filter

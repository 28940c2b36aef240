/*
 * Runs rounds of echoes as a small state machine on one serial queue. sendSinglePing() picks the
 * destination and, for a name, goes through lookUp() first; startEcho() sends, and
 * handleResponse() either reports to a handler or sends the next echo. Lookups and echoes finish
 * later, so each callback carries the value `echo_` had when it was set up and is ignored once
 * abandonEcho() has raised it. Callbacks hold the pinger weakly, so that pending work doesn't keep
 * it alive.
 */
#include "KRVPNShared/VpnPinger.h"

#include "KRVPNShared/VpnSharedLogger.h"
#include "platform/Background.h"

#include <fmt/format.h>
#include <limits>

namespace kestovane {

using KRModels::PingConfiguration;
using KRModels::PingError;
using platform::Error;
using platform::fail;
using platform::Result;

const Error VpnPingerError::invalidInterval{"invalidInterval"};
const Error VpnPingerError::invalidTimeout{"invalidTimeout"};
const Error VpnPingerError::invalidFailAfter{"invalidFailAfter"};
const Error VpnPingerError::invalidPingRetryCount{"invalidPingRetryCount"};
const Error VpnPingerError::noDestinations{"noDestinations"};
const Error VpnPingerError::dnsResolutionFailed{"dnsResolutionFailed"};

namespace {

/// The pinger starts each echo itself, so the next round of a series never comes.
PingConfiguration configuration(double timeout) {
    return {.pingInterval = std::numeric_limits<double>::infinity(), .timeoutInterval = timeout};
}

} // namespace

const std::string& PingerDestination::description() const {
    const auto* ip = std::get_if<Ip>(&value);
    return ip ? ip->address : std::get<Hostname>(value).name;
}

VpnPinger::VpnPinger(std::optional<PingerDNSResolverInfo> dnsResolverInfo)
    : dnsResolverInfo_(std::move(dnsResolverInfo)) {}

Result<std::shared_ptr<VpnPinger>> VpnPinger::create(std::optional<std::string> socketBindToInterface,
                                                     std::optional<PingerDNSResolverInfo> dnsResolverInfo) {
    std::shared_ptr<VpnPinger> pinger(new VpnPinger(std::move(dnsResolverInfo)));
    auto service = Pellowen::create({}, configuration(pinger->timeout_), pinger->serial_, socketBindToInterface);
    if (!service) return fail(service.error());
    // The other methods use the service without a check, so a pinger is handed out only once it
    // has one.
    pinger->pingService_ = std::move(*service);
    return pinger;
}

Result<> VpnPinger::startPinging(std::vector<PingerDestination> destinations, std::optional<double> interval,
                                 double timeout, std::int64_t failAfter, std::int64_t pingRetryCount) {
    // The work runs as one step on the queue. pausePinging() calls sync() again from inside it, so
    // this relies on sync() being allowed on its own queue. Pausing comes before the checks, so a
    // refused start still ends the earlier series. The interval must exceed the longest run of
    // echoes: with 3 retries of 2 s, 6 s is refused and 6.5 s accepted.
    return serial_.sync([&]() -> Result<> {
        pausePinging();
        // Written so that no number at all is refused too.
        if (interval && !(*interval > static_cast<double>(pingRetryCount) * timeout))
            return fail(VpnPingerError::invalidInterval);
        if (!(timeout > 0)) return fail(VpnPingerError::invalidTimeout);
        if (failAfter < 1) return fail(VpnPingerError::invalidFailAfter);
        if (pingRetryCount < 1) return fail(VpnPingerError::invalidPingRetryCount);
        if (destinations.empty()) return fail(VpnPingerError::noDestinations);

        pingDestinations_ = std::move(destinations);
        timeout_ = timeout;
        failAfterCount_ = failAfter;
        pingRetryCount_ = pingRetryCount;
        pingService_->configuration = configuration(timeout);
        sendSinglePing();
        if (!interval) return {};
        const auto period = platform::fromSeconds(*interval);
        dispatchTimer_ = serial_.every(period, period, [weak = weak_from_this()] {
            auto self = weak.lock();
            // A round still under way keeps its counts; only a new one starts over at the first
            // destination.
            if (!self || self->isInRound_) return;
            self->failCount_ = 0;
            self->currentPingCount_ = 1;
            self->sendSinglePing();
        });
        return {};
    });
}

void VpnPinger::pausePinging() {
    serial_.sync([this] {
        // `currentPingCount_` is left alone, which is how the next start knows whose turn it is;
        // stopPinging() sets it back to 1.
        dispatchTimer_.cancel();
        abandonEcho();
        failCount_ = 0;
    });
}

void VpnPinger::stopPinging() {
    serial_.sync([this] {
        pausePinging();
        pingService_->haltPinging(true);
        currentPingCount_ = 1;
    });
}

void VpnPinger::abandonEcho() {
    // Makes callbacks already set up stale: one that carries 4 no longer matches when this becomes
    // 5.
    ++echo_;
    isInRound_ = false;
    pingService_->stopPinging(true);
}

void VpnPinger::sendSinglePing() {
    isInRound_ = true;
    // The count starts at 1 and wraps around the list: with three destinations, echo 4 gives (4 -
    // 1) % 3 = 0, the first again. startPinging() has refused an empty list, so the divisor isn't
    // zero.
    const auto turn = static_cast<std::size_t>(currentPingCount_ - 1) % pingDestinations_.size();
    const PingerDestination& destination = pingDestinations_[turn];
    vpnSharedLogger().debug("PING " + destination.description());
    if (const auto* ip = std::get_if<PingerDestination::Ip>(&destination.value))
        return startEcho(Pellowen::Destination::withIPv4Address(ip->address));

    lookUp(destination.description(), [weak = weak_from_this(), echo = echo_](const Lookup& found) {
        auto pinger = weak.lock();
        if (!pinger) return;
        // The lookup may settle on another thread, so the result returns to the queue before any
        // state is touched. The check of `echo_` must happen there, as a pause may have come in
        // between.
        pinger->serial_.async([weak, echo, found] {
            auto self = weak.lock();
            if (!self || self->echo_ != echo) return;
            if (found)
                self->startEcho(*found);
            else
                self->handleResponse(found.error());
        });
    });
}

// `settled` may be called before this returns, as with an empty server list. That is harmless to
// sendSinglePing(), whose callback only queues its work.
void VpnPinger::lookUp(const std::string& hostname, std::function<void(const Lookup&)> settled) const {
    if (!dnsResolverInfo_) {
        platform::runInBackground("resolve", platform::AtExit::abandon, [=](const platform::Context&) {
            settled(Pellowen::Destination::withHostname(hostname));
        });
        return;
    }
    vpnSharedLogger().debug("PING resolvePingIP (try 1)");
    // The precise reason goes to the log; the caller gets unknownHostError in each case.
    const auto fails = [settled](const Error& why) {
        vpnSharedLogger().debug("PING " + why.text());
        settled(fail(PingError::unknownHostError));
    };
    if (dnsResolverInfo_->dnsServers.empty()) return fails(VpnPingerError::dnsResolutionFailed);
    const auto resolver = dnsResolverInfo_->dnsResolver(dnsResolverInfo_->dnsServers.front());
    // The lookup has the whole timeout to itself and the echo then has its own, so one turn can
    // take 4 s with a timeout of 2.
    resolver->resolve(hostname, timeout_).then([=, keep = resolver](const Result<std::vector<std::string>>& addresses) {
        if (!addresses || addresses->empty()) return fails(VpnPingerError::dnsResolutionFailed);
        settled(Pellowen::Destination::withIPv4Address(addresses->front()));
    });
}

void VpnPinger::startEcho(const Pellowen::Destination& destination) {
    pingService_->destination = destination;
    pingService_->targetCount = 1;
    pingService_->observer = [weak = weak_from_this(), echo = echo_](const KRModels::PingResponse& response) {
        auto self = weak.lock();
        if (!self || self->echo_ != echo) return;
        vpnSharedLogger().debug(fmt::format("PING response: {} after {:.3f} s",
                                            response.error ? response.error->text() : "answered", response.duration));
        self->handleResponse(response.error);
    };
    // Without a socket the round stays without an answer, and the next one tries again.
    if (auto started = pingService_->startPinging(); !started) {
        // Neither handler is called and no failure is counted. Without an interval, nothing more
        // is sent until the next start.
        isInRound_ = false;
        vpnSharedLogger().error("PING can't start: " + started.error().text());
    }
}

void VpnPinger::handleResponse(const std::optional<Error>& error) {
    // Comes first so that a second answer to the same echo is ignored. The counts are also settled
    // before a handler runs, so one that stops or restarts the pinger isn't undone afterwards.
    abandonEcho();
    ++currentPingCount_;
    if (!error) {
        if (successHandler) successHandler();
        return;
    }
    vpnSharedLogger().error("PING response error: " + error->text());
    // With `failAfterCount_` 2 and 3 retries, the second failure in a row reports and the third
    // echo isn't sent. With 3 and 2 retries, the echoes run out after two failures and the round
    // ends with no handler called.
    if (++failCount_ >= failAfterCount_) {
        if (failureHandler) failureHandler(*error);
    } else if (pingRetryCount_ >= currentPingCount_) {
        sendSinglePing();
    }
}

} // namespace kestovane

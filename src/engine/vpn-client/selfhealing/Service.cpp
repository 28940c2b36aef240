#include "engine/vpn-client/selfhealing/Service.h"

#include "engine/log/Logger.h"
#include "engine/vpn-client/status/NetworkStatus.h"
#include "platform/Outcome.h"
#include "platform/Ticker.h"

namespace engine::selfhealing {

using event::Code;
using platform::fail;

Result<std::shared_ptr<Service>> Service::NewSelfhealingInstance(ServiceOptions options, const Context& context) {
    auto client = Client::NewClient(options.serviceHostname, options.serviceAddress, options.port, options.timeout,
                                    options.connCB);
    if (!client) return fail(client.error());
    std::shared_ptr<Service> service(new Service(std::move(options), std::move(*client), context));
    if (service->options_.checkInterval > 0)
        service->loop_ = platform::Task<>("self-healing", service->context_,
                                          [raw = service.get()](const Context&) { raw->checkLoop(); });
    return service;
}

void Service::checkLoop() {
    event::Notify(Code::selfhealingStarted);
    platform::onEveryTick(context_, std::chrono::seconds(options_.checkInterval), [this] {
        // A machine that is short of threads says nothing about the server: the next tick asks again.
        if (auto checked = platform::contained([this] { checkFiveTimes(); }); !checked)
            log::Error("check network: {}", checked.error().text());
    });
    event::Notify(Code::selfhealingFinished);
}

void Service::checkFiveTimes() {
    Result<> last;
    for (int check = 0; check < 5; ++check) {
        if (context_.done()) return;
        last = CheckForHeal();
        if (!last) log::Error("{}", last.error().text());
    }
    if (last) return;
    if (auto healed = selfheal(true); !healed) log::Error("{}", healed.error().text());
}

Result<> Service::CheckForHeal() {
    std::lock_guard guard(mux_);
    auto available = status::IsNetworkAvailable(options_.sourceIP, options_.networkInterfaceName, context_);
    if (!available) return fail("check network", available.error());
    if (!*available) return fail("failed to check network availability");
    return {};
}

Result<> Service::selfheal(bool force) {
    std::lock_guard guard(mux_);
    Finding finding = checkSelfheal(force);
    if (!context_.done()) event::Notify(finding.code, finding.address);
    return finding.result;
}

Service::Finding Service::checkSelfheal(bool force) {
    auto reachable = status::IsAddressReachable(options_.currentAddress, options_.target,
                                                static_cast<int>(options_.transportType), options_.connCB, context_);
    if (!reachable) return {.result = fail(reachable.error())};
    if (*reachable) return {Code::selfhealingNeedReconnect, options_.currentAddress, {}};
    if (!force) return {};
    auto address = client_->RequestNewTarget(options_.target, context_);
    if (!address) return {.result = fail(address.error())};
    return {Code::selfhealingNeedReconnect, *address, {}};
}

} // namespace engine::selfhealing

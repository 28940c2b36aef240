/*
 * Starts, stops and adjusts the engine's DNS filter through one queue, and turns the engine's
 * status numbers into log lines or into a text for the user. News of blocked names travels the
 * other way: the engine calls a plain function, which copies the name, goes over to the main queue
 * and there looks up the handler that was registered last. The check of the service shares none of
 * this: it builds its own options and runs on the caller's thread.
 */
#include "PacketTunnel_Tellun/TellunNonVPNWCBAdapter.h"

#include "PacketTunnel_Tellun/LogTunnel.h"
#include "PacketTunnel_Tellun/TunnelInterface.h"
#include "engine/api/engine.h"
#include "platform/Published.h"

namespace kestovane {

namespace {

constexpr int resolverTimeout = 3; // seconds

// The engine's callback carries no context: it finds the handler here.
platform::Published<TellunNonVPNWCBAdapter::WebsiteBlockedHandler>& current() {
    // Allocated once and never freed, so an engine thread that calls back while the process exits
    // still finds it intact.
    static auto& current = *new platform::Published<TellunNonVPNWCBAdapter::WebsiteBlockedHandler>;
    return current;
}

// The name is copied before the hop, as the block may run after the engine's pointer has gone. The
// handler is looked up on the main queue and not here, so one that is withdrawn in between isn't
// called.
void nonVpnBlockedCallback(void*, char* domain, std::uint64_t categories) {
    if (!domain) return;
    platform::Queue::main().async([name = std::string(domain), categories] {
        if (auto handler = current().load()) (*handler)(name, categories);
    });
}

} // namespace

TellunNonVPNWCBAdapter::TellunNonVPNWCBAdapter(WebsiteBlockedHandler websiteBlockedHandler)
    : websiteBlockedHandler_(std::make_shared<WebsiteBlockedHandler>(std::move(websiteBlockedHandler))) {
    current().store(websiteBlockedHandler_);
}

TellunNonVPNWCBAdapter::~TellunNonVPNWCBAdapter() {
    // Withdraws only its own handler: an adapter made before this one is destroyed has already put
    // its own there and keeps it.
    if (current().load() == websiteBlockedHandler_) current().store(nullptr);
}

std::int32_t TellunNonVPNWCBAdapter::startWebContentBlocker(const std::string& defaultDNSResolverAddress,
                                                            std::uint64_t categories, const std::string& credentials,
                                                            const std::string& serverUrl,
                                                            const std::optional<std::string>& serverName) {
    // Waits for the result, so the lambda may refer to the arguments, and the C strings below may
    // point into them.
    return queue_.sync([&] {
        const auto descriptor = TunnelInterface::locateTunnelFileDescriptor();
        if (!descriptor) {
            logTunnelError("DNSTunOn failed: could not locate tunnel file descriptor");
            // The engine's number for a tun or dup error as well; only the log tells the two
            // apart.
            return 1;
        }
        ResolveOptions resolve{defaultDNSResolverAddress.c_str(), resolverTimeout};
        BlockedCallbackHolder blocked{nonVpnBlockedCallback, nullptr};
        DNSFilterOptions filter{};
        // The options borrow the arguments' text and own nothing. A missing server name goes in as
        // null, not as an empty string.
        filter.server_url = serverUrl.c_str();
        filter.server_name = serverName ? serverName->c_str() : nullptr;
        filter.credentials = credentials.c_str();
        filter.categories = categories;
        filter.blocked = &blocked;
        const int status = DNSTunOn(*descriptor, &resolve, &filter);
        switch (status) {
        case 0: logTunnel("DNSTunOn succeeded"); break;
        case 1: logTunnelError("DNSTunOn failed: tun/dup error"); break;
        case 2:
            logTunnelError("DNSTunOn failed: nil options, resolver/filter creation failed, or credentials rejected");
            break;
        default: logTunnelError("DNSTunOn failed with unexpected status: {}", status);
        }
        return status;
    });
}

std::int32_t TellunNonVPNWCBAdapter::stopWebContentBlocker() {
    // The status goes back unchanged: stopping a filter that isn't running gives 1, and the caller
    // decides whether that matters.
    return queue_.sync([] {
        const int status = DNSTunOff();
        switch (status) {
        case 0: logTunnel("DNSTunOff succeeded"); break;
        case 1: logTunnelError("DNSTunOff failed: filter not running"); break;
        default: logTunnelError("DNSTunOff failed with unexpected status: {}", status);
        }
        return status;
    });
}

void TellunNonVPNWCBAdapter::updateCategories(std::uint64_t categories) {
    // Takes its turn behind a start or stop under way, and the log line follows once the engine
    // has the new mask.
    queue_.sync([&] { DNSFilterSetCategories(categories); });
    logTunnel("DNSFilterSetCategories updated to {}", categories);
}

void TellunNonVPNWCBAdapter::invalidateWebContentBlockerCache() {
    queue_.sync([] { DNSFilterInvalidateCache(); });
    logTunnel("DNSFilterInvalidateCache called");
}

// Not on the queue: a silent service would hold up the others.
platform::Result<> TellunNonVPNWCBAdapter::checkService(const std::string& credentials, const std::string& serverUrl,
                                                        const std::optional<std::string>& serverName) {
    // Categories and callback stay zero here.
    DNSFilterOptions filter{};
    filter.server_url = serverUrl.c_str();
    filter.server_name = serverName ? serverName->c_str() : nullptr;
    filter.credentials = credentials.c_str();
    const int status = DNSFilterCheck(&filter);
    if (status == 0) return {};
    logTunnelError("DNSFilterCheck of {} failed with status: {}", serverUrl, status);
    // Only 2 and 3 have a text of their own. Any other failure, 1 for instance, is told as a
    // service that doesn't answer, and its number stands in the log alone.
    switch (status) {
    case 2:
        return platform::fail("the web content filter refuses the username or password in the profile, "
                              "webContentBlockerAccount");
    case 3:
        return platform::fail("this machine doesn't trust the certificate of the web content filter, " + serverUrl +
                              "; the network may want a sign-in first");
    default:
        return platform::fail("the web content filter doesn't answer at " + serverUrl +
                              ". Either nothing does just now, or that is the wrong place: enable-blocker takes its "
                              "ADDRESS, deployment.conf its webFilterUrl");
    }
}

} // namespace kestovane

/*
 * Answers from a list of IPv4 addresses in the tunnel's preferences and asks the resolver only
 * when that list can't be used. `refresh` decides this from the list, the host it was stored for
 * and the time of storing, and writes all three back after a successful lookup. `resolve` goes
 * through `refresh` first, and reads the stored list itself only when that gives nothing.
 */
#include "KRVPNShared/WebContentBlockerFilterAddress.h"

#include "BundleUtils/BuildFlavour.h"
#include "KRLog/DiagLog.h"
#include "KRModels/AppFoundation/Constants.h"
#include "KRModels/AppFoundation/Notification.h"
#include "KRModels/AppFoundation/NotificationName.h"
#include "platform/Background.h"
#include "platform/Dial.h"

#include <algorithm>
#include <cmath>
#include <set>

namespace kestovane::WebContentBlockerFilterAddress {

using platform::Context;
using Addresses = std::vector<std::string>;

namespace {

constexpr double validSeconds = 86'400;

// Gives an empty list when the lookup fails. Repeated addresses are dropped and the resolver's
// order is kept, which matters because `resolve` takes the first one.
Addresses lookUp(const std::string& host, const Context& context) {
    const auto found = platform::waitFor(context, "resolve", [host] { return platform::lookUp(host, "", AF_INET); });
    Addresses addresses;
    if (!found) return addresses;
    for (const platform::SocketAddress& address : *found)
        if (std::ranges::find(addresses, address.host()) == addresses.end()) addresses.push_back(address.host());
    return addresses;
}

std::string quoted(const Addresses& addresses) {
    std::string text;
    for (const std::string& address : addresses) text += (text.empty() ? "\"" : ", \"") + address + "\"";
    return "[" + text + "]";
}

} // namespace

Addresses refresh(const TunnelPreferences& with, const Context& context) {
    const auto host = kDIRECT ? Constants::DNSProxy::filterApiHost() : std::nullopt;
    if (!host) return {};

    const Addresses known = with.webContentBlockerFilterApiIps.get();
    const auto updatedAt = with.webContentBlockerFilterApiIpsUpdatedAt.get();
    // The distance in time counts in both directions: after the clock was set back by two days,
    // the stored time lies in the future and the list is looked up again. At exactly 86,400
    // seconds it is stale too.
    if (!known.empty() && with.webContentBlockerFilterApiHost.get() == host && updatedAt &&
        std::abs(context.clock().date() - *updatedAt) < validSeconds)
        return known;

    const Addresses found = lookUp(*host, context);
    // Leaves before anything is stored, so a failed lookup keeps the old list for `resolve` to
    // fall back on.
    if (found.empty()) return {};
    // Compared as sets, because a resolver may give the same addresses in another order: stored a,
    // b and found b, a is no change and posts nothing.
    const bool isChanged = std::set(known.begin(), known.end()) != std::set(found.begin(), found.end());
    // The addresses first: whatever ends the program in between, old ones never count as this host's.
    if (isChanged) with.webContentBlockerFilterApiIps.set(found);
    with.webContentBlockerFilterApiHost.set(host);
    // Renewed even when the addresses stayed the same; otherwise every call after the first day
    // would look them up again.
    with.webContentBlockerFilterApiIpsUpdatedAt.set(context.clock().date());
    if (isChanged) {
        DiagLog::shared()->logInfo("[WCB] filter API " + *host + " resolved to " + quoted(found) +
                                   ", refreshing firewall");
        // Posted only after the preferences are written, so an observer that reads them finds the
        // new addresses.
        Notification::post(Notification::webContentBlockerFirewallEndpointsChanged);
    }
    return found;
}

std::optional<std::string> resolve(const TunnelPreferences& with, const Context& context) {
    if (!kDIRECT) return std::nullopt;
    if (const Addresses addresses = refresh(with, context); !addresses.empty()) return addresses.front();

    const Addresses known = with.webContentBlockerFilterApiIps.get();
    // Stored text is checked before use: the first entry that parses as IPv4 wins, and with none
    // the result is empty and the log says "none".
    const auto usable =
        std::ranges::find_if(known, [](const auto& text) { return platform::parseIPv4(text).has_value(); });
    const auto address = usable == known.end() ? std::nullopt : std::optional(*usable);
    DiagLog::shared()->logWarning("[WCB] could not resolve the filter API, using cached address " +
                                  address.value_or("none"));
    return address;
}

} // namespace kestovane::WebContentBlockerFilterAddress

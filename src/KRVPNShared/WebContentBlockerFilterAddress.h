#pragma once
// Where the web filter's service is: its IPv4 addresses, kept for a day in the tunnel's preferences. A firewall lets
// traffic to them through, and they serve when its name can't be resolved. Only in the direct flavour: in others, both
// operations do and return nothing.

#include "KRVPNShared/TunnelPreferences.h"
#include "platform/Context.h"

namespace kestovane::WebContentBlockerFilterAddress {

/// The known addresses, or those found now; none when the lookup fails. Blocks for the lookup, as the next one does.
/// Posts `webContentBlockerFirewallEndpointsChanged` when they are others than before.
std::vector<std::string> refresh(const TunnelPreferences& with, const platform::Context& context);

/// One of them. When the lookup fails, one that was known before, however old it is.
std::optional<std::string> resolve(const TunnelPreferences& with, const platform::Context& context);

} // namespace kestovane::WebContentBlockerFilterAddress

/*
 * Checks a host's options for what a connection can't do without, and merges the changes of a
 * reconnect into a copy. Neither touches the options it is called on.
 */
#include "engine/vpn-client/Options.h"

#include <algorithm>
#include <fmt/format.h>

namespace engine::vpn_client {

using platform::fail;

platform::Result<> Options::Valid() const {
    // One source of a tunnel device is enough: a descriptor or a callback.
    if (!Tunnel.TunFd && !Tunnel.TunCreateCallback) return fail("missing tun fd or tun create callback");
    if (Dynamic.Username.empty() || Dynamic.Password.empty()) return fail("missing credentials");
    if (!ServerConnCallback) return fail("missing callback");
    if (Dynamic.ServerHostname.empty() || Dynamic.ServerAddress.empty()) return fail("missing server data");
    const auto& known = vpn_models::allTransports;
    const auto number = [](TransportType transport) { return static_cast<std::int64_t>(transport); };
    if (Dynamic.Transport != TransportType::any && std::ranges::find(known, Dynamic.Transport) == std::end(known))
        return fail(fmt::format("invalid transport {} ({}): must be {} ({}), {} ({}) or {} ({})",
                                String(Dynamic.Transport), number(Dynamic.Transport), String(known[0]),
                                number(known[0]), String(known[1]), number(known[1]), String(known[2]),
                                number(known[2])));
    return {};
}

Options Options::Update(const DynamicOptions& changes) const {
    Options updated = *this;
    // Takes a field only if it differs from its type's default value. With a link MTU of 1400 in
    // force, a change to 0 keeps 1400 and a change to 1300 replaces it, so a change can't set a
    // field back to empty or zero.
    const auto take = [&](auto... fields) {
        ((changes.*fields != std::decay_t<decltype(changes.*fields)>() ? void(updated.Dynamic.*fields = changes.*fields)
                                                                       : void()),
         ...);
    };
    using D = DynamicOptions;
    // A field missing from this list keeps its old value, whatever the reconnect asks for.
    take(&D::Username, &D::Password, &D::SelfHealingAPIAddress, &D::SelfHealingAPIHostname, &D::SelfhealingAPIPort,
         &D::SelfHealingTimeout, &D::SelfHealingCheckInterval, &D::ServerHostname, &D::ServerAddress, &D::ServerTimeout,
         &D::Transport, &D::LinkMTU);
    // A bool has no unset value, so the flag is taken as it comes; the caller must fill it in for
    // each reconnect.
    updated.Dynamic.EnableControlTransportFallback = changes.EnableControlTransportFallback;
    return updated;
}

} // namespace engine::vpn_client

/*
 * Translates between the host's C records and the engine's types. Options go in with their texts
 * copied into strings, so the engine doesn't depend on the host's memory afterwards. Callbacks are
 * wrapped so that a null one can be called without harm. Tunnel addresses come back out as
 * fixed-size records.
 */
#include "engine/api/VPNUtil.h"

#include "engine/vpn-client/event/EventQueue.h"
#include "platform/IpPrefix.h"

#include <algorithm>
#include <cstring>

namespace engine::api {

using platform::fail;
using platform::Result;

namespace {

// Fixed numbers of the host interface, not the system's AF_ constants, which differ between
// platforms.
constexpr std::uint8_t familyIPv4 = 2, familyIPv6 = 30;

/// From "10.8.0.2/16".
Result<VPNAddress> setVPNAddress(const std::string& cidr) {
    const auto prefix = platform::IpPrefix::parse(cidr);
    if (!prefix) return fail("invalid CIDR address: " + cidr);
    VPNAddress address{};
    // An IPv6 /128 therefore arrives as 127, the largest int8_t, while a /16 stays 16.
    address.addr_mask = static_cast<std::int8_t>(std::min(prefix->length, 127)); // the record has no room for more
    if (const auto ipv4 = prefix->asIPv4()) {
        address.sa_family = familyIPv4;
        std::memcpy(address.ipv4, &*ipv4, sizeof address.ipv4);
    } else {
        address.sa_family = familyIPv6;
        std::ranges::copy(prefix->address, address.ipv6);
    }
    return address;
}

} // namespace

void setEventHook(Hook hook) {
    // A null hook is installed as well and drops the events, which ends the reports to an earlier
    // hook.
    event::SetHook([hook](event::Code code, std::string text) {
        if (hook) hook(static_cast<int>(code), text.data());
    });
}

std::function<bool(int)> connCallback(ConnCallback callback) {
    // No callback counts as success; false would mean that the socket couldn't be kept out of the
    // tunnel.
    return [callback](int descriptor) { return !callback || callback(descriptor); };
}

vpn_client::Options parseConnectOptions(const ConnectOptions& options) {
    vpn_client::Options parsed;
    parsed.Tunnel.TunName = textOrEmpty(options.tun_name);
    parsed.Tunnel.TunFd = options.tun_fd;
    // The same function serves a reconnect, so both calls read these fields alike.
    parsed.Dynamic = parseDynamicConnectionOptions(options.dynamic_opts);
    parsed.ServerConnCallback = connCallback(options.server_conn_cb);
    // Only the upper end is limited here: 100 becomes 64, while 0 and negative counts pass
    // unchanged.
    parsed.WorkerCount = std::min<int>(options.snd_rcv_worker_count, EngineMostWorkers);
    return parsed;
}

vpn_client::DynamicOptions parseDynamicConnectionOptions(const DynamicConnectionOptions& options) {
    return {
        .Username = textOrEmpty(options.username),
        .Password = textOrEmpty(options.password),
        .SelfHealingAPIAddress = textOrEmpty(options.selfhealing_api_address),
        .SelfHealingAPIHostname = textOrEmpty(options.selfhealing_api_hostname),
        .SelfhealingAPIPort = options.selfhealing_api_port,
        .SelfHealingTimeout = options.selfhealing_timeout,
        .SelfHealingCheckInterval = options.selfhealing_check_interval,
        .ServerHostname = textOrEmpty(options.server_hostname),
        .ServerAddress = textOrEmpty(options.server_address),
        .ServerTimeout = options.server_timeout,
        .Transport = static_cast<vpn_client::TransportType>(options.transport),
        .EnableControlTransportFallback = options.enable_control_transport_fallback,
        .LinkMTU = options.link_mtu,
    };
}

// Both addresses are parsed before anything is written, so on failure the response keeps what it
// held.
Result<> fillTunData(ConnectResponse& response, const vpn_client::TunData& data) {
    auto internal = setVPNAddress(data.InternalAddress);
    if (!internal) return fail("parse internal address", internal.error());
    auto peer = setVPNAddress(data.PeerAddress);
    if (!peer) return fail("parse internal address", peer.error());
    response.internal = *internal;
    response.peer = *peer;
    response.tun_mtu = static_cast<int>(data.TunMTU);
    return {};
}

} // namespace engine::api

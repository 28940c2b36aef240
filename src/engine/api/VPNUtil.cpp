#include "engine/api/VPNUtil.h"

#include "engine/vpn-client/event/EventQueue.h"

#include <algorithm>
#include <arpa/inet.h>
#include <charconv>

namespace engine::api {

using platform::fail;
using platform::Result;

namespace {

constexpr std::uint8_t familyIPv4 = 2, familyIPv6 = 30;

/// From "10.8.0.2/16".
Result<VPNAddress> setVPNAddress(const std::string& cidr) {
    const auto malformed = [&] { return fail("invalid CIDR address: " + cidr); };
    const std::size_t slash = cidr.find('/');
    if (slash == std::string::npos) return malformed();
    int prefix = -1;
    const char* end = cidr.data() + cidr.size();
    if (std::from_chars(cidr.data() + slash + 1, end, prefix).ptr != end) return malformed();

    const std::string text = cidr.substr(0, slash);
    VPNAddress address{};
    in6_addr bytes{};
    const bool isIPv4 = ::inet_pton(AF_INET, text.c_str(), address.ipv4) == 1;
    if (!isIPv4 && ::inet_pton(AF_INET6, text.c_str(), &bytes) != 1) return malformed();
    if (prefix < 0 || prefix > (isIPv4 ? 32 : 128)) return malformed();
    address.addr_mask = static_cast<std::int8_t>(std::min(prefix, 127)); // the record has no room for more
    address.sa_family = isIPv4 || IN6_IS_ADDR_V4MAPPED(&bytes) ? familyIPv4 : familyIPv6;
    if (!isIPv4 && address.sa_family == familyIPv4)
        std::copy_n(bytes.s6_addr + 12, 4, address.ipv4);
    else if (!isIPv4)
        std::copy_n(bytes.s6_addr, 16, address.ipv6);
    return address;
}

} // namespace

void setEventHook(Hook hook) {
    event::SetHook([hook](event::Code code, std::string text) {
        if (hook) hook(static_cast<int>(code), text.data());
    });
}

std::function<bool(int)> connCallback(ConnCallback callback) {
    return [callback](int descriptor) { return callback && callback(descriptor); };
}

vpn_client::Options parseConnectOptions(const ConnectOptions& options) {
    vpn_client::Options parsed;
    parsed.Tunnel.TunName = textOf(options.tun_name);
    parsed.Tunnel.TunFd = options.tun_fd;
    parsed.Dynamic = parseDynamicConnectionOptions(options.dynamic_opts);
    parsed.ServerConnCallback = connCallback(options.server_conn_cb);
    parsed.WorkerCount = options.snd_rcv_worker_count;
    return parsed;
}

vpn_client::DynamicOptions parseDynamicConnectionOptions(const DynamicConnectionOptions& options) {
    return {
        .Username = textOf(options.username),
        .Password = textOf(options.password),
        .SelfHealingAPIAddress = textOf(options.selfhealing_api_address),
        .SelfHealingAPIHostname = textOf(options.selfhealing_api_hostname),
        .SelfhealingAPIPort = options.selfhealing_api_port,
        .SelfHealingTimeout = options.selfhealing_timeout,
        .SelfHealingCheckInterval = options.selfhealing_check_interval,
        .ServerHostname = textOf(options.server_hostname),
        .ServerAddress = textOf(options.server_address),
        .ServerTimeout = options.server_timeout,
        .Transport = static_cast<vpn_client::TransportType>(options.transport),
        .EnableControlTransportFallback = options.enable_control_transport_fallback,
        .LinkMTU = options.link_mtu,
    };
}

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

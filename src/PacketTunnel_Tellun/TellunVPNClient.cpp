/*
 * Wraps the engine's C interface: options become the engine's structs, and its numbers become
 * results, texts and log lines. Most calls run on queue_ while the caller waits; the changes of
 * filter categories and cache go to the engine directly. In the other direction, the engine's
 * callbacks find the closures of the current client in a slot shared by the whole process, which
 * the constructor fills and the destructor clears. Events, log lines and blocked names hop to the
 * main queue, while the question about a socket is answered on the engine's own thread.
 */
#include "PacketTunnel_Tellun/TellunVPNClient.h"

#include "PacketTunnel_Tellun/LogTunnel.h"
#include "PacketTunnel_Tellun/TellunVPNEventHandler.h"
#include "PacketTunnel_Tellun/TunnelInterface.h"
#include "PacketTunnel_Tellun/network/NetworkUtilities.h"
#include "engine/api/engine.h"
#include "platform/Published.h"

#include <arpa/inet.h>
#include <fmt/chrono.h>

namespace kestovane {

namespace {

using Preference = ControlTransportPreference;

/// The engine counts its transports from 1, in the order of the preferences. Without one, TCP 443 is tried first.
ControlTransport engineTransport(std::optional<Preference> preference) {
    return static_cast<ControlTransport>(preference.value_or(Preference::tcp443)) + 1;
}
// The way back from engineTransport. Whatever is neither 1 nor 3 reads as tcp443, so a number that
// the engine doesn't define goes unnoticed here.
Preference preferenceOf(int transport) {
    return transport == 1 ? Preference::tcp17000 : transport == 3 ? Preference::quic : Preference::tcp443;
}
// The range is checked before the cast and before preferenceOf: 4 gives "unknown(4)" and not the
// name of tcp443.
std::string transportName(std::int64_t transport) {
    if (transport < 1 || transport > 3) return fmt::format("unknown({})", transport);
    return std::string(coding::rawValue(preferenceOf(static_cast<int>(transport))));
}

// Null says that there is no text, which an empty string would not. The pointer is good as long as
// the optional lives and isn't changed.
const char* textOrNull(const std::optional<std::string>& text) { return text ? text->c_str() : nullptr; }

/// Points into `options`.
DynamicConnectionOptions engineOptions(const TellunVPNClient::DynamicOptions& options) {
    // An absent number becomes 0. Fallback is on in every request, so the transport asked for is
    // only where the engine starts, and callers have to read the one used from the response.
    return {
        .username = options.username.c_str(),
        .password = options.password.c_str(),
        .server_hostname = options.serverHostname.c_str(),
        .server_address = textOrNull(options.serverAddress),
        .selfhealing_api_address = textOrNull(options.selfhealingAPIAddress),
        .selfhealing_api_hostname = textOrNull(options.selfhealingAPIHostname),
        .selfhealing_api_port = options.selfhealingAPIPort.value_or(0),
        .selfhealing_timeout = options.selfhealingTimeout.value_or(0),
        .selfhealing_check_interval = options.selfhealingCheckInterval.value_or(0),
        .server_timeout = options.serverTimeout,
        .transport = engineTransport(options.preferredControlTransport),
        .enable_control_transport_fallback = true,
        .link_mtu = options.linkMTU,
    };
}

// Starts with the requested transport, so that a call that fails without filling in the response
// is still logged with that one and not as "unknown(0)".
ConnectResponse emptyResponse(ControlTransport requested) {
    ConnectResponse response{};
    response.transport = static_cast<int>(requested);
    return response;
}

// Copies the addresses out as text, so the result doesn't depend on the response, which is a local
// of the caller.
TellunVPNClient::RoutingData routingData(const ConnectResponse& response) {
    return {TellunVPNClient::vpnAddressToString(response.internal), response.internal.addr_mask,
            TellunVPNClient::vpnAddressToString(response.peer), response.peer.addr_mask, response.tun_mtu};
}

/// Of the connect that has just failed on this thread.
std::string explanation(const TellunVPNClient::DynamicOptions& options, platform::Date now) {
    // connect calls this within the same block on queue_ as the failed VPNClientConnect, which
    // keeps both on one thread.
    const int failure = VPNClientConnectFailure();
    // These three codes leave open whether anything answered, so only with them is the local
    // network looked at first. With refused credentials, for example, something did answer, and a
    // missing network can't be the cause.
    const bool isReached =
        failure != EngineFailureUnknown && failure != EngineFailureNoAnswer && failure != EngineFailureNoNetwork;
    if (!isReached && NetworkUtilities::isOnlineWithoutIPv4()) return NetworkUtilities::noIPv4;
    if (!isReached && !NetworkUtilities::networkFingerprint({})) return NetworkUtilities::noNetwork;
    if (!options.serverAddress) return "no address can be found for " + options.serverHostname;
    switch (failure) {
    case EngineFailureNoAnswer: return "the server doesn't answer";
    case EngineFailureUntrusted: // a hotel answers in the server's place; a machine without a battery wakes up in 1970
        return fmt::format("this machine doesn't trust the server's TLS certificate: the authority that signed it may "
                           "have to be added (update-ca-certificates), the network may want a sign-in first, or the "
                           "date ({:%F}) may be wrong",
                           fmt::gmtime(static_cast<std::time_t>(now.secondsSince1970)));
    case EngineFailureForeignRoot:
        return "the root certificate that this program was built with doesn't vouch for the server "
               "(TELLUN_PINNED_ROOT)";
    case EngineFailureCredentials: return "the server refuses this username or password";
    case EngineFailureRefused: return "the server refuses the connection";
    case EngineFailureNoNetwork: return "no network leads to the server";
    default: return "the connection to the server failed";
    }
}

std::string addresses(const TellunVPNClient::RoutingData& data) {
    return fmt::format("Internal: {}/{}, Peer: {}/{}", data.internalAddress, data.internalAddressMask, data.peerAddress,
                       data.peerAddressMask);
}

} // namespace

// The engine's callbacks carry no context: they find the client's closures here. The engine's threads may call at any
// time, also while the client goes.
struct TellunVPNClient::Callbacks {
    // Held by shared_ptr through the slot, so a callback that has loaded the closures can finish
    // with them even if the client goes meanwhile.
    std::shared_ptr<TellunVPNEventHandler> eventHandler;
    WebsiteBlockedHandler websiteBlocked;

    // Allocated once and never freed: a static object would be destroyed at exit, while threads of
    // the engine may still read it.
    static platform::Published<Callbacks>& current() {
        static auto& current = *new platform::Published<Callbacks>;
        return current;
    }

    /// Runs `body` with the current closures, on the main queue.
    static void post(std::function<void(Callbacks&)> body) {
        // The slot is read when the block runs, not when it is posted. What was still waiting when
        // the client went is dropped, and what comes after a change of client goes to the new one.
        platform::Queue::main().async([body = std::move(body)] {
            if (auto callbacks = current().load()) body(*callbacks);
        });
    }

    // The text is copied before the hop, because the block runs after this function has returned
    // to the engine.
    static void logLine(void*, int, char* text) {
        if (!text) return;
        post([line = std::string(text)](Callbacks&) { logTunnel("VPN: {}", line); });
    }

    static void event(int number, char* text) {
        // Numbers from 0 to 13 are cast; -1 or 14 becomes EventCode::unknown and is still logged
        // and handled. A null text becomes an empty one.
        post([code = number >= 0 && number <= 13 ? static_cast<EventCode>(number) : EventCode::unknown,
              data = std::string(text ? text : "")](Callbacks& callbacks) {
            logTunnel("Event: {} data: {}", coding::caseName(code), data);
            callbacks.eventHandler->handle(code, data);
        });
    }

    // Has to answer at once, since the engine waits for the result, so it can't go through post.
    // Without a client it answers false and leaves the socket as it is. A socket to the server
    // that went through the tunnel would send the tunnel's own packets back into it.
    static bool bypassTunnel(int descriptor) {
        if (!current().load()) return false;
        logTunnel("Bypassing tunnel for server socket (fd: {})", descriptor);
        return NetworkUtilities::bypassTunnelForSocket(descriptor);
    }

    // The form for connect, with a log line on either side. The MTU discovery passes bypassTunnel
    // itself.
    static bool serverSocket(int descriptor) {
        logTunnel("C callback invoked for fd: {}", descriptor);
        bool bound = bypassTunnel(descriptor);
        logTunnel("C callback result for fd {}: {}", descriptor, bound);
        return bound;
    }

    static void blocked(void*, char* domain, std::uint64_t categories) {
        if (!domain) return;
        post([name = std::string(domain), categories](Callbacks& callbacks) {
            callbacks.websiteBlocked(name, categories);
        });
    }
};

TellunVPNClient::TellunVPNClient(std::shared_ptr<TellunVPNEventHandler> eventHandler,
                                 WebsiteBlockedHandler websiteBlocked, platform::Clock& clock)
    : queue_("com.kestovane.vpnclient", clock),
      callbacks_(std::make_shared<Callbacks>(Callbacks{std::move(eventHandler), std::move(websiteBlocked)})) {
    // Comes before the logger is set, as post drops lines while the slot is empty. It also takes
    // the place of an earlier client's closures.
    Callbacks::current().store(callbacks_);
    logTunnel("TellunVPNClient initialized");
    VPNClientSetLogger(nullptr, Callbacks::logLine);
    logTunnel("Logger callback configured");
    // These two go along with each connect.
    logTunnel("Event hook callback configured");
    logTunnel("Server connection callback configured");
}

// Clears the slot only if it still holds this client's closures. If client B is made before client
// A goes, A finds B's there and leaves them, or B would hear nothing more from the engine.
TellunVPNClient::~TellunVPNClient() {
    if (Callbacks::current().load() == callbacks_) Callbacks::current().store(nullptr);
}

// Blocks until the engine has answered. Only 1 is success; any other number becomes an error with
// a text for the user. The transport in the result is the one that was used, which after a
// fallback differs from the preferred one.
platform::Result<TellunVPNClient::ConnectResult> TellunVPNClient::connect(std::int32_t tunFd, const Options& options) {
    return queue_.sync([&]() -> platform::Result<ConnectResult> {
        const DynamicOptions& dynamic = options.dynamicOptions;
        logTunnel("Connecting with tunFd: {}, server: {}", tunFd, dynamic.serverHostname);
        // Holds pointers into options and no copies. They stay good for the call because sync
        // keeps the caller, and with it options, waiting.
        const ConnectOptions request = {
            .tun_fd = tunFd,
            .dynamic_opts = engineOptions(dynamic),
            .server_conn_cb = Callbacks::serverSocket,
            .event_hook_cb = Callbacks::event,
            .tun_name = options.tunName.c_str(),
            .snd_rcv_worker_count = options.workerCount,
        };
        const ControlTransport transport = request.dynamic_opts.transport;
        const std::string preferred(
            dynamic.preferredControlTransport ? coding::rawValue(*dynamic.preferredControlTransport) : "default");
        logTunnel("Starting control transport: {} [with value: {}]", transportName(transport), preferred);

        ConnectResponse response = emptyResponse(transport);
        logTunnel("Calling VPNClientConnect with link_mtu: {}", dynamic.linkMTU);
        const int result = VPNClientConnect(request, &response);
        // Logged before the result is looked at, so that a failed attempt names its transport too.
        logUsedTransport(response.transport, "VPNClientConnect");
        if (result != 1) {
            logTunnelError("VPNClientConnect failed with result: {}", result);
            return platform::fail(explanation(dynamic, queue_.clock().date()));
        }
        ConnectResult connected{routingData(response), preferenceOf(response.transport)};
        logTunnel("VPNClientConnect succeeded - {}, link_mtu: {}, library tun_mtu: {} (not applied)",
                  addresses(connected.routingData), dynamic.linkMTU, response.tun_mtu);
        return connected;
    });
}

// Takes only the dynamic options: the tunnel's descriptor, its name and the number of workers are
// given with connect alone. The engine answers 1 for success with the routing as it was, and 2 for
// success with new addresses, which the caller then finds in the result. Anything else gives a
// default result, without the explanation that connect adds.
TellunVPNClient::ReconnectResult TellunVPNClient::reconnect(const DynamicOptions& options) {
    return queue_.sync([&]() -> ReconnectResult {
        logTunnel("Reconnecting to server: {}...", options.serverHostname);
        const DynamicConnectionOptions request = engineOptions(options);
        const std::string preferred(
            options.preferredControlTransport ? coding::rawValue(*options.preferredControlTransport) : "default");
        logTunnel("Reconnect starting control transport: {} [with value: {}]", transportName(request.transport),
                  preferred);

        ConnectResponse response = emptyResponse(request.transport);
        const int result = VPNClientReconnect(request, false, &response);
        logUsedTransport(response.transport, "VPNClientReconnect");
        if (result == 2) {
            const RoutingData data = routingData(response);
            logTunnel("VPNClientReconnect succeeded with routing change - {}", addresses(data));
            return {ReconnectResult::successRoutingChanged, preferenceOf(response.transport), data};
        }
        if (result == 1) {
            logTunnel("VPNClientReconnect succeeded");
            return {ReconnectResult::success, preferenceOf(response.transport), {}};
        }
        logTunnelError("VPNClientReconnect failed with result: {}", result);
        return {};
    });
}

bool TellunVPNClient::disconnect() {
    return queue_.sync([] {
        logTunnel("Disconnecting...");
        const int result = VPNClientDisconnect();
        if (result == 1)
            logTunnel("VPNClientDisconnect succeeded");
        else
            logTunnelError("VPNClientDisconnect failed with result: {}", result);
        return result == 1;
    });
}

// Here 0 is success, unlike in connect and disconnect, where it is 1. On false,
// attemptSelfhealOrReconnect goes on to a reconnect if the tunnel is still in doubt.
bool TellunVPNClient::triggerSelfhealingCheck() {
    return queue_.sync([] {
        logTunnel("Attempting selfhealing...");
        const int result = CheckSelfhealing(true);
        if (result == 0)
            logTunnel("CheckSelfhealing succeeded");
        else
            logTunnelError("CheckSelfhealing failed with result: {}", result);
        return result == 0;
    });
}

// Tells a tunnel that carries nothing (2) from a client that isn't connected (3), about which the
// check can't say anything. Other numbers mean that the check itself failed.
TellunVPNClient::NetworkAvailability TellunVPNClient::isNetworkAvailable() {
    return queue_.sync([] {
        const int answer = IsNetworkAvailable();
        switch (answer) {
        case 1: logTunnel("Network is available"); return NetworkAvailability::available;
        case 2: logTunnelWarning("Network is unavailable"); return NetworkAvailability::unavailable;
        case 3:
            logTunnelWarning("Network availability indeterminate — client not in connected state");
            return NetworkAvailability::indeterminate;
        default:
            logTunnelError("IsNetworkAvailable failed with result: {}", answer);
            return NetworkAvailability::failed;
        }
    });
}

// Stays off queue_ itself, because each isNetworkAvailable goes there with sync. An error needs
// two answers of "unavailable" in a row, or one of "failed", which isn't asked again. Unavailable
// and then available passes, and so does indeterminate, since it is no evidence against the
// tunnel.
platform::Result<> TellunVPNClient::checkTraffic() {
    NetworkAvailability found = isNetworkAvailable();
    // Over a bad radio link the first check often fails.
    if (found == NetworkAvailability::unavailable) found = isNetworkAvailable();
    switch (found) {
    case NetworkAvailability::unavailable:
        return platform::fail(providerError(4, "Network is unavailable",
                                            "the server answers, but nothing comes through the tunnel: the network "
                                            "seems to block UDP, or the server leads to none of the hosts that are "
                                            "checked (networkCheckTargets)"));
    case NetworkAvailability::failed:
        return platform::fail(providerError(5, "Network availability undetermined",
                                            "it can't be told whether anything comes through the tunnel"));
    case NetworkAvailability::indeterminate: logTunnel("Network availability indeterminate — proceeding"); break;
    case NetworkAvailability::available: break;
    }
    return {};
}

std::optional<std::int32_t> TellunVPNClient::discoverLinkMTU(const std::string& serverIP) {
    return queue_.sync([&]() -> std::optional<std::int32_t> {
        // The probes have to leave over the physical network, hence the bypass: inside the tunnel
        // they would measure another path than the one that its packets take.
        const int answer = DiscoverMTU(serverIP.c_str(), smallestLinkMTU, Callbacks::bypassTunnel);
        // Covers error codes below the limit as well as links that are too small. An answer of
        // exactly smallestLinkMTU is good, and one above largestLinkMTU is cut down to it.
        if (answer < smallestLinkMTU) {
            logTunnelWarning("DiscoverMTU failed for {}: {}", serverIP, answer);
            return std::nullopt;
        }
        const std::int32_t mtu = std::min(answer, largestLinkMTU);
        logTunnel("DiscoverMTU: link MTU {} towards {}, using {}", answer, serverIP, mtu);
        return mtu;
    });
}

// MARK: the DNS filter

std::int32_t TellunVPNClient::startWebContentBlocker(std::uint64_t categories, const std::string& credentials,
                                                     const std::string& serverUrl,
                                                     const std::optional<std::string>& serverName) {
    return queue_.sync([&] {
        BlockedCallbackHolder blocked{Callbacks::blocked, nullptr};
        // The braces set every field to zero, so that one not assigned below has a defined value.
        DNSFilterOptions options{};
        options.server_url = serverUrl.c_str();
        options.server_name = textOrNull(serverName);
        options.credentials = credentials.c_str();
        options.categories = categories;
        options.blocked = &blocked;
        const int status = VPNClientEnableDNSFilter(&options);
        // The status is only put into words here and goes back to the caller as it is: 0 is
        // success, and 1 means that the engine has to be connected first.
        switch (status) {
        case 0: logTunnel("VPNClientEnableDNSFilter succeeded"); break;
        case 1: logTunnelError("VPNClientEnableDNSFilter failed: VPN client not running"); break;
        case 2: logTunnelError("VPNClientEnableDNSFilter failed: invalid filter options or credentials"); break;
        case 3: logTunnelError("VPNClientEnableDNSFilter failed: could not enable filter"); break;
        default: logTunnelError("VPNClientEnableDNSFilter failed with unexpected status: {}", status);
        }
        return status;
    });
}

std::int32_t TellunVPNClient::stopWebContentBlocker() {
    return queue_.sync([] {
        const int status = VPNClientDisableDNSFilter();
        // There are no options that could be invalid, so 2 has no case of its own and counts as
        // unexpected.
        switch (status) {
        case 0: logTunnel("VPNClientDisableDNSFilter succeeded"); break;
        case 1: logTunnelError("VPNClientDisableDNSFilter failed: VPN client not running"); break;
        case 3: logTunnelError("VPNClientDisableDNSFilter failed: could not disable filter"); break;
        default: logTunnelError("VPNClientDisableDNSFilter failed with unexpected status: {}", status);
        }
        return status;
    });
}

// Doesn't go through queue_, so it needn't wait for a connect or a check under way there. The
// filter gets the new categories without being started again.
void TellunVPNClient::updateCategories(std::uint64_t categories) {
    DNSFilterSetCategories(categories);
    logTunnel("DNSFilterSetCategories updated to {}", categories);
}

void TellunVPNClient::invalidateWebContentBlockerCache() {
    DNSFilterInvalidateCache();
    logTunnel("DNSFilterInvalidateCache called");
}

// MARK: texts

std::string TellunVPNClient::RoutingData::description() const {
    return fmt::format("RoutingData(internal: {}/{}, peer: {}/{}, tunMTU: {})", internalAddress, internalAddressMask,
                       peerAddress, peerAddressMask, tunMTU);
}

std::string TellunVPNClient::vpnAddressToString(const VPNAddress& address) {
    char text[INET6_ADDRSTRLEN];
    if (address.sa_family == 2) return ::inet_ntop(AF_INET, address.ipv4, text, sizeof text);
    if (address.sa_family == 30) return ::inet_ntop(AF_INET6, address.ipv6, text, sizeof text);
    logTunnelWarning("Unknown address family: {}", address.sa_family);
    return "0.0.0.0";
}

std::string TellunVPNClient::subnetMaskString(int prefixLength) {
    const auto length = static_cast<unsigned>(prefixLength);
    const std::uint32_t mask = length == 0 ? 0 : length > 32 ? ~0u : ~0u << (32 - length);
    return fmt::format("{}.{}.{}.{}", mask >> 24, mask >> 16 & 255, mask >> 8 & 255, mask & 255);
}

void TellunVPNClient::logUsedTransport(int transport, const std::string& operation) const {
    logTunnel("{} used transport [with value: {}]", operation, transportName(transport));
}

} // namespace kestovane

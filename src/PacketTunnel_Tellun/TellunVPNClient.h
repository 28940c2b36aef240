#pragma once
// The engine's VPN client, as tunnel control knows it. It turns option values into the engine's records and results
// back into values, and moves the engine's callbacks to the threads where they belong: log lines, events and blocked
// domains to the main queue, new server sockets to the socket callback, at once.

#include "KRModels/AppFoundation/Constants.h"
#include "KRModels/connection/ControlTransportPreference.h"
#include "platform/Queue.h"

#include <memory>
#include <optional>
#include <string>

struct VPNAddress;
struct ConnectResponse;
struct DynamicConnectionOptions;

namespace kestovane {

class TellunVPNEventHandler;

/// Of the physical link, as the tunnel can use it.
inline constexpr std::int32_t smallestLinkMTU = 1380, largestLinkMTU = Constants::VPN::tellunDefaultLinkMTU;

/// What the content blocker asks of the VPN's own DNS filter. Status 0 is success.
class TellunWebContentBlockerAdapterProtocol {
public:
    virtual ~TellunWebContentBlockerAdapterProtocol() = default;
    virtual std::int32_t startWebContentBlocker(std::uint64_t categories, const std::string& credentials,
                                                const std::string& serverUrl,
                                                const std::optional<std::string>& serverName) = 0;
    virtual std::int32_t stopWebContentBlocker() = 0;
    virtual void updateCategories(std::uint64_t categories) = 0;
    virtual void invalidateWebContentBlockerCache() = 0;
    /// The queue that engine calls run on.
    virtual platform::Queue& engineQueue() = 0;
};

/// Operations run one at a time, on `engineQueue`, and block their caller until the engine has answered. Only the
/// filter's categories and its memory change at once, on the calling thread; whoever needs several of the content
/// blocker's operations in a row runs them on that queue. One instance serves the whole process.
class TellunVPNClient : public TellunWebContentBlockerAdapterProtocol {
public:
    /// The engine's events, by its numbers 0 to 13.
    CODING_NESTED_ENUM_NAMES(EventCode, unknown, rekeyProcessStarted, rekeyProcessFinished, rekeyInitiated,
                             rekeySuccess, rekeyFailure, nonetCheckSuccess, nonetCheckFailure, nonetCheckError,
                             selfhealingStarted, selfhealingFinished, selfhealingNeedReconnect, selfhealingFailure,
                             sessionExpiredNeedReconnect)

    /// What may change from one connection to the next.
    struct DynamicOptions {
        std::string username;
        std::string password;
        std::string serverHostname;
        std::optional<std::string> serverAddress;
        std::optional<std::string> selfhealingAPIAddress;
        std::optional<std::string> selfhealingAPIHostname;
        std::optional<std::int32_t> selfhealingAPIPort;
        std::optional<std::int32_t> selfhealingTimeout;       // seconds
        std::optional<std::int32_t> selfhealingCheckInterval; // seconds
        std::int32_t serverTimeout = 0;                       // seconds
        std::int32_t linkMTU = 0;
        std::optional<ControlTransportPreference> preferredControlTransport;
    };
    struct Options {
        DynamicOptions dynamicOptions;
        std::string tunName;
        std::int32_t workerCount = 1;
    };

    struct RoutingData {
        std::string internalAddress;
        int internalAddressMask = 0; // prefix length
        std::string peerAddress;
        int peerAddressMask = 0;
        std::int32_t tunMTU = 0;

        /// "RoutingData(internal: 10.8.0.2/16, peer: 10.8.0.1/32, tunMTU: 1400)"
        std::string description() const;
        friend bool operator==(const RoutingData&, const RoutingData&) = default;
    };
    struct ConnectResult {
        RoutingData routingData;
        ControlTransportPreference usedTransport;
    };
    struct ReconnectResult {
        enum Kind { success, successRoutingChanged, error };
        Kind kind = error;
        ControlTransportPreference usedTransport{};
        RoutingData routingData; // only when it changed
    };
    CODING_NESTED_ENUM_NAMES(NetworkAvailability, available, unavailable, indeterminate, failed)

    using WebsiteBlockedHandler = std::function<void(const std::string& domain, std::uint64_t categories)>;

    /// Registers the engine's logger: the first call into the engine.
    TellunVPNClient(std::shared_ptr<TellunVPNEventHandler> eventHandler, WebsiteBlockedHandler websiteBlockedHandler,
                    platform::Clock& clock = platform::Clock::system());
    ~TellunVPNClient() override;

    /// The error's text is for the user.
    virtual platform::Result<ConnectResult> connect(std::int32_t tunFd, const Options& options);
    virtual ReconnectResult reconnect(const DynamicOptions& options);
    virtual bool disconnect();
    virtual NetworkAvailability isNetworkAvailable();
    /// Fails when nothing answers through the tunnel.
    platform::Result<> checkTraffic();
    /// True when the engine took the request; its events tell the outcome.
    virtual bool triggerSelfhealingCheck();
    /// Between the smallest and the largest; nothing when no such packet reaches the server.
    virtual std::optional<std::int32_t> discoverLinkMTU(const std::string& serverIP);

    std::int32_t startWebContentBlocker(std::uint64_t categories, const std::string& credentials,
                                        const std::string& serverUrl,
                                        const std::optional<std::string>& serverName) override;
    std::int32_t stopWebContentBlocker() override;
    void updateCategories(std::uint64_t categories) override;
    void invalidateWebContentBlockerCache() override;
    platform::Queue& engineQueue() override { return queue_; }

    /// Dotted quad; all ones for a length outside 0 to 32.
    static std::string subnetMaskString(int prefixLength);
    static std::string vpnAddressToString(const VPNAddress& address);

private:
    struct Callbacks;
    void logUsedTransport(int transport, const std::string& operation) const;

    platform::Queue queue_;
    std::shared_ptr<Callbacks> callbacks_;
};

} // namespace kestovane

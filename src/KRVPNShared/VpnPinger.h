#pragma once

#include "KRModels/network/Pellowen.h"
#include "KRVPNShared/DNSResolver.h"

#include <variant>

namespace kestovane {

struct PingerDestination {
    struct Ip {
        std::string address; // IPv4
    };
    struct Hostname {
        std::string name;
    };
    std::variant<Ip, Hostname> value;

    static PingerDestination ip(std::string address) { return {Ip{std::move(address)}}; }
    static PingerDestination hostname(std::string name) { return {Hostname{std::move(name)}}; }
    const std::string& description() const;
};

struct VpnPingerError {
    static const platform::Error invalidInterval, invalidTimeout, invalidFailAfter, invalidPingRetryCount,
        noDestinations;
    static const platform::Error dnsResolutionFailed; // of a name; counts as an echo that failed
};

/// Finds out, again and again, whether the network answers. A round sends one echo after the other, each to the next
/// destination, until one is answered or too many have failed. Any thread may call, the handlers included.
///
/// Needs the right to open raw sockets: root's, or the capability CAP_NET_RAW.
class VpnPinger : public std::enable_shared_from_this<VpnPinger> {
public:
    /// Fails without that right. Names are looked up by the resolver, when one is given, at its first server; else by
    /// the system.
    static platform::Result<std::shared_ptr<VpnPinger>>
    create(std::optional<std::string> socketBindToInterface = {},
           std::optional<PingerDNSResolverInfo> dnsResolverInfo = {});

    // Called on the pinger's own queue. Set them before it starts.
    std::function<void()> successHandler; // an echo was answered
    std::function<void(const platform::Error& pingError)> failureHandler; // the round has failed

    /// Begins a round at once, and another every `interval` seconds, when one is given. A round sends at most
    /// `pingRetryCount` echoes and fails with the `failAfter`th that is not answered within `timeout` seconds. Fails
    /// with a VpnPingerError, and then stands still. Rounds don't overlap: while one waits for the address of a name,
    /// the next ones are left out.
    platform::Result<> startPinging(std::vector<PingerDestination> destinations, std::optional<double> interval,
                                    double timeout, std::int64_t failAfter, std::int64_t pingRetryCount);
    /// The next start goes on with the destination whose turn it is.
    void pausePinging();
    /// The next start begins with the first destination.
    void stopPinging();

private:
    using Pellowen = KRModels::Pellowen;
    using Lookup = platform::Result<Pellowen::Destination>;

    explicit VpnPinger(std::optional<PingerDNSResolverInfo>);

    // On the queue.
    void abandonEcho();
    void sendSinglePing();
    void lookUp(const std::string& hostname, std::function<void(const Lookup&)> settled) const;
    void startEcho(const Pellowen::Destination& destination);
    void handleResponse(const std::optional<platform::Error>& error);

    const std::optional<PingerDNSResolverInfo> dnsResolverInfo_;
    std::vector<PingerDestination> pingDestinations_;
    double timeout_ = 2;
    std::int64_t failAfterCount_ = 1, failCount_ = 0;
    std::int64_t pingRetryCount_ = 1, currentPingCount_ = 1; // the number of the next echo
    std::uint64_t echo_ = 0; // tells what belongs to the echo under way from what comes late
    bool isInRound_ = false;

    platform::Queue serial_{"VpnPinger"};
    platform::Source dispatchTimer_;
    std::unique_ptr<Pellowen> pingService_;
};

} // namespace kestovane

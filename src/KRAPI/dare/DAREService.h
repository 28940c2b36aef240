#pragma once
// The service inside the VPN's network that reroutes a user's traffic, as the tunnel sees it.

#include "KRModels/connection/DARESettings.h"
#include "platform/Promise.h"

#include <map>

namespace kestovane {

/// What the service says of the traffic's road.
struct SDNStatus {
    bool enabled = false;
    std::optional<DARESdnUnit> currentSdnUnit;
    std::string currentIp;
    std::optional<platform::Date> nextRotation;
    std::map<std::string, std::optional<DARESdnUnit>> capabilities; // the units on offer, by identifier

    /// Seconds from now; negative when it is over.
    std::optional<double> nextLocationRotationIn(const platform::Clock& clock = platform::Clock::system()) const;
    /// True without a unit.
    bool isUnitAvailable(const std::optional<DARESdnUnit>& unit) const;
    std::string description() const;
};

struct IPRotatorStatus {
    bool enabled = false;
    bool available = false;
    std::optional<DARESdnUnit> currentSdnUnit;
    std::optional<platform::Date> nextRotation;

    static IPRotatorStatus from(const SDNStatus& status, const std::optional<DARESdnUnit>& expectedSdnRotatorUnit);
    std::optional<double> nextRotationIn(const platform::Clock& clock = platform::Clock::system()) const;
    friend bool operator==(const IPRotatorStatus&, const IPRotatorStatus&) = default;
};

struct MultihopStatus {
    bool enabled = false;
    std::optional<DARESdnUnit> currentSdnUnit;
    std::optional<std::string> currentIp;

    static MultihopStatus from(const SDNStatus& status, const std::optional<DARESdnUnit>& expectedSdnMultihopUnit);
};

enum class SDNServerReply { success, failure };

struct DareServiceError {
    static platform::Error serverReplyError(const std::string& status);
    static platform::Error statusReplyError(const std::string& why);
    static const platform::Error connectionUnavailable;
};

/// Safe from any thread. Each promise is settled, at the latest when the service is closed.
class DAREServiceProtocol {
public:
    virtual ~DAREServiceProtocol() = default;

    /// Stays connected from then on, through the given interface alone. Does nothing while it is connected already.
    virtual void connect(const std::optional<std::string>& bindToInterface = {}) = 0;
    /// Ends the calls under way.
    virtual void close() = 0;

    /// Without a unit the traffic leaves as usual. Calls wait 5 seconds for a `connect`.
    virtual platform::Promise<> rerouteToSDNUnit(const std::optional<DARESdnUnit>& unit) = 0;
    virtual platform::Promise<> stopRerouteToSDNUnit() { return rerouteToSDNUnit(std::nullopt); }
    virtual platform::Promise<SDNStatus> getSDNStatus() = 0;
};

} // namespace kestovane

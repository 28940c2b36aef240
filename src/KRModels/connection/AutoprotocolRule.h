#pragma once
// What the automatic mode tries, one protocol after another, until a connection stands.

#include "coding/Enum.h"

#include "KRModels/connection/AutomaticProtocol.h"

namespace kestovane {

/// One way to connect, and how often and how long it may be tried.
struct AutoprotocolRule {
    CODING_NESTED_ENUM_NAMES(Way, ike, openVpn, openVpnTcp, wireGuard, blockPortModeOne, blockPortModeTwo, tellun)
    Way way{};
    std::int64_t tryCount = 0;
    std::int64_t priority = 0; // 1 comes first
    double timeout = 0;        // seconds
    friend bool operator==(const AutoprotocolRule&, const AutoprotocolRule&) = default;

    KRVPNProtocol vpnProtocol() const;
    TransportProtocol transportProtocol() const;
    std::uint16_t port() const;
};

CODING_ENUM_NAMES(DefaultAutoprotocolRules, tellun, ike, openVpn, openVpnTcp, wireGuard)
/// For networks that let only web traffic out.
CODING_ENUM_NAMES(BlockedPortAutoprotocolRules, blockPortModeOne, blockPortModeTwo)

AutoprotocolRule rule(DefaultAutoprotocolRules);
AutoprotocolRule rule(BlockedPortAutoprotocolRules);

struct AutoprotocolAttempt {
    std::int64_t attemptNumber = 0;
    AutoprotocolRule autoprotocolRule;
};

enum class AutoprotocolState {
    tryOtherAttempt,
    autoprotocolStopped,
    autoprotocolConnectedSuccessfully,
    noAttemptsLeft
};

} // namespace kestovane

/*
 * Interprets what the rerouting service reports. An `SDNStatus` holds the full report, and the
 * `from` functions reduce it to what the IP rotator or multihop needs; the rotator's view also
 * depends on the unit expected for it. The error functions put a fixed prefix before the service's
 * reason.
 */
#include "KRAPI/dare/DAREService.h"

#include <fmt/format.h>

namespace kestovane {

using platform::Error;

const Error DareServiceError::connectionUnavailable{"connectionUnavailable"};
Error DareServiceError::serverReplyError(const std::string& status) {
    return Error("DARE_ServerReplyStatus: " + status);
}
Error DareServiceError::statusReplyError(const std::string& why) { return Error("DARE_StatusReply: " + why); }

// A rotation at second 1000 gives 60 when the clock shows 940, and -30 at 1030.
std::optional<double> SDNStatus::nextLocationRotationIn(const platform::Clock& clock) const {
    return nextRotation ? std::optional(*nextRotation - clock.date()) : std::nullopt;
}

bool SDNStatus::isUnitAvailable(const std::optional<DARESdnUnit>& unit) const {
    if (!unit) return true;
    // The unit is present here, so offers with an empty unit never match.
    for (const auto& [identifier, offered] : capabilities)
        if (offered == unit) return true;
    return false;
}

std::string SDNStatus::description() const {
    // The rotation is written in whole seconds since 1970, and of the capabilities only their
    // number.
    return fmt::format("SDNStatus(enabled: {}, currentSdnUnit: {}, currentIp: {}, nextRotation: {}, capabilities: {})",
                       enabled, currentSdnUnit ? currentSdnUnit->rawValue() : "nil", currentIp,
                       nextRotation ? fmt::format("{:.0f}", nextRotation->secondsSince1970) : "nil",
                       capabilities.size());
}

IPRotatorStatus IPRotatorStatus::from(const SDNStatus& status, const std::optional<DARESdnUnit>& expected) {
    // Without the test of `expected`, a missing current unit would equal a missing expected one
    // and count as enabled. `available`, in contrast, is true when no unit is expected.
    return {.enabled = status.enabled && expected && status.currentSdnUnit == expected,
            .available = status.isUnitAvailable(expected),
            .currentSdnUnit = status.currentSdnUnit,
            .nextRotation = status.nextRotation};
}

std::optional<double> IPRotatorStatus::nextRotationIn(const platform::Clock& clock) const {
    return nextRotation ? std::optional(*nextRotation - clock.date()) : std::nullopt;
}

MultihopStatus MultihopStatus::from(const SDNStatus& status, const std::optional<DARESdnUnit>&) {
    // `enabled` is the service's own flag, whichever unit is current.
    return {status.enabled, status.currentSdnUnit, status.currentIp};
}

} // namespace kestovane

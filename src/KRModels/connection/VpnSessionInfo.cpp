/*
 * Updates the address lists of a session record and derives rates and readable durations from its
 * counters and dates. The lists are shared between copies of the record, while the plain counters
 * are read as they are, so the caller holds the owner's lock.
 */
#include "KRModels/connection/VpnSessionInfo.h"

#include <algorithm>
#include <cmath>

namespace kestovane {

namespace {

// Hours aren't carried into days: 7325 seconds give "2h 2min 5s", and 90000 give "25h 0min 0s". A
// negative input puts a minus sign on each part that isn't zero.
std::string durationText(std::int64_t seconds) {
    return std::to_string(seconds / 3600) + "h " + std::to_string(seconds % 3600 / 60) + "min " +
           std::to_string(seconds % 60) + "s";
}

} // namespace

VpnSessionInfo::VpnSessionInfo(std::string id, KRVPNProtocol vpnProtocol, TransportProtocol transportProtocol,
                               bool isAutomaticProtocol, DARESettings dareSettings)
    : dareSettings(std::move(dareSettings)), id_(std::move(id)), vpnProtocol_(vpnProtocol),
      isAutomaticProtocol_(isAutomaticProtocol), transportProtocol_(transportProtocol) {}

void VpnSessionInfo::setAvailableServerIps(const std::vector<std::string>& addresses) {
    // Setting the existing list reaches the copies that share it; a new list is made only when
    // there is none yet.
    if (availableServerIps)
        availableServerIps->set(addresses);
    else
        availableServerIps = addresses;
}

void VpnSessionInfo::appendDialedIp(const std::optional<std::string>& address) {
    // Only the last entry is compared, so dialling A, B, A keeps all three, while A, A keeps one.
    // With an empty list the latest address is absent, which differs from any present one.
    if (address && getLatestIp() != address) ips.append(address);
}

// The list holds optionals, so `last()` yields one optional within another; an empty list and an
// absent last entry both come out as nothing.
std::optional<std::string> VpnSessionInfo::getLatestIp() const { return ips.last().value_or(std::nullopt); }

std::optional<platform::Date> VpnSessionInfo::getLatestWakeTime() const { return wakeDates.last(); }

std::optional<std::int64_t> VpnSessionInfo::getNoNetRate() const {
    // Added as doubles, since the sum of two large counters could overflow an integer. One failed
    // and two successful checks give 33.
    auto checks = static_cast<double>(noNetEventCount) + static_cast<double>(noNetCheckSuccessfulEventCount);
    if (checks <= 0) return std::nullopt;
    return std::llround(static_cast<double>(noNetEventCount) / checks * 100);
}

std::string VpnSessionInfo::getTotalActiveTimeDescription() const { return durationText(totalActiveSessionTime); }
std::string VpnSessionInfo::getTotalSleepTimeDescription() const { return durationText(totalSleepSessionTime); }

std::string VpnSessionInfo::getTotalTimeDescription() const {
    std::int64_t total;
    // A sum overflows only if both terms have the same sign, so the sign of one tells at which end
    // to stop.
    if (__builtin_add_overflow(totalActiveSessionTime, totalSleepSessionTime, &total))
        total = totalActiveSessionTime < 0 ? INT64_MIN : INT64_MAX;
    return durationText(total);
}

std::optional<std::string> VpnSessionInfo::getTimeFromFirstConnect(const platform::Clock& clock) const {
    if (!firstConnectionDate) return std::nullopt;
    double seconds = clock.date() - *firstConnectionDate;
    // Converting a double that doesn't fit the integer is undefined, hence the clamp comes before
    // the cast.
    return durationText(static_cast<std::int64_t>(std::clamp(seconds, -0x1p62, 0x1p62))); // any date may be stored
}

} // namespace kestovane

#pragma once

#include "KRModels/features/ConnectionEventSource.h"

namespace kestovane {

/// Something that happened to a WireGuard tunnel's server or keys, kept until analytics hears of it.
struct VpnTunnelPersistentAnalyticsEvent {
    double timestamp = 0; // seconds since 2001
    PersistentAnalyticsEventType type{};
    std::optional<std::string> value;
    CODING_RECORD(VpnTunnelPersistentAnalyticsEvent, timestamp, type, value)

    VpnTunnelPersistentAnalyticsEvent() = default; // to be read into
    /// An event of this moment.
    VpnTunnelPersistentAnalyticsEvent(PersistentAnalyticsEventType type, std::optional<std::string> value);
};

/// Any event that is kept so.
template <class Event>
concept PersistentAnalyticsEvent = requires(const Event& event) {
    { event.timestamp } -> std::convertible_to<double>;
    { event.type } -> std::convertible_to<PersistentAnalyticsEventType>;
    { event.value } -> std::convertible_to<std::optional<std::string>>;
};

} // namespace kestovane

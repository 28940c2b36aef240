/*
 * Stamps a new event with the system clock's reading, and has the compiler check that the type
 * still meets the concept for kept events.
 */
#include "KRModels/features/VpnTunnelPersistentAnalyticsEvent.h"

#include "platform/Clock.h"

namespace kestovane {

static_assert(PersistentAnalyticsEvent<VpnTunnelPersistentAnalyticsEvent>);

VpnTunnelPersistentAnalyticsEvent::VpnTunnelPersistentAnalyticsEvent(PersistentAnalyticsEventType type,
                                                                     std::optional<std::string> value)
    : timestamp(platform::Clock::system().date().secondsSinceReference()), type(type), value(std::move(value)) {}

} // namespace kestovane

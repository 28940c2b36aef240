#pragma once

#include "platform/Context.h"
#include "platform/Queue.h"
#include "platform/tunnel/ProviderProtocol.h"

namespace kestovane {

/// The web content blocker as tunnel control drives it: inside the VPN while that is up, alone while it is paused. Safe
/// from any thread.
class TellunWebContentBlockerManagerProtocol {
public:
    using Configuration = std::optional<platform::tunnel::ProviderProtocol>;
    virtual ~TellunWebContentBlockerManagerProtocol() = default;

    /// Fails when the user hasn't enabled it, or has no account for it.
    virtual platform::Result<> checkIsOn() const = 0;
    /// Asks the filter's service once, at `address` if there is one. The error's text is for the user, as with all
    /// here.
    virtual platform::Result<> checkService(const Configuration& protocolConfiguration,
                                            const std::optional<std::string>& address) = 0;

    // A start fails when the filter doesn't run afterwards, though nobody has ended it.
    virtual platform::Result<> startVpnWebContentBlocker(const Configuration& protocolConfiguration,
                                                         std::int64_t categories) = 0;
    // These two don't wait for the engine, which may be connecting. `done` runs after the change, on another thread.
    virtual void stopVpnWebContentBlocker(platform::Closure done = [] {}) = 0;
    /// False when the blocker is off: nothing is changed, and `done` doesn't run.
    virtual bool updateVpnWebContentBlockerCategories(std::int64_t categories, platform::Closure done) = 0;

    /// Blocks until the filter runs, or its start has failed or was ended: by the context, or by any operation that
    /// stops this mode or starts the other. Then nothing of it is left.
    virtual platform::Result<> startNonVpnWebContentBlocker(const platform::Context& context,
                                                            std::int64_t categories) = 0;
    virtual void stopNonVpnWebContentBlocker() = 0;
    virtual bool updateNonVpnWebContentBlockerCategories(std::int64_t categories) = 0;
};

} // namespace kestovane

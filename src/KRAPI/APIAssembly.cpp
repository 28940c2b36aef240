/*
 * Registers a factory that fills the SDK's host data from the current API host, falling back to
 * the deployment's.
 */
#include "KRAPI/APIAssembly.h"

#include "KRAPI/APIHostManager.h"
#include "KestovaneApiSDK/KVApiHostData.h"
#include "platform/Deployment.h"

namespace kestovane {

void APIAssembly::assemble(Container& container) {
    container.add<KVApiHostData>(Lifetime::container, [](Container& services) {
        const auto& deployment = platform::Deployment::current();
        const auto hosts = services.resolveSafely<APIHostManager>();
        // Read once, when the data is built; the factory doesn't follow later changes of the
        // manager's host.
        const std::optional<APIHost> current = hosts ? std::optional(hosts->current()) : std::nullopt;
        // A manager with an empty host counts as no manager, for the restricted flag as well.
        const bool isKnown = current && !current->url.host.empty();
        auto data =
            std::make_shared<KVApiHostData>(isKnown ? current->url.host : deployment.apiHost, deployment.apiHost,
                                            deployment.vpnStatsHost, deployment.systemEngineeringHost);
        data->setIsRestricted(isKnown && current->isRestricted);
        return data;
    });
}

} // namespace kestovane

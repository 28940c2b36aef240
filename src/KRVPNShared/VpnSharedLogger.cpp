/*
 * Creates one logger on first use and never destroys it, so code that logs during program exit
 * still finds it alive.
 */
#include "KRVPNShared/VpnSharedLogger.h"

#include "BundleUtils/BundleUtils.h"

namespace kestovane {

const KRLogger& vpnSharedLogger() {
    static const auto* logger = new KRLogger(BundleUtils::framework("KRVPNShared"));
    return *logger;
}

} // namespace kestovane

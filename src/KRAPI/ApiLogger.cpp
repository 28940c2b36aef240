/*
 * Creates the logger on first use and never destroys it, so it outlives static destructors.
 */
#include "KRAPI/ApiLogger.h"

#include "BundleUtils/BundleUtils.h"

namespace kestovane {

const KRLogger& apiLogger() {
    static const auto* logger = new KRLogger(BundleUtils::framework("KRAPI"));
    return *logger;
}

} // namespace kestovane

/*
 * Builds the logger at the first call and never destroys it, so code that runs at exit can still
 * log.
 */
#include "KRModels/Settings/CoreLogger.h"

#include "BundleUtils/BundleUtils.h"

namespace kestovane {

const KRLogger& coreLogger() {
    static const auto* logger = new KRLogger(BundleUtils::framework("KRModels"));
    return *logger;
}

} // namespace kestovane

/*
 * Creates the logger at first use and never destroys it, so code that runs during exit can still
 * log.
 */
#include "PacketTunnel_Tellun/TunnelLogger.h"

namespace kestovane {

const KRLogger& tunnelLogger() {
    static const auto* logger = new KRLogger(platform::Bundle::main());
    return *logger;
}

} // namespace kestovane

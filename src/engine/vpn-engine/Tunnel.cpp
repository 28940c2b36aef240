/*
 * Decides after a failed read of the tunnel whether the interface is gone, from the error code
 * first and then by asking the kernel.
 */
#include "engine/vpn-engine/Tunnel.h"

#include <cerrno>
#include <fcntl.h>
#include <net/if.h>

namespace engine::vpn_engine {

bool Tunnel::StopReading(int error) const {
    return error == EPIPE || error == EBADFD || ::fcntl(tun.descriptor(), F_GETFL) < 0 ||
           ::if_nametoindex(ifName.c_str()) == 0;
}

} // namespace engine::vpn_engine

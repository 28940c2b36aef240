/*
 * Carries IPv4 packets between the tun0 devices of two hosts, one task for each direction, and
 * sends on whatever the Passage returns for a packet: nothing, one or several.
 */
#include "rig/Tunnel.h"

#include "rig/Traffic.h"

#include <poll.h>

namespace rig {

// The tasks use both devices, which are declared before them and so are made first and destroyed
// last.
Tunnel::Tunnel(const Host& near, const std::string& nearAddress, const Host& far, const std::string& farAddress,
               Passage outward, Passage inward)
    : near_(tunDevice(near, "tun0", nearAddress, "", 1400)), far_(tunDevice(far, "tun0", farAddress, "", 1400)),
      outward_("tunnel out", [this, outward](const platform::Context& c) { carry(near_, far_, outward, c); }),
      inward_("tunnel in", [this, inward](const platform::Context& c) { carry(far_, near_, inward, c); }) {}

void Tunnel::carry(const platform::Tun& from, const platform::Tun& to, const Passage& passage,
                   const platform::Context& context) {
    platform::TunReader reader(from);
    while (!context.done()) {
        // As the poll has no time limit, the context's descriptor has to wake it at the end.
        pollfd ready[] = {{from.descriptor(), POLLIN, 0}, {context.descriptor(), POLLIN, 0}};
        ::poll(ready, 2, -1);
        if (reader.fill() != 0) continue;
        for (auto packet = reader.next(); !packet.empty(); packet = reader.next()) {
            if (packet[0] >> 4 != 4) continue; // hosts send IPv6 packets of their own accord
            for (const platform::Bytes& passed : passage({packet.begin(), packet.end()})) to.write(passed);
        }
    }
}

} // namespace rig

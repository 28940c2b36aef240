#pragma once

#include "platform/Error.h"
#include "platform/tunnel/NetworkSettings.h"

namespace platform::host {

/// The machine's own name service (systemd-resolved), where it runs: programs may ask it without a look at the resolver
/// file, and it then asks the servers of every network that the machine is connected to. Without it each operation is a
/// success. All block for as long as it takes to answer, 2 seconds at the most.
namespace SystemResolver {

/// Has all names looked up at these servers, through the device with this index. Nothing takes that back; so does the
/// end of the device.
Result<> use(int device, const std::optional<tunnel::DnsSettings>& settings);
/// Does it again when other networks have got domains of their own since: the resolver would look those names up there.
Result<> restore(int device, const tunnel::DnsSettings& settings);

/// Something in these folders changes when the resolver's settings do.
inline constexpr const char* stateFolders[] = {"/run/systemd/resolve", "/run/systemd/resolve/netif"};

Result<> flushCache();

bool isRunning();
inline constexpr const char* address = "127.0.0.53";
/// Has it read the resolver file, and returns once it has. It takes the servers that others write there for its own,
/// also in the files that it writes itself. It keeps them when the file is gone, or leads to one of these again.
void readFile();

} // namespace SystemResolver

} // namespace platform::host

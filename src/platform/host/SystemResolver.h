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
Result<> flushCache();

} // namespace SystemResolver

} // namespace platform::host

#pragma once

#include "platform/tunnel/UdpSession.h"

namespace platform {

/// A UDP session whose datagrams go through one interface, whatever the routes say. `host` is an address. It waits
/// for the interface when that is not there, or leads nowhere yet.
std::shared_ptr<tunnel::UdpSession> openUdpSession(const std::string& interface, const std::string& host,
                                                   const std::string& port);

} // namespace platform

#pragma once

#include "platform/Descriptor.h"
#include "platform/Error.h"

namespace platform {

/// A non-blocking IPv4 socket for echoes: sends ICMP messages as they are, and receives all echo replies that reach
/// the machine, each behind its IPv4 header. Needs the right to open raw sockets.
Result<Descriptor> openIcmpSocket();

} // namespace platform

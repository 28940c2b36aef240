#pragma once

#include <string>
#include <vector>

namespace platform {

/// The DNS servers of the machine's connections, in the system's order; IPv6 addresses may end with "%" and an
/// interface. A resolver on the machine itself does not count: it asks whatever server is in force, which may be the
/// tunnel's own. Read afresh by each call; any thread.
std::vector<std::string> systemResolvers();

} // namespace platform

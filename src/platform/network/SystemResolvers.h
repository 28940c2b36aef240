#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

namespace platform {

/// The DNS servers of the machine's connections, in the system's order; IPv6 addresses may end with "%" and an
/// interface. A resolver on the machine itself does not count: it asks whatever server is in force, which may be the
/// tunnel's own. Read afresh by each call; any thread. Tests may give another root for the system's files.
std::vector<std::string> systemResolvers(const std::filesystem::path& root = "/");

/// Whether the machine's resolver file names a tunnel's servers.
bool hasTunnelsNames();

/// The IPv4 address that the machine's user has given a name in /etc/hosts.
std::optional<std::string> addressInHostsFile(const std::string& host);

} // namespace platform

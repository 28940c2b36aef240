#pragma once

#include <filesystem>
#include <string>
#include <vector>

namespace platform {

/// The DNS servers of the machine's networks, in the system's order; link-local ones end with "%interface". A
/// forwarder on the machine itself does not count: the servers that it asks stand in its place.
std::vector<std::string> resolverServers(const std::filesystem::path& root = "/");

} // namespace platform

#include "platform/network/ResolverServers.h"

#include <fstream>
#include <sstream>

namespace platform {

namespace {

// The system's own settings, then what common forwarders keep for those that want to pass them by.
constexpr const char* files[] = {"etc/resolv.conf", "run/systemd/resolve/resolv.conf",
                                 "run/NetworkManager/no-stub-resolv.conf"};

bool isOnThisMachine(const std::string& address) { return address.starts_with("127.") || address == "::1"; }

} // namespace

std::vector<std::string> resolverServers(const std::filesystem::path& root) {
    std::vector<std::string> servers;
    for (const char* file : files) {
        std::ifstream lines(root / file);
        for (std::string line; std::getline(lines, line);) {
            std::istringstream words(line);
            std::string keyword, address;
            if (words >> keyword >> address && keyword == "nameserver" && !isOnThisMachine(address))
                servers.push_back(address);
        }
        if (!servers.empty()) break;
    }
    return servers;
}

} // namespace platform

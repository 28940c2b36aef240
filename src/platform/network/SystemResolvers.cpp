#include "platform/network/SystemResolvers.h"

#include "platform/Bundle.h"
#include "platform/SocketAddress.h"

#include <algorithm>
#include <fstream>
#include <sstream>

namespace platform {

namespace {

// The first names a resolver on this machine where there is one; the others are where that one keeps its servers.
constexpr const char* files[] = {"/etc/resolv.conf", "/run/systemd/resolve/resolv.conf",
                                 "/run/NetworkManager/no-stub-resolv.conf"};

} // namespace

std::vector<std::string> systemResolvers() {
    std::vector<std::string> servers;
    for (const char* name : files) {
        std::ifstream file(folders::system(name));
        for (std::string line; std::getline(file, line);) {
            std::istringstream words(line);
            std::string key, server;
            if (!(words >> key >> server) || key != "nameserver") continue;
            const auto address = SocketAddress::from(server, 0);
            if (address && !address->isLoopback() && std::ranges::find(servers, server) == servers.end())
                servers.push_back(server);
        }
    }
    return servers;
}

} // namespace platform

#include "platform/network/SystemResolvers.h"

#include "platform/Bundle.h"
#include "platform/SocketAddress.h"

#include <algorithm>
#include <fstream>
#include <sstream>

namespace platform {

std::vector<std::string> systemResolvers(const std::filesystem::path& root) {
    const std::filesystem::path files[] = {
        root / "etc/resolv.conf",
        // Where the first one names a resolver on this machine, that one's own servers.
        root / "run/systemd/resolve/resolv.conf",
        root / "run/NetworkManager/no-stub-resolv.conf",
        // Where it names the tunnel's servers, what stood there before (platform/host/ResolverFile.h).
        folders::applicationSupport() / "undo/resolver.original",
    };
    std::vector<std::string> servers;
    for (const auto& path : files) {
        std::ifstream file(path);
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

/*
 * Gathers DNS servers from the resolver files and looks up names in the hosts file, reading the
 * files anew for each call. If the tunnel has written the resolver file, the settings kept in its
 * comments are used in its place. Servers from all sources are merged without duplicates, and
 * those that the tunnel's file names go to the end.
 */
#include "platform/network/SystemResolvers.h"

#include "platform/Dial.h"
#include "platform/network/ResolverOriginal.h"

#include <algorithm>
#include <fstream>
#include <sstream>
#include <strings.h>

namespace platform {

namespace {

// A file that is missing or can't be opened gives an empty string, which the callers treat like
// one without entries.
std::string read(const std::filesystem::path& path) {
    std::ostringstream content;
    content << std::ifstream(path).rdbuf();
    return std::move(content).str();
}

/// Where it names the tunnel's servers, what stood there before.
std::string readResolverFile(const std::filesystem::path& path) {
    std::string content = read(path);
    const auto original = ResolverOriginal::in(content);
    if (!original) return content;
    // A relative link is resolved from the directory of the resolver file; an absolute one
    // replaces that directory, as the path operator does.
    return original->kind == ResolverOriginal::Kind::link ? read(path.parent_path() / original->text) : original->text;
}

} // namespace

std::vector<std::string> systemResolvers(const std::filesystem::path& root) {
    const std::string contents[] = {
        readResolverFile(root / "etc/resolv.conf"),
        // Where the first one names a resolver on this machine, that one's own servers.
        read(root / "run/systemd/resolve/resolv.conf"),
        read(root / "run/NetworkManager/no-stub-resolv.conf"),
    };
    std::vector<std::string> servers;
    for (const std::string& content : contents) {
        std::istringstream lines(content);
        for (std::string line; std::getline(lines, line);) {
            std::istringstream words(line);
            std::string key, server;
            if (!(words >> key >> server) || key != "nameserver") continue;
            // Port 0 because the address is only parsed, to drop malformed and loopback ones; the
            // text itself is kept.
            const auto address = SocketAddress::from(server, 0);
            if (address && !address->isLoopback() && std::ranges::find(servers, server) == servers.end())
                servers.push_back(server);
        }
    }
    // The system's resolver names the tunnel's servers as well. They answer inside.
    const std::string file = read(root / "etc/resolv.conf");
    if (ResolverOriginal::in(file))
        std::ranges::stable_partition(servers, [&](const std::string& server) {
            // The newline in front keeps the commented original from matching, as its lines begin
            // with "#|". If the file names T, the servers A, T, B become A, B, T.
            return file.find("\nnameserver " + server + "\n") == file.npos;
        });
    return servers;
}

bool hasTunnelsNames() { return ResolverOriginal::in(read("/etc/resolv.conf")).has_value(); }

std::optional<std::string> addressInHostsFile(const std::string& host) {
    std::istringstream lines(read("/etc/hosts"));
    for (std::string line; std::getline(lines, line);) {
        std::istringstream words(line.substr(0, line.find('#')));
        std::string address, name;
        // Lines with an IPv6 address are skipped, so a name may still be found on a later line.
        if (!(words >> address) || !parseIPv4(address)) continue;
        while (words >> name)
            if (::strcasecmp(name.c_str(), host.c_str()) == 0) return address;
    }
    return std::nullopt;
}

} // namespace platform

/*
 * Builds a small internet out of separate hosts, runs the real tunnel program on one of them, and
 * tells from captured packets whether its traffic kept to the tunnel. The constructor lays the
 * links, then starts the services, the captures and last a talker that never stops sending.
 * connect() writes the profile into the folder root_, which run() and story() use too, and starts
 * the program. tryTraffic() finds out at which host the traffic comes out, while inTheClear()
 * empties the captures, so each call covers only the time since the one before.
 */
#include "scenario/world/World.h"

#include "platform/SocketAddress.h"
#include "rig/Traffic.h"

#include <csignal>
#include <fstream>
#include <numeric>
#include <set>
#include <sys/stat.h>

using namespace std::chrono_literals;

namespace {

constexpr const char* webIPv6 = "2001:db8:9::1";
constexpr int dnsPort = 53;

// They lie on the loopback of the gateway and of both servers, so a packet ends at the first of
// these hosts that handles it: at the gateway when sent directly, behind a server when it came
// through the tunnel.
constexpr const char* outsideAddresses[] = {World::web, "192.0.2.1", "192.0.2.8", "192.0.2.10", "192.0.2.11"};

bool isServer(const std::string& address) {
    return address == World::serverAddress || address == World::reserveAddress;
}

bool isRouter(const std::string& address) { return address == "192.168.7.1" || address == "192.168.8.1"; }

/// The tunnel's question where its server is, as DNS writes it.
bool asksForServer(const rig::Capture::Packet& packet) {
    // A byte with its length stands before each part of the name: 3 for "vpn", 6 for "tellun", 7
    // for "example". Other names, heal.tellun.example among them, don't match.
    return packet.content.find("\3vpn\6tellun\7example") != std::string::npos;
}

/// The link's own subnets, and what never leaves a link.
bool isLocal(const std::string& address) {
    for (const char* start : {"192.168.", "224.", "239.", "255.", "fe80:", "fd07:", "ff0", "::"})
        if (address.starts_with(start)) return true;
    return false;
}

} // namespace

World::World() {
    // Or the kernel's own addresses would come into force at some time during the test.
    for (const rig::Host* host : {&client, &gateway}) host->set("net/ipv6/conf/default/accept_dad", "0");
    rig::connect(client, "eth0", "192.168.7.2/24", gateway, "eth0", "192.168.7.1/24");
    rig::connect(client, "eth1", "192.168.8.2/24", gateway, "eth1", "192.168.8.1/24");
    rig::connect(gateway, "isp0", "203.0.113.2/30", serverHost, "eth0", std::string(serverAddress) + "/30");
    rig::connect(gateway, "isp1", "203.0.113.6/30", reserveHost, "eth0", std::string(reserveAddress) + "/30");
    for (const char* address : {"fd07::1/64 dev eth0", "2001:db8:9::1/128 dev lo"})
        gateway.ip("addr add " + std::string(address));
    gateway.set("net/ipv4/ip_forward", "1");
    serverHost.ip("route add default via 203.0.113.2");
    reserveHost.ip("route add default via 203.0.113.6");
    client.ip("link set eth1 down");
    join("eth0");
    // Has to come before the services start, as a socket can't normally be bound to an address
    // that its host doesn't have.
    for (const rig::Host* host : {&gateway, &serverHost, &reserveHost})
        for (const char* address : outsideAddresses) host->ip("addr add " + std::string(address) + "/32 dev lo");

    for (const char* address : {"192.168.7.1", "192.168.8.1", "192.0.2.1", "192.0.2.10"}) startNames(gateway, address);
    for (const rig::Host* host : {&serverHost, &reserveHost})
        for (const char* address : {"192.0.2.1", "192.0.2.10"}) startNames(*host, address);
    for (const rig::Host* host : {&gateway, &serverHost, &reserveHost}) startFilter(*host);
    server = startServer(serverHost, serverAddress);
    reserve = startServer(reserveHost, reserveAddress);
    for (const char* link : {"eth0", "eth1"}) links_.push_back(std::make_unique<rig::Capture>(gateway, link));
    // Starts when the captures are there to see it. talker_ is also the last member and so the
    // first destroyed, while client still exists.
    talker_ =
        platform::Task<>("user", [this](const platform::Context& context) { client.run([&] { talk(context); }); });
}

void World::talk(const platform::Context& context) const {
    const platform::SocketAddress targets[] = {*platform::SocketAddress::from(web, 9),
                                               *platform::SocketAddress::from(webIPv6, 9),
                                               *platform::SocketAddress::from("192.168.7.1", dnsPort)};
    // They stay unconnected, so the kernel picks the route for each packet anew: when the tunnel's
    // routes go, the next packets follow about a millisecond later, beside it, and are seen.
    std::vector<platform::Descriptor> sockets;
    for (const auto& to : targets) sockets.emplace_back(::socket(to.family(), SOCK_DGRAM | SOCK_CLOEXEC, 0));
    // Without a network the kernel refuses: that is no leak.
    while (context.sleep(1ms))
        for (std::size_t i = 0; i < sockets.size(); ++i)
            ::sendto(sockets[i].get(), "x", 1, 0, targets[i].data(), targets[i].size());
}

std::unique_ptr<peer::Peer> World::startServer(const rig::Host& host, const std::string& address) {
    auto tun = rig::tunDevice(host, "tun0", "10.8.0.1/16", "", 1400);
    return host.run([&] { return std::move(*peer::Peer::start({.address = address, .tun = std::move(tun)})); });
}

void World::startNames(const rig::Host& host, const std::string& address) {
    auto answer = [this](const peer::Resolver::Query& query, const platform::Context&) {
        // The counter is shared by all resolvers and moves only while losesNames is set: questions
        // 10, 20, 30 and so on get no answer, whichever resolver was asked.
        const bool isLost = losesNames && ++askedNames_ % 10 == 0;
        if (isLost) return std::vector<engine::dns::Message>();
        const std::string name = query.message.Question.empty() ? "" : query.message.Question.front().Name;
        const bool isApi = isApiServed_ && (name.starts_with("api.tellun.") || name.starts_with("stats.tellun."));
        const char* address = name.starts_with("vpn.tellun.example") ? namedServer.load()
                              : isApi                                ? apiAddress
                                                                     : "192.0.2.1";
        return std::vector{peer::addressFor(query.message, address)};
    };
    names_.push_back(host.run([&] { return std::move(*peer::Resolver::start(answer, address, 53)); }));
}

void World::startFilter(const rig::Host& host) {
    filters_.push_back(host.run([&] {
        return std::move(*peer::HttpServer::start(
            {"filter", filterAddress, 443, filterIdentities_, filterFaults, filterRequests_, filter.service()}));
    }));
}

void World::serveApi(const ApiService& service) {
    for (const rig::Host* exit : {&gateway, &serverHost, &reserveHost})
        apis_.push_back(exit->run([&] {
            // The handler holds its own copy of the service, as the caller's may be gone when a
            // request comes; exit points to a member of this World.
            return std::move(*peer::HttpServer::start(
                {"API", apiAddress, 443, apiIdentities_, apiFaults_, apiRequests_,
                 [service, exit](const peer::http::Request& request) { return service(request, *exit); }}));
        }));
    // Set last, so that names lead to the API only once a server has been started at each exit.
    isApiServed_ = true;
}

std::string World::lookUp(const std::string& name) const {
    // Without the lines that tell of a lost first try.
    return client.shell("dig +short +tries=2 +time=2 " + name + " | grep -v '^;;' || true");
}

bool World::connect() {
    coding::Json provider = {{"server_hostname", server->hostname()},
                             {"server_ip", serverAddress},
                             {"server_timeout", 5},
                             {"worker_count", 2},
                             {"tun_mtu", 1440},
                             {"selfhealing_api_address", reserveAddress},
                             {"selfhealing_api_hostname", reserve->selfHealingHostname()},
                             {"selfhealing_api_port", reserve->selfHealingPort()},
                             {"selfhealing_timeout", 5}};
    coding::Json written = {{"username", "user"}, {"password", "password"}, {"providerConfiguration", provider}};
    // Merges object by object: a profile with only vanto_options in providerConfiguration adds
    // that and keeps server_ip and the rest. A null removes a key.
    written.merge_patch(profile);
    const auto file = root_->path() / "profile.json";
    std::ofstream(file) << written.dump(4);
    ::chmod(file.c_str(), 0600);

    killTunnel();
    tunnel.emplace(client, TUNNEL_PROGRAM, std::vector<std::string>{"connect", file},
                   std::map<std::string, std::string>{{"TELLUN_ROOT", root_->path()}}, root_->path() / "output");
    const auto isUp = [&] {
        const std::string said = tunnel->output();
        return said.find(": connected\n") != said.npos || said.find(": paused for ") != said.npos;
    };
    // The result isn't needed, as isUp() is asked once more below. After 40 seconds without
    // either, connect() returns false and leaves the process running.
    rig::eventually([&] { return tunnel->hasEnded() || isUp(); }, 40s);
    inTheClear(); // until now it was right
    return isUp();
}

std::filesystem::path World::program() { return TUNNEL_PROGRAM; }

std::string World::run(const std::string& arguments) const {
    return client.shell("TELLUN_ROOT=" + root_->path().string() + " " TUNNEL_PROGRAM " " + arguments + " || true");
}

int World::stop() {
    tunnel->kill(SIGINT);
    return tunnel->wait();
}

// Works without a tunnel too, as the first connect() and the destructor need: reset() does nothing
// to an empty optional, and run() ignores a failing program.
void World::killTunnel() {
    tunnel.reset();
    run("stop");
}

void World::forgetEverything() {
    killTunnel();
    root_.emplace();
}

void World::leave(const std::string& interface) const { client.ip("link set " + interface + " down"); }

void World::join(const std::string& interface) const {
    const std::string router = interface == "eth0" ? "192.168.7.1" : "192.168.8.1";
    client.ip("link set " + interface + " up");
    client.ip("route replace default via " + router + " dev " + interface + " metric 100");
    if (interface == "eth0") // gone with the cable
        client.shell("ip addr replace fd07::2/64 dev eth0; ip -6 route replace default via fd07::1");
    client.shell("echo nameserver " + router + " > /etc/resolv.conf");
}

void World::crash() const { client.shell("kill -9 $(pgrep -P " + std::to_string(tunnel->id()) + ")"); }

void World::regainServer() const {
    serverHost.ip("link set eth0 up");
    // The kernel drops this route when the link goes down, so setting the link up is not enough.
    serverHost.ip("route replace default via 203.0.113.2");
}

bool World::pings() const {
    int status = 0;
    client.shell("ping -c 1 -W 1 " + std::string(web), &status);
    return status == 0;
}

std::string World::traffic(const rig::Host& through) const {
    std::string failure;
    rig::eventually([&] { return (failure = tryTraffic(through)).empty(); }, 20s);
    return failure;
}

std::string World::tryTraffic(const rig::Host& through) const try {
    if (!pings()) return "no answer to a ping";
    // The ping shows only that some place answers, as web is at every exit. This transfer has its
    // receiver on one host, so success shows where the packets come out.
    const auto sent = rig::sendTcp(client, through, web, 1'000'000, 5s);
    if (!sent.failure.empty()) return "upload: " + sent.failure;
    const std::string own = insideAddress();
    const auto received = rig::sendTcp(through, client, own, 1'000'000, 5s);
    return received.failure.empty() ? "" : "download to " + own + ": " + received.failure;
} catch (const std::exception& error) {
    return error.what(); // the address may just have changed
}

std::string World::insideAddress() const {
    return client.shell("ip route get " + std::string(web) + " | grep -o 'src [0-9.]*' | cut -c5- | tr -d '\\n'");
}

bool World::isReachedByNeighbours() const {
    int status = 0;
    for (const char* way : {"eth0 via 192.168.7.2", "eth1 via 192.168.8.2"}) {
        const std::string route = insideAddress() + " dev " + way;
        gateway.ip("route replace " + route);
        gateway.shell("ping -c 1 -W 0.3 " + insideAddress(), &status);
        gateway.ip("route del " + route);
        if (status == 0) return true;
    }
    return false;
}

std::string World::inTheClear() {
    std::set<std::string> found;
    for (auto& link : links_)
        for (const auto& packet : link->take())
            if ((packet.destinationPort == dnsPort && !asksForServer(packet)) ||
                (!isServer(packet.source) && !isRouter(packet.source) && !isServer(packet.destination) &&
                 !isLocal(packet.destination)))
                found.insert(packet.text() + "\n");
    return std::accumulate(found.begin(), found.end(), std::string());
}

std::string World::networkState() const {
    return client.shell(
        "ip rule; ip -6 rule; ip route show table all; ip -brief addr; nft list ruleset; cat /etc/resolv.conf");
}

std::string World::story() const {
    // Can be called before the first connect() too, when there is no tunnel whose output could be
    // read.
    return (tunnel ? tunnel->output() : "") +
           client.shell("find " + root_->path().string() + " -name '*.log' -size +0 | xargs -r tail -n 60 || true") +
           networkState();
}

#pragma once
// A machine with two networks to choose from, an internet with two VPN servers, and the real program on the machine.
//
//     client eth0 192.168.7.2 ─┐            ┌─ 203.0.113.1 server    (vpn.tellun.example)
//                              ├─ gateway ──┤
//     client eth1 192.168.8.2 ─┘            └─ 203.0.113.5 reserve   (heal.tellun.example too)
//
// The addresses of `web` are in every place that traffic can come out of: behind both servers, and at the gateway. A
// packet that the gateway sees on its way there was in the clear.

#include "TemporaryFolder.h"
#include "coding/Json.h"
#include "peer/Peer.h"
#include "peer/dns/Resolver.h"
#include "peer/dns/WebFilter.h"
#include "rig/Capture.h"
#include "rig/Process.h"

class World {
public:
    World();
    ~World() { killTunnel(); }

    static constexpr const char* web = "198.51.100.7";
    static constexpr const char* serverAddress = "203.0.113.1";
    static constexpr const char* reserveAddress = "203.0.113.5";

    rig::Host client, gateway, serverHost, reserveHost;
    std::unique_ptr<peer::Peer> server, reserve;

    /// What the profile says beside the account and the servers, laid over these.
    coding::Json profile = coding::Json::object();

    /// The web-filter service, at `filterAddress` wherever traffic comes out.
    static constexpr const char* filterAddress = "192.0.2.1";
    peer::WebFilter filter;
    peer::Adjustable<peer::Faults> filterFaults;
    /// Where the VPN server's name leads.
    std::atomic<const char*> namedServer = serverAddress;
    /// Whether every tenth question to a resolver stays without an answer, as over a bad radio link.
    std::atomic<bool> losesNames = false;
    /// What a program of the user's gets for a name: its addresses, one a line.
    std::string lookUp(const std::string& name) const;

    /// The product's REST API, at `apiAddress` wherever traffic comes out: the service hears where that is.
    static constexpr const char* apiAddress = "192.0.2.8";
    using ApiService = std::function<peer::http::Response(const peer::http::Request&, const rig::Host& exit)>;
    void serveApi(const ApiService&);

    /// Runs "connect" and waits until it is connected, or paused as before, or has ended.
    bool connect();
    std::optional<rig::Process> tunnel;
    static std::filesystem::path program();
    /// Runs the program with these arguments beside it; its output, also when it fails.
    std::string run(const std::string& arguments) const;
    /// Ends the tunnel as its user would; its exit status.
    int stop();

    /// As on a machine where nothing of the product ever ran.
    void forgetEverything();

    // What happens to a machine whose cable is pulled, or plugged in.
    void leave(const std::string& interface) const;
    void join(const std::string& interface) const;
    /// Kills the tunnel's process, and the supervisor's guard with it. The supervisor is left.
    void crash() const;
    /// After the VPN server's cable was pulled.
    void regainServer() const;

    /// Waits until a ping is answered and a megabyte goes each way, to and from the web behind this host. Empty, or
    /// what still fails after 20 seconds.
    std::string traffic(const rig::Host& through) const;
    /// The same without waiting.
    std::string tryTraffic(const rig::Host& through) const;
    bool pings() const;
    /// The address that the machine's packets to the web come from: inside the tunnel, when that takes them.
    std::string insideAddress() const;
    /// Whether somebody on the local network gets an answer from that address.
    bool isReachedByNeighbours() const;
    /// The user's packets that the routers have seen outside the tunnel since the last call, one a line. Some program
    /// of the user's always talks to `web`, to an IPv6 address, and to the DNS server of the local network: a moment
    /// without the tunnel is seen.
    std::string inTheClear();

    /// The folder that stands for the machine's "/" to the program.
    const std::filesystem::path& root() const { return root_->path(); }
    std::string networkState() const;
    /// For a failed test: what the program said, and its log.
    std::string story() const;

private:
    /// Also the guard, which may have taken over: while a tunnel runs, it would make its folder again.
    void killTunnel();
    std::unique_ptr<peer::Peer> startServer(const rig::Host&, const std::string& address);
    void startNames(const rig::Host&, const std::string& address);
    void startFilter(const rig::Host&);
    void talk(const platform::Context&) const;

    std::optional<TemporaryFolder> root_{std::in_place};
    std::vector<std::unique_ptr<peer::Resolver>> names_;
    peer::ServerIdentities filterIdentities_{peer::buildAuthority(), peer::WebFilterServer::hostname};
    std::atomic<int> askedNames_ = 0;
    peer::RequestLog filterRequests_;
    std::vector<std::unique_ptr<peer::HttpServer>> filters_;
    peer::ServerIdentities apiIdentities_{peer::buildAuthority(), "*.tellun.example"};
    peer::Adjustable<peer::Faults> apiFaults_;
    peer::RequestLog apiRequests_;
    std::atomic<bool> isApiServed_ = false;
    std::vector<std::unique_ptr<peer::HttpServer>> apis_;
    std::vector<std::unique_ptr<rig::Capture>> links_;
    platform::Task<> talker_;
};

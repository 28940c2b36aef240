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
#include "rig/Capture.h"
#include "rig/Process.h"

class World {
public:
    World();

    static constexpr const char* web = "198.51.100.7";
    static constexpr const char* serverAddress = "203.0.113.1";
    static constexpr const char* reserveAddress = "203.0.113.5";

    rig::Host client, gateway, serverHost, reserveHost;
    std::unique_ptr<peer::Peer> server, reserve;

    /// What the profile says beside the account and the servers.
    coding::Json providerConfiguration = coding::Json::object();
    coding::Json startOptions;

    /// Runs "connect" and waits until it is connected, or has ended.
    bool connect();
    std::optional<rig::Process> tunnel;
    /// Runs the program with these arguments beside it; its output.
    std::string run(const std::string& arguments) const;
    /// Ends the tunnel as its user would; its exit status.
    int stop();

    /// A ping, and a megabyte each way. Empty, or what failed.
    std::string traffic(const rig::Host& through) const;
    bool pings() const;
    /// The machine's address inside the tunnel.
    std::string insideAddress() const;
    /// The user's packets that were seen outside the tunnel since the last call, one a line.
    std::string inTheClear();

    /// The folder that stands for the machine's "/" to the program.
    const std::filesystem::path& root() const { return root_.path(); }
    std::string networkState() const;
    /// For a failed test: what the program said, and its log.
    std::string story() const;

private:
    std::unique_ptr<peer::Peer> startServer(const rig::Host&, const std::string& address);
    void startNames(const rig::Host&, const std::string& address);

    TemporaryFolder root_;
    std::vector<std::unique_ptr<peer::Resolver>> names_;
    std::vector<std::unique_ptr<rig::Capture>> links_;
};

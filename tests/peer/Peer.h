#pragma once
// A whole VPN server for tests: control plane, self-healing service and data plane on one address, each of them
// with faults on demand. Runs inside a test, or as the program tellun-peer.
//
//     auto peer = *peer::Peer::start();
//     connect to peer->address(), as "vpn.tellun.example"
//     peer->faults.set({.wrongSignature = true});
//     peer->requests.waitFor("/disconnect", context);

#include "engine/vpn-models/TransportType.h"
#include "peer/BuildAuthority.h"
#include "peer/ControlPlane.h"
#include "peer/EchoResponder.h"
#include "peer/Http3Server.h"
#include "peer/tunnel/VpnTunnel.h"

namespace peer {

using engine::vpn_models::TransportType;

struct PeerOptions {
    std::string address; // a loopback address that no other test has, when empty
    std::string hostname = "vpn.tellun.example";
    std::string selfHealingHostname = "heal.tellun.example";
    std::uint16_t selfHealingPort = 0; // 0: any free one
    unsigned dataPorts = 1;
    /// The device that the tunnel's packets go to; without one, they go back to their senders.
    platform::Descriptor tun;
};

/// To add a service: a file of its own for what it does, its faults in Faults.h, and a member here.
class Peer {
public:
    /// Port 443 needs the right to open it: root, as a rule.
    static platform::Result<std::unique_ptr<Peer>> start(PeerOptions = {}, const Authority& = buildAuthority());

    const std::string& address() const { return options_.address; }
    const std::string& hostname() const { return options_.hostname; }
    const std::string& selfHealingHostname() const { return options_.selfHealingHostname; }
    std::uint16_t selfHealingPort() const { return selfHealing_->port(); }

    /// Opens or closes the port of a transport; a closed one refuses connections, and the open ones break.
    platform::Result<> listen(TransportType, bool on);

    /// A line of the program's control interface, answered with "ok …" or "error …". "help" lists the commands.
    std::string command(std::string_view line);

    Adjustable<Faults> faults;
    Adjustable<SessionSettings> sessionSettings;
    Adjustable<SelfHealingSettings> selfHealingSettings;
    RequestLog requests;
    Sessions sessions;
    VpnTunnel& tunnel() { return *tunnel_; }

private:
    Peer(PeerOptions, const Authority&);
    void sessionChanged(const Session&, SessionChange);
    platform::Result<std::unique_ptr<HttpServer>> startServer(const std::string& name, std::uint16_t port,
                                                              ServerIdentities&, Service);

    PeerOptions options_;
    ServerIdentities identities_;
    ServerIdentities selfHealingIdentities_;
    EchoResponder echo_;
    std::unique_ptr<VpnTunnel> tunnel_;
    std::map<TransportType, std::unique_ptr<HttpServer>> controlPlane_;
    std::unique_ptr<QuicServer> quicControlPlane_;
    std::unique_ptr<HttpServer> selfHealing_;
};

} // namespace peer

#pragma once
// A client and servers in a network of their own, for tests that drive the engine as a host does.

#include "Host.h"
#include "clock/VirtualClock.h"
#include "engine/vpn-client/Client.h"
#include "peer/Peer.h"
#include "platform/Channel.h"
#include "rig/Traffic.h"

/// The next engine event with this number, as its text; earlier ones are dropped. "NO EVENT" when none comes.
std::string event(int code);
/// For ConnectOptions; feeds `event`.
void onEvent(int code, char* message);

/// The client has 10.1.0.2 outside and 10.8.0.2 inside the tunnel. The server's host has 10.1.0.1 and 10.1.0.9
/// outside, for one server each, and 10.8.0.1 inside.
struct Network {
    explicit Network(unsigned dataPorts = 1);
    std::unique_ptr<peer::Peer> startPeer(const std::string& address, const std::string& inside,
                                          unsigned dataPorts) const;

    ConnectOptions options() const;

    /// In the client's network, as everything that the engine does.
    template <class F>
    auto host(F&& call) const {
        return client.run(std::forward<F>(call));
    }
    int connect(const ConnectOptions& options) const;
    int connect() const { return connect(options()); }
    int disconnect() const { return host(VPNClientDisconnect); }

    /// What went wrong with a TCP transfer each way; empty when nothing did.
    std::string transferBothWays() const;

    rig::Host client, server;
    platform::Descriptor tun;
    std::unique_ptr<peer::Peer> peer;
    mutable ConnectResponse response{}; // of the last connect
};

/// A client of its own, whose minutes pass in no time.
class HastyClient {
public:
    explicit HastyClient(const ConnectOptions&);
    ~HastyClient() { client_.Disconnect(); }

    static platform::VirtualClock& clock; // also of the goodbye to the server, which outlasts the client

private:
    engine::vpn_client::Client client_{platform::Context(clock)};
};

/// Downloads over TCP without a pause, as long as it lives.
class Download {
public:
    explicit Download(const Network&);
    /// What went wrong, also after the last change to the network; empty when nothing did.
    std::string finish() const;

private:
    platform::Task<std::string> task_;
};

/*
 * Builds the small network in which the tests run, and collects the engine's events for them. Two
 * hosts are joined by their eth0 devices, each gets a tunnel device, and a peer runs as the server
 * on the second. `onEvent` puts events into one channel for the whole process and `event` takes
 * them out, so what a test leaves unread is still there for the next.
 */
#include "Network.h"

#include "engine/api/VPNUtil.h"
#include "platform/Deployment.h"

#include <cstring>
#include <gtest/gtest.h>

using namespace std::chrono_literals;
using platform::Context;
using platform::Descriptor;

// MARK: events

// Never destroyed: the engine reports events until the process is gone.
static auto& events = *new platform::Channel<std::pair<int, std::string>>(1000);

void onEvent(int code, char* message) {
    // The pair holds a std::string, so the text is copied before the next line overwrites it.
    events.tryPut({code, message});
    std::memset(message, '#', std::strlen(message)); // the text is the engine's own to the last
}

std::string event(int code) {
    // One deadline covers the whole search, so a stream of other events can't prolong it.
    for (const auto context = Context().withTimeout(20s);;) {
        auto next = events.take(context);
        if (!next) return "NO EVENT";
        if (next->first == code) return next->second;
    }
}

// MARK: hosts

/// The network check asks the server's control plane, through the tunnel.
static const bool isDeployed = [] {
    platform::Deployment deployment;
    deployment.networkCheckTargets = {"10.1.0.1:17000"};
    platform::Deployment::setCurrent(deployment);
    return true;
}();

Network::Network(unsigned dataPorts) {
    client.set("net/ipv6/conf/default/disable_ipv6", "1"); // it would send things on its own
    rig::connect(client, "eth0", "10.1.0.2/24", server, "eth0", "10.1.0.1/24");
    server.ip("address add 10.1.0.9/24 dev eth0");
    tun = rig::tunDevice(client, "tun0", "10.8.0.2/24", "", 1364);
    // Comes last, because the server's host needs its address before a peer can start on it.
    peer = startPeer("10.1.0.1", "10.8.0.1/24", dataPorts);
}

std::unique_ptr<peer::Peer> Network::startPeer(const std::string& address, const std::string& inside,
                                               unsigned dataPorts) const {
    const std::string name = "tun" + address.substr(address.rfind('.') + 1);
    Descriptor device = rig::tunDevice(server, name, inside, "", 1424);
    return server.run([&] {
        return peer::Peer::start({.address = address, .dataPorts = dataPorts, .tun = std::move(device)}).value();
    });
}

ConnectOptions Network::options() const {
    ConnectOptions made = connectOptions(tun.get(), peer->address().c_str(), peer->selfHealingPort());
    made.event_hook_cb = onEvent;
    return made;
}

int Network::connect(const ConnectOptions& options) const {
    return host([&] { return VPNClientConnect(options, &response); });
}

// Shared by these clients, so time that one test has advanced stays advanced for the next.
platform::VirtualClock& HastyClient::clock = *new platform::VirtualClock(platform::Clock::system().date());

HastyClient::HastyClient(const ConnectOptions& options) {
    // The hook has to be in place before the connect, or events from it would be missed.
    engine::api::setEventHook(options.event_hook_cb);
    auto connected = client_.Connect(engine::api::parseConnectOptions(options));
    if (!connected) ADD_FAILURE() << connected.error().text();
}

// MARK: traffic

std::string Network::transferBothWays() const {
    const std::string up = rig::sendTcp(client, server, "10.8.0.1", 1'000'000).failure;
    return up + rig::sendTcp(server, client, "10.8.0.2", 1'000'000).failure;
}

Download::Download(const Network& network)
    : task_("download", [&](const Context& context) -> platform::Result<std::string> {
          std::string failure;
          while (failure.empty() && !context.done())
              failure = rig::sendTcp(network.server, network.client, "10.8.0.2", 20'000'000).failure;
          return failure;
      }) {
    // Waits until the transfer is under way, so that the test's next change hits it; an early
    // failure ends the wait too.
    const std::size_t start = network.peer->tunnel().sent;
    while (network.peer->tunnel().sent < start + 1000 && !task_.isFinished()) std::this_thread::sleep_for(1ms);
}

std::string Download::finish() const {
    // The task looks at this only between transfers, so the current one still has to complete over
    // the changed network.
    task_.cancel();
    return task_.wait().value();
}

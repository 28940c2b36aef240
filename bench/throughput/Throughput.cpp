// How fast one TCP connection runs through the tunnel, between two network namespaces on this machine, beside the
// same link without a tunnel and wireguard-go as the reference:
//
//     bench_throughput SECONDS ROUNDS $(bench/throughput/fetch-reference)
//
// Needs root and a quiet machine; without the last argument there is no reference. Each tunnel end is a process of its
// own, started afresh for each measurement.

#include "Load.h"
#include "Process.h"
#include "Reference.h"
#include "engine/vpn-engine/Device.h"
#include "peer/tunnel/VpnTunnel.h"
#include "rig/Traffic.h"

#include <algorithm>
#include <cstdio>
#include <functional>
#include <map>

using platform::Descriptor;

namespace {

constexpr int linkMtu = 1500;
constexpr int tunnelMtu = linkMtu - 48 - 28;
const platform::SecretBytes key(32, 0x42);

struct Hosts {
    Hosts() {
        rig::connect(client, "eth0", "10.1.0.2/24", server, "eth0", "10.1.0.1/24");
        // Each datagram crosses the link by itself, as on a real one; by default bundles pass whole.
        for (const rig::Host* host : {&client, &server}) {
            int status = 0;
            const std::string output = host->shell("ethtool -K eth0 tx-udp-segmentation off tso off gro on", &status);
            if (status != 0) throw std::runtime_error(output);
        }
    }
    rig::Host client, server;
};

/// Our own tunnel, in both its ends.
Processes startTellun(const Hosts& hosts, int workers) {
    const auto clientTun =
        std::make_shared<Descriptor>(rig::tunDevice(hosts.client, "tun0", "10.8.0.2/24", "", tunnelMtu));
    const auto serverTun =
        std::make_shared<Descriptor>(rig::tunDevice(hosts.server, "tun0", "10.8.0.1/24", "", tunnelMtu));
    int ports[2];
    if (::pipe(ports) != 0) throw std::runtime_error("pipe");

    Processes processes;
    processes.push_back(std::make_unique<Process>(hosts.server, [&]() -> std::shared_ptr<void> {
        auto vpn = std::make_shared<peer::VpnTunnel>(Descriptor(::dup(serverTun->get())), "10.1.0.1", 1);
        vpn->open("10.8.0.2", engine::crypto::Algorithm::aegis256X2, key);
        const std::uint32_t port = vpn->ports().front();
        if (::write(ports[1], &port, sizeof port) != sizeof port) return nullptr;
        return vpn;
    }));
    processes.push_back(std::make_unique<Process>(hosts.client, [&]() -> std::shared_ptr<void> {
        std::uint32_t port = 0;
        if (::read(ports[0], &port, sizeof port) != sizeof port) return nullptr;
        using namespace engine::vpn_engine;
        std::shared_ptr<Device> device =
            Device::NewDevice(
                {.AddressCIDR = "10.8.0.2/24", .Handle = TunHandle{"tun0", clientTun->get()}, .MTU = tunnelMtu},
                {.Callback = [](int) { return true; }, .PeerAddr = "10.1.0.1", .Ports = {port}}, {workers, workers},
                {.Secret = key})
                .value();
        device->Start();
        return device;
    }));
    ::close(ports[0]);
    ::close(ports[1]);
    // The server answers to where it has heard the client.
    hosts.client.shell("ping -c 1 -W 2 10.8.0.1");
    return processes;
}

struct Candidate {
    std::string name;
    std::function<Processes(const Hosts&)> start;
    std::string network; // of the addresses that the traffic uses
};

double median(std::vector<double> values) {
    std::ranges::sort(values);
    return values[values.size() / 2];
}

} // namespace

int main(int argc, char** argv) {
    const double seconds = argc > 1 ? std::stod(argv[1]) : 3;
    const int rounds = argc > 2 ? std::stoi(argv[2]) : 3;
    if (const std::string why = rig::missingRights(); !why.empty()) {
        std::fprintf(stderr, "%s\n", why.c_str());
        return 1;
    }
    std::vector<Candidate> candidates = {
        {"link alone", [](const Hosts&) { return Processes(); }, "10.1.0."},
        {"tellun, 1 worker", [](const Hosts& hosts) { return startTellun(hosts, 1); }, "10.8.0."},
        {"tellun, 2 workers", [](const Hosts& hosts) { return startTellun(hosts, 2); }, "10.8.0."},
    };

    if (argc > 3)
        candidates.push_back({"wireguard-go",
                              [&](const Hosts& hosts) { return startReference(argv[3], hosts.client, hosts.server); },
                              "10.9.0."});

    std::printf("%-20s %-5s %8s %10s %10s %10s\n", "", "", "Gbit/s", "CPU s/GB", "ping ms", "99 % ms");
    for (const bool isUp : {true, false}) {
        std::map<std::string, std::vector<Measurement>> results;
        for (int round = 0; round < rounds; ++round)
            for (const Candidate& candidate : candidates) {
                const Hosts hosts;
                const auto processes = candidate.start(hosts);
                std::vector<pid_t> ids;
                for (const auto& process : processes) ids.push_back(process->id());
                results[candidate.name].push_back(
                    isUp ? measure(hosts.client, hosts.server, candidate.network + "1", ids, std::chrono::seconds(2),
                                   std::chrono::duration<double>(seconds), true)
                         : measure(hosts.server, hosts.client, candidate.network + "2", ids, std::chrono::seconds(2),
                                   std::chrono::duration<double>(seconds), true));
            }
        for (const Candidate& candidate : candidates) {
            auto of = [&](double Measurement::* value) {
                std::vector<double> values;
                for (const Measurement& result : results[candidate.name]) values.push_back(result.*value);
                return median(values);
            };
            std::printf("%-20s %-5s %8.2f %10.2f %10.2f %10.2f\n", candidate.name.c_str(), isUp ? "up" : "down",
                        of(&Measurement::gigabitsPerSecond), of(&Measurement::cpuSecondsPerGigabyte),
                        of(&Measurement::pingMedian), of(&Measurement::pingWorst));
        }
        std::fflush(stdout);
    }
}

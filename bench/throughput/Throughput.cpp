// How the tunnel carries traffic between two network namespaces on this machine, beside the same link without a tunnel
// and wireguard-go as the reference:
//
//     bench_throughput SECONDS ROUNDS $(bench/throughput/fetch-reference) [speed|small|slow|paced …]
//
// Needs root and a quiet machine; "-" in the reference's place leaves it out, and without names all is measured. Each
// tunnel end is a process of its own, started afresh for each measurement.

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
// 1500 - 48 - 28 = 1424, below the link's MTU to leave room for what the tunnel adds to each
// packet.
constexpr int tunnelMtu = linkMtu - 48 - 28;
// Both ends are given this same key; it serves the measurement only.
const platform::SecretBytes key(32, 0x42);

struct Hosts {
    Hosts() {
        rig::connect(client, "eth0", "10.1.0.2/24", server, "eth0", "10.1.0.1/24");
        // Each datagram crosses the link by itself, as on a real one; by default bundles pass whole.
        for (const rig::Host* host : {&client, &server})
            host->shell("ethtool -K eth0 tx-udp-segmentation off tso off gro on");
    }
    rig::Host client, server;
};

/// Our own tunnel, in both its ends.
Processes startTellun(const Hosts& hosts, int workers) {
    // Both devices are opened here, before the forks, so each child inherits its descriptor. The
    // copies in this process close on return, while the children keep theirs.
    const auto clientTun =
        std::make_shared<Descriptor>(rig::tunDevice(hosts.client, "tun0", "10.8.0.2/24", "", tunnelMtu));
    const auto serverTun =
        std::make_shared<Descriptor>(rig::tunDevice(hosts.server, "tun0", "10.8.0.1/24", "", tunnelMtu));
    // Carries the port that the server's end listens on to the client's end, which is another
    // process and can't see it otherwise.
    int ports[2];
    if (::pipe(ports) != 0) throw std::runtime_error("pipe");

    Processes processes;
    processes.push_back(std::make_unique<Process>(hosts.server, [&]() -> std::shared_ptr<void> {
        // The tunnel gets a duplicate to own; `serverTun` keeps the original.
        auto vpn = std::make_shared<peer::VpnTunnel>(Descriptor(::dup(serverTun->get())), "10.1.0.1", 1);
        vpn->open("10.8.0.2", engine::crypto::Algorithm::aegis256X2, key);
        const std::uint32_t port = vpn->ports().front();
        if (::write(ports[1], &port, sizeof port) != sizeof port) return nullptr;
        return vpn;
    }));
    processes.push_back(std::make_unique<Process>(hosts.client, [&]() -> std::shared_ptr<void> {
        std::uint32_t port = 0;
        // The server's `Process` is constructed only once its body has returned, so the port is
        // already in the pipe.
        if (::read(ports[0], &port, sizeof port) != sizeof port) return nullptr;
        using namespace engine::vpn_engine;
        std::shared_ptr<Device> device =
            Device::NewDevice(
                {.AddressCIDR = "10.8.0.2/24", .Handle = TunHandle{"tun0", clientTun->get()}, .MTU = tunnelMtu},
                {.Callback = [](int) { return true; }, .PeerAddr = "10.1.0.1", .Ports = {port}}, {workers, workers},
                {.Secret = key})
                .value();
        // Started within the body, so the device is running before the constructor in the parent
        // returns.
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
    // Names the column of results, and is the key under which `main` collects them.
    std::string name;
    std::function<Processes(const Hosts&)> start;
    // The first three parts with the last dot; `play` appends the host's number.
    std::string network; // of the addresses that the traffic uses
};

// Takes a copy, as it sorts. There must be at least one value; of an even count it gives the upper
// middle one: of 1, 2, 3, 4 it is 3.
double median(std::vector<double> values) {
    std::ranges::sort(values);
    return values[values.size() / 2];
}

/// What is measured, for every candidate in turn.
struct Scene {
    // What the command line selects by; several scenes share one, told apart by their titles.
    std::string name;
    std::string title;
    // Up is from the client to the server.
    bool isUp = true;
    Load load;
    int interfaceMbits = 0; // of the client's way out; 0: as fast as it goes
    bool isSmallPackets = false;
};

// Gives 14 scenes in the order they are printed: 4 of speed, 1 small, 8 slow and 1 paced.
std::vector<Scene> allScenes() {
    std::vector<Scene> scenes;
    for (const bool isUp : {true, false})
        for (const char* congestion : {"bbr", "cubic"})
            scenes.push_back({"speed", std::string("one flow, ") + congestion, isUp, {1, congestion}});
    // The load stays at its defaults, since `play` doesn't use it for small packets.
    scenes.push_back({"small", "64-byte packets", true, {}, 0, true});
    for (const int rate : {20, 100})
        for (const char* congestion : {"cubic", "bbr"})
            for (const int flows : {1, 8})
                scenes.push_back({"slow",
                                  std::to_string(rate) + " Mbit/s, " + std::to_string(flows) +
                                      (flows == 1 ? " flow, " : " flows, ") + congestion,
                                  true,
                                  {flows, congestion},
                                  rate});
    scenes.push_back({"paced", "1 Gbit/s, the client's CPU", false, {1, "", 1}});
    return scenes;
}

Measurement play(const Scene& scene, const Candidate& candidate, std::chrono::duration<double> duration) {
    // Declared before the processes, so it is destroyed after them: they are killed while their
    // namespaces still exist.
    const Hosts hosts;
    // 1500000 bytes are 1000 packets of 1500. At 20 Mbit/s a full queue takes 0.6 s to drain,
    // which shows in the pings. The limit is on eth0, beneath the tunnel, so every candidate meets
    // it.
    if (scene.interfaceMbits) // as on a usual card: a thousand packets wait when the line is full
        hosts.client.shell("tc qdisc add dev eth0 root tbf burst 16k limit 1500000 rate " +
                           std::to_string(scene.interfaceMbits) + "mbit");
    const auto processes = candidate.start(hosts); // the server's end first
    std::vector<pid_t> ids;
    for (const auto& process : processes) ids.push_back(process->id());
    // The link alone has no process, and `ids.end() - 1` needs one; hence the check of the size.
    if (scene.name == "paced" && ids.size() > 1) ids.erase(ids.begin(), ids.end() - 1); // the client's end
    const rig::Host &from = scene.isUp ? hosts.client : hosts.server, &to = scene.isUp ? hosts.server : hosts.client;
    const std::string address = candidate.network + (scene.isUp ? "1" : "2");
    // Turns packets into Gbit/s of payload: a million a second are 0.512. CPU and ping stay 0 in
    // this scene.
    if (scene.isSmallPackets) return {smallPacketsPerSecond(from, to, address, duration) * 64 * 8 / 1e9};
    return measure(from, to, address, ids, duration, scene.load);
}

} // namespace

int main(int argc, char** argv) {
    const double seconds = argc > 1 ? std::atof(argv[1]) : 3;
    const int rounds = argc > 2 ? std::atoi(argv[2]) : 3;
    // Names start at the fifth element of `argv`. The minimum keeps the range valid, and empty,
    // when fewer arguments are given.
    const std::vector<std::string> names(argv + std::min(argc, 4), argv + argc);
    const std::vector<Scene> scenes = allScenes();
    const auto isKnown = [&](const std::string& name) {
        return std::ranges::find(scenes, name, &Scene::name) != scenes.end();
    };
    // `atof` and `atoi` give 0 for text that is no number, so that ends here too, as does a
    // misspelled scene.
    if (seconds <= 0 || rounds <= 0 || !std::ranges::all_of(names, isKnown)) {
        std::fprintf(stderr, "usage: bench_throughput [SECONDS [ROUNDS [REFERENCE|- [speed|small|slow|paced …]]]]\n"
                             "The reference is what bench/throughput/fetch-reference prints.\n");
        return 2;
    }
    // An empty text means that nothing is missing.
    if (const std::string why = rig::missingRights(); !why.empty()) {
        std::fprintf(stderr, "%s\n", why.c_str());
        return 1;
    }
    std::vector<Candidate> candidates = {
        {"link alone", [](const Hosts&) { return Processes(); }, "10.1.0."},
        {"tellun", [](const Hosts& hosts) { return startTellun(hosts, 1); }, "10.8.0."},
    };
    // The lambda refers to `argv`, which outlives every scene.
    if (argc > 3 && std::string(argv[3]) != "-")
        candidates.push_back({"wireguard-go",
                              [&](const Hosts& hosts) { return startReference(argv[3], hosts.client, hosts.server); },
                              "10.9.0."});

    std::printf("%-30s %-4s %-13s %8s %9s %9s %9s\n", "", "", "", "Gbit/s", "CPU s/GB", "ping ms", "99 % ms");
    for (const Scene& scene : scenes) {
        if (!names.empty() && std::ranges::find(names, scene.name) == names.end()) continue;
        std::map<std::string, std::vector<Measurement>> results;
        // The candidates take turns within each round, so a slow change in the machine's load
        // falls on all of them rather than on one.
        for (int round = 0; round < rounds; ++round)
            for (const Candidate& candidate : candidates)
                results[candidate.name].push_back(play(scene, candidate, std::chrono::duration<double>(seconds)));
        for (const Candidate& candidate : candidates) {
            // Each column has a median of its own, so the figures in one row may come from
            // different rounds.
            auto of = [&](double Measurement::* value) {
                std::vector<double> values;
                for (const Measurement& result : results[candidate.name]) values.push_back(result.*value);
                return median(values);
            };
            std::printf("%-30s %-4s %-13s %8.3f %9.2f %9.2f %9.2f\n", scene.title.c_str(), scene.isUp ? "up" : "down",
                        candidate.name.c_str(), of(&Measurement::gigabitsPerSecond),
                        of(&Measurement::cpuSecondsPerGigabyte), of(&Measurement::pingMedian),
                        of(&Measurement::pingWorst));
        }
        // Shows each scene as soon as it is done, even when the output goes to a file or a pipe.
        std::fflush(stdout);
    }
}

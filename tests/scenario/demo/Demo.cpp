// tellun-demo [--once]
//
// Shows the tunnel at work, in networks of its own: a machine behind a router, VPN servers, a web site. Nothing of the
// real machine's network is touched. Stays up until Ctrl-C; with --once it ends after the proof, with status 0 only if
// the traffic really went through the tunnel and nothing went beside it.

#include "scenario/world/World.h"

#include "rig/Traffic.h"

#include <csignal>
#include <fmt/format.h>

namespace {

constexpr std::size_t megabytes = 200;

void say(const std::string& line) {
    fmt::print("{}\n", line);
    std::fflush(stdout);
}

int failed(const World& world, const std::string& what) {
    say("FAILED: " + what + "\n\n" + world.story());
    return 1;
}

std::string roundTrip(const World& world) {
    const std::string output = world.client.shell("ping -c 3 -i 0.2 -W 2 " + std::string(World::web) + " || true");
    const auto start = output.find("time="), end = output.find(" ms", start);
    return start == output.npos ? "" : output.substr(start + 5, end - start - 5) + " ms";
}

/// Empty when all of it worked.
std::string prove(World& world) {
    const std::string ping = roundTrip(world);
    if (ping.empty()) return "the web site does not answer a ping";
    say(fmt::format("  ping to the web site      {}", ping));

    const auto download = rig::sendTcp(world.serverHost, world.client, world.insideAddress(), megabytes * 1'000'000);
    if (!download.failure.empty()) return "the download: " + download.failure;
    say(fmt::format("  download of {} MB        {:.1f} Gbit/s", megabytes,
                    static_cast<double>(megabytes) * 0.008 / download.seconds));

    const std::string beside = world.inTheClear();
    if (!beside.empty()) return "these packets went beside the tunnel:\n" + beside;
    say("  on the wire meanwhile     sealed packets to the VPN server, nothing else\n");
    return "";
}

} // namespace

int main(int count, char** arguments) {
    const bool once = count == 2 && std::string(arguments[1]) == "--once";
    if (count > 1 && !once) {
        fmt::print(stderr, "usage: script/run [--once]\n");
        return 2;
    }
    if (const std::string why = rig::missingRights(); !why.empty()) {
        fmt::print(stderr, "The demonstration makes networks of its own, and can't here: {}.\nRun it as root.\n", why);
        return 1;
    }
    sigset_t ends;
    sigemptyset(&ends);
    sigaddset(&ends, SIGINT);
    sigaddset(&ends, SIGTERM);
    pthread_sigmask(SIG_BLOCK, &ends, nullptr); // taken below; the tunnel program sets its own

    say("A machine behind a router, two VPN servers and a web site, each in a network namespace of its own.\n");
    World world;
    if (!world.connect()) return failed(world, "the tunnel did not connect");
    const auto connect =
        world.server->requests.waitFor("/connect", platform::Context().withTimeout(std::chrono::seconds(1)));
    say(fmt::format("Connected: {} ({}) to {} ({}) over {}, key exchange X25519MLKEM768", "user", world.insideAddress(),
                    world.server->hostname(), World::serverAddress, connect ? connect->listener : "?"));
    if (const std::string failure = prove(world); !failure.empty()) return failed(world, failure);

    if (!once) {
        say(fmt::format(
            "It stays up until Ctrl-C. To look around on that machine, in another terminal of the same user:\n"
            "  {} env TELLUN_ROOT={} SSL_CERT_FILE={} PATH={}:$PATH bash\n"
            "  tellun-tunnel status; tellun-tunnel send pause 60; ping {}\n"
            "  tellun-tunnel stop; tellun-tunnel connect $TELLUN_ROOT/profile.json\n",
            world.client.entrance(), world.root().string(), std::getenv("SSL_CERT_FILE"),
            World::program().parent_path().string(), World::web));
        int signal = 0;
        sigwait(&ends, &signal);
    }
    const int status = world.stop();
    say(status == 0 ? "Disconnected." : "The tunnel ended with status " + std::to_string(status) + ".");
    return status;
}

// tellun-endurance [STEPS [SEED]]
//
// Does to the VPN whatever can happen to it, in random order and with random timing, and looks after every few steps
// whether it has ended in one whole state: connected, with all traffic in the tunnel; paused, with all of it beside;
// or given up after its server was gone for long, with the machine's network as it was; never that when it is to come
// back on demand. Prints the seed, and stops at the first state in between.

#include "rig/Disturbances.h"
#include "scenario/world/World.h"

#include <csignal>
#include <fmt/format.h>
#include <random>

using namespace std::chrono_literals;

namespace {

// Counts from the moment settle() has given everything back, not from the step that did the harm.
constexpr auto longestRecovery = 90s;

// Steps loosen two allowances: mayEnd_ for a tunnel that gives up by itself, mayLeave_ for packets
// beside it. settle() then holds the state it finds against both. A new step that can end the
// tunnel or let packets out has to set its flag, or a right reaction counts as BAD.
class Endurance {
public:
    explicit Endurance(unsigned seed) : random_(seed) {
        world_.profile["webContentBlockerAccount"] = {{"username", "filter-user"}, {"password", "filter-password"}};
        // The reserve's self-healing service gives the reserve's address for the main server's
        // name, so the tunnel can come out there too; stateOfTraffic() accepts either host.
        world_.reserve->selfHealingSettings.set({{{world_.server->hostname(), {World::reserveAddress}}}});
        before_ = world_.networkState();
    }

    bool run(int steps) {
        for (int done = 0; done < steps;) {
            // The allowance to end lasts one round. connect() below can grant it again, so the
            // reset comes first.
            mayEnd_ = false;
            if (!world_.tunnel || world_.tunnel->hasEnded()) connect();
            // Empties the captures: what went beside the tunnel in an earlier pause must not count
            // against this round.
            world_.inTheClear();
            // Bursts are not cut at the limit: with 200 steps wanted and 199 done, a burst of 5
            // ends at 204.
            for (int burst = between(1, 5); burst > 0; --burst, ++done) step();
            const std::string verdict = settle();
            say("  => " + verdict);
            if (verdict.starts_with("BAD")) {
                say(world_.story());
                return false;
            }
        }
        return true;
    }

private:
    struct Step {
        const char* name;
        void (Endurance::*act)();
    };

    static void say(const std::string& line) {
        fmt::print("{}\n", line);
        std::fflush(stdout);
    }
    // Both ends are included. The choices draw from this one generator, so a seed gives the same
    // numbers again; but connect() draws too, so a tunnel that ends at another moment can shift
    // which choice gets which number.
    int between(int least, int most) { return std::uniform_int_distribution(least, most)(random_); }
    void command(const std::string& words) { world_.run(words); }

    void connect() {
        isOnDemand_ = between(0, 1);
        world_.profile["providerConfiguration"]["vanto_options"] = isOnDemand_ ? "1,0" : "0,0";
        mayEnd_ |= !world_.connect(); // without a server, say
        // World::connect() is also true for a tunnel that came up paused, when packets may go
        // beside it; only the output tells the two apart.
        mayLeave_ = world_.tunnel->output().find(": connected\n") == std::string::npos;
    }

    void loseNetwork() { world_.leave(network_); }
    void regainNetwork() { world_.join(network_); }
    void changeNetwork() {
        // With eth0 in use, network_ becomes eth1 and old becomes eth0. The new link is joined
        // first, so the default route has already moved when the old link goes down.
        const std::string old = std::exchange(network_, network_ == "eth0" ? "eth1" : "eth0");
        world_.join(network_);
        world_.leave(old);
    }
    void stayOffline() {
        loseNetwork();
        std::this_thread::sleep_for(std::chrono::seconds(between(10, 60)));
    }
    void loseServer() {
        mayEnd_ |= !isOnDemand_;
        world_.serverHost.ip("link set eth0 down");
    }
    void refuseSessions() {
        mayEnd_ |= !isOnDemand_;
        world_.server->faults.set({.status = 503});
    }
    void regainServer() {
        world_.regainServer();
        world_.server->faults.set({});
    }
    void forgetSessions() { world_.server->sessions.forgetAll(); }
    void reconnect() { command("send reconnect"); }
    void pause() {
        mayLeave_ = true;
        command("send pause " + std::to_string(between(1, 20)));
    }
    void resume() {
        // With any other answer the allowance stays as it was. With this one the captures are
        // emptied, and a packet beside the tunnel counts from then on, also in resumeInSilence(),
        // where the main server is gone.
        if (world_.run("send resume") != "{\"isPaused\":false}\n") return;
        world_.inTheClear();
        mayLeave_ = false; // from the answer on
    }
    void resumeInSilence() {
        loseServer();
        resume();
    }
    void sleep() { command("sleep"); }
    void wake() { command("wake"); }
    void block() { command("send enable-blocker 4 " + std::string(World::filterAddress)); }
    void unblock() { command("send disable-blocker"); }
    void silenceFilter() { world_.filterFaults.set({.silent = true}); }
    void wakeFilter() { world_.filterFaults.set({}); }
    // A switch, which settle() does not turn back; nor does it wake a silent filter. A whole state
    // has to come about in spite of both.
    void loseNames() { world_.losesNames = !world_.losesNames; }
    void disturb() {
        static const auto disturbances = rig::disturbances("198.51.100.50/24");
        const auto& [name, command] =
            disturbances[static_cast<std::size_t>(between(0, static_cast<int>(disturbances.size()) - 1))];
        say("    " + name);
        int mayFail = 0; // where the tunnel's device is missing just now
        world_.client.shell(command, &mayFail);
    }
    void rewriteResolverFile() {
        // Opening descriptor 3 empties the file at once, but the line follows up to 0.9 seconds
        // later: a reader in between can find no name server at all.
        world_.client.shell(
            fmt::format("exec 3>/etc/resolv.conf; sleep 0.{}; echo nameserver 192.168.7.1 >&3", between(0, 9)));
    }
    void crash() {
        mayEnd_ |= !isOnDemand_;
        int mayFail = 0; // where it has ended, or no process can be found just now
        world_.client.shell(fmt::format("kill -9 $(pgrep -P {})", world_.tunnel->id()), &mayFail);
    }
    void restart() {
        world_.tunnel->kill(between(0, 1) ? SIGKILL : SIGTERM);
        world_.tunnel->wait();
        connect();
    }

    void step() {
        static constexpr Step steps[] = {
            {"lose network", &Endurance::loseNetwork},
            {"regain network", &Endurance::regainNetwork},
            {"change network", &Endurance::changeNetwork},
            {"stay offline for long", &Endurance::stayOffline},
            {"lose server", &Endurance::loseServer},
            {"server refuses sessions", &Endurance::refuseSessions},
            {"regain server", &Endurance::regainServer},
            {"server forgets sessions", &Endurance::forgetSessions},
            {"reconnect", &Endurance::reconnect},
            {"pause", &Endurance::pause},
            {"resume", &Endurance::resume},
            {"resume while the server is silent", &Endurance::resumeInSilence},
            {"sleep", &Endurance::sleep},
            {"wake", &Endurance::wake},
            {"block", &Endurance::block},
            {"unblock", &Endurance::unblock},
            {"silence the filter service", &Endurance::silenceFilter},
            {"wake the filter service", &Endurance::wakeFilter},
            {"lose names, or no longer", &Endurance::loseNames},
            {"other programs change the network", &Endurance::disturb},
            {"another program writes the resolver file", &Endurance::rewriteResolverFile},
            {"crash", &Endurance::crash},
            {"restart", &Endurance::restart},
        };
        const Step& next = steps[between(0, std::size(steps) - 1)];
        // Three times in four the delay is at most 500 ms, and the step can meet a tunnel still
        // busy with the one before; otherwise it is 500 to 6000 ms.
        const int delay = between(0, 3) ? between(0, 500) : between(500, 6000);
        say(fmt::format("{} ms, {}", delay, next.name));
        std::this_thread::sleep_for(std::chrono::milliseconds(delay));
        (this->*next.act)();
    }

    /// Gives the VPN all that it needs again, and waits for a whole state.
    std::string settle() {
        regainServer();
        regainNetwork();
        wake();
        std::string state;
        // A state that begins with BAD isn't empty either, so it ends the wait at once and fails
        // the run.
        const bool isWhole = rig::eventually([&] { return !(state = wholeState()).empty(); }, longestRecovery);
        if (!isWhole) return "BAD: neither connected, nor paused, nor ended";
        const std::string beside = world_.inTheClear();
        if (!mayLeave_ && !beside.empty()) return "BAD: in the clear: " + beside;
        // Asked only when connected: without the tunnel, insideAddress() gives the machine's own
        // address on the local network, which neighbours may reach.
        if (state == "connected" && world_.isReachedByNeighbours()) return "BAD: reached by its neighbours";
        // Carried into the next round: a pause or an ended tunnel found here still lets packets
        // out there.
        mayLeave_ = state != "connected";
        return state;
    }

    /// Empty while it is in between.
    std::string wholeState() {
        const std::string state = stateOfTraffic();
        const bool needsNames = state == "connected" || state == "paused";
        return needsNames && world_.lookUp("any.example") != "192.0.2.1\n" ? "" : state;
    }
    std::string stateOfTraffic() {
        if (world_.tunnel->hasEnded()) {
            if (!mayEnd_) return "BAD: ended";
            mayLeave_ = true;
            const int status = world_.tunnel->wait();
            const bool isTidy = rig::eventually([&] { return routesOf(world_.networkState()) == routesOf(before_); });
            return isTidy ? fmt::format("ended with status {}", status) : "BAD: ended, but not tidied up";
        }
        const std::string status = world_.run("send get-status");
        // A "true" in the answer is read as paused. The traffic must then really come out at the
        // gateway; until it does, the state is in between.
        if (status.find("true") != status.npos) return world_.tryTraffic(world_.gateway).empty() ? "paused" : "";
        for (const rig::Host* host : {&world_.serverHost, &world_.reserveHost})
            if (world_.tryTraffic(*host).empty()) return "connected";
        return "";
    }

    /// The rules and the tunnel's table: what the steps themselves never change.
    static std::string routesOf(const std::string& state) {
        std::string lines;
        for (std::size_t at = 0, end; (end = state.find('\n', at)) != state.npos; at = end + 1)
            if (const auto line = state.substr(at, end - at + 1); line.find("lookup") != line.npos ||
                                                                  line.find("tun0") != line.npos ||
                                                                  line.find("table 17") != line.npos)
                lines += line;
        return lines;
    }

    std::mt19937 random_;
    World world_;
    std::string before_;
    std::string network_ = "eth0";
    bool isOnDemand_ = false;
    bool mayEnd_ = false;   // by itself, since the last connect
    bool mayLeave_ = false; // the user's packets, beside the tunnel
};

} // namespace

int main(int count, char** arguments) {
    // atoi() gives 0 for text that is no number, which leads to the usage line just as a negative
    // count does.
    const int steps = count > 1 ? std::atoi(arguments[1]) : 200;
    if (steps <= 0) {
        fmt::print(stderr, "usage: tellun-endurance [STEPS [SEED]]\n");
        return 2;
    }
    if (const std::string why = rig::missingRights(); !why.empty()) {
        fmt::print(stderr, "can't make networks here: {}\n", why);
        return 1;
    }
    const unsigned seed = count > 2 ? static_cast<unsigned>(std::atoi(arguments[2])) : std::random_device()();
    fmt::print("{} steps, seed {}\n", steps, seed);
    const bool isGood = Endurance(seed).run(steps);
    fmt::print("{}, seed {}\n", isGood ? "good" : "FAILED", seed);
    return isGood ? 0 : 1;
}

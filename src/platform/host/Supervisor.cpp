#include "platform/host/Supervisor.h"

#include "platform/host/Say.h"
#include "platform/packets/Tun.h"

#include <algorithm>
#include <csignal>
#include <fcntl.h>
#include <fmt/format.h>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/wait.h>

namespace platform::host {

using namespace std::chrono_literals;
using tunnel::StopReason;

namespace {

constexpr auto firstDelay = 2s, longestDelay = 60s;
constexpr auto shortestRest = 1s;   // after a process or guard that couldn't start
constexpr auto goodRun = 60s;       // a connection that lasted so long begins a new count
constexpr auto longestEnd = 7s;     // of the tunnel's process; it has limits of its own, which are shorter
constexpr auto longestTidying = 3s; // after a tunnel's end
constexpr auto longestStop = longestEnd + 2 * longestTidying;
constexpr auto longestGap = 5s;     // between two processes

sigset_t setOf(std::initializer_list<int> signals) {
    sigset_t set;
    sigemptyset(&set);
    for (int signal : signals) sigaddset(&set, signal);
    return set;
}

/// Who sends one wishes the tunnel's end, or has ended.
sigset_t signals = setOf({SIGINT, SIGQUIT, SIGTERM, SIGHUP, TunnelHost::stopSignal, SIGCHLD});

/// The next of these signals; -1 after `deadline`, or for no reason.
int takeSignal(Instant deadline) {
    if (deadline == never) return ::sigwaitinfo(&signals, nullptr);
    const auto left = std::max<Duration>(deadline - Clock::system().now(), 0s);
    const timespec limit{left / 1s, left % 1s / 1ns};
    return ::sigtimedwait(&signals, nullptr, &limit);
}

Result<> tidyUp(const TunnelLock& lock, const Places& places, PacketFilter& filter) {
    lock.killTunnel(); // or it would put right what is taken back
    return MachineSettings::undo(places, filter);
}

} // namespace

Result<> Supervisor::stop(const Places& places) {
    if (auto made = folders::make(places.runFolder); !made) return made;
    auto lock = TunnelLock::open(places.lockFile());
    if (!lock) return fail(lock.error());
    const Instant deadline = Clock::system().after(longestStop);
    // Should the one that was asked be killed, its guard takes over, and has to be asked too.
    for (pid_t asked = 0; !lock->take(); Clock::system().sleepFor(5ms)) {
        const pid_t supervisor = lock->supervisor();
        if (Clock::system().now() > deadline) return fail(fmt::format("process {} does not end", supervisor));
        if (supervisor > 0 && supervisor != asked) ::kill(supervisor, TunnelHost::stopSignal);
        asked = supervisor;
    }
    auto filter = PacketFilter::open();
    return filter ? tidyUp(*lock, places, *filter) : fail(filter.error());
}

Result<std::optional<Bytes>> Supervisor::ask(const Places& places, const ControlRequest& request) {
    for (Instant deadline = never;; Clock::system().sleepFor(20ms)) {
        auto reply = host::ask(places.controlSocket(), request);
        if (reply || !reply.error().is(ErrNoTunnel)) return reply;
        if (deadline == never) deadline = Clock::system().after(longestGap); // the answer may have taken long
        const auto lock = TunnelLock::open(places.lockFile());
        if (!lock || lock->supervisor() == 0) return reply;
        if (Clock::system().now() > deadline)
            return fail("the tunnel is just being started or stopped, and doesn't answer");
    }
}

Result<> Supervisor::open() {
    if (auto made = folders::make(places_.runFolder); !made) return made;
    struct stat state{};
    if (::stat(places_.runFolder.c_str(), &state) != 0 || state.st_uid != ::geteuid())
        return fail(places_.runFolder.string() + " belongs to another user");
    // Everybody may find the control socket, to be told that it isn't for them.
    if (::chmod(places_.runFolder.c_str(), 0755) != 0) return fail(lastPosixError("open the run folder"));

    // With nohup the tunnel outlives its terminal.
    struct sigaction hangUp{};
    if (::sigaction(SIGHUP, nullptr, &hangUp) == 0 && hangUp.sa_handler == SIG_IGN) sigdelset(&signals, SIGHUP);
    ::signal(SIGCHLD, SIG_DFL); // whoever ignores it, as our parent may, isn't told of an end
    // For this process and those that it starts: they ask for their signals.
    ::sigprocmask(SIG_BLOCK, &signals, nullptr);
    // A stopped tunnel would take the machine offline: not on Ctrl-Z, nor for output from the background.
    for (int ignored : {SIGPIPE, SIGTSTP, SIGTTOU}) ::signal(ignored, SIG_IGN);

    auto lock = TunnelLock::open(places_.lockFile());
    if (!lock) return fail(lock.error());
    lock_ = std::move(*lock);
    for (const Instant deadline = Clock::system().after(longestTidying); !lock_.take(); Clock::system().sleepFor(20ms))
        if (Clock::system().now() > deadline)
            return fail(
                fmt::format("a tunnel is up already: process {} (tellun-tunnel stop ends it)", lock_.supervisor()));
    lock_.becomeSupervisor();

    auto filter = PacketFilter::open();
    if (!filter) return fail(filter.error());
    filter_ = std::move(*filter);
    if (auto tidied = tidyUp(lock_, places_, *filter_); !tidied)
        return fail("take back what an earlier tunnel has left", tidied.error());
    auto device = createTunDevice(places_.device);
    if (!device) return fail(device.error());
    device_ = std::move(*device);
    // From now on everybody can tell whose device it is.
    if (auto network = TunnelNetwork::open(device_.get(), *filter_); !network) return fail(network.error());

    void* shared = ::mmap(nullptr, sizeof(TunnelRecord), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    if (shared == MAP_FAILED) return fail(lastPosixError("get memory"));
    record_ = new (shared) TunnelRecord;
    return {};
}

int Supervisor::run(const TunnelExtension& extension) {
    if (auto opened = open(); !opened) {
        say(opened.error().text());
        return 1;
    }
    Duration delay{}; // grows with each attempt
    bool isOffline = false;
    while (true) {
        runProcess(extension);
        if (record_->isStopping || !record_->hasBeenUp || !extension.isOnDemand) return end();
        keepTrafficIn();

        const Instant attempt = record_->nextAttempt;
        if (Clock::system().now() < attempt) { // it ended while it waited: another process goes on with that
            rest(std::min(attempt, Clock::system().after(shortestRest)));
            if (record_->isStopping) return end();
            continue;
        }
        const Instant connected = record_->connected;
        // What fails without a network says nothing about the server, or about the next attempt with one.
        const bool wasOffline = std::exchange(isOffline, connected == never && record_->beganOffline);
        if (isOffline) record_->servers.repeat();
        if (connected < Clock::system().now() - goodRun || isOffline != wasOffline) delay = {};
        delay = std::clamp<Duration>(delay * 2, firstDelay, longestDelay);
        record_->nextAttempt = Clock::system().after(delay);
        say(fmt::format("{}: {}. {}", connected != never ? "the VPN is lost" : "not connected", record_->loss,
                        record_->pauseLeft() > 0
                            ? "It is paused, so traffic leaves outside it"
                            : fmt::format("No traffic leaves until it is back; next attempt in {} s", delay / 1s)));
    }
}

/// A pause may end while no process can begin. What it has in force, for the content blocker, lets all traffic pass.
void Supervisor::keepTrafficIn() {
    if (record_->pauseLeft() > 0) return;
    auto network = TunnelNetwork::open(device_.get(), *filter_);
    if (network && (record_->pausedUntil > 0 || !network->isInForce()))
        network->apply(tunnel::NetworkSettings::nothingLeaves());
}

/// Ends early when somebody wishes the tunnel's end.
void Supervisor::rest(Instant end) {
    while (Clock::system().now() < end && !record_->isStopping) {
        const int signal = takeSignal(end);
        if (signal > 0 && signal != SIGCHLD) record_->isStopping = true;
    }
}

/// Returns when the tunnel's process has ended, or nobody waits for it any more, or there can't be one.
void Supervisor::runProcess(const TunnelExtension& extension) {
    const std::string lastLoss = record_->loss;
    record_->setLoss("");
    record_->connected = never;
    record_->isEnding = record_->isOver = false;
    const pid_t self = ::getpid(), process = ::fork();
    if (process < 0) return record_->setLoss(lastPosixError("start its process").text());
    if (process == 0) {
        ::prctl(PR_SET_PDEATHSIG, SIGKILL);
        if (::getppid() != self) ::_exit(1);
        // Its own: a hung disk may keep this process, but nobody from starting another one.
        auto lock = TunnelLock::open(places_.lockFile());
        if (!lock) ::_exit(1);
        lock_ = std::move(*lock);
        lock_.becomeTunnel();
        (new TunnelHost(places_, device_.get(), *filter_, *record_, lastLoss))->run(extension);
    }
    hasStarted_ = true;
    waitFor(process);
    lock_.killTunnel(); // or it might still change what is in force
}

/// Returns when the process has ended, or has to, and in the guard when that takes over. Passes the wish to end on.
void Supervisor::waitFor(pid_t process) {
    for (Instant deadline = never;;) {
        int status = 0;
        for (pid_t ended; (ended = ::waitpid(-1, &status, WNOHANG)) > 0;) {
            if (ended == guard_) guard_ = 0;
            if (ended != process) continue;
            if (!*record_->loss)
                record_->setLoss(fmt::format("its process has ended: {}",
                                             WIFSIGNALED(status) ? ::strsignal(WTERMSIG(status)) : "unexpectedly"));
            return;
        }
        if (record_->isOver || (guard_ == 0 && startGuard())) return;
        if (record_->isEnding && deadline == never) deadline = Clock::system().after(longestEnd);

        // While there can't be a guard, it tries again now and then.
        const int signal = takeSignal(guard_ ? deadline : std::min(deadline, Clock::system().after(shortestRest)));
        if (signal < 0 && Clock::system().now() >= deadline) return (void)::kill(process, SIGKILL);
        if (signal < 0 || signal == SIGCHLD) continue;
        if (record_->isStopping.exchange(true)) {
            if (signal == TunnelHost::stopSignal) continue; // no impatience, just somebody else
            isForced_ = true;
            return (void)::kill(process, SIGKILL);
        }
        say("disconnecting … (once more: at once)");
        record_->isEnding = true;
        // Services and machines are stopped for other reasons than their user's wish.
        const bool isUsersWish = signal == SIGINT || signal == SIGQUIT || signal == TunnelHost::stopSignal;
        ::sigqueue(process, TunnelHost::stopSignal,
                   {.sival_int = isUsersWish ? StopReason::userInitiated : StopReason::none});
    }
}

/// Returns true in the guard, once it has become the supervisor.
bool Supervisor::startGuard() {
    const pid_t guard = ::fork();
    if (guard != 0) {
        guard_ = std::max(guard, 0);
        return false;
    }
    ::setsid();
    // Whoever reads the supervisor's output must see its end.
    const Descriptor nothing(::open("/dev/null", O_RDWR | O_CLOEXEC));
    for (int standard = 0; standard <= 2; ++standard) ::dup2(nothing.get(), standard);
    char name[16];
    ::prctl(PR_GET_NAME, name);
    ::prctl(PR_SET_NAME, "tellun-guard");
    lock_.becomeSupervisor();
    ::prctl(PR_SET_NAME, name);
    record_->setLoss("the program was killed");
    return true;
}

int Supervisor::end() {
    const auto undone = tidyUp(lock_, places_, *filter_);
    if (guard_ > 0) {
        ::kill(guard_, SIGKILL);
        ::waitpid(guard_, nullptr, 0);
    }
    lock_ = {};
    if (!undone) {
        say(fmt::format("could not take all network settings back: {} (tellun-tunnel stop tries again)",
                        undone.error().text()));
        return 1;
    }
    if (record_->isStopping) {
        say(isForced_ ? "ended at once" : "disconnected");
        return isForced_ ? 1 : 0;
    }
    say(fmt::format("{}: {}{}", record_->connected.load() != never ? "the VPN is lost" : "not connected", record_->loss,
                    record_->hasBeenUp ? ". Traffic now leaves outside the VPN" : ""));
    return 1;
}

} // namespace platform::host

#include "platform/host/Supervisor.h"

#include "platform/host/Say.h"
#include "platform/packets/Tun.h"

#include <algorithm>
#include <csignal>
#include <fmt/format.h>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/wait.h>

namespace platform::host {

using namespace std::chrono_literals;

namespace {

constexpr auto firstDelay = 2s, longestDelay = 60s;
constexpr auto goodRun = 60s; // a connection that lasted so long begins a new count

sigset_t setOf(std::initializer_list<int> signals) {
    sigset_t set;
    sigemptyset(&set);
    for (int signal : signals) sigaddset(&set, signal);
    return set;
}

Result<> makeFolder(const std::filesystem::path& folder, mode_t mode) {
    if (auto made = folders::make(folder); !made)
        return made.error().code() == EACCES ? fail("a tunnel needs root, to make " + folder.string()) : made;
    struct stat state{};
    if (::stat(folder.c_str(), &state) != 0 || state.st_uid != ::geteuid())
        return fail(folder.string() + " belongs to another user");
    if (::chmod(folder.c_str(), mode) != 0) return fail(lastPosixError("set the mode of " + folder.string()));
    return {};
}

} // namespace

Result<> Supervisor::tidyUp(const Places& places) {
    if (auto made = makeFolder(places.runFolder, 0755); !made) return made;
    return Guard::tidyUp(places.lockFile(), [&] { return MachineSettings::undo(places); });
}

Result<Supervisor> Supervisor::prepare(const Places& places) {
    // Everybody may find the control socket, to be told that it isn't for them.
    if (auto made = makeFolder(places.runFolder, 0755); !made) return fail(made.error());
    auto guard = Guard::start(places.lockFile(), [places] { return MachineSettings::undo(places); });
    if (!guard) return fail(guard.error());

    // For this process and those that it starts: they ask for their signals.
    const sigset_t signals = setOf({SIGINT, SIGTERM, SIGHUP, SIGCHLD, TunnelHost::stopSignal});
    ::sigprocmask(SIG_BLOCK, &signals, nullptr);
    ::signal(SIGPIPE, SIG_IGN);
    return Supervisor(places, std::move(*guard));
}

int Supervisor::run(const TunnelExtension& extension) {
    auto device = createTunDevice(places_.device);
    auto filter = PacketFilter::open();
    void* shared = ::mmap(nullptr, sizeof(TunnelRecord), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    if (!device || !filter || shared == MAP_FAILED) {
        say(!device ? device.error().text() : !filter ? filter.error().text() : lastPosixError("get memory").text());
        return 1;
    }
    device_ = std::move(*device);
    filter_ = std::move(*filter);
    record_ = new (shared) TunnelRecord;

    Duration delay = firstDelay;
    for (std::optional<Duration> wait;; wait = delay) {
        const Instant begun = Clock::system().now();
        const int status = runProcess(extension, wait);
        if (status == 0 || record_->isStopping || !record_->hasConnected || !extension.isOnDemand) return end(status);

        const bool wasGood = record_->isConnected && Clock::system().now() - begun > goodRun;
        delay = wasGood || !wait ? firstDelay : std::min<Duration>(delay * 2, longestDelay);
        const auto seconds = std::chrono::duration_cast<std::chrono::seconds>(delay).count();
        say(fmt::format("{}: {}. {}; next attempt in {} s", record_->isConnected ? "the VPN is lost" : "not connected",
                        record_->loss,
                        record_->pauseLeft() > 0 ? "It is paused, so traffic leaves outside it"
                                                 : "No traffic leaves until it is back",
                        seconds));
    }
}

int Supervisor::runProcess(const TunnelExtension& extension, std::optional<Duration> delay) {
    record_->isConnected = false;
    record_->status = TunnelRecord::running;
    record_->setLoss("");
    const pid_t self = ::getpid(), process = ::fork();
    if (process < 0) {
        record_->setLoss(lastPosixError("start its process").text());
        return 1;
    }
    if (process == 0) {
        ::prctl(PR_SET_PDEATHSIG, SIGKILL); // then the guard tidies up
        if (::getppid() != self) ::_exit(1);
        (new TunnelHost(places_, device_.get(), *filter_, *record_))->run(extension, delay);
    }
    const int status = waitFor(process);
    if (WIFEXITED(status) && (WEXITSTATUS(status) == 0 || *record_->loss)) return WEXITSTATUS(status);
    record_->setLoss(
        fmt::format("its process has ended: {}", WIFSIGNALED(status) ? ::strsignal(WTERMSIG(status)) : "unexpectedly"));
    return 1;
}

/// Passes the wish to end on. The result is that of waitpid(2).
int Supervisor::waitFor(pid_t process) {
    const sigset_t signals = setOf({SIGINT, SIGTERM, SIGHUP, SIGCHLD});
    for (bool isAsked = false;;) {
        int status = 0;
        if (::waitpid(process, &status, WNOHANG) == process) return status;
        const bool isRunning = record_->status == TunnelRecord::running;
        const timespec longestExit{1, 0};
        const int signal = ::sigtimedwait(&signals, nullptr, isRunning ? nullptr : &longestExit);
        if (signal < 0 && errno == EAGAIN) return W_EXITCODE(record_->status, 0);
        if (signal < 0 || signal == SIGCHLD) continue;
        if (std::exchange(isAsked, true)) {
            say("ended at once");
            ::kill(process, SIGKILL); // nobody waits for it: a hung disk may keep it for ever
            return SIGKILL;
        }
        say("disconnecting … (once more: at once)");
        record_->isStopping = true;
        // Only Ctrl-C is the user's own wish: services and machines are stopped for other reasons.
        const int reason = signal == SIGINT ? TunnelHost::stoppedByUser : TunnelHost::stoppedBySystem;
        ::sigqueue(process, TunnelHost::stopSignal, {.sival_int = reason});
    }
}

int Supervisor::end(int status) {
    if (status == 0) {
        say("disconnected");
        return 0;
    }
    device_.reset();
    if (auto undone = MachineSettings::undo(places_); !undone) // the guard tries again
        say("could not take all network settings back: " + undone.error().text());
    // The rules would go by themselves with the last process that has them; but a hung disk may keep one.
    if (auto open = filter_->clear(); !open) say(open.error().text());
    if (record_->isStopping) return status;
    if (record_->hasConnected)
        say(fmt::format("the VPN is lost: {}. Traffic now leaves outside it", record_->loss));
    else
        say(fmt::format("not connected: {}", record_->loss));
    return status;
}

} // namespace platform::host

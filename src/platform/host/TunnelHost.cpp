/*
 * Carries one process of the tunnel from its start to its _exit(). The main thread opens what is
 * needed and then waits for the stop signal, while the provider gets its calls one by one on the
 * queue `calls_`. The provider reports states, settings and errors back, and what the supervisor
 * and the next process must know goes into the record. `phase_` goes from waiting through
 * connecting to connected, and to stopping from wherever it is. A stop, a failed start and a lost
 * tunnel all finish in endProcess(), which doesn't return.
 */
#include "platform/host/TunnelHost.h"

#include "platform/Background.h"
#include "platform/host/ControlSocket.h"
#include "platform/host/DnsCache.h"
#include "platform/host/Say.h"
#include "platform/host/SleepSignal.h"
#include "platform/network/InterfaceUdpSession.h"
#include "platform/packets/Tun.h"

#include <cmath>
#include <limits>
#include <mutex>

namespace platform::host {

using namespace std::chrono_literals;

namespace {

// The first is what the provider gets to stop by itself, the second what background work gets
// after that.
constexpr auto longestStop = 2s, longestGoodbye = 2s;

ControlReply replyWith(ControlReply::Kind kind, std::string_view text) {
    const ByteView bytes = bytesOf(text);
    return {kind, Bytes(bytes.begin(), bytes.end())};
}

} // namespace

TunnelHost::TunnelHost(const Places& places, int device, PacketFilter& filter, TunnelRecord& record,
                       std::string lastLoss)
    : places_(places), device_(device), deviceName_(tunDeviceName(device)), filter_(filter), record_(record),
      lastLoss_(std::move(lastLoss)) {}
TunnelHost::~TunnelHost() = default;

// The order matters. The provider may ask for network settings as soon as it exists, so these are
// opened before it; control requests reach both of them, so the socket comes last.
Result<> TunnelHost::open(const TunnelExtension& extension) {
    auto profile = extension.profile();
    if (!profile) return fail(profile.error());
    profile_ = std::move(*profile);
    auto settings = MachineSettings::open(places_, device_, filter_, answers_);
    if (!settings) return fail(settings.error());
    settings_ = std::move(*settings);
    provider_ = extension.makeProvider(*this);
    auto control = ControlServer::start(
        places_.controlSocket(), [this](ControlRequest request, auto reply) { answer(request, std::move(reply)); });
    if (!control) return fail(control.error());
    control_ = std::move(*control);
    return {};
}

void TunnelHost::run(const TunnelExtension& extension) {
    // Set before anything can fail, as endProcess() calls it even when open() has not succeeded.
    beforeEnd_ = extension.beforeEnd;
    if (auto opened = open(extension); !opened) endProcess(opened);
    const bool isAgain = record_.hasBeenUp;
    if (isAgain) profile_.startOptions.reset(); // they belonged to the user's own start
    calls_.async([=, this] { isAgain ? startAgain() : start(); });
    sleepSignal_ = SleepSignal::start([this](Closure ready) { sleep(std::move(ready)); },
                                      [this] { calls_.async([this] { provider_->wake(); }); });

    // sigwaitinfo() takes signals that are blocked. This one must be blocked in all threads
    // beforehand, or its default action would kill the process without a goodbye.
    sigset_t signals;
    sigemptyset(&signals);
    sigaddset(&signals, stopSignal);
    // An interrupted wait gives -1 and is taken up again. The number sent along with the signal is
    // the reason for the stop.
    siginfo_t signal;
    while (::sigwaitinfo(&signals, &signal) != stopSignal) continue;
    // From now on start() does nothing, even if a timer or a new network has already queued it,
    // and a start under way can't become connected.
    phase_ = Phase::stopping;
    // The signal may be captured by reference, since run() doesn't return and its locals last as
    // long as the process.
    calls_.async([&] { provider_->stopTunnel(signal.si_value.sival_int, [] {}); }); // it ends the process itself
    // Unless it waits for a silent server or a hung disk.
    Clock::system().sleepFor(longestStop);
    // A success leaves the loss in the record as it is, so a reason from cancelTunnelWithError()
    // survives.
    endProcess({});
}

void TunnelHost::startAgain() {
    if (const double left = record_.pauseLeft(); left > 0) { // there is nothing to wait for
        // Rounded up to whole seconds, so 12.3 become 13 and a short rest doesn't become 0. The
        // limit of 2^63 keeps even an endless pause within the integer's range.
        profile_.startOptions = {{tunnel::pauseOption, static_cast<std::uint64_t>(std::ceil(std::min(left, 0x1p63)))}};
        return start();
    }
    settings_->set(tunnel::NetworkSettings::nothingLeaves(), [](const auto&) {});
    // With the next attempt 5 s ahead it starts in 5 s; if that moment has passed, at once.
    calls_.after(std::max<Duration>(record_.nextAttempt.load() - Clock::system().now(), 0s), [this] { start(); });
    // One that came during the last start counts, too.
    auto handler = [this, isNew = record_.beganOffline.load()](const NetworkPath& path) mutable {
        // The first path reported counts as the network that was there before, and starts nothing
        // unless the last start began offline. Later ones do whenever they are satisfied.
        if (std::exchange(isNew, true) && path.status == NetworkPath::Status::satisfied) start();
    };
    // Without a monitor the timer above still brings the next attempt.
    if (auto paths = PathMonitor::start(calls_, handler)) paths_ = std::move(*paths);
}

void TunnelHost::start() {
    // The timer, a new network and the user may all call this. The exchange lets the first one
    // through, and none once the tunnel is stopping.
    Phase expected = Phase::waiting;
    if (!phase_.compare_exchange_strong(expected, Phase::connecting)) return;
    // For startAgain() in the next process, should this start fail.
    record_.beganOffline = paths_ && paths_->currentPath().status != NetworkPath::Status::satisfied;
    if (record_.pauseLeft() == 0) { // or the supervisor waits, should this process die in the pause at once
        record_.nextAttempt = Instant();
        say(fmt::format("connecting to {} through {} …", profile_.name, deviceName_));
    }
    provider_->startTunnel(profile_.startOptions, [this](const Result<>& started) {
        if (!started) endProcess(started);
        // Makes the next process go through startAgain() and drop the user's start options.
        record_.hasBeenUp = true;
        Phase expected = Phase::connecting;
        if (!phase_.compare_exchange_strong(expected, Phase::connected)) return;
        noteConnection();
        say(state());
    });
}

// Called after the start and after each change of state, as either may come last. A start in a
// pause sets the phase to connected while the state is still paused; the time is then noted when
// the state follows. Later reconnects leave the first time in place.
void TunnelHost::noteConnection() {
    const bool isUp = phase_ == Phase::connected && state_.load()->kind == tunnel::TunnelState::Kind::connected;
    if (isUp && record_.connected.load() == never) record_.connected = Clock::system().now();
}

void TunnelHost::stateDidChange(const tunnel::TunnelState& state) {
    // The pause's end is kept as a date and as an instant: one 60 s ahead by the date gives an
    // instant 60 s from now. Both are stored before the new state is published, since state()
    // takes the time left from the record.
    record_.pausedUntil = state.pausedUntil.secondsSince1970;
    record_.pauseEnd = Clock::system().after(fromSeconds(state.pausedUntil - Clock::system().date()));
    const auto before = state_.exchange(std::make_shared<const tunnel::TunnelState>(state));
    // Before the start has completed nothing is said here, as start() does it then. A state
    // reported twice is said once.
    if (phase_ == Phase::connected && state != *before) say(this->state());
    noteConnection();
    // What follows is for connecting and connected. A start is queued and not called directly,
    // because the provider must get one call after the other.
    if (state.kind == tunnel::TunnelState::Kind::paused) return;
    // The user has ended a pause, or wants a reconnect: now, and not after the wait.
    if (phase_ == Phase::waiting)
        calls_.async([this] { start(); });
    else
        record_.nextAttempt = Instant(); // it has begun, after a pause too
}

std::string TunnelHost::state() const {
    const auto state = state_.load();
    switch (state->kind) {
    case tunnel::TunnelState::Kind::connected: break;
    case tunnel::TunnelState::Kind::connecting:
        return fmt::format("connecting again{}{}; no traffic leaves outside the VPN",
                           state->obstacle.empty() ? "" : ": ", state->obstacle);
    case tunnel::TunnelState::Kind::paused:
        // Rounded up: 59.4 s left are shown as 60.
        const double left = std::ceil(record_.pauseLeft()); // 2^64 for the longest pause, as it has no number before
        return fmt::format("paused for {} s: {}{}traffic leaves outside the VPN",
                           left < 0x1p64 ? static_cast<std::uint64_t>(left) : std::numeric_limits<std::uint64_t>::max(),
                           state->obstacle, state->obstacle.empty() ? "" : "; ");
    }
    return "connected";
}

void TunnelHost::sleep(Closure done) {
    calls_.async([this, done = std::move(done)] { provider_->sleep(done); });
}

void TunnelHost::setTunnelNetworkSettings(std::optional<tunnel::NetworkSettings> settings,
                                          tunnel::Completion completion) {
    settings_->set(std::move(settings), std::move(completion));
}

// Returns at once; the flush and its completion run on a background thread.
void TunnelHost::flushDnsCache(tunnel::Completion completion) {
    runInBackground("flush DNS cache", AtExit::abandon,
                    [completion = std::move(completion)](const Context&) { completion(flushDnsCaches()); });
}

std::shared_ptr<tunnel::UdpSession> TunnelHost::createUDPSessionThroughTunnel(const std::string& host,
                                                                              const std::string& port) {
    return openUdpSession(deviceName_, host, port);
}

// Returns to the provider, unlike endProcess(). The reason is recorded first, then the signal
// wakes run(), which stops the provider as it would for the user.
void TunnelHost::cancelTunnelWithError(const std::optional<Error>& error) {
    record_.setLoss(error ? tunnel::explanationOf(*error) : "unknown error");
    ::sigqueue(::getpid(), stopSignal, {.sival_int = tunnel::StopReason::providerFailed});
}

void TunnelHost::endProcess(const Result<>& end) {
    static std::mutex once; // never given back: whoever comes second waits for the end
    once.lock();
    // Recorded before the flags are set, so that whoever sees one of them finds the reason there.
    if (!end) record_.setLoss(tunnel::explanationOf(end.error()));
    tell(record_.isEnding);
    // Background work comes before beforeEnd_(), so that what it still changes in memory can be
    // saved too.
    waitForBackgroundWork(longestGoodbye);
    beforeEnd_();
    // A thread that writes to a hung disk can't be ended. While there is one, the system reports no end.
    tell(record_.isOver);
    // The other threads are at work: nothing may be destroyed under them. What is in force stays so: the supervisor
    // knows what comes next.
    ::_exit(0);
}

// The flag is set before the signal, so that the supervisor finds it when it looks. SIGCHLD is
// also what a child's death sends, so one wait serves for both.
void TunnelHost::tell(std::atomic<bool>& fact) {
    fact = true;
    ::kill(::getppid(), SIGCHLD);
}

void TunnelHost::answer(const ControlRequest& request, std::function<void(ControlReply)> answer) {
    using Kind = ControlReply::Kind;
    // It would carry nothing out any more. Whoever gets no answer asks the next process, or hears that there is none.
    if (record_.isEnding && textOf(request.body) != "status") return;
    switch (request.kind) {
    case ControlRequest::Kind::appMessage:
        // The message is copied, as the request may be gone when the queue gets to it.
        return (void)calls_.async([this, message = request.body, answer] {
            provider_->handleAppMessage(message, [answer](std::optional<Bytes> reply) {
                answer(reply ? ControlReply{Kind::data, std::move(*reply)} : ControlReply{});
            });
        });
    case ControlRequest::Kind::silentAppMessage:
        return (void)calls_.async([this, message = request.body, answer] {
            // No handler tells the provider that no reply is wanted. The asker gets an empty one
            // once the message has been handed over.
            provider_->handleAppMessage(message, nullptr);
            answer({});
        });
    case ControlRequest::Kind::command: break;
    }
    const std::string_view command = textOf(request.body);
    if (command == "status") {
        // Answered right here and not on the queue, so it comes even while the provider is stuck
        // in a call.
        answer(replyWith(Kind::data, status()));
    } else if (command == "sleep") {
        // The answer goes out when the provider says that it is ready for sleep, and not as soon
        // as it has been told.
        sleep([answer] { answer({}); });
    } else if (command == "wake") {
        calls_.async([this, answer] {
            provider_->wake();
            answer({});
        });
    } else {
        answer(replyWith(Kind::refused, fmt::format("unknown command: {}", command)));
    }
}

std::string TunnelHost::status() {
    // Phase and state are read once and then compared, as other threads may change them meanwhile.
    const Phase phase = phase_;
    using Kind = tunnel::TunnelState::Kind;
    const Kind kind = state_.load()->kind;
    const bool isPaused = kind == Kind::paused; // which may begin at any time
    if (isPaused || (phase == Phase::connected && kind != Kind::connected)) return state() + "\n";
    const auto settings = settings_->current();
    // The first process also waits for a moment, but has no last loss, so it is shown as
    // connecting.
    const bool isAgain = phase == Phase::waiting && !lastLoss_.empty();
    std::string text = fmt::format("{} {} through {}{}\n",
                                   isAgain                     ? "waiting to connect again to"
                                   : phase == Phase::connected ? "connected to"
                                   : phase == Phase::stopping  ? "disconnecting from"
                                                               : "connecting to",
                                   profile_.name, deviceName_, isAgain ? ": " + lastLoss_ : "");
    // This process has applied nothing yet, but what the last one set is still in force. In a
    // pause that isn't so.
    const bool isHeldByLast = !settings && !lastLoss_.empty() && record_.pauseLeft() == 0; // by the last process
    if (isHeldByLast || settings == tunnel::NetworkSettings::nothingLeaves())
        return text + "no traffic leaves until it is back\n";
    if (!settings) return text + "traffic leaves outside the VPN\n";
    if (settings->ipv4 && !settings->ipv4->addresses.empty())
        text += "address: " + settings->ipv4->addresses.front() + "\n";
    if (settings->dns) text += fmt::format("DNS servers: {}\n", fmt::join(settings->dns->servers, ", "));
    return text;
}

} // namespace platform::host

#include "platform/host/TunnelHost.h"

#include "platform/Background.h"
#include "platform/host/ControlSocket.h"
#include "platform/host/DnsCache.h"
#include "platform/host/SleepSignal.h"
#include "platform/network/InterfaceUdpSession.h"
#include "platform/packets/Tun.h"

#include <csignal>
#include <cstdio>
#include <fmt/format.h>
#include <mutex>
#include <sys/stat.h>

namespace platform::host {

using namespace std::chrono_literals;

namespace {

// The system's numbers for the reason of a stop.
constexpr int stoppedByUser = 1;
constexpr int providerFailed = 2;

constexpr int stopSignals[] = {SIGINT, SIGTERM, SIGHUP};

/// A line for whoever started the program.
void say(const std::string& text) { fmt::print(stderr, "tellun-tunnel: {}\n", text); }

Result<> makeFolder(const std::filesystem::path& folder, mode_t mode) {
    std::error_code error;
    std::filesystem::create_directories(folder, error);
    if (error == std::errc::permission_denied) return fail("a tunnel needs root, to make " + folder.string());
    if (error) return fail("make " + folder.string(), Error(error.message()));
    struct stat state{};
    if (::stat(folder.c_str(), &state) != 0 || state.st_uid != ::geteuid())
        return fail(folder.string() + " belongs to another user");
    if (::chmod(folder.c_str(), mode) != 0) return fail(lastPosixError("set the mode of " + folder.string()));
    return {};
}

ControlReply replyWith(ControlReply::Kind kind, std::string_view text) {
    const ByteView bytes = bytesOf(text);
    return {kind, Bytes(bytes.begin(), bytes.end())};
}

} // namespace

Result<std::unique_ptr<TunnelHost>> TunnelHost::prepare(const Places& places) {
    // Everybody may find the control socket, to be told that it isn't for them.
    if (auto made = makeFolder(places.runFolder, 0755); !made) return fail(made.error());
    if (auto made = makeFolder(places.keepFolder, 0700); !made) return fail(made.error());
    auto guard = Guard::start(places.lockFile(), [places] { return MachineSettings::undo(places); });
    if (!guard) return fail(guard.error());

    // For all threads to come: `run` takes them.
    sigset_t signals;
    sigemptyset(&signals);
    for (int signal : stopSignals) sigaddset(&signals, signal);
    ::pthread_sigmask(SIG_BLOCK, &signals, nullptr);
    ::signal(SIGPIPE, SIG_IGN);
    return std::unique_ptr<TunnelHost>(new TunnelHost(places, std::move(*guard)));
}

TunnelHost::TunnelHost(const Places& places, Guard guard) : places_(places), guard_(std::move(guard)) {}
TunnelHost::~TunnelHost() = default;

Result<> TunnelHost::open(const MakeProvider& makeProvider) {
    auto device = createTunDevice(places_.device);
    if (!device) return fail(device.error());
    device_ = std::move(*device);
    deviceName_ = tunDeviceName(device_.get());
    auto settings = MachineSettings::open(places_, deviceName_, answers_);
    if (!settings) return fail(settings.error());
    settings_ = std::move(*settings);
    provider_ = makeProvider(*this);
    auto control = ControlServer::start(
        places_.controlSocket(), [this](ControlRequest request, auto reply) { answer(request, std::move(reply)); });
    if (!control) return fail(control.error());
    control_ = std::move(*control);
    return {};
}

void TunnelHost::run(TunnelProfile profile, const MakeProvider& makeProvider, Closure beforeEnd) {
    profile_ = std::move(profile);
    beforeEnd_ = std::move(beforeEnd);
    if (auto opened = open(makeProvider); !opened) {
        say(opened.error().text());
        endProcess(1);
    }
    say(fmt::format("connecting to {} through {} …", profile_.name, deviceName_));
    start();
    sleepSignal_ = SleepSignal::start([this](Closure ready) { sleep(std::move(ready)); },
                                      [this] { calls_.async([this] { provider_->wake(); }); });

    sigset_t signals;
    sigemptyset(&signals);
    for (int signal : stopSignals) sigaddset(&signals, signal);
    for (bool isAsked = false;; isAsked = true) {
        while (::sigwaitinfo(&signals, nullptr) < 0) continue;
        if (isAsked) {
            say("ended at once");
            endProcess(1);
        }
        say("disconnecting … (once more: at once)");
        stop(stoppedByUser);
    }
}

void TunnelHost::start() {
    calls_.async([this] {
        provider_->startTunnel(profile_.startOptions, [this](const Result<>& started) {
            if (!started) {
                say("not connected: " + started.error().text());
                endProcess(1);
            }
            Phase expected = Phase::connecting;
            if (phase_.compare_exchange_strong(expected, Phase::connected)) say("connected");
        });
    });
}

void TunnelHost::stop(int reason) {
    if (phase_.exchange(Phase::stopping) == Phase::stopping) return;
    calls_.async([this, reason] { provider_->stopTunnel(reason, [] {}); }); // it ends the process itself
}

void TunnelHost::sleep(Closure done) {
    calls_.async([this, done = std::move(done)] { provider_->sleep(done); });
}

void TunnelHost::setTunnelNetworkSettings(std::optional<tunnel::NetworkSettings> settings,
                                          tunnel::Completion completion) {
    settings_->set(std::move(settings), std::move(completion));
}

void TunnelHost::flushDnsCache(tunnel::Completion completion) {
    runInBackground("flush DNS cache", AtExit::abandon,
                    [completion = std::move(completion)](const Context&) { completion(flushDnsCaches()); });
}

std::shared_ptr<tunnel::UdpSession> TunnelHost::createUDPSessionThroughTunnel(const std::string& host,
                                                                              const std::string& port) {
    return openUdpSession(deviceName_, host, port);
}

void TunnelHost::cancelTunnelWithError(const std::optional<Error>& error) {
    say("the tunnel is lost: " + (error ? error->text() : "unknown error"));
    isLost_ = true;
    stop(providerFailed);
}

void TunnelHost::endProcess(int status) {
    static std::mutex once; // never given back: whoever comes second waits for the end
    once.lock();
    if (settings_)
        if (auto undone = settings_->close(); !undone) {
            say("could not take all network settings back: " + undone.error().text());
            status = 1; // the guard tries again
        }
    waitForBackgroundWork(2s);
    if (control_) ::unlink(places_.controlSocket().c_str());
    beforeEnd_();
    if (phase_ != Phase::connecting && status == 0 && !isLost_) say("disconnected");
    // The other threads are at work: nothing may be destroyed under them.
    std::fflush(nullptr);
    ::_exit(isLost_ ? 1 : status);
}

void TunnelHost::answer(const ControlRequest& request, std::function<void(ControlReply)> answer) {
    using Kind = ControlReply::Kind;
    switch (request.kind) {
    case ControlRequest::Kind::appMessage:
        return (void)calls_.async([this, message = request.body, answer] {
            provider_->handleAppMessage(message, [answer](std::optional<Bytes> reply) {
                answer(reply ? ControlReply{Kind::data, std::move(*reply)} : ControlReply{});
            });
        });
    case ControlRequest::Kind::silentAppMessage:
        return (void)calls_.async([this, message = request.body, answer] {
            provider_->handleAppMessage(message, nullptr);
            answer({});
        });
    case ControlRequest::Kind::command: break;
    }
    const std::string_view command = textOf(request.body);
    if (command == "status") {
        answer(replyWith(Kind::data, status()));
    } else if (command == "stop") {
        stop(stoppedByUser); // the end of the process is the answer
    } else if (command == "sleep") {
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
    const Phase phase = phase_;
    std::string text = fmt::format("{} {} through {}\n",
                                   phase == Phase::connecting  ? "connecting to"
                                   : phase == Phase::connected ? "connected to"
                                                               : "disconnecting from",
                                   profile_.name, deviceName_);
    const auto settings = settings_->current();
    if (!settings) return text + "no traffic goes through the tunnel\n";
    if (settings->ipv4 && !settings->ipv4->addresses.empty())
        text += "address: " + settings->ipv4->addresses.front() + "\n";
    if (settings->dns) text += fmt::format("DNS servers: {}\n", fmt::join(settings->dns->servers, ", "));
    return text;
}

} // namespace platform::host

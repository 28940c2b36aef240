/*
 * Runs the tunnel program as a child process and talks to it through the system's control socket.
 * Starting turns a profile into JSON, pipes it to the child's standard input and polls until the
 * child answers a status request. Later calls are single requests on that socket, so they hold no
 * state here and still work after the application has replaced itself by exec.
 */
#include "SystemVpn.h"

#include "KRSecurity/KeychainManager.h"
#include "platform/Clock.h"
#include "platform/host/ControlSocket.h"
#include "platform/host/Supervisor.h"

#include <fcntl.h>
#include <sys/wait.h>
#include <unistd.h>

using namespace std::chrono_literals;
using platform::fail;
using platform::host::ControlRequest;
using platform::Result;

namespace {

Result<std::string> askHost(ControlRequest::Kind kind, std::string_view text) {
    const auto bytes = platform::bytesOf(text);
    const auto answer = platform::host::ask(platform::host::Places::ofTheSystem().controlSocket(),
                                            {kind, {bytes.begin(), bytes.end()}}, platform::Context().withTimeout(10s));
    if (!answer) return fail(answer.error());
    // A tunnel that answers with nothing is a success with empty text; only a failed request is an
    // error.
    return std::string(*answer ? platform::textOf(**answer) : "");
}

/// What the running tunnel says of itself.
Result<std::string> status() { return askHost(ControlRequest::Kind::command, "status"); }

/// Fails when the tunnel ends, this process's only child.
Result<> waitUntil(bool (*isSo)()) {
    while (!isSo()) {
        // This also reaps the child, so an exit is reported once. Polling without it would go on
        // forever after a failed start.
        if (::waitpid(-1, nullptr, WNOHANG) > 0) return fail("the tunnel has ended");
        platform::Clock::system().sleepFor(2ms);
    }
    return {};
}

Result<std::string> profileText(const platform::tunnel::ProviderProtocol& profile) {
    const auto account = kestovane::KeychainManager().getKeychainItem(profile.passwordReference.value());
    if (!account) return fail("the profile's password is not in the keychain");
    coding::Json provider;
    for (const auto& [key, property] : profile.providerConfiguration.value())
        std::visit(
            [&]<class T>(const T& value) {
                // Values of other types are left out without an error.
                if constexpr (std::is_arithmetic_v<T> || std::is_same_v<T, std::string>) provider[key] = value;
            },
            property.value);
    return coding::textOf(coding::Json{
        {"username", profile.username.value()}, {"password", account->value}, {"providerConfiguration", provider}});
}

} // namespace

Result<> SystemVpn::start(const platform::tunnel::ProviderProtocol& profile) {
    const auto text = profileText(profile);
    if (!text) return fail(text.error());
    int ends[2];
    // Close-on-exec matters for the writing end: a copy left open in the child would keep its
    // standard input from ever ending.
    if (::pipe2(ends, O_CLOEXEC) != 0) return fail(platform::lastPosixError("pipe"));
    const platform::Descriptor out(ends[0]);
    const pid_t process = ::fork();
    if (process == 0) {
        ::dup2(out.get(), STDIN_FILENO);
        ::execl(TUNNEL_PROGRAM, "tellun-tunnel", "connect", "/dev/stdin", nullptr);
        ::_exit(127);
    }
    platform::Descriptor in(ends[1]);
    if (::write(in.get(), text->data(), text->size()) != static_cast<ssize_t>(text->size()))
        return fail(platform::lastPosixError("hand the profile over"));
    in = {};
    // Any answer will do here, even one that says the tunnel isn't connected yet.
    return waitUntil([] { return status().has_value(); });
}

Result<> SystemVpn::waitUntilConnected() { return waitUntil(isConnected); }

Result<> SystemVpn::stop() {
    // The wait that follows reaps the old tunnel, or the next start would take its exit for the
    // new one's.
    const auto stopped = platform::host::Supervisor::stop(platform::host::Places::ofTheSystem());
    ::wait(nullptr);
    return stopped;
}

bool SystemVpn::isConnected() {
    const auto now = status();
    return now && now->starts_with("connected to ");
}

Result<std::string> SystemVpn::send(const kestovane::TellunTunnelMessage& message) {
    return askHost(ControlRequest::Kind::appMessage, coding::toJson(message));
}

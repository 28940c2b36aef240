#include "engine/vpn-client/status/NetworkStatus.h"

#include "engine/log/Logger.h"
#include "engine/quic/net/Conn.h"
#include "engine/vpn-client/event/EventQueue.h"
#include "platform/Background.h"
#include "platform/Channel.h"
#include "platform/Deployment.h"
#include "platform/Dial.h"

#include <net/if.h>
#include <sys/socket.h>

namespace engine::status {

using namespace std::chrono_literals;
using event::Code;
using platform::Context;
using platform::DialOptions;
using platform::fail;
using platform::Result;

namespace {

constexpr auto dialTimeout = 2s;

DialOptions throughInterface(const std::string& localAddress, const std::string& interfaceName) {
    DialOptions options;
    options.source = platform::parseIPv4(localAddress.substr(0, localAddress.find('/'))).value_or(in_addr{});
    if (!interfaceName.empty())
        options.control = [interfaceName](int descriptor) -> Result<> {
            if (::if_nametoindex(interfaceName.c_str()) != 0)
                ::setsockopt(descriptor, SOL_SOCKET, SO_BINDTODEVICE, interfaceName.c_str(),
                             static_cast<socklen_t>(interfaceName.size()));
            return {};
        };
    return options;
}

DialOptions throughHook(const SocketHook& hook) {
    DialOptions options;
    if (hook)
        options.control = [&hook](int descriptor) -> Result<> {
            hook(descriptor);
            return {};
        };
    return options;
}

/// Success means that the target accepts a TCP connection.
Result<> dial(const std::string& target, const DialOptions& options, const Context& context) {
    auto address = platform::resolve(target, context);
    if (!address) return fail(address.error());
    auto socket = platform::dialTcp(*address, options, context);
    if (!socket) return fail(socket.error());
    return {};
}

/// Success means that it completes a QUIC handshake.
Result<> dialQuic(const std::string& target, const std::string& serverName, const SocketHook& hook,
                  const Context& context) {
    auto address = platform::resolve(target, context);
    if (!address) return fail(address.error());
    auto socket = platform::listenUdp(throughHook(hook));
    if (!socket) return fail("listen udp", socket.error());
    auto connection =
        quic::Dial(context, std::move(*socket), *address, {.serverName = serverName, .applicationProtocols = {"h3"}},
                   {.InitialPacketSize = quic::minMaxUDPPayloadSize});
    if (!connection) return fail("quic dial", connection.error());
    return {};
}

} // namespace

Result<bool> IsNetworkAvailable(const std::string& localAddress, const std::string& interfaceName,
                                const Context& caller) {
    const auto& targets = platform::Deployment::current().networkCheckTargets;
    // The dials may outlast this call, which ends with the first success.
    auto reports = std::make_shared<platform::Channel<bool>>(targets.size());
    const Context context = caller.withTimeout(dialTimeout);
    for (const std::string& target : targets)
        platform::runInBackground("network check", platform::AtExit::abandon,
                                  [=, options = throughInterface(localAddress, interfaceName)](const Context&) {
                                      reports->tryPut(dial(target, options, context).has_value());
                                  });

    bool reached = false;
    for (std::size_t left = targets.size(); left > 0 && !reached; --left)
        reached = reports->take(context).value_or(false);
    if (!reached && caller.done()) return fail(*caller.error());
    if (reached)
        event::Notify(Code::nonetCheckSuccess);
    else
        event::Notify(Code::nonetCheckFailure, context.done() ? "timeout" : "waitgroup closed");
    context.cancel(); // the other dials need not go on
    return reached;
}

Result<bool> IsAddressReachable(const std::string& address, const std::string& serverName, int transport,
                                const SocketHook& hook, const Context& caller) {
    const std::string target = address + (transport == 2 || transport == 3 ? ":443" : ":17000");
    const Context context = caller.withTimeout(dialTimeout);
    const Result<> answered =
        transport == 3 ? dialQuic(target, serverName, hook, context) : dial(target, throughHook(hook), context);
    if (answered) return true;
    if (caller.done()) return fail(*caller.error());
    if (answered.error().is(platform::ErrDeadlineExceeded))
        log::Error("dial timeout");
    else
        log::Error("dial: {}", answered.error().text());
    return false;
}

} // namespace engine::status

#include "Load.h"

#include "platform/Dial.h"
#include "platform/Task.h"

#include <algorithm>
#include <fstream>
#include <poll.h>
#include <sstream>
#include <stdexcept>
#include <sys/socket.h>

using platform::Context;
using platform::Descriptor;
using platform::SocketAddress;
using Clock = std::chrono::steady_clock;

namespace {

Descriptor listener(const rig::Host& host, const std::string& address, int type, std::uint16_t port) {
    return host.run([&] {
        Descriptor socket(::socket(AF_INET, type | SOCK_CLOEXEC, 0));
        const int on = 1;
        ::setsockopt(socket.get(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
        const auto local = SocketAddress::from(address, port).value();
        if (::bind(socket.get(), local.data(), local.size()) != 0 ||
            (type == SOCK_STREAM && ::listen(socket.get(), 1) != 0))
            throw std::runtime_error("can't listen on " + address);
        return socket;
    });
}

/// Processor time so far, in seconds.
double cpuSeconds(const std::vector<pid_t>& processes) {
    double ticks = 0;
    for (const pid_t process : processes) {
        std::ifstream file("/proc/" + std::to_string(process) + "/stat");
        std::string text((std::istreambuf_iterator<char>(file)), {});
        std::istringstream fields(text.substr(text.rfind(')') + 2));
        std::string skipped;
        for (int i = 0; i < 11; ++i) fields >> skipped;
        double user = 0, system = 0;
        fields >> user >> system;
        ticks += user + system;
    }
    return ticks / double(::sysconf(_SC_CLK_TCK));
}

std::vector<double> ping(const rig::Host& from, const SocketAddress& address, const Context& context) {
    const Descriptor socket = from.run([&] { return platform::dialUdp(address, {}).value(); });
    std::vector<double> milliseconds;
    while (context.sleep(std::chrono::milliseconds(10))) {
        const auto start = Clock::now();
        std::uint8_t byte = 0;
        if (!platform::send(socket, {&byte, 1}, context)) continue;
        if (!platform::receive(socket, {&byte, 1}, context.withTimeout(std::chrono::seconds(1)))) continue;
        milliseconds.push_back(std::chrono::duration<double, std::milli>(Clock::now() - start).count());
    }
    std::ranges::sort(milliseconds);
    return milliseconds;
}

} // namespace

Measurement measure(const rig::Host& from, const rig::Host& to, const std::string& address,
                    const std::vector<pid_t>& processes, std::chrono::duration<double> warmUp,
                    std::chrono::duration<double> duration, bool pings) {
    constexpr std::uint16_t port = 5001;
    const auto peer = SocketAddress::from(address, port).value();
    const Descriptor streams = listener(to, address, SOCK_STREAM, port);
    const Descriptor echoes = listener(to, address, SOCK_DGRAM, port);
    platform::Task<> echo("echo", [&](const Context& context) {
        std::uint8_t byte;
        sockaddr_storage source;
        while (!context.done()) {
            pollfd watched[] = {{echoes.get(), POLLIN, 0}, {context.descriptor(), POLLIN, 0}};
            ::poll(watched, 2, -1);
            socklen_t size = sizeof source;
            if (!watched[0].revents) continue;
            if (::recvfrom(echoes.get(), &byte, 1, 0, reinterpret_cast<sockaddr*>(&source), &size) == 1)
                ::sendto(echoes.get(), &byte, 1, 0, reinterpret_cast<sockaddr*>(&source), size);
        }
    });

    std::atomic<std::size_t> received = 0;
    const Descriptor sender =
        from.run([&] { return platform::dialTcp(peer, {}, Context().withTimeout(std::chrono::seconds(10))).value(); });
    const Descriptor receiver(::accept4(streams.get(), nullptr, nullptr, SOCK_CLOEXEC));
    platform::Task<> receiving("receive", [&](const Context&) {
        std::vector<std::uint8_t> buffer(256 * 1024);
        for (ssize_t size; (size = ::recv(receiver.get(), buffer.data(), buffer.size(), 0)) > 0;)
            received += static_cast<std::size_t>(size);
    });
    platform::Task<> sending("send", [&](const Context& context) {
        const std::vector<std::uint8_t> buffer(256 * 1024, 0x55);
        while (platform::send(sender, buffer, context)) {
        }
        ::shutdown(sender.get(), SHUT_RDWR);
    });

    std::this_thread::sleep_for(warmUp);
    std::vector<double> times;
    platform::Task<> pinging("ping", [&](const Context& context) {
        if (pings) times = ping(from, peer, context);
    });
    const auto start = Clock::now();
    const std::size_t receivedBefore = received;
    const double cpuBefore = cpuSeconds(processes);
    std::this_thread::sleep_for(duration);
    const double bytes = double(received - receivedBefore);
    const double cpu = cpuSeconds(processes) - cpuBefore;
    const double seconds = std::chrono::duration<double>(Clock::now() - start).count();
    pinging = {};
    sending = {};

    Measurement result{bytes * 8 / 1e9 / seconds, cpu / (bytes / 1e9)};
    if (!times.empty()) {
        result.pingMedian = times[times.size() / 2];
        result.pingWorst = times[times.size() * 99 / 100];
    }
    return result;
}

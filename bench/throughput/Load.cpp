/*
 * Puts load on the network between two hosts of a rig and measures what gets through: TCP
 * throughput with its processor time and the round trips meanwhile, or the rate of small UDP
 * packets. Sockets are made inside `run` of the host they belong to and then used by tasks outside
 * it. The receiving tasks add to one atomic counter, and the result is its growth between two
 * readings after a warm-up. Listeners have to exist before anything dials them.
 */
#include "Load.h"

#include "platform/Dial.h"
#include "platform/Task.h"

#include <algorithm>
#include <fstream>
#include <list>
#include <netinet/tcp.h>
#include <poll.h>
#include <sstream>
#include <stdexcept>
#include <sys/socket.h>

using platform::Context;
using platform::Descriptor;
using platform::SocketAddress;
using Clock = std::chrono::steady_clock;

namespace {

// Traffic flows for this long before counting begins, so that the start of the connections stays
// out of the result.
constexpr auto warmUp = std::chrono::seconds(2);

Descriptor listener(const rig::Host& host, const std::string& address, int type, std::uint16_t port) {
    return host.run([&] {
        Descriptor socket(::socket(AF_INET, type | SOCK_CLOEXEC, 0));
        // Lets a measurement bind the port again while connections of an earlier one still linger.
        const int on = 1;
        ::setsockopt(socket.get(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
        const auto local = SocketAddress::from(address, port).value();
        // A backlog of 1 is enough, as each flow is accepted before the next one dials. UDP
        // sockets are bound but don't listen.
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
        // The second field is the program's name in parentheses, which may itself contain spaces
        // and parentheses. So the fields are counted from behind the last one, starting with the
        // third. A process that is gone leaves no text, and `substr` throws: all have to live
        // until the second reading.
        std::istringstream fields(text.substr(text.rfind(')') + 2));
        std::string skipped;
        // Skips fields 3 to 13; user and system time are fields 14 and 15, in clock ticks. At 100
        // ticks a second, 250 ticks are 2.5 seconds.
        for (int i = 0; i < 11; ++i) fields >> skipped;
        double user = 0, system = 0;
        fields >> user >> system;
        ticks += user + system;
    }
    return ticks / double(::sysconf(_SC_CLK_TCK));
}

// Sends a byte, waits for its echo and repeats until the context ends. A ping without an answer
// within a second leaves no time behind. The times come back sorted, which `measure` needs to pick
// from them by position.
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

/// One TCP connection under load.
struct Flow {
    // The order of the members matters: dialling comes first, then accepting takes that very
    // connection, and then the tasks start, which use both sockets.
    Flow(const rig::Host& from, const Descriptor& listener, const SocketAddress& peer, const Load& load,
         std::atomic<std::size_t>& received)
        : sender(from.run([&] {
              platform::DialOptions options;
              options.control = [&](int socket) -> platform::Result<> {
                  const std::string& name = load.congestion;
                  if (!name.empty() && ::setsockopt(socket, IPPROTO_TCP, TCP_CONGESTION, name.data(),
                                                    static_cast<socklen_t>(name.size())) != 0)
                      return platform::fail(platform::lastPosixError(name));
                  // Each flow's share in bytes a second: 1 Gbit/s over 4 flows makes 31,250,000.
                  // Zero sets no limit.
                  const auto rate = static_cast<std::uint64_t>(load.gigabitsPerSecond * 1e9 / 8 / load.flows);
                  if (rate) ::setsockopt(socket, SOL_SOCKET, SO_MAX_PACING_RATE, &rate, sizeof rate);
                  return {};
              };
              return platform::dialTcp(peer, options, Context().withTimeout(std::chrono::seconds(10))).value();
          })),
          receiver(::accept4(listener.get(), nullptr, nullptr, SOCK_CLOEXEC)),
          receiving("receive",
                    [&](const Context&) {
                        // Doesn't look at its context: it reads until the connection is shut down,
                        // which the sending task does when it is cancelled.
                        std::vector<std::uint8_t> buffer(256 * 1024);
                        for (ssize_t size; (size = ::recv(receiver.get(), buffer.data(), buffer.size(), 0)) > 0;)
                            received += static_cast<std::size_t>(size);
                    }),
          sending("send", [&](const Context& context) {
              const std::vector<std::uint8_t> buffer(256 * 1024, 0x55);
              while (platform::send(sender, buffer, context)) {
              }
              ::shutdown(sender.get(), SHUT_RDWR);
              ::shutdown(receiver.get(), SHUT_RDWR); // what is still queued on a slow link doesn't count
          }) {}

    // Declared before the tasks, so the sockets are made before them and destroyed after them.
    const Descriptor sender, receiver;
    platform::Task<> receiving, sending;
};

} // namespace

Measurement measure(const rig::Host& from, const rig::Host& to, const std::string& address,
                    const std::vector<pid_t>& processes, std::chrono::duration<double> duration, const Load& load) {
    constexpr std::uint16_t port = 5001;
    const auto peer = SocketAddress::from(address, port).value();
    const Descriptor streams = listener(to, address, SOCK_STREAM, port);
    const Descriptor echoes = listener(to, address, SOCK_DGRAM, port);
    platform::Task<> echo("echo", [&](const Context& context) {
        std::uint8_t byte;
        sockaddr_storage source;
        while (!context.done()) {
            // The context's descriptor is watched too, so that cancelling wakes a poll that would
            // otherwise wait for the next ping.
            pollfd watched[] = {{echoes.get(), POLLIN, 0}, {context.descriptor(), POLLIN, 0}};
            ::poll(watched, 2, -1);
            // Set anew each time, because `recvfrom` overwrites it with the length of the sender's
            // address.
            socklen_t size = sizeof source;
            if (!watched[0].revents) continue;
            if (::recvfrom(echoes.get(), &byte, 1, 0, reinterpret_cast<sockaddr*>(&source), &size) == 1)
                ::sendto(echoes.get(), &byte, 1, 0, reinterpret_cast<sockaddr*>(&source), size);
        }
    });

    std::atomic<std::size_t> received = 0;
    // The tasks of a flow hold on to its address, so it must not move. A list leaves its elements
    // where they are as it grows.
    std::list<Flow> flows;
    for (int i = 0; i < load.flows; ++i) flows.emplace_back(from, streams, peer, load, received);

    std::this_thread::sleep_for(warmUp);
    std::vector<double> times;
    platform::Task<> pinging("ping", [&](const Context& context) { times = ping(from, peer, context); });
    const auto start = Clock::now();
    const std::size_t receivedBefore = received;
    const double cpuBefore = cpuSeconds(processes);
    std::this_thread::sleep_for(duration);
    const double bytes = double(received - receivedBefore);
    const double cpu = cpuSeconds(processes) - cpuBefore;
    // The time that really passed, as sleeping and reading the processor time take longer than
    // asked for.
    const double seconds = std::chrono::duration<double>(Clock::now() - start).count();
    // Ends the pings before `times` is read, since the task writes to it.
    pinging = {};
    // Cancels all before the first is destroyed, so that they wind down together and not one after
    // another.
    for (const Flow& flow : flows) flow.sending.cancel();
    flows.clear();

    // 12.5 GB in 10 seconds are 10 Gbit/s, and 5 processor seconds for them are 0.4 a gigabyte.
    Measurement result{bytes * 8 / 1e9 / seconds, cpu / (bytes / 1e9)};
    if (!times.empty()) {
        result.pingMedian = times[times.size() / 2];
        // Not the longest but the 99th percentile: of 200 times it is the one at 198, the second
        // longest.
        result.pingWorst = times[times.size() * 99 / 100];
    }
    return result;
}

double smallPacketsPerSecond(const rig::Host& from, const rig::Host& to, const std::string& address,
                             std::chrono::duration<double> duration) {
    const auto peer = SocketAddress::from(address, 5002).value();
    const Descriptor arriving = listener(to, address, SOCK_DGRAM, 5002);
    const Descriptor socket = from.run([&] { return platform::dialUdp(peer, {}).value(); });
    // 28 bytes are the IPv4 and UDP headers, which leaves 36 of content in a packet of 64.
    constexpr int size = 64 - 28, atOnce = 64;
    std::atomic<std::size_t> received = 0;
    platform::Task<> receiving("receive", [&](const Context& context) {
        std::uint8_t buffers[atOnce][size];
        iovec pieces[atOnce];
        mmsghdr messages[atOnce] = {};
        for (int i = 0; i < atOnce; ++i) {
            pieces[i] = {buffers[i], size};
            messages[i].msg_hdr.msg_iov = &pieces[i];
            messages[i].msg_hdr.msg_iovlen = 1;
        }
        while (!context.done()) {
            pollfd watched[] = {{arriving.get(), POLLIN, 0}, {context.descriptor(), POLLIN, 0}};
            ::poll(watched, 2, -1);
            // Takes what has arrived, up to 64 datagrams, without waiting for more. When the
            // context alone woke the poll there is nothing, and the negative count is ignored.
            if (const int count = ::recvmmsg(arriving.get(), messages, atOnce, MSG_DONTWAIT, nullptr); count > 0)
                received += static_cast<std::size_t>(count);
        }
    });
    platform::Task<> sending("send", [&](const Context& context) {
        std::uint8_t buffer[size] = {};
        // All 64 messages share this one piece, which works because sending just reads it. The
        // receiver needs a buffer for each.
        iovec piece{buffer, size};
        mmsghdr messages[atOnce] = {};
        for (mmsghdr& message : messages) {
            message.msg_hdr.msg_iov = &piece;
            message.msg_hdr.msg_iovlen = 1;
        }
        while (!context.done()) ::sendmmsg(socket.get(), messages, atOnce, 0);
    });
    std::this_thread::sleep_for(warmUp);
    const std::size_t before = received;
    std::this_thread::sleep_for(duration);
    // Counts what arrived and not what was sent, so lost packets don't add to the rate.
    return double(received - before) / duration.count();
}

/*
 * Sends known bytes from one host of a test network to another and compares what arrives with the
 * same bytes. A transfer binds the receiving socket first, which fills in the port, then sends in
 * a second thread while the calling thread receives, compares and counts. Over TCP the number of
 * bytes received so far tells what must come next; over UDP the number at the head of a datagram
 * does.
 */
#include "rig/Traffic.h"

#include "platform/packets/Datagrams.h"

#include <arpa/inet.h>
#include <cstring>
#include <future>
#include <netinet/udp.h>
#include <random>
#include <stdexcept>

namespace rig {

using platform::Descriptor;

namespace {

/// What is sent: random bytes that repeat after a length that no packet size divides.
const std::vector<std::uint8_t>& pattern() {
    // The fixed seed gives the same bytes in each run, and a static local is initialised once even
    // when sender and receiver get here together.
    static const std::vector<std::uint8_t> bytes = [] {
        std::vector<std::uint8_t> random(1'000'003);
        std::mt19937 generator(1);
        for (auto& byte : random) byte = static_cast<std::uint8_t>(generator());
        return random;
    }();
    return bytes;
}

/// The stretch of the pattern from byte `position` of the stream on, `size` bytes at the most.
std::span<const std::uint8_t> patternAt(std::size_t position, std::size_t size) {
    // Stops at the end of the pattern instead of wrapping: at position 1,000,000 only 3 bytes are
    // left, so a caller that wants 10 gets 3 and has to ask again from 1,000,003, which is the
    // start of the pattern.
    const auto start = position % pattern().size();
    return std::span(pattern()).subspan(start, std::min(size, pattern().size() - start));
}

struct Address {
    sockaddr_storage storage{};
    socklen_t size = 0;
    sockaddr* get() { return reinterpret_cast<sockaddr*>(&storage); }
};

// The port stays 0 from the zeroed storage, which lets bind choose one. Text that is neither IPv6
// nor IPv4 throws.
Address parse(const std::string& text) {
    Address address;
    auto* ipv6 = reinterpret_cast<sockaddr_in6*>(&address.storage);
    auto* ipv4 = reinterpret_cast<sockaddr_in*>(&address.storage);
    if (::inet_pton(AF_INET6, text.c_str(), &ipv6->sin6_addr) == 1) {
        ipv6->sin6_family = AF_INET6;
        address.size = sizeof *ipv6;
    } else if (::inet_pton(AF_INET, text.c_str(), &ipv4->sin_addr) == 1) {
        ipv4->sin_family = AF_INET;
        address.size = sizeof *ipv4;
    } else {
        throw std::runtime_error("no address: " + text);
    }
    return address;
}

void check(bool succeeded, const char* what) {
    if (!succeeded) throw std::runtime_error(std::string(what) + ": " + std::strerror(errno));
}

// The limit holds for accept and connect too, since Linux applies the receive timeout to the one
// and the send timeout to the other. A limit of 500 ms becomes 0 s and 500,000 microseconds.
Descriptor makeSocket(const Address& address, int type, std::chrono::microseconds limit) {
    Descriptor socket(::socket(address.storage.ss_family, type | SOCK_CLOEXEC, 0));
    check(bool(socket), "socket");
    const timeval timeout{limit.count() / 1'000'000, limit.count() % 1'000'000};
    ::setsockopt(socket.get(), SOL_SOCKET, SO_RCVTIMEO, &timeout, sizeof timeout);
    ::setsockopt(socket.get(), SOL_SOCKET, SO_SNDTIMEO, &timeout, sizeof timeout);
    return socket;
}

/// Binds to a free port, which `address` then holds.
Descriptor bound(Address& address, int type, std::chrono::microseconds limit) {
    Descriptor socket = makeSocket(address, type, limit);
    check(::bind(socket.get(), address.get(), address.size) == 0, "bind");
    check(::getsockname(socket.get(), address.get(), &address.size) == 0, "getsockname");
    return socket;
}

double secondsSince(std::chrono::steady_clock::time_point start) {
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

} // namespace

Descriptor tunDevice(const Host& host, const std::string& name, const std::string& ipv4, const std::string& ipv6,
                     int mtu) {
    Descriptor device = host.run([&] {
        auto made = platform::createTunDevice(name);
        if (!made) throw std::runtime_error(made.error().text());
        return std::move(*made);
    });
    host.ip("link set " + name + " mtu " + std::to_string(mtu) + " up");
    host.ip("addr add " + ipv4 + " dev " + name);
    if (!ipv6.empty()) host.ip("addr add " + ipv6 + " dev " + name + " nodad");
    return device;
}

Transfer sendTcp(const Host& from, const Host& to, const std::string& text, std::size_t size,
                 std::chrono::seconds limit) {
    Address address = parse(text);
    const Descriptor listener = to.run([&] { return bound(address, SOCK_STREAM, limit); });
    // Listening before the sender starts means that its connect can't come too early and be
    // refused.
    check(::listen(listener.get(), 1) == 0, "listen");
    const auto start = std::chrono::steady_clock::now();

    // Exceptions become text here, so that get() below returns the sender's failure instead of
    // throwing it.
    auto sender = std::async(std::launch::async, [&]() -> std::string {
        try {
            const Descriptor socket = from.run([&] { return makeSocket(address, SOCK_STREAM, limit); });
            check(::connect(socket.get(), address.get(), address.size) == 0, "connect");
            for (std::size_t sent = 0; sent < size;) {
                const auto piece = patternAt(sent, size - sent);
                // With MSG_NOSIGNAL a connection closed by the other end is an error to report,
                // not a SIGPIPE that ends the test program.
                const ssize_t count = ::send(socket.get(), piece.data(), piece.size(), MSG_NOSIGNAL);
                check(count > 0, "send");
                sent += static_cast<std::size_t>(count);
            }
            return {};
        } catch (const std::exception& error) {
            return error.what();
        }
    });

    Transfer transfer;
    const Descriptor socket(::accept4(listener.get(), nullptr, nullptr, SOCK_CLOEXEC));
    std::vector<std::uint8_t> buffer(256 * 1024);
    while (socket && transfer.received < size && transfer.failure.empty()) {
        const ssize_t count = ::recv(socket.get(), buffer.data(), buffer.size(), 0);
        if (count <= 0) {
            transfer.failure = count < 0 ? std::strerror(errno) : "closed early";
            break;
        }
        // What one recv returns may cross the end of the pattern. With 999,999 bytes received and
        // 10 new ones, the first round compares 4 bytes and the second the other 6 from the start
        // of the pattern.
        for (std::size_t i = 0; i < static_cast<std::size_t>(count);) {
            const auto expected = patternAt(transfer.received, static_cast<std::size_t>(count) - i);
            if (std::memcmp(&buffer[i], expected.data(), expected.size()) != 0) {
                transfer.failure = "altered after " + std::to_string(transfer.received) + " bytes";
                break;
            }
            i += expected.size();
            transfer.received += expected.size();
        }
    }
    transfer.seconds = secondsSince(start);
    // Waits for the sender in any case, but its failure counts only if the receiver found none, as
    // it may be just the consequence.
    if (const std::string failure = sender.get(); transfer.failure.empty()) transfer.failure = failure;
    if (!socket && transfer.failure.empty()) transfer.failure = "nobody connected";
    return transfer;
}

// `size` must be at least 4, the length of the number. Loss isn't reported as such: the loop ends
// after 500 ms of silence, and `received` falls short of size * count.
Transfer sendUdp(const Host& from, const Host& to, const std::string& text, std::size_t size, std::size_t count,
                 bool joined) {
    Address address = parse(text);
    const Descriptor receiver = to.run([&] { return bound(address, SOCK_DGRAM, std::chrono::milliseconds(500)); });
    const int bufferSize = 8 << 20;
    ::setsockopt(receiver.get(), SOL_SOCKET, SO_RCVBUFFORCE, &bufferSize, sizeof bufferSize);
    const Descriptor sender = from.run([&] { return makeSocket(address, SOCK_DGRAM, std::chrono::seconds(5)); });
    check(::connect(sender.get(), address.get(), address.size) == 0, "connect");
    const auto start = std::chrono::steady_clock::now();

    // Each datagram begins with its number; the rest is the pattern from that number on.
    const std::size_t batch = joined ? std::max<std::size_t>(1, std::min<std::size_t>(60, 60'000 / size)) : 1;
    // For 1,200 bytes a batch is 60,000 / 1,200 = 50 datagrams; for 500 bytes it is 60, not 120.
    // The kernel cuts the buffer every segmentSize bytes, and 0 turns that off.
    const int segmentSize = joined ? static_cast<int>(size) : 0;
    check(::setsockopt(sender.get(), SOL_UDP, UDP_SEGMENT, &segmentSize, sizeof segmentSize) == 0, "UDP_SEGMENT");
    auto sending = std::async(std::launch::async, [&] {
        std::vector<std::uint8_t> buffer;
        for (std::uint32_t number = 0; number < count;) {
            buffer.clear();
            for (std::size_t i = 0; i < batch && number < count; ++i, ++number) {
                const auto* head = reinterpret_cast<const std::uint8_t*>(&number);
                buffer.insert(buffer.end(), head, head + sizeof number);
                // Datagram 5 of 1,200 bytes holds its number in 4 bytes, then 1,196 from position
                // 5 on, so a payload under the wrong number doesn't match.
                const auto rest = patternAt(number, size - sizeof number);
                buffer.insert(buffer.end(), rest.begin(), rest.end());
            }
            ::send(sender.get(), buffer.data(), buffer.size(), 0);
        }
    });

    Transfer transfer;
    std::vector<bool> seen(count);
    std::vector<std::uint8_t> buffer(65536);
    while (transfer.received < size * count && transfer.failure.empty()) {
        const ssize_t received = ::recv(receiver.get(), buffer.data(), buffer.size(), 0);
        if (received < 0) break; // the rest is lost
        std::uint32_t number = 0;
        std::memcpy(&number, buffer.data(), sizeof number);
        // Only a number below `count` may index `seen`, and this check comes before both uses of
        // it.
        const bool isWhole = static_cast<std::size_t>(received) == size && number < count &&
                             std::ranges::equal(std::span(buffer).subspan(sizeof number, size - sizeof number),
                                                patternAt(number, size - sizeof number));
        if (!isWhole)
            transfer.failure = "altered";
        else if (seen[number])
            transfer.failure = "doubled";
        else
            transfer.received += size;
        if (isWhole) seen[number] = true;
    }
    transfer.seconds = secondsSince(start);
    sending.get();
    return transfer;
}

} // namespace rig

/*
 * Wraps a nonblocking UDP socket so that each datagram travels with its ECN mark and local
 * address. wrapConn prepares the socket: it asks for larger buffers, binds it if it has no port
 * and switches on the control messages. That must precede reading, because the kernel delivers
 * marks and arrival addresses only once they are asked for. ReadPacket then turns one recvmsg into
 * a receivedPacket, and WritePacket does the reverse, encoding mark and source address as control
 * messages for sendmsg.
 */
#include "engine/quic/net/RawConn.h"

#include <array>
#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <netinet/ip.h>
#include <sys/socket.h>

namespace engine::quic {

using platform::fail;
using platform::lastPosixError;

namespace {

// 7 MiB, or 7,340,032 bytes; the log texts show it as 7168 kiB.
constexpr int desiredBufferSize = 7 << 20;

Result<int> bufferSize(int socket, int option) {
    int size = 0;
    socklen_t length = sizeof size;
    if (::getsockopt(socket, SOL_SOCKET, option, &size, &length) != 0) return fail(lastPosixError("getsockopt"));
    return size;
}

/// Raises the "receive" or "send" buffer, as far as the system lets us.
Result<> setBuffer(int socket, int option, const char* name, const Logger& logger) {
    constexpr int wanted = desiredBufferSize / 1024;
    auto unknown = [&](const platform::Error& error) {
        return fail(fmt::format("failed to determine {} buffer size", name), error);
    };
    // The size from before is kept to tell a refusal (nothing changed) from a partial success
    // (larger, yet still below the wanted size).
    const auto before = bufferSize(socket, option);
    if (!before) return unknown(before.error());
    // A buffer that is already larger stays as it is: setting it would shrink, say, 16 MiB to 7.
    if (*before >= desiredBufferSize) {
        logger.Debugf("Conn has {} buffer of {} kiB (wanted: at least {} kiB)", name, *before / 1024, wanted);
        return {};
    }
    ::setsockopt(socket, SOL_SOCKET, option, &desiredBufferSize, sizeof desiredBufferSize);
    // Linux caps the request at the system's limit without reporting an error, so only reading the
    // size back shows what was granted.
    const auto after = bufferSize(socket, option);
    if (!after) return unknown(after.error());
    if (*after == *before)
        return fail(
            fmt::format("failed to increase {} buffer size (wanted: {} kiB, got {} kiB)", name, wanted, *after / 1024));
    if (*after < desiredBufferSize)
        return fail(
            fmt::format("failed to sufficiently increase {} buffer size (was: {} kiB, wanted: {} kiB, got: {} kiB)",
                        name, *before / 1024, wanted, *after / 1024));
    logger.Debugf("Increased {} buffer size to {} kiB", name, *after / 1024);
    return {};
}

/// Once per process: the buffers are a matter of the machine's settings.
void warnOfSmallBuffers(const platform::Error& error) {
    // The initializer of a static local runs once even with several threads, so only the first
    // error is written: a socket short of both buffers yields one line, about the receive buffer.
    static const bool warned = [&] {
        if (!isTrueInEnvironment("VEXNORA_DISABLE_RECEIVE_BUFFER_WARNING"))
            writeProcessLog(error.text() + ". See docs/installation.md, \"QUIC diagnostics\", for details.");
        return true;
    }();
    (void)warned;
}

bool enable(int socket, int level, int option, int value = 1) {
    return ::setsockopt(socket, level, option, &value, sizeof value) == 0;
}

/// Whose datagrams an option works for: an IPv6 socket may carry IPv4 as well.
struct Families {
    bool IPv4 = false;
    bool IPv6 = false;
    // One family is enough: callers fail only when the option worked for neither.
    explicit operator bool() const { return IPv4 || IPv6; }
    // With neither family set this would say "IPv6", so test the value as a bool first.
    const char* text() const { return IPv4 && IPv6 ? "IPv4 and IPv6" : IPv4 ? "IPv4" : "IPv6"; }
};

// The mask drops the six upper bits and the two left index the array, whose order is therefore
// that of the bits in the IP header: 0 is not-ECT, 1 ECT(1), 2 ECT(0), 3 CE. A traffic class of
// 0xBA gives 2, hence ECT0.
ECN ecnOf(int trafficClass) {
    constexpr std::array marks{ECN::NotECT, ECN::ECT1, ECN::ECT0, ECN::CE};
    return marks[static_cast<std::size_t>(trafficClass & IPTOS_ECN_MASK)];
}

// Unsupported and NotECT both become 0, for which WritePacket attaches no control message.
int trafficClassOf(ECN ecn) {
    switch (ecn) {
    case ECN::ECT1: return IPTOS_ECN_ECT1;
    case ECN::ECT0: return IPTOS_ECN_ECT0;
    case ECN::CE: return IPTOS_ECN_CE;
    default: return IPTOS_ECN_NOT_ECT;
    }
}

SocketAddress addressOf(const in_addr& ip) { return SocketAddress(sockaddr_in{.sin_family = AF_INET, .sin_addr = ip}); }
SocketAddress addressOf(const in6_addr& ip) {
    // The scope stays 0; the interface is kept beside the address, in packetInfo.
    const sockaddr_in6 address{.sin6_family = AF_INET6, .sin6_addr = ip};
    return SocketAddress(reinterpret_cast<const sockaddr*>(&address));
}

/// The value of a control message; nothing when it has another size.
template <class T>
std::optional<T> valueOf(const cmsghdr& header) {
    // CMSG_LEN counts the header and the value but not the padding after them, just as cmsg_len
    // does.
    if (header.cmsg_len != CMSG_LEN(sizeof(T))) return std::nullopt;
    T value;
    // Copied rather than cast, since the data need not be aligned for T.
    std::memcpy(&value, CMSG_DATA(&header), sizeof value);
    return value;
}

// Linux delivers the IPv4 mark as one byte but the IPv6 one as an int, hence the two types. A
// message of another kind or size changes nothing, so the packet keeps its defaults:
// ECN::Unsupported and no address.
void readControlMessage(const cmsghdr& header, receivedPacket& packet) {
    auto is = [&](int level, int type) { return header.cmsg_level == level && header.cmsg_type == type; };
    if (is(IPPROTO_IP, IP_TOS)) {
        if (auto tos = valueOf<std::uint8_t>(header)) packet.ecn = ecnOf(*tos);
    } else if (is(IPPROTO_IPV6, IPV6_TCLASS)) {
        if (auto trafficClass = valueOf<int>(header)) packet.ecn = ecnOf(*trafficClass);
    } else if (is(IPPROTO_IP, IP_PKTINFO)) {
        if (auto info = valueOf<in_pktinfo>(header))
            packet.info = {addressOf(info->ipi_addr), static_cast<std::uint32_t>(info->ipi_ifindex)};
    } else if (is(IPPROTO_IPV6, IPV6_PKTINFO)) {
        if (auto info = valueOf<in6_pktinfo>(header)) packet.info = {addressOf(info->ipi6_addr), info->ipi6_ifindex};
    }
}

/// The control messages of one datagram, in a buffer of its own.
class ControlData {
public:
    template <class T>
    void append(int level, int type, const T& value) {
        auto* header = reinterpret_cast<cmsghdr*>(buffer_.data() + size_);
        *header = {.cmsg_len = CMSG_LEN(sizeof value), .cmsg_level = level, .cmsg_type = type};
        std::memcpy(CMSG_DATA(header), &value, sizeof value);
        // Advances by CMSG_SPACE, which includes padding, so that the next header is aligned. On
        // 64-bit Linux an int has a cmsg_len of 20 but takes up 24 bytes.
        size_ += CMSG_SPACE(sizeof value);
    }
    void attachTo(msghdr& message) {
        if (size_ == 0) return;
        // The message only points into this object, which must therefore outlive the sendmsg call.
        message.msg_control = buffer_.data();
        message.msg_controllen = size_;
    }

private:
    // Room for the most that WritePacket appends: one traffic class and one packet info, of which
    // the IPv6 kind is the larger. append checks no bounds, so another message needs a larger
    // buffer.
    alignas(cmsghdr) std::array<char, CMSG_SPACE(sizeof(int)) + CMSG_SPACE(sizeof(in6_pktinfo))> buffer_{};
    std::size_t size_ = 0;
};

/// By whatever kind of socket.
bool isIPv4(const SocketAddress& address) { return address.ip().size() == sizeof(in_addr); }

} // namespace

Result<RawConn> RawConn::wrapConn(platform::Descriptor descriptor, const Logger& logger) {
    const int number = descriptor.get();
    // Keeps the other flags. Without O_NONBLOCK, ReadPacket would wait in recvmsg instead of
    // seeing EAGAIN.
    if (::fcntl(number, F_SETFL, ::fcntl(number, F_GETFL) | O_NONBLOCK) != 0) return fail(lastPosixError("fcntl"));
    for (auto [option, name] : {std::pair{SO_RCVBUF, "receive"}, {SO_SNDBUF, "send"}})
        if (auto set = setBuffer(number, option, name, logger); !set) warnOfSmallBuffers(set.error());

    sockaddr_storage local{};
    socklen_t length = sizeof local;
    if (::getsockname(number, reinterpret_cast<sockaddr*>(&local), &length) != 0)
        return fail(lastPosixError("getsockname"));
    if (local.ss_family != AF_INET && local.ss_family != AF_INET6)
        return fail(fmt::format("unknown address type: {}", local.ss_family));
    RawConn conn(std::move(descriptor), local.ss_family);
    // Port 0 means that the socket isn't bound yet. Binding to the address just read, with that
    // port, lets the kernel choose a free one.
    if (conn.LocalAddr().port() == 0 && ::bind(number, reinterpret_cast<sockaddr*>(&local), length) != 0)
        return fail(lastPosixError("bind"));
    if (auto enabled = conn.enableControlData(logger); !enabled) return fail(enabled.error());
    return conn;
}

Result<> RawConn::enableControlData(const Logger& logger) {
    const int number = descriptor();
    const bool hasIPv6 = family_ == AF_INET6;
    // The IPv4 option is tried on IPv6 sockets too, as they may carry IPv4; the IPv6 option is
    // skipped on IPv4 sockets.
    auto enableBoth = [&](int optionIPv4, int optionIPv6, int value = 1) {
        return Families{.IPv4 = enable(number, IPPROTO_IP, optionIPv4, value),
                        .IPv6 = hasIPv6 && enable(number, IPPROTO_IPV6, optionIPv6, value)};
    };
    // enableBoth passes one value to both options, so the constants must agree.
    static_assert(IP_PMTUDISC_PROBE == IPV6_PMTUDISC_PROBE);
    // PROBE sets the don't-fragment bit but ignores the path MTU the kernel has noted, so that
    // larger datagrams can still be sent as probes.
    const Families wholeOnly = enableBoth(IP_MTU_DISCOVER, IPV6_MTU_DISCOVER, IP_PMTUDISC_PROBE);
    capabilities_.DF = hasIPv6 ? wholeOnly.IPv6 : wholeOnly.IPv4;

    const Families marks = enableBoth(IP_RECVTOS, IPV6_RECVTCLASS);
    if (!marks) return fail("activating ECN failed for both IPv4 and IPv6");
    logger.Debugf("Activating reading of ECN bits for {}.", marks.text());
    // The variable only withdraws the capability; marks on incoming datagrams are still read.
    capabilities_.ECN = !isTrueInEnvironment("VEXNORA_DISABLE_ECN");

    if (!LocalAddr().isUnspecified()) return {}; // it can only be that one
    // A socket bound to a wildcard address can receive on several local ones, so each datagram has
    // to tell its own.
    const Families info = enableBoth(IP_PKTINFO, IPV6_RECVPKTINFO);
    if (!info) return fail("activating packet info failed for both IPv4 and IPv6");
    logger.Debugf("Activating reading of packet info{} for {}.", info.IPv4 && info.IPv6 ? "" : " bits", info.text());
    return {};
}

SocketAddress RawConn::LocalAddr() const {
    // The family is filled in beforehand, so that the address has one even if getsockname writes
    // nothing.
    sockaddr_storage address{.ss_family = static_cast<sa_family_t>(family_)};
    socklen_t length = sizeof address;
    ::getsockname(descriptor(), reinterpret_cast<sockaddr*>(&address), &length);
    return SocketAddress(reinterpret_cast<const sockaddr*>(&address));
}

Result<std::optional<receivedPacket>> RawConn::ReadPacket() const {
    std::array<std::uint8_t, maxPacketBufferSize> buffer;
    for (;;) {
        sockaddr_storage sender{.ss_family = static_cast<sa_family_t>(family_)};
        iovec part{buffer.data(), buffer.size()};
        alignas(cmsghdr) std::array<char, 128> control;
        // Built anew on each round, because recvmsg overwrites the name and control lengths with
        // what it used.
        msghdr message{.msg_name = &sender,
                       .msg_namelen = sizeof sender,
                       .msg_iov = &part,
                       .msg_iovlen = 1,
                       .msg_control = control.data(),
                       .msg_controllen = control.size()};
        const ssize_t size = ::recvmsg(descriptor(), &message, 0);
        if (size < 0) {
            if (errno == EAGAIN) return std::nullopt;
            // What the network says about earlier datagrams can be forged: only silence ends a connection.
            if (errno == EINTR || errno == ECONNREFUSED || errno == EHOSTUNREACH || errno == ENETUNREACH) continue;
            return fail(lastPosixError("recvmsg"));
        }
        // Empty datagrams must not get through: Transport::handlePacket reads the first byte
        // unasked. A truncated one has lost its end and is of no use.
        if (size == 0 || (message.msg_flags & MSG_TRUNC)) continue;
        receivedPacket packet{.data = Bytes(buffer.begin(), buffer.begin() + size),
                              .remoteAddr = SocketAddress(reinterpret_cast<const sockaddr*>(&sender))};
        for (cmsghdr* header = CMSG_FIRSTHDR(&message); header; header = CMSG_NXTHDR(&message, header))
            readControlMessage(*header, packet);
        return packet;
    }
}

Result<bool> RawConn::WritePacket(ByteView data, const SocketAddress& remote, ECN ecn, const packetInfo& from) const {
    // The system changes neither of the two.
    iovec part{const_cast<std::uint8_t*>(data.data()), data.size()};
    msghdr message{.msg_name = const_cast<sockaddr*>(remote.data()),
                   .msg_namelen = remote.size(),
                   .msg_iov = &part,
                   .msg_iovlen = 1};
    ControlData control;
    if (from.addr && isIPv4(*from.addr)) {
        in_pktinfo info{.ipi_ifindex = static_cast<int>(from.ifIndex)};
        // The source of an outgoing datagram goes into ipi_spec_dst, whereas readControlMessage
        // takes the arrival address from ipi_addr. IPv6 has one field for both.
        std::memcpy(&info.ipi_spec_dst, from.addr->ip().data(), sizeof info.ipi_spec_dst);
        control.append(IPPROTO_IP, IP_PKTINFO, info);
    } else if (from.addr) {
        in6_pktinfo info{.ipi6_ifindex = from.ifIndex};
        std::memcpy(&info.ipi6_addr, from.addr->ip().data(), sizeof info.ipi6_addr);
        control.append(IPPROTO_IPV6, IPV6_PKTINFO, info);
    }
    if (const int trafficClass = trafficClassOf(ecn)) {
        // The peer's address decides, not the socket's family: IPv4 traffic on an IPv6 socket
        // needs the IPv4 option.
        if (isIPv4(remote))
            control.append(IPPROTO_IP, IP_TOS, trafficClass);
        else
            control.append(IPPROTO_IPV6, IPV6_TCLASS, trafficClass);
    }
    control.attachTo(message);
    // A first error may be the network's answer to an earlier datagram.
    for (bool again = true; ::sendmsg(descriptor(), &message, 0) < 0; again = false) {
        if (errno == EAGAIN) return false;
        if (errno == EMSGSIZE) return true;
        // A first ECONNREFUSED passes, as `again` is still true; a second one in a row is
        // returned. EINTR is retried without limit, but it uses up the free attempt as well.
        if (errno != EINTR && !again) return fail(lastPosixError("sendmsg"));
    }
    return true;
}

} // namespace engine::quic

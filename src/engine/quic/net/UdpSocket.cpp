/*
 * Prepares a UDP socket for one server and moves single datagrams through it without blocking.
 * wrap makes the descriptor non-blocking, tries to enlarge both kernel buffers and asks for ECN
 * marks and path MTU probing; a refusal there costs a feature or a warning, not the connection.
 * receive and send then translate between the ECN bits of the IP header and the ECN type, and sort
 * system errors into those to retry, those that count as packet loss and those to report.
 */
#include "engine/quic/net/UdpSocket.h"

#include <cerrno>
#include <fcntl.h>
#include <netinet/ip.h>
#include <sys/socket.h>

namespace engine::quic {

using platform::lastPosixError;

namespace {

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
    const auto before = bufferSize(socket, option);
    if (!before) return unknown(before.error());
    if (*before >= desiredBufferSize) {
        logger.Debugf("Conn has {} buffer of {} kiB (wanted: at least {} kiB)", name, *before / 1024, wanted);
        return {};
    }
    ::setsockopt(socket, SOL_SOCKET, option, &desiredBufferSize, sizeof desiredBufferSize);
    // Reading the size back decides, not the result of setsockopt: Linux caps the size silently
    // and reports twice what it set. With a cap of 212992 bytes this yields 425984, so the warning
    // says 416 kiB of the 7168 wanted.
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
    // The initializer of a static runs once even with several threads, so a second small buffer or
    // a later connection adds nothing to the log.
    static const bool warned = [&] {
        if (!isTrueInEnvironment("VEXNORA_DISABLE_RECEIVE_BUFFER_WARNING"))
            writeProcessLog(error.text() + ". See README.md, \"QUIC diagnostics\", for details.");
        return true;
    }();
    (void)warned;
}

bool enable(int socket, int option, int value = 1) {
    return ::setsockopt(socket, IPPROTO_IP, option, &value, sizeof value) == 0;
}

ECN ecnOf(std::uint8_t trafficClass) {
    // Indexed by the bits as the IP header has them, where 1 is ECT(1) and 2 is ECT(0). A traffic
    // class of 0xBB masked with 3 gives 3, hence CE.
    constexpr std::array marks{ECN::NotECT, ECN::ECT1, ECN::ECT0, ECN::CE};
    return marks[trafficClass & IPTOS_ECN_MASK];
}

int trafficClassOf(ECN ecn) {
    switch (ecn) {
    case ECN::ECT1: return IPTOS_ECN_ECT1;
    case ECN::ECT0: return IPTOS_ECN_ECT0;
    case ECN::CE: return IPTOS_ECN_CE;
    // This is 0, on which send leaves out the control message.
    default: return IPTOS_ECN_NOT_ECT;
    }
}

} // namespace

Result<UdpSocket> UdpSocket::wrap(platform::Descriptor descriptor, const sockaddr_in& remote, Logger logger) {
    UdpSocket socket(std::move(descriptor), remote);
    const int number = socket.descriptor();
    // Keeps the flags that are already set. receive reads until EAGAIN, so on a blocking socket it
    // would hang once nothing waits.
    if (::fcntl(number, F_SETFL, ::fcntl(number, F_GETFL) | O_NONBLOCK) != 0) return fail(lastPosixError("fcntl"));
    for (auto [option, name] : {std::pair{SO_RCVBUF, "receive"}, {SO_SNDBUF, "send"}})
        if (auto set = setBuffer(number, option, name, logger); !set) warnOfSmallBuffers(set.error());
    // PROBE sets the don't-fragment bit but ignores the path MTU that the kernel has learned, so
    // larger datagrams can still go out as probes.
    socket.dontFragment_ = enable(number, IP_MTU_DISCOVER, IP_PMTUDISC_PROBE);
    const bool readsECN = enable(number, IP_RECVTOS);
    // The variable only makes ecn() false; the marks of incoming datagrams are still read.
    socket.ecn_ = readsECN && !isTrueInEnvironment("VEXNORA_DISABLE_ECN");
    return socket;
}

sockaddr_in UdpSocket::localAddress() const {
    sockaddr_in address{};
    socklen_t length = sizeof address;
    ::getsockname(descriptor(), reinterpret_cast<sockaddr*>(&address), &length);
    return address;
}

Result<std::optional<ReceivedDatagram>> UdpSocket::receive(Time now) {
    std::array<std::uint8_t, maxPacketBufferSize> buffer;
    for (;;) {
        // Set up anew for each attempt, because recvmsg overwrites the lengths of the name and
        // control buffers with what it used.
        sockaddr_in sender{};
        iovec part{buffer.data(), buffer.size()};
        alignas(cmsghdr) std::array<char, 128> control;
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
        if (sender.sin_addr.s_addr != remote_.sin_addr.s_addr || sender.sin_port != remote_.sin_port) continue;
        // MSG_TRUNC means that the datagram was larger than the buffer and lost its end.
        if (size == 0 || (message.msg_flags & MSG_TRUNC)) continue;
        ReceivedDatagram datagram{.data = Bytes(buffer.begin(), buffer.begin() + size), .rcvTime = now};
        // Linux delivers the traffic class as a single byte, though send passes an int. Without
        // such a message the datagram keeps its default mark.
        for (cmsghdr* header = CMSG_FIRSTHDR(&message); header; header = CMSG_NXTHDR(&message, header))
            if (header->cmsg_level == IPPROTO_IP && header->cmsg_type == IP_TOS)
                datagram.ecn = ecnOf(*CMSG_DATA(header));
        return datagram;
    }
}

Result<bool> UdpSocket::send(const OutgoingDatagram& datagram) {
    iovec part{const_cast<std::uint8_t*>(datagram.data.data()), datagram.data.size()};
    alignas(cmsghdr) std::array<char, CMSG_SPACE(sizeof(int))> control{};
    msghdr message{.msg_name = &remote_, .msg_namelen = sizeof remote_, .msg_iov = &part, .msg_iovlen = 1};
    if (const int trafficClass = trafficClassOf(datagram.ecn)) {
        message.msg_control = control.data();
        message.msg_controllen = control.size();
        cmsghdr* header = CMSG_FIRSTHDR(&message);
        header->cmsg_level = IPPROTO_IP;
        header->cmsg_type = IP_TOS;
        header->cmsg_len = CMSG_LEN(sizeof trafficClass);
        std::copy_n(reinterpret_cast<const char*>(&trafficClass), sizeof trafficClass,
                    reinterpret_cast<char*>(CMSG_DATA(header)));
    }
    // A first error may be the network's answer to an earlier datagram.
    for (bool again = true; ::sendmsg(descriptor(), &message, 0) < 0; again = false) {
        // A full socket and an oversized datagram are answered before the retry is considered. If
        // the first try reports ECONNREFUSED and the second succeeds, the result is true; a second
        // ECONNREFUSED is returned. EINTR repeats without limit.
        if (errno == EAGAIN) return false;
        if (errno == EMSGSIZE) return true; // lost on the way, as far as the connection is concerned
        if (errno != EINTR && !again) return fail(lastPosixError("sendmsg"));
    }
    return true;
}

} // namespace engine::quic

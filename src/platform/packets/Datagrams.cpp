/*
 * Sends and receives UDP datagrams in batches, joining several into one message where the kernel
 * can split them. For sending, room() lends space in a buffer, add() records what was written
 * there and send() passes it all on and empties the buffer. For receiving, fill() takes what is
 * waiting and next() hands it out one datagram at a time, cutting joined messages apart.
 */
#include "platform/packets/Datagrams.h"

#include "platform/Descriptor.h"

#include <cerrno>
#include <cstring>
#include <netinet/udp.h>
#include <poll.h>

namespace platform {

namespace {

constexpr std::size_t largestMessage = 65507; // what one UDP datagram can carry
// Also the size of the array into which send() splits a refused bundle, so no message may count
// more.
constexpr std::size_t mostJoined = 64;
// The arrays in send() have this length, so a span given to it must not be longer.
constexpr std::size_t mostMessages = 64; // in one call
constexpr std::size_t sendBufferSize = 2 * 64000; // two full messages, with no room for the beginning of a third
constexpr std::size_t receiveSlots = 16;
constexpr std::size_t slotSize = 65536;

// The result is ignored: a kernel that refuses an option leaves the socket usable without it.
void setOption(int descriptor, int level, int name, int value) {
    ::setsockopt(descriptor, level, name, &value, sizeof value);
}

} // namespace

void tuneDatagramSocket(int descriptor) {
    // With the system's usual 200 KB, a TCP stream in the tunnel loses packets by the thousand.
    constexpr int received = 4 << 20;
    setOption(descriptor, SOL_SOCKET, SO_RCVBUF, received);
    // Comes second, so that without the privilege for it the capped size from the line above stays
    // in force.
    setOption(descriptor, SOL_SOCKET, SO_RCVBUFFORCE, received); // beyond the system's limit, if allowed
    // Whatever an upload puts here delays all other packets.
    setOption(descriptor, SOL_SOCKET, SO_SNDBUF, 64 << 10);
    // Clears the don't-fragment bit, so routers may fragment large datagrams; the splitting in
    // send() counts on that.
    setOption(descriptor, IPPROTO_IP, IP_MTU_DISCOVER, IP_PMTUDISC_DONT);
    setOption(descriptor, SOL_UDP, UDP_GRO, 1);
}

bool canJoinDatagrams() {
    // Asked once for the whole process, on a socket of its own. A segment size of 0 changes
    // nothing, but a kernel without the option refuses it.
    static const bool can = [] {
        const Descriptor socket(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
        const int none = 0;
        return ::setsockopt(socket.get(), SOL_UDP, UDP_SEGMENT, &none, sizeof none) == 0;
    }();
    return can;
}

DatagramSender::DatagramSender(bool joins)
    : joins_(joins), buffer_(std::make_unique_for_overwrite<std::uint8_t[]>(sendBufferSize)) {
    messages_.reserve(mostMessages);
}

// An empty span means that send() must come first. Nothing is reserved until add(), so a second
// call before it returns the same place.
std::span<std::uint8_t> DatagramSender::room(std::size_t size) {
    if (messages_.size() == mostMessages || sendBufferSize - used_ < size) return {};
    return {&buffer_[used_], size};
}

void DatagramSender::add(std::size_t size) {
    std::uint8_t* data = &buffer_[used_];
    used_ += size;
    if (joins_ && !messages_.empty()) {
        Message& last = messages_.back();
        // In a bundle all datagrams but the last have the same size. 1400, 1400 and 600 bytes make
        // one message of 3400 with a count of 3; as 3400 is not 4200, the next datagram starts a
        // new message. The bytes lie side by side in the buffer, so joining only means counting.
        const bool endsFull = last.size == last.segmentSize * last.count;
        if (endsFull && size <= last.segmentSize && last.count < mostJoined && last.size + size <= largestMessage) {
            last.size += size;
            ++last.count;
            return;
        }
    }
    messages_.push_back({data, size, size, 1});
}

Duration DatagramSender::send(int descriptor, const sockaddr_in* peer) {
    const Duration waited = send(descriptor, peer, messages_);
    // Whatever could not be sent is dropped too. The buffer is reused only now, because the
    // messages point into it.
    messages_.clear();
    used_ = 0;
    return waited;
}

Duration DatagramSender::send(int descriptor, const sockaddr_in* peer, std::span<const Message> messages) {
    mmsghdr headers[mostMessages];
    iovec pieces[mostMessages];
    alignas(cmsghdr) std::uint8_t controls[mostMessages][CMSG_SPACE(sizeof(std::uint16_t))];
    for (std::size_t i = 0; i < messages.size(); ++i) {
        const Message& message = messages[i];
        pieces[i] = {message.data, message.size};
        msghdr& header = headers[i].msg_hdr;
        header = {};
        header.msg_name = const_cast<sockaddr_in*>(peer);
        // Without a peer the socket must be connected, and the kernel uses that address.
        header.msg_namelen = peer ? sizeof *peer : 0;
        header.msg_iov = &pieces[i];
        header.msg_iovlen = 1;
        // The cleared header has no control data, so a single datagram goes out as it is.
        if (message.count == 1) continue;
        const auto segmentSize = static_cast<std::uint16_t>(message.segmentSize);
        header.msg_control = controls[i];
        header.msg_controllen = sizeof controls[i];
        cmsghdr* control = CMSG_FIRSTHDR(&header);
        control->cmsg_level = SOL_UDP;
        control->cmsg_type = UDP_SEGMENT;
        control->cmsg_len = CMSG_LEN(sizeof segmentSize);
        std::memcpy(CMSG_DATA(control), &segmentSize, sizeof segmentSize);
    }

    Duration waited{};
    bool isRetry = false;
    for (std::size_t next = 0; next < messages.size();) {
        // Returns how many messages have gone. An error is reported only when the first one fails,
        // so it concerns messages[next].
        const int sent = ::sendmmsg(descriptor, &headers[next], static_cast<unsigned>(messages.size() - next), 0);
        if (sent > 0) {
            next += static_cast<std::size_t>(sent);
            isRetry = false;
            continue;
        }
        if (errno == EINTR) continue;
        if (errno == EAGAIN) {
            pollfd writable{descriptor, POLLOUT, 0};
            const auto start = std::chrono::steady_clock::now();
            const bool hasRoom = ::poll(&writable, 1, 100) > 0;
            // Time that ends without room counts as well, and the caller learns it even though the
            // remaining messages are given up.
            waited += std::chrono::steady_clock::now() - start;
            if (!hasRoom) return waited; // the link stands still
            continue;
        }
        const Message& refused = messages[next];
        if (refused.count > 1 && (errno == EMSGSIZE || errno == EINVAL || errno == EIO)) {
            // The link takes no bundles, or only smaller datagrams; single ones may be fragmented.
            Message singles[mostJoined];
            for (std::size_t i = 0; i < refused.count; ++i) {
                const std::size_t offset = i * refused.segmentSize;
                // The last piece may be shorter: 3400 bytes in segments of 1400 give 1400, 1400
                // and 600.
                const std::size_t size = std::min(refused.segmentSize, refused.size - offset);
                singles[i] = {refused.data + offset, size, size, 1};
            }
            // Goes one level deep at most, since singles have a count of 1 and are not split
            // again.
            waited += send(descriptor, peer, std::span(singles).first(refused.count));
        } else if (!isRetry) {
            // The error may come from an ICMP message about earlier datagrams, and nothing was sent.
            isRetry = true;
            continue;
        }
        isRetry = false;
        // Passes over a message that was split or refused twice, so that one bad datagram does not
        // hold up those behind it.
        ++next;
    }
    return waited;
}

DatagramReceiver::DatagramReceiver()
    : buffer_(std::make_unique_for_overwrite<std::uint8_t[]>(receiveSlots * slotSize)), slots_(receiveSlots),
      messages_(receiveSlots) {
    for (std::size_t i = 0; i < receiveSlots; ++i) slots_[i].piece = {&buffer_[i * slotSize], slotSize};
}

// Forgets datagrams not yet taken and overwrites the memory behind earlier spans. Returns 0 or the
// errno, which is EAGAIN when nothing is waiting.
int DatagramReceiver::fill(int descriptor) {
    received_ = taken_ = 0;
    rest_ = {};
    for (std::size_t i = 0; i < receiveSlots; ++i) {
        Slot& slot = slots_[i];
        // Built anew each time, because the kernel overwrites the lengths of the source and the
        // control data.
        messages_[i] = {};
        messages_[i].msg_hdr = {&slot.source, sizeof slot.source, &slot.piece, 1, slot.control, sizeof slot.control, 0};
    }
    int count;
    do count = ::recvmmsg(descriptor, messages_.data(), receiveSlots, MSG_DONTWAIT, nullptr);
    while (count < 0 && errno == EINTR);
    if (count < 0) return errno;
    received_ = static_cast<std::size_t>(count);
    return 0;
}

std::span<std::uint8_t> DatagramReceiver::next() {
    // A loop, not a condition, so that an empty datagram is skipped and not taken for the end.
    while (rest_.empty()) {
        if (taken_ == received_) return {};
        mmsghdr& message = messages_[taken_];
        rest_ = {static_cast<std::uint8_t*>(slots_[taken_].piece.iov_base), message.msg_len};
        ++taken_;
        // Without a UDP_GRO note the whole message is one datagram. With one of 1400, a message of
        // 3400 bytes is handed out as 1400, 1400 and 600.
        segmentSize_ = rest_.size();
        for (cmsghdr* control = CMSG_FIRSTHDR(&message.msg_hdr); control;
             control = CMSG_NXTHDR(&message.msg_hdr, control)) {
            if (control->cmsg_level != SOL_UDP || control->cmsg_type != UDP_GRO) continue;
            // The kernel gives this size as an int, unlike the 16 bits that UDP_SEGMENT takes when
            // sending.
            int size = 0;
            std::memcpy(&size, CMSG_DATA(control), sizeof size);
            if (size > 0) segmentSize_ = static_cast<std::size_t>(size);
        }
    }
    const std::span<std::uint8_t> datagram = rest_.first(std::min(segmentSize_, rest_.size()));
    rest_ = rest_.subspan(datagram.size());
    return datagram;
}

} // namespace platform

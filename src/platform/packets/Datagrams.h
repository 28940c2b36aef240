#pragma once
// UDP datagrams in bulk: up to 64 of one size cross into the kernel and out of it as one. Where the kernel can't
// do that, several go in one call.

#include "platform/Bytes.h"
#include "platform/Clock.h"

#include <memory>
#include <netinet/in.h>
#include <sys/socket.h>
#include <vector>

namespace platform {

/// Prepares a socket for tunnelled traffic: a large buffer for what arrives, a small one for what leaves, joined
/// datagrams where the kernel has them, and datagrams that may be fragmented on their way. It works without any of
/// these too.
void tuneDatagramSocket(int descriptor);

/// Whether the kernel cuts one buffer into many datagrams.
bool canJoinDatagrams();

/// Collects datagrams, which are written in place, and sends them on any socket. For one thread.
class DatagramSender {
public:
    explicit DatagramSender(bool joins = canJoinDatagrams());

    /// Where the next datagram of up to `size` bytes is to be written; empty when `send` must come first.
    std::span<std::uint8_t> room(std::size_t size);
    /// The datagram that was written there.
    void add(std::size_t size);
    bool empty() const { return messages_.empty(); }

    /// Sends everything, to `peer` when the socket is not connected. Waits for room in the socket's buffer, and returns
    /// how long; what can't be sent is lost.
    Duration send(int descriptor, const sockaddr_in* peer = nullptr);

private:
    /// Datagrams of one size, but for the last one, which may be shorter.
    struct Message {
        std::uint8_t* data;
        std::size_t size;
        std::size_t segmentSize;
        std::size_t count;
    };
    static Duration send(int descriptor, const sockaddr_in* peer, std::span<const Message>);

    const bool joins_;
    std::unique_ptr<std::uint8_t[]> buffer_;
    std::size_t used_ = 0;
    std::vector<Message> messages_;
};

/// Receives datagrams from any socket. For one thread.
class DatagramReceiver {
public:
    DatagramReceiver();

    /// Takes what has arrived, without waiting, some hundred datagrams at the most. 0, or the error: EAGAIN when
    /// nothing was there.
    int fill(int descriptor);
    /// Whether the last `fill` ended for want of room, so that more may wait.
    bool isFull() const { return received_ == slots_.size(); }

    /// The next datagram, which may be changed and stays until the next `fill`; empty after the last. Those
    /// without content are left out.
    std::span<std::uint8_t> next();
    /// Where the datagram that `next` gave last came from.
    const sockaddr_in& source() const { return slots_[taken_ - 1].source; }

private:
    /// Room for one message, which may hold many datagrams.
    struct Slot {
        iovec piece;
        sockaddr_in source;
        alignas(cmsghdr) std::uint8_t control[CMSG_SPACE(sizeof(int))];
    };
    std::unique_ptr<std::uint8_t[]> buffer_;
    std::vector<Slot> slots_;
    std::vector<mmsghdr> messages_;
    std::size_t received_ = 0;
    std::size_t taken_ = 0;
    std::span<std::uint8_t> rest_; // of the message taken last
    std::size_t segmentSize_ = 0;
};

} // namespace platform

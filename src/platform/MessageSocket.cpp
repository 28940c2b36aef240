/*
 * Carries whole messages over a connected socket. UDP calls go straight to the socket; over TCP
 * `write` puts a two-byte length before the message, and `read` takes that length and then exactly
 * as many bytes. The context given at the start applies to all later calls.
 */
#include "platform/MessageSocket.h"

namespace platform {

Result<MessageSocket> MessageSocket::dial(Protocol protocol, const SocketAddress& address, const DialOptions& options,
                                          const Context& context) {
    auto socket = protocol == Protocol::tcp ? dialTcp(address, options, context) : dialUdp(address, options);
    if (!socket) return fail(socket.error());
    return MessageSocket(protocol, std::move(*socket), context);
}

Result<std::size_t> MessageSocket::read(std::span<std::uint8_t> buffer) {
    if (protocol_ == Protocol::udp) return receive(socket_, buffer, context_);
    std::uint8_t prefix[2];
    if (auto read = readFully(prefix); !read) return fail(read.error());
    // High byte first: 0x01 and 0x2C make 300.
    const std::size_t length = static_cast<std::size_t>(prefix[0] << 8 | prefix[1]);
    if (buffer.size() < length) return fail("provided buffer is too small");
    if (auto read = readFully(buffer.first(length)); !read) return fail(read.error());
    return length;
}

// A stream may deliver a message in pieces, so this asks for the rest until the buffer is full. An
// empty buffer succeeds without receiving, so a message of length 0 isn't taken for the end of the
// stream.
Result<> MessageSocket::readFully(std::span<std::uint8_t> buffer) {
    while (!buffer.empty()) {
        auto count = receive(socket_, buffer, context_);
        if (!count) return fail(count.error());
        if (*count == 0) return fail("unexpected end of stream");
        buffer = buffer.subspan(*count);
    }
    return {};
}

Result<> MessageSocket::write(ByteView message) {
    if (protocol_ == Protocol::udp) return send(socket_, message, context_);
    // In one piece: a length on its own would wait for the other side's acknowledgement.
    Bytes framed = {static_cast<std::uint8_t>(message.size() >> 8), static_cast<std::uint8_t>(message.size())};
    framed.insert(framed.end(), message.begin(), message.end());
    return send(socket_, framed, context_);
}

} // namespace platform

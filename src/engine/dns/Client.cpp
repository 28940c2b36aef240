#include "engine/dns/Client.h"

namespace engine::dns {

using platform::Bytes;
using platform::ByteView;
using platform::Context;
using platform::fail;
using platform::Result;

Result<std::size_t> Conn::Read(std::span<std::uint8_t> buffer) { return platform::receive(socket_, buffer, context_); }

Result<> Conn::Write(ByteView message) { return platform::send(socket_, message, context_); }

Result<> TCPConn::readFully(std::span<std::uint8_t> buffer) {
    while (!buffer.empty()) {
        auto count = Conn::Read(buffer);
        if (!count) return fail(count.error());
        if (*count == 0) return fail("unexpected end of stream");
        buffer = buffer.subspan(*count);
    }
    return {};
}

Result<std::size_t> TCPConn::Read(std::span<std::uint8_t> buffer) {
    std::uint8_t prefix[2];
    if (auto read = readFully(prefix); !read) return fail(read.error());
    const std::size_t length = static_cast<std::size_t>(prefix[0] << 8 | prefix[1]);
    if (buffer.size() < length) return fail("provided buffer is too small");
    if (auto read = readFully(buffer.first(length)); !read) return fail(read.error());
    return length;
}

Result<> TCPConn::Write(ByteView message) {
    // In one piece: a length on its own would wait for the other side's acknowledgement.
    Bytes framed = {static_cast<std::uint8_t>(message.size() >> 8), static_cast<std::uint8_t>(message.size())};
    framed.insert(framed.end(), message.begin(), message.end());
    return Conn::Write(framed);
}

Result<Message> Client::Query(const Message& question, const Context& context) const {
    return QueryWithDeadline(question, context.withTimeout(std::chrono::seconds(QueryTimeout)));
}

Result<Message> Client::QueryWithDeadline(const Message& question, const Context& deadline) const {
    auto connection = dialDeadline(deadline);
    if (!connection) return fail(connection.error());
    return QueryWithConn(question, **connection);
}

Result<Message> Client::QueryWithConn(Message question, Conn& connection) const {
    constexpr std::size_t sizeWithoutOption = 512;
    const std::size_t size = std::max(MaxMessageSize, sizeWithoutOption);
    if (size > sizeWithoutOption)
        question.setOptUDPSize(static_cast<std::uint16_t>(std::min<std::size_t>(size, 65'535)));

    auto storage = std::make_unique_for_overwrite<std::uint8_t[]>(size);
    const std::span<std::uint8_t> buffer(storage.get(), size);
    auto packed = question.Pack(buffer);
    if (!packed) return fail(packed.error());
    if (auto written = connection.Write(*packed); !written) return fail(written.error());

    while (true) {
        auto length = connection.Read(buffer);
        if (!length) return fail(length.error());
        Message answer;
        if (auto unpacked = answer.Unpack(buffer.first(*length)); !unpacked) return fail(unpacked.error());
        if (answer.Identifier == question.Identifier) return answer;
    }
}

Result<std::unique_ptr<Conn>> Client::dialDeadline(const Context& deadline,
                                                   const platform::DialOptions& options) const {
    auto address = platform::SocketAddress::parse(Address);
    if (!address) return fail(address.error());
    const bool isStream = Network.starts_with("tcp");
    auto socket = isStream ? platform::dialTcp(*address, options, deadline) : platform::dialUdp(*address, options);
    if (!socket) return fail(socket.error());
    if (isStream) return std::make_unique<TCPConn>(std::move(*socket), deadline);
    return std::make_unique<Conn>(std::move(*socket), deadline);
}

} // namespace engine::dns

#include "engine/dns/Client.h"

#include <memory>

namespace engine::dns {

using platform::Context;
using platform::fail;
using platform::MessageSocket;
using platform::Result;

Result<Message> Client::Query(const Message& question, const Context& context) const {
    return QueryWithDeadline(question, context.withTimeout(std::chrono::seconds(QueryTimeout)));
}

Result<Message> Client::QueryWithDeadline(const Message& question, const Context& deadline) const {
    auto connection = dialDeadline(deadline);
    if (!connection) return fail(connection.error());
    return QueryWithConn(question, *connection);
}

Result<Message> Client::QueryWithConn(Message question, MessageSocket& connection) const {
    constexpr std::size_t sizeWithoutOption = 512;
    const std::size_t size = std::max(MaxMessageSize, sizeWithoutOption);
    if (size > sizeWithoutOption)
        question.setOptUDPSize(static_cast<std::uint16_t>(std::min<std::size_t>(size, 65'535)));

    auto storage = std::make_unique_for_overwrite<std::uint8_t[]>(size);
    const std::span<std::uint8_t> buffer(storage.get(), size);
    auto packed = question.Pack(buffer);
    if (!packed) return fail(packed.error());
    if (auto written = connection.write(*packed); !written) return fail(written.error());

    while (true) {
        auto length = connection.read(buffer);
        if (!length) return fail(length.error());
        Message answer;
        if (auto unpacked = answer.Unpack(buffer.first(*length)); !unpacked) return fail(unpacked.error());
        if (answer.Identifier == question.Identifier) return answer;
    }
}

Result<MessageSocket> Client::dialDeadline(const Context& deadline, const platform::DialOptions& options) const {
    auto address = platform::SocketAddress::parse(Address);
    if (!address) return fail(address.error());
    const auto protocol = Network.starts_with("tcp") ? MessageSocket::Protocol::tcp : MessageSocket::Protocol::udp;
    return MessageSocket::dial(protocol, *address, options, deadline);
}

} // namespace engine::dns

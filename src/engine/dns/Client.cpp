#include "engine/dns/Client.h"

namespace engine::dns {

using platform::Context;
using platform::fail;
using platform::MessageSocket;
using platform::Result;

namespace {

constexpr std::size_t sizeWithoutOption = 512;

} // namespace

Result<Message> Client::Query(const Message& question, const Context& context) const {
    return QueryWithDeadline(question, context.withTimeout(std::chrono::seconds(QueryTimeout)));
}

Result<Message> Client::QueryWithDeadline(const Message& question, const Context& deadline) const {
    auto connection = dialDeadline(deadline);
    if (!connection) return fail(connection.error());
    return QueryWithConn(question, *connection);
}

std::size_t Client::answerSize() const { return std::max(MaxMessageSize, sizeWithoutOption); }

Result<platform::Bytes> Client::pack(Message question) const {
    if (answerSize() > sizeWithoutOption)
        question.setOptUDPSize(static_cast<std::uint16_t>(std::min<std::size_t>(answerSize(), 65'535)));
    platform::Bytes buffer(answerSize());
    auto packed = question.Pack(buffer);
    if (!packed) return fail(packed.error());
    return platform::Bytes(packed->begin(), packed->end());
}

Result<Message> Client::QueryWithConn(const Message& question, MessageSocket& connection) const {
    auto packed = pack(question);
    if (!packed) return fail(packed.error());
    if (auto written = connection.write(*packed); !written) return fail(written.error());
    platform::Bytes buffer(answerSize());
    while (true) {
        auto length = connection.read(buffer);
        if (!length) return fail(length.error());
        Message answer;
        if (auto unpacked = answer.Unpack(std::span(buffer).first(*length)); !unpacked) return fail(unpacked.error());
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

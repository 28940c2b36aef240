#pragma once
// Asks one resolver one question over one connection. Any thread; each query has a socket of its own.

#include "engine/dns/Message.h"
#include "platform/Dial.h"

#include <memory>

namespace engine::dns {

/// A connection to a resolver that carries whole messages: here datagrams. Its context limits every operation.
class Conn {
public:
    Conn(platform::Descriptor socket, platform::Context context)
        : socket_(std::move(socket)), context_(std::move(context)) {}
    virtual ~Conn() = default;

    /// Reads one message into the start of `buffer` and returns its length.
    virtual platform::Result<std::size_t> Read(std::span<std::uint8_t> buffer);
    virtual platform::Result<> Write(platform::ByteView message);

protected:
    const platform::Descriptor socket_;
    const platform::Context context_;
};

/// The same over a stream, where each message stands behind its length.
class TCPConn final : public Conn {
public:
    using Conn::Conn;
    platform::Result<std::size_t> Read(std::span<std::uint8_t> buffer) override;
    platform::Result<> Write(platform::ByteView message) override;

private:
    platform::Result<> readFully(std::span<std::uint8_t> buffer);
};

struct Client {
    std::string Network = "udp"; // or "tcp"; the address settles which IP version
    std::string Address;         // an IP address with a port
    std::size_t MaxMessageSize = 0; // above 512, questions announce it; less means 512
    int QueryTimeout = 0;           // seconds

    platform::Result<Message> Query(const Message& question, const platform::Context& context) const;
    platform::Result<Message> QueryWithDeadline(const Message& question, const platform::Context& deadline) const;
    /// Answers to other questions are skipped, until the connection's context ends.
    platform::Result<Message> QueryWithConn(Message question, Conn& connection) const;

    platform::Result<std::unique_ptr<Conn>> dialDeadline(const platform::Context& deadline,
                                                         const platform::DialOptions& options = {}) const;
};

} // namespace engine::dns

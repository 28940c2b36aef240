#pragma once
// Asks one resolver one question over one connection. Any thread; each query has a socket of its own.

#include "engine/dns/Message.h"
#include "platform/MessageSocket.h"

namespace engine::dns {

struct Client {
    std::string Network = "udp"; // or "tcp"; the address settles which IP version
    std::string Address;         // an IP address with a port
    std::size_t MaxMessageSize = 0; // above 512, questions announce it; less means 512
    int QueryTimeout = 0;           // seconds

    platform::Result<Message> Query(const Message& question, const platform::Context& context) const;
    platform::Result<Message> QueryWithDeadline(const Message& question, const platform::Context& deadline) const;
    /// Answers to other questions are skipped, until the connection's context ends.
    platform::Result<Message> QueryWithConn(const Message& question, platform::MessageSocket& connection) const;

    std::size_t answerSize() const; // the longest that is taken
    /// The question as it leaves.
    platform::Result<platform::Bytes> pack(Message question) const;
    platform::Result<platform::MessageSocket> dialDeadline(const platform::Context& deadline,
                                                           const platform::DialOptions& options = {}) const;
};

} // namespace engine::dns

#pragma once
// A DNS resolver on one loopback address, over UDP and TCP. A test says what it answers, and when.

#include "engine/dns/Message.h"
#include "platform/Descriptor.h"
#include "platform/Task.h"

#include <list>
#include <mutex>

namespace peer {

class Resolver {
public:
    struct Query {
        engine::dns::Message message;
        bool overTcp = false;
    };
    /// The datagrams, or messages, that go back in order; none is silence. Called by one thread for UDP and one for
    /// each TCP connection. It may take its time: for a delay, sleep on the context.
    using Answer = std::function<std::vector<engine::dns::Message>(const Query&, const platform::Context&)>;

    /// On this address, port 0 for any free one, the same for both protocols.
    static platform::Result<std::unique_ptr<Resolver>> start(Answer answer, const std::string& address = "127.0.0.1",
                                                             std::uint16_t port = 0);

    /// As a client is given it: "127.0.0.1:40123".
    const std::string& address() const { return address_; }
    std::vector<Query> queries() const;

private:
    explicit Resolver(Answer answer) : answer_(std::move(answer)) {}
    std::vector<platform::Bytes> answersTo(platform::ByteView query, bool overTcp, const platform::Context&);
    void serveUdp(const platform::Context&);
    void acceptTcp(const platform::Context&);
    void serveTcp(platform::Descriptor socket, const platform::Context&);

    const Answer answer_;
    std::string address_;
    platform::Descriptor udp_, tcp_;
    mutable std::mutex mutex_;
    std::vector<Query> queries_;
    std::list<platform::Task<>> connections_; // touched by the accepting thread, and after its end
    platform::Task<> datagrams_, accepting_;
};

/// An answer with one A record of this address for each question, or AAAA where that was asked for.
engine::dns::Message addressFor(const engine::dns::Message& query, const std::string& ipv4 = "192.0.2.77",
                                const std::string& ipv6 = "2001:db8::77");

} // namespace peer

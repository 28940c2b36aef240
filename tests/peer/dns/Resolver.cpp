/*
 * Receives DNS queries over UDP and TCP on one port number and sends back what the test's callback
 * returns. One task reads datagrams, another accepts connections and starts a further task for
 * each. All of them pass their bytes to answersTo(), which parses and records the query before
 * asking the callback. The list of queries is shared between these threads and the test, under the
 * mutex.
 */
#include "peer/dns/Resolver.h"

#include "platform/MessageSocket.h"

#include <arpa/inet.h>
#include <poll.h>
#include <sys/socket.h>

namespace peer {

using engine::dns::Message;
using platform::Bytes;
using platform::ByteView;
using platform::Context;
using platform::Descriptor;
using platform::fail;
using platform::Result;

namespace {

// The buffer has the greatest length that DNS over TCP can express in its two-byte prefix. A
// message that can't be packed gives empty bytes.
Bytes packed(const Message& message) {
    Bytes buffer(65'535);
    auto bytes = message.Pack(buffer);
    buffer.resize(bytes ? bytes->size() : 0);
    return buffer;
}

/// Blocks until there is something to read or accept; false when the context ends first.
bool readable(const Descriptor& socket, const Context& context) {
    // There is no timeout: the context's descriptor ends the wait, and wins when both are ready.
    pollfd watched[] = {{socket.get(), POLLIN, 0}, {context.descriptor(), POLLIN, 0}};
    return ::poll(watched, 2, -1) > 0 && !watched[1].revents;
}

Bytes networkBytes(int family, const std::string& text) {
    // The sizes are exactly what inet_pton writes for each family.
    Bytes bytes(family == AF_INET ? 4 : 16);
    ::inet_pton(family, text.c_str(), bytes.data());
    return bytes;
}

} // namespace

Result<std::unique_ptr<Resolver>> Resolver::start(Answer answer, const std::string& host, std::uint16_t port) {
    std::unique_ptr<Resolver> self(new Resolver(std::move(answer)));
    // A port that is free for TCP may be taken for UDP: another one then.
    for (int attempt = 0; attempt < 20; ++attempt) {
        auto local = platform::SocketAddress::from(host, port);
        if (!local) return fail("no address: " + host);
        // Non-blocking, so that a connection or datagram that vanishes after poll() can't hold the
        // thread past the end of its context.
        self->tcp_ = Descriptor(::socket(local->family(), SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
        self->udp_ = Descriptor(::socket(local->family(), SOCK_DGRAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
        // Lets a fixed port be bound again while old connections on it are still in TIME_WAIT.
        const int on = 1;
        ::setsockopt(self->tcp_.get(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
        if (::bind(self->tcp_.get(), local->data(), local->size()) < 0 || ::listen(self->tcp_.get(), 16) < 0)
            return fail(platform::lastPosixError("listen"));
        // With port 0 the system has picked a number by now; UDP is then bound to that same
        // address and port.
        sockaddr_storage bound{};
        socklen_t length = sizeof bound;
        ::getsockname(self->tcp_.get(), reinterpret_cast<sockaddr*>(&bound), &length);
        if (::bind(self->udp_.get(), reinterpret_cast<sockaddr*>(&bound), length) < 0) {
            // A requested port would be just as taken on the next attempt, whereas port 0 gets a
            // new choice.
            if (port) return fail(platform::lastPosixError("bind"));
            continue;
        }
        const std::uint16_t number =
            ntohs(local->family() == AF_INET ? reinterpret_cast<sockaddr_in&>(bound).sin_port
                                             : reinterpret_cast<sockaddr_in6&>(bound).sin6_port);
        // IPv6 needs brackets to set off the port: "::1" and 40123 give "[::1]:40123".
        self->address_ = (local->family() == AF_INET ? host : "[" + host + "]") + ":" + std::to_string(number);
        // Started last, since the tasks use the sockets at once. They hold a plain pointer to the
        // resolver, and as its last members they are destroyed before the rest.
        self->datagrams_ = platform::Task<>("resolver udp", [s = self.get()](const Context& c) { s->serveUdp(c); });
        self->accepting_ = platform::Task<>("resolver tcp", [s = self.get()](const Context& c) { s->acceptTcp(c); });
        return self;
    }
    return fail("no port is free");
}

std::vector<Resolver::Query> Resolver::queries() const {
    std::lock_guard guard(mutex_);
    return queries_;
}

std::vector<Bytes> Resolver::answersTo(ByteView bytes, bool overTcp, const Context& context) {
    Query query{{}, overTcp};
    // What doesn't parse is neither recorded nor answered.
    if (!query.message.Unpack(bytes)) return {};
    {
        // The lock ends before the callback runs, as that may sleep: queries() and the other
        // threads go on meanwhile, and a test can see a query still waiting for its answer.
        std::lock_guard guard(mutex_);
        queries_.push_back(query);
    }
    std::vector<Bytes> answers;
    for (const Message& answer : answer_(query, context)) answers.push_back(packed(answer));
    return answers;
}

// Handles one datagram at a time, so a slow answer delays those behind it.
void Resolver::serveUdp(const Context& context) {
    Bytes buffer(65'535);
    while (readable(udp_, context)) {
        sockaddr_storage sender{};
        socklen_t length = sizeof sender;
        auto* address = reinterpret_cast<sockaddr*>(&sender);
        const ssize_t count = ::recvfrom(udp_.get(), buffer.data(), buffer.size(), 0, address, &length);
        if (count < 0) continue;
        for (const Bytes& answer : answersTo(ByteView(buffer).first(static_cast<std::size_t>(count)), false, context))
            ::sendto(udp_.get(), answer.data(), answer.size(), 0, address, length);
    }
}

void Resolver::acceptTcp(const Context& context) {
    while (readable(tcp_, context)) {
        Descriptor socket(::accept4(tcp_.get(), nullptr, nullptr, SOCK_CLOEXEC | SOCK_NONBLOCK));
        if (!socket) continue;
        // Each connection gets its own task, so a slow one doesn't hold up accepting. Finished
        // tasks stay in the list until the loop ends.
        connections_.emplace_back("resolver connection",
                                  [this, socket = std::make_shared<Descriptor>(std::move(socket))](const Context& c) {
                                      // The lambda's captures are const, but not what the pointer
                                      // refers to, so the socket can be moved out, once.
                                      serveTcp(std::move(*socket), c);
                                  });
    }
    // Clearing here, on the thread that fills the list, needs no lock.
    connections_.clear();
}

void Resolver::serveTcp(Descriptor socket, const Context& context) {
    platform::MessageSocket connection(platform::MessageSocket::Protocol::tcp, std::move(socket), context);
    Bytes buffer(65'535);
    // One connection may carry several queries; they are answered in turn until a read or write
    // fails.
    while (auto length = connection.read(buffer))
        for (const Bytes& answer : answersTo(ByteView(buffer).first(*length), true, context))
            if (!connection.write(answer)) return;
}

Message addressFor(const Message& query, const std::string& ipv4, const std::string& ipv6) {
    using namespace engine::dns;
    Message answer = NewResponse(query);
    // Types other than AAAA get an A record as well. A query for A and AAAA gets two records, in
    // the order of the questions.
    for (const Question& question : query.Question) {
        const ResourceRecordHeader header(question.Name, 1, 60);
        if (question.Type == AAAA::typeCode)
            answer.Answer.push_back(AAAA{header, networkBytes(AF_INET6, ipv6)});
        else
            answer.Answer.push_back(A{header, networkBytes(AF_INET, ipv4)});
    }
    return answer;
}

} // namespace peer

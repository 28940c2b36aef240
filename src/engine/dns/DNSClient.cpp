#include "engine/dns/DNSClient.h"

#include "platform/packets/IpPacket.h"

#include <cerrno>
#include <poll.h>

namespace engine::dns {

using namespace std::chrono_literals;
using platform::Context;
using platform::fail;
using platform::Result;

namespace {

constexpr auto repetition = 1s;
constexpr std::size_t mostSockets = 256;   // one for each question under way
constexpr std::size_t mostWaiting = 1'024; // for one of them
constexpr std::size_t longestAnswer = 65'535;

platform::DialOptions dialOptions(const ResolverOptions& options) {
    if (!options.ConnCallback) return {};
    return {.control = [callback = options.ConnCallback](int descriptor) -> Result<> {
        if (!callback(descriptor)) return fail("new conn callback failed");
        return {};
    }};
}

Result<Message> queryOverTcp(const ResolverOptions& options, platform::ByteView packed, const Context& context) {
    Message question;
    if (auto unpacked = question.Unpack(packed); !unpacked) return fail("query", unpacked.error());
    const Client client{.Network = "tcp", .Address = options.Address, .MaxMessageSize = longestAnswer};
    auto connection = client.dialDeadline(context, dialOptions(options));
    if (!connection) return fail("dial", connection.error());
    Result<Message> answer = client.QueryWithConn(question, *connection);
    if (!answer) return fail("query", answer.error());
    return answer;
}

} // namespace

Result<> ResolverOptions::Validate() const {
    if (Address.empty()) return fail("missing address");
    if (auto address = platform::SocketAddress::parse(Address); !address)
        return fail("invalid address", address.error());
    return {};
}

Result<std::unique_ptr<DNSClient>> NewDNSClient(ResolverOptions options, platform::Clock& clock) {
    if (auto valid = options.Validate(); !valid) return fail(valid.error());
    return std::unique_ptr<DNSClient>(new DNSClient(std::move(options), clock));
}

/// One question on its way.
struct DNSClient::Exchange {
    platform::Bytes question; // packed: a message of many records takes much more memory than its packet
    Answered answered;
    platform::Instant deadline;
    platform::Descriptor socket;
    platform::Source answers, repetitions; // of the socket, so they end first
    platform::Task<> overTcp;
};

DNSClient::DNSClient(ResolverOptions options, platform::Clock& clock)
    : options_(std::move(options)), buffer_(longestAnswer), queue_("dns client", clock) {}

DNSClient::~DNSClient() {
    queue_.sync([this] { exchanges_.clear(); }); // those over TCP use the queue
}

Result<> DNSClient::SetAddress(const std::string& address) {
    if (auto valid = ResolverOptions{address}.Validate(); !valid) return fail(valid.error());
    queue_.async([=, this] { options_.Address = address; });
    return {};
}

void DNSClient::SetTimeout(int seconds) {
    queue_.async([=, this] { options_.Timeout = seconds; });
}

void DNSClient::Query(Message question, Answered answered) {
    auto packed = Client{.MaxMessageSize = longestAnswer}.pack(std::move(question));
    if (!packed) return answered(fail("query", packed.error()));
    if (++arriving_ > mostSockets + mostWaiting) {
        --arriving_;
        return answered(fail("query: too many others came before it"));
    }
    queue_.async([=, this, question = std::move(*packed)] {
        --arriving_;
        if (exchanges_.size() == mostSockets + mostWaiting)
            finish(exchanges_.begin()->first, fail("query: too many others came after it"));
        const Number number = ++lastNumber_;
        Exchange& exchange = exchanges_[number];
        exchange.question = question;
        exchange.answered = answered;
        exchange.deadline = queue_.clock().after(std::chrono::seconds(options_.timeout()));
        if (!hasTimer_) endOverdue();
        askNext();
    });
}

/// One timer for all: those of questions that were answered long ago would fill the memory.
void DNSClient::endOverdue() {
    const platform::Instant now = queue_.clock().now();
    while (!exchanges_.empty() && exchanges_.begin()->second.deadline <= now)
        finish(exchanges_.begin()->first, fail("query", platform::ErrDeadlineExceeded));
    hasTimer_ = !exchanges_.empty();
    if (hasTimer_) queue_.after(exchanges_.begin()->second.deadline - now, [this] { endOverdue(); });
}

/// Sends the first question that waits, when there may be one more socket.
void DNSClient::askNext() {
    const auto next = exchanges_.upper_bound(lastAsked_);
    if (underWay_ == mostSockets || next == exchanges_.end()) return;
    lastAsked_ = next->first;
    ++underWay_;
    if (auto asked = ask(next->first, next->second); !asked) finish(lastAsked_, fail(asked.error()));
}

Result<> DNSClient::ask(Number number, Exchange& exchange) {
    auto socket = platform::dialUdp(*platform::SocketAddress::parse(options_.Address), dialOptions(options_));
    if (!socket) return fail("dial", socket.error());
    exchange.socket = std::move(*socket);

    const auto send = [&exchange] {
        const auto& question = exchange.question;
        ::send(exchange.socket.get(), question.data(), question.size(), MSG_NOSIGNAL); // what is lost is repeated
    };
    send();
    exchange.repetitions = queue_.every(repetition, repetition, send);
    exchange.answers = queue_.watch(exchange.socket.get(), POLLIN, [=, this](short) { receive(number); });
    return {};
}

void DNSClient::receive(Number number) {
    Exchange& exchange = exchanges_.at(number);
    const ssize_t count = ::recv(exchange.socket.get(), buffer_.data(), buffer_.size(), 0);
    if (count < 0) {
        if (errno != EAGAIN && errno != EINTR) finish(number, fail("query", platform::lastPosixError("receive")));
        return;
    }
    // Anybody can send datagrams here: the answer may still come.
    Message answer;
    if (!answer.Unpack(std::span(buffer_).first(static_cast<std::size_t>(count)))) return;
    if (answer.Identifier != platform::get16(exchange.question.data())) return;
    if (answer.Truncated)
        askOverTcp(number, exchange);
    else
        finish(number, answer);
}

void DNSClient::askOverTcp(Number number, Exchange& exchange) {
    exchange.answers.cancel();
    exchange.repetitions.cancel();
    exchange.overTcp = platform::Task<>(
        "dns over tcp", Context(queue_.clock()).withDeadline(exchange.deadline),
        [=, this, options = options_, question = exchange.question](const Context& context) {
            queue_.async([=, this, answer = queryOverTcp(options, question, context)] { finish(number, answer); });
        });
}

/// Does nothing for an exchange that has ended.
void DNSClient::finish(Number number, const Result<Message>& answer) {
    const auto ended = exchanges_.extract(number);
    if (!ended) return;
    if (number <= lastAsked_) {
        --underWay_;
        queue_.async([this] { askNext(); });
    }
    ended.mapped().answered(answer);
}

} // namespace engine::dns

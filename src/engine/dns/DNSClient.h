#pragma once
// The resolver that takes the queries which the filter lets pass.

#include "engine/dns/Client.h"
#include "platform/Queue.h"
#include "platform/Task.h"

#include <atomic>
#include <map>

namespace engine::dns {

/// What the packet loop needs of a resolver. Called by many threads at once.
class DNSResolveClient {
public:
    virtual ~DNSResolveClient() = default;

    /// Gets the resolver's answer, or why there is none. Must not wait.
    using Answered = std::function<void(platform::Result<Message>)>;
    /// Returns at once. `answered` comes once, unless the client is released before: on a thread of the client's own,
    /// or on the caller's when the question can't be asked or too many wait.
    virtual void Query(Message question, Answered answered) = 0;
    /// Both hold for the queries that start later. No query ends before an earlier one's time is over.
    virtual platform::Result<> SetAddress(const std::string& address) = 0;
    virtual void SetTimeout(int seconds) = 0;
};

struct ResolverOptions {
    std::string Address; // an IP address with a port: "192.0.2.1:53", "[2001:db8::1]:53"
    int Timeout = 0; // seconds for a whole query; 0 means 5
    /// Gets each new socket before it connects; false ends the query.
    std::function<bool(int descriptor)> ConnCallback{};

    platform::Result<> Validate() const;
    int timeout() const { return Timeout == 0 ? 5 : Timeout; }
};

/// Asks over UDP, again every second until the answer is here, and over TCP when that was cut short. One thread serves
/// all questions over UDP, so that unanswered ones hold up nobody. Of more than a thousand at once the oldest fail.
class DNSClient final : public DNSResolveClient {
public:
    ~DNSClient() override;

    void Query(Message question, Answered answered) override;
    platform::Result<> SetAddress(const std::string& address) override;
    void SetTimeout(int seconds) override;

private:
    friend platform::Result<std::unique_ptr<DNSClient>> NewDNSClient(ResolverOptions options, platform::Clock& clock);
    DNSClient(ResolverOptions options, platform::Clock& clock);

    struct Exchange;
    using Number = std::uint64_t; // of an exchange
    void askNext();
    platform::Result<> ask(Number number, Exchange& exchange);
    void receive(Number number);
    void askOverTcp(Number number, Exchange& exchange);
    void finish(Number number, const platform::Result<Message>& answer);
    void endOverdue();

    // Touched on the queue only:
    ResolverOptions options_;
    std::map<Number, Exchange> exchanges_; // those after `lastAsked_` wait
    Number lastNumber_ = 0, lastAsked_ = 0;
    std::size_t underWay_ = 0;
    bool hasTimer_ = false; // for the oldest one's deadline
    platform::Bytes buffer_; // for answers

    std::atomic<std::size_t> arriving_ = 0; // questions that the queue hasn't taken yet
    platform::Queue queue_;
};

platform::Result<std::unique_ptr<DNSClient>> NewDNSClient(ResolverOptions options,
                                                          platform::Clock& clock = platform::Clock::system());

} // namespace engine::dns

#pragma once
// The resolver that takes the queries which the filter lets pass.

#include "engine/dns/Client.h"

#include <mutex>

namespace engine::dns {

/// What the packet loop needs of a resolver. Called by many threads at once.
class DNSResolveClient {
public:
    virtual ~DNSResolveClient() = default;

    /// Blocks until the answer is here, the client's own time is over, or the context ends.
    virtual platform::Result<Message> Query(const Message& question, const platform::Context& context) = 0;
    /// Both hold for the queries that start later.
    virtual platform::Result<> SetAddress(const std::string& address) = 0;
    virtual void SetTimeout(int seconds) = 0;
};

struct ResolverOptions {
    std::string Address; // an IP address with a port: "192.0.2.1:53", "[2001:db8::1]:53"
    int Timeout = 0;     // seconds for a whole query; 0 means 5
    /// Gets each new socket before it connects; false ends the query.
    std::function<bool(int descriptor)> ConnCallback{};

    platform::Result<> Validate() const;
    int timeout() const { return Timeout == 0 ? 5 : Timeout; }
};

/// Asks over UDP, and again over TCP when the answer was cut short.
class DNSClient final : public DNSResolveClient {
public:
    platform::Result<Message> Query(const Message& question, const platform::Context& context) override;
    platform::Result<> SetAddress(const std::string& address) override;
    void SetTimeout(int seconds) override;

private:
    friend platform::Result<std::unique_ptr<DNSClient>> NewDNSClient(ResolverOptions options);
    explicit DNSClient(ResolverOptions options) : options_(std::move(options)) {}

    static platform::Result<Message> query(const std::string& network, const ResolverOptions& options,
                                           const Message& question, const platform::Context& deadline);

    std::mutex mutex_; // never held while a query runs
    ResolverOptions options_;
};

platform::Result<std::unique_ptr<DNSClient>> NewDNSClient(ResolverOptions options);

} // namespace engine::dns

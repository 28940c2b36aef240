#include "engine/dns/DNSClient.h"

namespace engine::dns {

using platform::Context;
using platform::fail;
using platform::Result;

Result<> ResolverOptions::Validate() const {
    if (Address.empty()) return fail("missing address");
    if (auto address = platform::SocketAddress::parse(Address); !address)
        return fail("invalid address", address.error());
    return {};
}

Result<std::unique_ptr<DNSClient>> NewDNSClient(ResolverOptions options) {
    if (auto valid = options.Validate(); !valid) return fail(valid.error());
    return std::unique_ptr<DNSClient>(new DNSClient(std::move(options)));
}

Result<Message> DNSClient::Query(const Message& question, const Context& context) {
    ResolverOptions options;
    {
        std::lock_guard guard(mutex_);
        options = options_;
    }
    const Context deadline = context.withTimeout(std::chrono::seconds(options.timeout()));
    Result<Message> answer = query("udp", options, question, deadline);
    if (answer && answer->Truncated) return query("tcp", options, question, deadline);
    return answer;
}

Result<Message> DNSClient::query(const std::string& network, const ResolverOptions& options, const Message& question,
                                 const Context& deadline) {
    platform::DialOptions dialOptions;
    if (options.ConnCallback)
        dialOptions.control = [&](int descriptor) -> Result<> {
            if (!options.ConnCallback(descriptor)) return fail("new conn callback failed");
            return {};
        };
    const Client client{.Network = network, .Address = options.Address, .MaxMessageSize = 65'535};
    auto connection = client.dialDeadline(deadline, dialOptions);
    if (!connection) return fail("dial", connection.error());
    Result<Message> answer = client.QueryWithConn(question, *connection);
    if (!answer) return fail("query", answer.error());
    return answer;
}

Result<> DNSClient::SetAddress(const std::string& address) {
    if (auto valid = ResolverOptions{address}.Validate(); !valid) return fail(valid.error());
    std::lock_guard guard(mutex_);
    options_.Address = address;
    return {};
}

void DNSClient::SetTimeout(int seconds) {
    std::lock_guard guard(mutex_);
    options_.Timeout = seconds;
}

} // namespace engine::dns

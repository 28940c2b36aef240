/*
 * Turns a list of DNS servers into lookups of IPv4, IPv6 and TXT records, with the results as
 * text. The constructors parse the servers once into `servers_`; `query` hands that list to
 * `queryRecords`, which does the network traffic, and converts each record's raw data by its type.
 * The overloads that take a context block the calling thread. Those that return a promise run the
 * same work on a copy of the resolver in the background.
 */
#include "KRVPNShared/CustomDNSResolver.h"

#include "KRVPNShared/DNSQuery.h"
#include "coding/ByteReader.h"
#include "coding/Text.h"
#include "platform/Background.h"
#include "platform/network/SystemResolvers.h"

#include <arpa/inet.h>

namespace kestovane {

using platform::ByteView;
using platform::Context;
using platform::Error;
using platform::fail;
using platform::Promise;
using platform::Result;
using platform::SocketAddress;

namespace {

constexpr std::uint16_t dnsPort = 53;
constexpr std::size_t mostServers = 10;
enum RecordType : std::uint16_t { a = 1, txt = 16, aaaa = 28 };

std::optional<std::string> addressText(int family, ByteView data) {
    char text[INET6_ADDRSTRLEN];
    // `inet_ntop` reads 4 or 16 bytes whatever the view holds, so the size must be checked before
    // the call.
    if (data.size() != (family == AF_INET ? 4 : 16) || !::inet_ntop(family, data.data(), text, sizeof text))
        return std::nullopt;
    return text;
}

/// The record's strings as one: a text longer than 255 bytes comes in pieces.
std::optional<std::string> joinedStrings(ByteView data) {
    coding::ByteReader reader(data);
    std::string text;
    // Each piece is a length byte and that many bytes: 3 "abc" 2 "de" gives "abcde". The body runs
    // before the test, so empty data goes through a read as well.
    do text += platform::textOf(reader.take(reader.read<std::uint8_t>()));
    while (reader.remaining() > 0);
    // Checked on the joined text, because a character of several bytes may be split between two
    // pieces.
    if (reader.failed() || !coding::isUtf8(platform::bytesOf(text))) return std::nullopt;
    return text;
}

std::optional<std::string> textOf(std::uint16_t type, ByteView data) {
    switch (type) {
    case a: return addressText(AF_INET, data);
    case aaaa: return addressText(AF_INET6, data);
    default: return joinedStrings(data);
    }
}

/// `lookup` on a thread of its own.
template <class Lookup>
auto inBackground(Lookup lookup) {
    // The task holds a copy of this promise and settles it with whatever `lookup` returns, an
    // error included.
    Promise<std::vector<std::string>> promise;
    platform::runInBackground("dns lookup", platform::AtExit::abandon,
                              [=](const Context& context) { promise.settle(lookup(context)); });
    return promise;
}

Error error(int code, const std::string& text) { return Error("CustomDNSResolverError", code, text); }

} // namespace

Error CustomDNSResolverError::dnsQueryFailed(const std::string& msg) { return error(0, "DNS query failed: " + msg); }
const Error CustomDNSResolverError::fetchTXTFailed = error(1, "TXT records could not be fetched");
const Error CustomDNSResolverError::noPeer1Endpoint = error(2, "no endpoint for peer 1");
const Error CustomDNSResolverError::noData = error(3, "the domain has no data of the requested type");

CustomDNSResolver::CustomDNSResolver(platform::DialOptions options, const std::optional<std::string>& last)
    : options_(std::move(options)) {
    Addresses servers = platform::systemResolvers();
    // Behind the system's servers, so it is asked only when none of them gave an answer.
    if (last) servers.push_back(*last);
    // What does not parse as an address is skipped. The list may end up empty, and then lookups
    // fail without asking anyone.
    for (const std::string& server : servers)
        if (auto address = SocketAddress::from(server, dnsPort)) servers_.push_back(*address);
}

CustomDNSResolver::CustomDNSResolver(const DNS& first, const std::optional<DNS>& second,
                                     const std::optional<DNS>& third) {
    for (const auto& dns : {std::optional(first), second, third}) {
        if (!dns) continue;
        // A port that does not fit 16 bits gives way to 53 instead of being cut: 70,000 would
        // otherwise become 4,464.
        const bool hasPort = dns->port && *dns->port <= 65'535;
        const auto port = hasPort ? static_cast<std::uint16_t>(*dns->port) : dnsPort;
        if (auto address = SocketAddress::from(dns->server, port)) servers_.push_back(*address);
    }
}

CustomDNSResolver::Addresses CustomDNSResolver::getDnsServers() const {
    Addresses servers;
    // The limit holds for this list alone; `query` passes on all of `servers_`.
    for (const SocketAddress& server : servers_)
        if (servers.size() < mostServers) servers.push_back(server.host());
    return servers;
}

Result<std::vector<std::string>> CustomDNSResolver::query(const std::string& domain, std::uint16_t type,
                                                          const Context& context) const {
    const auto records = queryRecords(servers_, domain, type, context, options_);
    if (!records) return fail(CustomDNSResolverError::dnsQueryFailed(records.error().text()));
    std::vector<std::string> texts;
    // A record whose data can't be turned into text is dropped by itself, so the others still
    // count. The result may be empty and is a success even then.
    for (const auto& data : *records)
        if (auto text = textOf(type, data)) texts.push_back(std::move(*text));
    return texts;
}

Result<CustomDNSResolver::Addresses> CustomDNSResolver::resolveIPs(const std::string& domain,
                                                                   const Context& context) const {
    return query(domain, a, context);
}

Result<CustomDNSResolver::Addresses> CustomDNSResolver::resolveIPv4AndIPv6(const std::string& domain,
                                                                           const Context& context) const {
    Addresses addresses;
    // Stays `noData` when both queries succeed without an address. When both fail, the error of
    // the IPv6 query is returned.
    Error failure = CustomDNSResolverError::noData;
    // One query after the other, so waiting times add up: two silent servers at 2 seconds each can
    // cost 8 seconds. An error of one type does not matter once the other has brought an address.
    for (RecordType type : {a, aaaa}) {
        auto found = query(domain, type, context);
        if (found)
            addresses.insert(addresses.end(), found->begin(), found->end());
        else
            failure = found.error();
    }
    if (addresses.empty()) return fail(failure);
    return addresses;
}

Promise<CustomDNSResolver::Addresses> CustomDNSResolver::resolveIPs(const std::string& domain) const {
    // The lambda needs its own copy of the resolver, since the caller may destroy this one before
    // the thread gets to it.
    return inBackground([self = *this, domain](const Context& context) { return self.resolveIPs(domain, context); });
}

Promise<CustomDNSResolver::Addresses> CustomDNSResolver::resolveIPv4AndIPv6(const std::string& domain) const {
    return inBackground(
        [self = *this, domain](const Context& context) { return self.resolveIPv4AndIPv6(domain, context); });
}

Promise<std::vector<std::string>> CustomDNSResolver::fetchTXTRecords(const std::string& domain) const {
    return inBackground([self = *this, domain](const Context& context) -> Result<std::vector<std::string>> {
        auto texts = self.query(domain, txt, context);
        // The cause is replaced by one fixed error. A domain without TXT records does not come
        // here: it yields an empty list.
        if (!texts) return fail(CustomDNSResolverError::fetchTXTFailed);
        return texts;
    });
}

} // namespace kestovane

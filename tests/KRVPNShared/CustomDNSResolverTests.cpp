/*
 * These tests send a DNS resolver's queries to small local servers whose answers are scripted. The
 * fixture's main server picks its answer by name, record type and transport, while serverThatSays
 * gives one response code to whatever it is asked. The tests cover the collecting of addresses and
 * texts, the choice between going on to the next server and giving up, and which names and server
 * addresses are accepted.
 */
#include "KRVPNShared/CustomDNSResolver.h"

#include "peer/dns/Resolver.h"

#include <gmock/gmock.h>

namespace kestovane {
namespace {

using namespace engine::dns;
using namespace std::chrono_literals;
using platform::Context;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

class CustomDNSResolverTest : public testing::Test {
protected:
    static DNS at(const peer::Resolver& resolver) {
        const auto address = resolver.address();
        const std::size_t colon = address.rfind(':');
        return {address.substr(0, colon), std::stoul(address.substr(colon + 1))};
    }
    static std::unique_ptr<peer::Resolver> serverThatSays(std::uint8_t code) {
        return std::move(*peer::Resolver::start([=](const peer::Resolver::Query& query, const Context&) {
            Message answer = NewResponse(query.message);
            answer.ResponseCode = code;
            return std::vector{answer};
        }));
    }

    // Knows an alias with two IPv4 addresses, "six" with an IPv6 one alone, "text", and "none".
    std::unique_ptr<peer::Resolver> server =
        std::move(*peer::Resolver::start([](const peer::Resolver::Query& query, const Context&) {
            const Question& question = query.message.Question.at(0);
            const ResourceRecordHeader header(question.Name, 1, 60);
            Message answer = NewResponse(query.message);
            if (question.Name == "alias.example" && question.Type == A::typeCode) {
                // The CNAME comes first and must not appear among the results, which hold just the
                // two addresses in this order.
                answer.Answer = {CNAME{header, "host.example"}, A{header, {192, 0, 2, 1}}, A{header, {192, 0, 2, 2}}};
            } else if (question.Name == "six.example") {
                // The IPv4 query fails with SERVFAIL while the other one succeeds. Sixteen bytes
                // of value 1 make eight groups of 0x0101, printed as "101".
                if (question.Type == A::typeCode)
                    answer.ResponseCode = 2;
                else
                    answer.Answer = {AAAA{header, platform::Bytes(16, 1)}};
            } else if (question.Name == "text.example") {
                // Over UDP the answer is empty and marked as truncated, so the texts arrive only
                // if the resolver asks again over TCP. Thirty records of more than 200 bytes make
                // over 6,000 bytes.
                answer.Truncated = !query.overTcp;
                if (query.overTcp) answer.Answer.resize(30, TXT{header, {std::string(200, 'a'), "=b"}});
            }
            return std::vector{answer};
        }));
};

TEST_F(CustomDNSResolverTest, FindsAddressesAndTexts) {
    const CustomDNSResolver resolver(at(*server));
    const Context context = Context().withTimeout(10s);
    EXPECT_THAT(*resolver.resolveIPs("alias.example.", context), ElementsAre("192.0.2.1", "192.0.2.2"));
    EXPECT_THAT(*resolver.resolveIPv4AndIPv6("alias.example").wait(context), ElementsAre("192.0.2.1", "192.0.2.2"));
    // One of the two queries is enough.
    EXPECT_THAT(*resolver.resolveIPv4AndIPv6("six.example", context), ElementsAre("101:101:101:101:101:101:101:101"));
    // An answer without records is an empty list for resolveIPs, but an error for the call that
    // asks for both kinds.
    EXPECT_THAT(*resolver.resolveIPs("none.example").wait(context), IsEmpty());
    EXPECT_TRUE(resolver.resolveIPv4AndIPv6("none.example", context).error().is(CustomDNSResolverError::noData));

    const auto texts = resolver.fetchTXTRecords("text.example").wait(context);
    ASSERT_EQ(texts->size(), 30u);
    // The strings of one TXT record are joined with nothing between them.
    EXPECT_EQ(texts->front(), std::string(200, 'a') + "=b");
}

TEST_F(CustomDNSResolverTest, AsksTheNextServerWhenOneFails) {
    // The codes are SERVFAIL, REFUSED and NXDOMAIN. The first two send the resolver on to the next
    // server. The third is a final answer, so the server that knows the name doesn't help.
    const auto broken = serverThatSays(2), refusing = serverThatSays(5), unknowing = serverThatSays(3);
    const Context context = Context().withTimeout(10s);
    const CustomDNSResolver resolver(at(*broken), at(*refusing), at(*server));
    EXPECT_EQ(resolver.resolveIPs("alias.example", context)->size(), 2u);

    const auto result = CustomDNSResolver(at(*unknowing), at(*server)).resolveIPs("alias.example", context);
    EXPECT_TRUE(result.error().is(CustomDNSResolverError::dnsQueryFailed("")));
    EXPECT_THAT(result.error().text(), HasSubstr("Unknown host"));
    EXPECT_TRUE(CustomDNSResolver(at(*broken))
                    .fetchTXTRecords("a")
                    .wait(context)
                    .error()
                    .is(CustomDNSResolverError::fetchTXTFailed));
    // An empty label and one of 64 characters, where DNS allows 63. The server answers unknown
    // names with an empty success, so a failure here comes from the name itself.
    for (const std::string& name : {std::string("a..b"), std::string(64, 'a')})
        EXPECT_FALSE(CustomDNSResolver(at(*server)).resolveIPs(name, context)) << name;
}

TEST_F(CustomDNSResolverTest, TakesOnlyAddressesAsServers) {
    // A port above 65535 doesn't cost the first server its place, and the second keeps its zone.
    // The third is a host name and is left out.
    const CustomDNSResolver resolver({"192.0.2.1", 70'000}, DNS{"fe80::1%lo"}, DNS{"dns.example"});
    EXPECT_THAT(resolver.getDnsServers(), ElementsAre("192.0.2.1", "fe80::1%lo"));
    EXPECT_TRUE(CustomDNSResolver({"dns.example"})
                    .resolveIPs("a", Context())
                    .error()
                    .is(CustomDNSResolverError::dnsQueryFailed("")));
}

} // namespace
} // namespace kestovane

#include "KRVPNShared/VpnServerIpResolver.h"

#include "peer/dns/Resolver.h"
#include "rig/Network.h"

#include <gmock/gmock.h>

namespace kestovane {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;

/// On a host that reaches none of the public servers, only the network's own.
TEST(VpnServerIpResolver, AsksTheNetworksServerToo) {
    RIG_OR_SKIP();
    const rig::Host host;
    host.ip("address add 10.0.0.53 dev lo");
    host.shell("printf 'nameserver 8.8.8.8\\nnameserver 10.0.0.53\\nnameserver 10.0.0.54\\n' > /etc/resolv.conf");
    host.run([] {
        const auto server = peer::Resolver::start(
            [](const peer::Resolver::Query& query, const platform::Context&) {
                std::vector<engine::dns::Message> answers;
                if (query.message.Question.at(0).Name != "silent.example")
                    answers.push_back(peer::addressFor(query.message, "192.0.2.7"));
                return answers;
            },
            "10.0.0.53", 53);
        ASSERT_TRUE(server) << server.error().text();
        const VpnServerIpResolver resolver;
        EXPECT_THAT(resolver.getDnsServers(), ElementsAre("1.1.1.1", "8.8.8.8", "10.0.0.53"));
        EXPECT_THAT(resolver.resolveServerIps("vpn.example", 10), ElementsAre("192.0.2.7"));

        const auto start = platform::Clock::system().now();
        EXPECT_THAT(resolver.resolveServerIps("silent.example", 0.1), IsEmpty());
        EXPECT_LT(platform::Clock::system().now() - start, 1500ms); // the server alone would get 2 s
    });
}

} // namespace
} // namespace kestovane

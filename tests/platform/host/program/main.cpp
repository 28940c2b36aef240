// A tunnel extension that does what its messages say, run by the real host. Answers "ok" or the error's text.
//
//   all | moved | names-only | some-domains | tiny   apply these network settings
//   none     take them back
//   flush    empty the DNS caches
//   lose     report the tunnel as lost
//   crash    end without any order
//   hang     never finish the next stop

#include "platform/host/Supervisor.h"

#include <cstdio>
#include <cstdlib>

using namespace platform;
using namespace platform::tunnel;

namespace {

std::optional<NetworkSettings> settingsOf(std::string_view name) {
    NetworkSettings settings{
        .remoteAddress = "203.0.113.1",
        .dns = DnsSettings{{"10.14.0.1"}, {""}},
        .ipv4 = IPv4Settings{{"10.14.0.2"},
                             {"255.255.0.0"},
                             {{"10.14.0.0", "255.255.0.0", "10.14.0.2"}, IPv4Route::defaultRoute()},
                             {{"198.51.100.0", "255.255.255.0", {}}}},
        .ipv6 = IPv6Settings{{}, {}, {IPv6Route::defaultRoute()}, {}},
        .mtu = 1304,
    };
    if (name == "all") return settings;
    if (name == "moved") {
        settings.ipv4->addresses = {"10.14.0.9"};
        settings.dns->servers = {"10.14.0.3"};
        return settings;
    }
    if (name == "names-only") {
        settings.ipv4->includedRoutes = {{"198.18.0.1", "255.255.255.255", {}}};
        settings.ipv6 = IPv6Settings{{"fe80::2"}, {64}, {{"fd6c:1a3e::1", 128}}, {}};
        return settings;
    }
    // What the machine refuses, late and early.
    if (name == "some-domains") settings.dns->matchDomains = {"example.org"};
    if (name == "tiny") settings.mtu = 1;
    if (name == "some-domains" || name == "tiny") {
        settings.ipv4->addresses = {"10.14.0.77"};
        return settings;
    }
    return std::nullopt;
}

class ScriptedTunnel final : public PacketTunnelProvider {
public:
    using PacketTunnelProvider::PacketTunnelProvider;

    void startTunnel(const std::optional<StartOptions>&, Completion completion) override {
        if (std::getenv("REFUSE_START")) return completion(fail("no server wants us"));
        host_.setTunnelNetworkSettings(settingsOf("all"), completion);
    }
    void stopTunnel(int reason, std::function<void()> completion) override {
        std::fprintf(stderr, "stop: %d\n", reason);
        if (isHanging_) return;
        completion();
        host_.endProcess({});
    }
    void handleAppMessage(const Bytes& message, std::function<void(std::optional<Bytes>)> completion) override {
        const std::string text(textOf(message));
        auto answer = [completion](const Result<>& result) {
            const std::string reply = result ? "ok" : result.error().text();
            if (completion) completion(Bytes(reply.begin(), reply.end()));
        };
        if (text == "crash") std::abort();
        if (text == "hang") {
            isHanging_ = true;
            return answer({});
        }
        if (text == "flush") return host_.flushDnsCache(answer);
        if (text == "lose") return host_.cancelTunnelWithError(Error("the server is gone"));
        host_.setTunnelNetworkSettings(settingsOf(text), answer);
    }
    void sleep(std::function<void()> completion) override {
        std::fprintf(stderr, "sleep\n");
        completion();
    }
    void wake() override { std::fprintf(stderr, "wake\n"); }

private:
    bool isHanging_ = false;
};

} // namespace

int main() {
    return host::Supervisor(host::Places::ofTheSystem())
        .run({
            .isOnDemand = std::getenv("ON_DEMAND") != nullptr,
            .profile = [] { return host::TunnelProfile{.name = "vpn.example"}; },
            .makeProvider = [](ProviderHost& host) { return std::make_shared<ScriptedTunnel>(host); },
        });
}

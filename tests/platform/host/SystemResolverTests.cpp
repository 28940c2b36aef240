#include "platform/host/SystemResolver.h"

#include "SystemBus.h"
#include "platform/host/ResolverFile.h"
#include "platform/network/Netlink.h"
#include "rig/Traffic.h"

#include <gmock/gmock.h>
#include <linux/rtnetlink.h>
#include <net/if.h>

using platform::tunnel::DnsSettings;
using testing::ElementsAre;
namespace SystemResolver = platform::host::SystemResolver;

namespace {

/// Links have search domains; what is set for link 7 is kept.
class Resolver {
public:
    using Domains = std::vector<std::pair<int, std::string>>;
    void setDomains(Domains domains) {
        service_.locked([&](sd_bus*) { return others_ = std::move(domains); });
    }
    /// The first byte of each server's address, and the domains, since the last call.
    std::vector<std::string> takeChanges() {
        // Taking the list empties it, so each expectation covers just the calls since the one
        // before.
        return service_.locked([&](sd_bus*) { return std::exchange(changes_, {}); });
    }

private:
    // Answers with the other links' domains, and with those last set as link 7's, so that a caller
    // can compare what is there with what it wants.
    static int getDomains(sd_bus*, const char*, const char*, const char*, sd_bus_message* reply, void* self,
                          sd_bus_error*) {
        const auto& resolver = *static_cast<Resolver*>(self);
        sd_bus_message_open_container(reply, 'a', "(isb)");
        for (const auto& [link, domain] : resolver.others_)
            sd_bus_message_append(reply, "(isb)", link, domain.c_str(), 0);
        for (const std::string& domain : resolver.own_) sd_bus_message_append(reply, "(isb)", 7, domain.c_str(), 1);
        return sd_bus_message_close_container(reply);
    }
    static int setServers(sd_bus_message* call, void* self, sd_bus_error*) {
        int link = 0, family = 0;
        const void* address = nullptr;
        std::size_t size = 0;
        sd_bus_message_read(call, "i", &link);
        sd_bus_message_enter_container(call, 'a', "(iay)");
        while (sd_bus_message_enter_container(call, 'r', "iay") > 0) {
            sd_bus_message_read(call, "i", &family);
            sd_bus_message_read_array(call, 'y', &address, &size);
            sd_bus_message_exit_container(call);
            static_cast<Resolver*>(self)->changes_.push_back(
                std::to_string(static_cast<const std::uint8_t*>(address)[0]));
        }
        return sd_bus_reply_method_return(call, "");
    }
    static int setLinkDomains(sd_bus_message* call, void* self, sd_bus_error*) {
        auto& resolver = *static_cast<Resolver*>(self);
        // A call replaces the link's whole list, it doesn't add to it.
        resolver.own_.clear();
        int link = 0, isForRoutingOnly = 0;
        const char* domain = nullptr;
        sd_bus_message_read(call, "i", &link);
        sd_bus_message_enter_container(call, 'a', "(sb)");
        while (sd_bus_message_read(call, "(sb)", &domain, &isForRoutingOnly) > 0) {
            resolver.own_.push_back(domain);
            // The "~" marks a domain that only routes queries and isn't used for searching, as in
            // the service's own notation.
            resolver.changes_.push_back((isForRoutingOnly ? "~" : "") + std::string(domain));
        }
        return sd_bus_reply_method_return(call, "");
    }

    static constexpr sd_bus_vtable table[] = {
        SD_BUS_VTABLE_START(0),
        SD_BUS_PROPERTY("Domains", "a(isb)", getDomains, 0, 0),
        SD_BUS_METHOD("SetLinkDNS", "ia(iay)", "", setServers, SD_BUS_VTABLE_UNPRIVILEGED),
        SD_BUS_METHOD("SetLinkDomains", "ia(sb)", "", setLinkDomains, SD_BUS_VTABLE_UNPRIVILEGED),
        SD_BUS_VTABLE_END,
    };
    Domains others_;
    std::vector<std::string> own_, changes_;
    // Comes last, so that its thread has ended before the lists that the handlers use are
    // destroyed.
    BusService service_{"org.freedesktop.resolve1", "/org/freedesktop/resolve1", "org.freedesktop.resolve1.Manager",
                        table, this};
};

TEST(SystemResolverTest, LeavesNoDomainToOtherNetworksButThoseBehindTunnels) {
    RIG_OR_SKIP();
    const rig::Host host;
    const platform::Descriptor tunnel = rig::tunDevice(host, "company", "10.77.0.2/32", "", 1400);
    // Asked inside the host, since an interface's number means something only in its own network
    // namespace.
    const int company = host.run([] { return static_cast<int>(::if_nametoindex("company")); });
    const SystemBus bus;
    if (!bus.isRunning()) GTEST_SKIP() << "NOT TESTED: there is no dbus-daemon";
    Resolver resolver;
    const DnsSettings settings{{"10.0.0.1", "fd00::1"}, {""}};
    resolver.setDomains({{99, "lan"}, {company, "company.example"}});
    ASSERT_TRUE(host.run([&] { return SystemResolver::use(7, settings); }));
    // Link 99's "lan" is claimed for the tunnel as well, or names below it would go to that
    // network's servers. "company.example" is missing because its link is a tunnel itself.
    EXPECT_THAT(resolver.takeChanges(), ElementsAre("10", "253", "~.", "~lan"));
    resolver.setDomains({{99, "lan"}, {99, "com"}});
    ASSERT_TRUE(host.run([&] { return SystemResolver::restore(7, settings); }));
    // The new domain "com" on link 99 makes the settings incomplete, so all of them are sent
    // again.
    EXPECT_THAT(resolver.takeChanges(), ElementsAre("10", "253", "~.", "~com", "~lan"));
    ASSERT_TRUE(host.run([&] { return SystemResolver::restore(7, settings); }));
    // Nothing has changed since, so nothing may be sent.
    EXPECT_THAT(resolver.takeChanges(), ElementsAre());
}

/// Reads a file of DNS servers as systemd-resolved does: when a device has gone, and not when it is a link.
struct Reader {
    const std::filesystem::path file;
    const platform::Descriptor devices;
    std::string servers;

    // Runs as a filter, for whatever message arrives on the connection, and returns 0 so that the
    // message is handled further. The device socket must not block, or the last read would hold up
    // the thread and its lock.
    static int lookForChanges(sd_bus_message*, void* self, sd_bus_error*) {
        auto& [file, devices, servers] = *static_cast<Reader*>(self);
        alignas(nlmsghdr) char message[8192];
        while (::read(devices.get(), message, sizeof message) > 0)
            if (reinterpret_cast<nlmsghdr*>(message)->nlmsg_type == RTM_DELLINK && !std::filesystem::is_symlink(file)) {
                servers.clear();
                std::ifstream lines(file);
                for (std::string line; std::getline(lines, line);)
                    if (line.starts_with("nameserver ")) servers += line.substr(11) + " ";
            }
        return 0;
    }
};

TEST(SystemResolverTest, ForgetsTheTunnelsServers) {
    RIG_OR_SKIP();
    const rig::Host host;
    const SystemBus bus;
    if (!bus.isRunning()) GTEST_SKIP() << "NOT TESTED: there is no dbus-daemon";
    const TemporaryFolder folder;
    // The subscription is made inside the host, because netlink reports the devices of the
    // namespace that its socket was opened in.
    Reader reader{folder.path() / "resolv.conf", host.run([] { return *platform::netlink::subscribe(RTMGRP_LINK); }),
                  ""};
    std::filesystem::create_symlink("stub", reader.file);
    // The service has a name but no methods; a call to it matters only because it sets off the
    // filter.
    constexpr sd_bus_vtable nothing[] = {SD_BUS_VTABLE_START(0), SD_BUS_VTABLE_END};
    BusService service("org.freedesktop.resolve1", "/", "org.freedesktop.resolve1.Manager", nothing, nullptr);
    service.locked([&](sd_bus* bus) { return sd_bus_add_filter(bus, nullptr, Reader::lookForChanges, &reader); });
    const auto known = [&] { return service.locked([&](sd_bus*) { return reader.servers; }); };
    platform::host::ResolverFile file(reader.file);
    ASSERT_TRUE(file.use(DnsSettings{{"10.0.0.1"}, {""}}));
    // Reader looks at the file only after a device has gone and a message has come. This call has
    // to bring about both, and finish before it returns, as the next line doesn't wait.
    host.run([] { SystemResolver::readFile(); });
    EXPECT_EQ(known(), "10.0.0.1 ");
    ASSERT_TRUE(host.run([&] { return file.restore(); }));
    EXPECT_EQ(known(), "127.0.0.53 "); // which is no server to it
    EXPECT_TRUE(std::filesystem::is_symlink(reader.file));
}

TEST(SystemResolverTest, WaitsForNoBusThatHangs) {
    const SystemBus bus;
    if (!bus.isRunning()) GTEST_SKIP() << "NOT TESTED: there is no dbus-daemon";
    bus.hang();
    const auto before = std::chrono::steady_clock::now();
    // A stopped daemon keeps its socket, so connecting may work while no answer comes. The limit
    // below is shorter than the 25 seconds that sd-bus waits for a reply by default.
    EXPECT_TRUE(SystemResolver::use(7, DnsSettings{{"10.0.0.1"}, {""}}));
    EXPECT_LT(std::chrono::steady_clock::now() - before, std::chrono::seconds(10));
}

} // namespace

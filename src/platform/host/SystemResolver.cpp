/*
 * Tells systemd-resolved over the system bus which servers and domains belong to the tunnel's
 * device, and finds out whether that still holds. Requests go through call(), which opens a
 * connection of its own, so no state is kept between operations. Changes pass through
 * changeLink(), which turns to systemd-networkd where that manages the device. change() sets the
 * servers first, then reads the domains in force and claims them for the device; restore() does so
 * again when the two sets differ. A missing service or bus comes up as ErrNotRunning, which
 * ifRunning() makes a success.
 */
#include "platform/host/SystemResolver.h"

#include "platform/host/SystemBus.h"
#include "platform/host/TunnelDevices.h"
#include "platform/packets/Tun.h"

#include <arpa/inet.h>
#include <functional>
#include <set>

namespace platform::host::SystemResolver {

namespace {

struct Service {
    const char *name, *path, *interface;
};
constexpr Service resolver{"org.freedesktop.resolve1", "/org/freedesktop/resolve1", "org.freedesktop.resolve1.Manager"};
constexpr Service resolverProperties{resolver.name, resolver.path, "org.freedesktop.DBus.Properties"};
constexpr Service resolverItself{resolver.name, resolver.path, "org.freedesktop.DBus.Peer"};
constexpr Service networkManager{"org.freedesktop.network1", "/org/freedesktop/network1",
                                 "org.freedesktop.network1.Manager"};

// Compared by is(): this one sends changeLink() on to systemd-networkd, the next one lets
// ifRunning() report success.
const Error ErrLinkBusy("systemd-networkd looks after this device");
const Error ErrNotRunning("there is no such service");

/// `fill` appends the arguments, `read` takes the answer; both return a negative error number on failure.
Result<> call(
    const Service& service, const char* method, const std::function<int(sd_bus_message*)>& fill,
    const std::function<int(sd_bus_message*)>& read = [](auto*) { return 0; }) {
    const SystemBus bus = openSystemBus();
    if (!bus) return fail(ErrNotRunning);
    sd_bus_message* made = nullptr;
    int status =
        sd_bus_message_new_method_call(bus.get(), &made, service.name, service.path, service.interface, method);
    // Owned before the status is looked at, so that it is freed on failure too. From here on a
    // negative status skips the remaining steps, and the first error is the one reported.
    const BusMessage message(made);
    // Otherwise the bus would start a service that isn't running, just because it was asked
    // something.
    if (status >= 0) status = sd_bus_message_set_auto_start(made, 0);
    if (status >= 0) status = fill(made);
    sd_bus_error error = SD_BUS_ERROR_NULL;
    sd_bus_message* answer = nullptr;
    // A timeout of 0 stands for the connection's own, which openSystemBus() has set to 2 seconds.
    if (status >= 0) status = sd_bus_call(bus.get(), made, 0, &error, &answer);
    const BusMessage answered(answer);
    if (status >= 0) status = read(answer);
    const bool isRunning = status != -ENOTCONN && status != -ECONNRESET && // the bus itself is out of order
                           !sd_bus_error_has_name(&error, SD_BUS_ERROR_SERVICE_UNKNOWN) &&
                           !sd_bus_error_has_name(&error, SD_BUS_ERROR_NAME_HAS_NO_OWNER);
    // The service's own words are preferred. Where it sent none, as when `fill` returned -EINVAL
    // and nothing was sent, the error number has to do. This comes before the error is freed,
    // since the text belongs to it.
    const Error reason = sd_bus_error_has_name(&error, "org.freedesktop.resolve1.LinkBusy") ? ErrLinkBusy
                         : error.message                                                    ? Error(error.message)
                                                                                            : posixError(-status);
    sd_bus_error_free(&error);
    if (status >= 0) return {};
    return isRunning ? fail(std::string("the system's resolver: ") + method, reason) : fail(ErrNotRunning);
}

/// Without the service there is nothing to do.
Result<> ifRunning(Result<> result) { return result || !result.error().is(ErrNotRunning) ? result : Result<>(); }

// `fill` may run twice, each time for a new message, so it must append the same arguments again.
// Both services take the same ones; just the method to revert has another name in
// systemd-networkd.
Result<> changeLink(const char* method, const std::function<int(sd_bus_message*)>& fill) {
    auto changed = call(resolver, method, fill);
    if (changed || !changed.error().is(ErrLinkBusy)) return changed;
    return call(networkManager, std::string_view(method) == "RevertLink" ? "RevertLinkDNS" : method, fill);
}

int appendServers(sd_bus_message* message, const std::vector<std::string>& servers) {
    int status = sd_bus_message_open_container(message, 'a', "(iay)");
    for (const std::string& server : servers) {
        unsigned char address[sizeof(in6_addr)];
        const int family = server.find(':') == server.npos ? AF_INET : AF_INET6;
        if (::inet_pton(family, server.c_str(), address) != 1) return -EINVAL;
        if (status >= 0) status = sd_bus_message_open_container(message, 'r', "iay");
        if (status >= 0) status = sd_bus_message_append(message, "i", family);
        if (status >= 0) status = sd_bus_message_append_array(message, 'y', address, family == AF_INET ? 4 : 16);
        if (status >= 0) status = sd_bus_message_close_container(message);
    }
    return status < 0 ? status : sd_bus_message_close_container(message);
}

using Domains = std::set<std::string>;

struct DomainsInForce {
    Domains own, others; // without other tunnels' domains: a company's VPN alone knows its names
    /// "." for all names. Where another network has a domain of its own, the resolver prefers that one's servers for
    /// it, unless ours has it too: then it asks both, the packet filter lets only the tunnel's question pass, and the
    /// first answer counts.
    Domains wanted() const {
        // With {"corp.example"} on another network this gives {".", "corp.example"}. The device's
        // own domains are left out, so one that no other network has any longer is dropped the
        // next time.
        Domains all = others;
        all.insert(".");
        return all;
    }
};

// Sorts the domains of all links by whose they are: this device's into `own`, other tunnels' into
// neither set, the rest into `others`. The list of tunnels is taken first, as the answer names
// links by index alone.
Result<DomainsInForce> readDomains(int device) {
    const auto tunnels = tunnelDevices();
    if (!tunnels) return fail(tunnels.error());
    DomainsInForce domains;
    auto fill = [](auto* message) { return sd_bus_message_append(message, "ss", resolver.interface, "Domains"); };
    auto read = [&](auto* answer) {
        int status = sd_bus_message_enter_container(answer, 'v', "a(isb)");
        if (status >= 0) status = sd_bus_message_enter_container(answer, 'a', "(isb)");
        int link = 0, isForRoutingOnly = 0;
        const char* domain = nullptr;
        // Reading gives 0 at the end of the array, which ends the loop and counts as a success; a
        // negative number ends it as a failure.
        while (status >= 0 && (status = sd_bus_message_read(answer, "(isb)", &link, &domain, &isForRoutingOnly)) > 0)
            if (link == device)
                domains.own.insert(domain);
            else if (!tunnels->contains(link))
                domains.others.insert(domain);
        return status;
    };
    if (auto called = call(resolverProperties, "Get", fill, read); !called) return fail(called.error());
    return domains;
}

Result<> change(int device, const std::optional<tunnel::DnsSettings>& settings) {
    // No settings and settings without servers are the same here: the device gives up its servers
    // and domains together.
    if (!settings || settings->servers.empty())
        return changeLink("RevertLink", [&](auto* message) { return sd_bus_message_append(message, "i", device); });
    auto named = changeLink("SetLinkDNS", [&](auto* message) {
        const int status = sd_bus_message_append(message, "i", device);
        return status < 0 ? status : appendServers(message, settings->servers);
    });
    if (!named) return named;
    // Read afresh for each change, because other networks come and go. If this fails, the servers
    // just set stay in place without the new domains.
    auto domains = readDomains(device);
    if (!domains) return fail(domains.error());
    return changeLink("SetLinkDomains", [&](auto* message) {
        int status = sd_bus_message_append(message, "i", device);
        if (status >= 0) status = sd_bus_message_open_container(message, 'a', "(sb)");
        for (const std::string& domain : domains->wanted())
            if (status >= 0) status = sd_bus_message_append(message, "(sb)", domain.c_str(), 1 /* no search domain */);
        return status < 0 ? status : sd_bus_message_close_container(message);
    });
}

} // namespace

Result<> use(int device, const std::optional<tunnel::DnsSettings>& settings) {
    return ifRunning(change(device, settings));
}

// Sends nothing to the service as long as the domains are right. With {"."} set and "lan.example"
// new on another network, the sets differ and use() sets servers and domains again. A device that
// has lost its domains differs too, as wanted() holds at least ".".
Result<> restore(int device, const tunnel::DnsSettings& settings) {
    auto domains = readDomains(device);
    if (!domains) return ifRunning(fail(domains.error()));
    return domains->own == domains->wanted() ? Result<>() : use(device, settings);
}

Result<> flushCache() {
    return ifRunning(call(resolver, "FlushCaches", [](auto*) { return 0; }));
}

// Doesn't start the service by asking. A service that fails to answer in time counts as not
// running.
bool isRunning() {
    return call(resolverItself, "Ping", [](auto*) { return 0; }).has_value();
}

// Both results are dropped: where no device can be made or no service runs, it returns all the
// same.
void readFile() {
    (void)createTunDevice("tun%d"); // it reads the file when a device goes, as this one does at once
    (void)isRunning(); // this is answered afterwards
}

} // namespace platform::host::SystemResolver

#include "platform/host/SystemResolver.h"

#include <arpa/inet.h>
#include <functional>
#include <memory>
#include <systemd/sd-bus.h>

namespace platform::host::SystemResolver {

namespace {

constexpr std::uint64_t timeout = 2'000'000; // µs

struct Freed {
    void operator()(sd_bus* bus) const { sd_bus_flush_close_unref(bus); }
    void operator()(sd_bus_message* message) const { sd_bus_message_unref(message); }
};

/// `fill` appends the arguments and returns a negative error number on failure.
Result<> call(const char* method, const std::function<int(sd_bus_message*)>& fill) {
    sd_bus* opened = nullptr;
    if (sd_bus_open_system(&opened) < 0) return {}; // a machine without services
    std::unique_ptr<sd_bus, Freed> bus(opened);
    sd_bus_message* made = nullptr;
    int status =
        sd_bus_message_new_method_call(bus.get(), &made, "org.freedesktop.resolve1", "/org/freedesktop/resolve1",
                                       "org.freedesktop.resolve1.Manager", method);
    std::unique_ptr<sd_bus_message, Freed> message(made);
    if (status >= 0) status = sd_bus_message_set_auto_start(made, 0);
    if (status >= 0) status = fill(made);
    sd_bus_error error = SD_BUS_ERROR_NULL;
    if (status >= 0) status = sd_bus_call(bus.get(), made, timeout, &error, nullptr);
    const bool isRunning = status != -ENOTCONN && status != -ECONNRESET && // the bus itself is out of order
                           !sd_bus_error_has_name(&error, SD_BUS_ERROR_SERVICE_UNKNOWN) &&
                           !sd_bus_error_has_name(&error, SD_BUS_ERROR_NAME_HAS_NO_OWNER);
    const std::string reason = error.message ? error.message : "";
    sd_bus_error_free(&error);
    if (status >= 0 || !isRunning) return {};
    return fail(std::string("the system's resolver: ") + method, reason.empty() ? posixError(-status) : Error(reason));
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

} // namespace

Result<> use(int device, const std::optional<tunnel::DnsSettings>& settings) {
    if (!settings || settings->servers.empty())
        return call("RevertLink", [&](auto* message) { return sd_bus_message_append(message, "i", device); });
    auto named = call("SetLinkDNS", [&](auto* message) {
        const int status = sd_bus_message_append(message, "i", device);
        return status < 0 ? status : appendServers(message, settings->servers);
    });
    if (!named) return named;
    // "." for routing only: every name goes here, and to no other network's servers.
    return call("SetLinkDomains",
                [&](auto* message) { return sd_bus_message_append(message, "ia(sb)", device, 1, ".", 1); });
}

Result<> flushCache() {
    return call("FlushCaches", [](auto*) { return 0; });
}

} // namespace platform::host::SystemResolver

#include "platform/host/DnsCache.h"

#include "platform/Descriptor.h"

#include <cerrno>
#include <cstdint>
#include <cstring>
#include <memory>
#include <sys/socket.h>
#include <sys/time.h>
#include <sys/un.h>
#include <systemd/sd-bus.h>

namespace platform::host {

namespace {

constexpr std::uint64_t busTimeout = 2'000'000; // µs

struct Freed {
    void operator()(sd_bus* bus) const { sd_bus_flush_close_unref(bus); }
    void operator()(sd_bus_message* message) const { sd_bus_message_unref(message); }
};

Result<> flushSystemResolver() {
    sd_bus* opened = nullptr;
    if (sd_bus_open_system(&opened) < 0) return {};
    std::unique_ptr<sd_bus, Freed> bus(opened);
    sd_bus_message* made = nullptr;
    int status =
        sd_bus_message_new_method_call(bus.get(), &made, "org.freedesktop.resolve1", "/org/freedesktop/resolve1",
                                       "org.freedesktop.resolve1.Manager", "FlushCaches");
    if (status < 0) return fail("flush the system resolver's cache", posixError(-status));
    std::unique_ptr<sd_bus_message, Freed> call(made);
    sd_bus_message_set_auto_start(call.get(), 0);
    sd_bus_error error = SD_BUS_ERROR_NULL;
    status = sd_bus_call(bus.get(), call.get(), busTimeout, &error, nullptr);
    const bool isRunning = !sd_bus_error_has_name(&error, SD_BUS_ERROR_SERVICE_UNKNOWN) &&
                           !sd_bus_error_has_name(&error, SD_BUS_ERROR_NAME_HAS_NO_OWNER);
    sd_bus_error_free(&error);
    if (status < 0 && isRunning) return fail("flush the system resolver's cache", posixError(-status));
    return {};
}

Result<> flushNameService() {
    sockaddr_un address{AF_UNIX, "/run/nscd/socket"};
    Descriptor socket(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    if (::connect(socket.get(), reinterpret_cast<sockaddr*>(&address), sizeof address) != 0) return {};
    const timeval limit{2, 0};
    ::setsockopt(socket.get(), SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof limit);

    constexpr char database[] = "hosts";
    struct {
        std::int32_t version = 2, kind = 10 /* invalidate */, size = sizeof database;
        char name[sizeof database];
    } request;
    std::memcpy(request.name, database, sizeof database);
    constexpr std::size_t size = 3 * sizeof(std::int32_t) + sizeof database;
    std::int32_t status = 0;
    if (::send(socket.get(), &request, size, MSG_NOSIGNAL) != static_cast<ssize_t>(size) ||
        ::recv(socket.get(), &status, sizeof status, MSG_WAITALL) < 0)
        return fail(lastPosixError("flush the name service's cache"));
    if (status != 0) return fail("flush the name service's cache", posixError(status));
    return {};
}

} // namespace

Result<> flushDnsCaches() {
    auto resolver = flushSystemResolver(), nameService = flushNameService();
    return resolver ? nameService : resolver;
}

} // namespace platform::host

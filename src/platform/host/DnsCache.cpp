/*
 * Asks the system resolver and then the name service to drop their cached names; both are tried
 * before either result is looked at, and the resolver's failure is reported first.
 */
#include "platform/host/DnsCache.h"

#include "platform/Descriptor.h"
#include "platform/host/SystemResolver.h"

#include <cerrno>
#include <cstdint>
#include <cstring>
#include <sys/socket.h>
#include <sys/time.h>
#include <sys/un.h>

namespace platform::host {

namespace {

Result<> flushNameService() {
    sockaddr_un address{AF_UNIX, "/run/nscd/socket"};
    Descriptor socket(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    // Without a listener there is no cache to empty, so a failed connect counts as success.
    if (::connect(socket.get(), reinterpret_cast<sockaddr*>(&address), sizeof address) != 0) return {};
    // Bounds the wait for the reply: after two seconds without one, recv fails and so does the
    // flush.
    const timeval limit{2, 0};
    ::setsockopt(socket.get(), SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof limit);

    constexpr char database[] = "hosts";
    struct {
        std::int32_t version = 2, kind = 10 /* invalidate */, size = sizeof database;
        char name[sizeof database];
    } request;
    std::memcpy(request.name, database, sizeof database);
    // Leaves out the struct's tail padding: 12 bytes of integers and 6 of "hosts" with its null
    // make 18, while sizeof request is 20.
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
    auto resolver = SystemResolver::flushCache(), nameService = flushNameService();
    return resolver ? nameService : resolver;
}

} // namespace platform::host

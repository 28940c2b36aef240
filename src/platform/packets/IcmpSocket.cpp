#include "platform/packets/IcmpSocket.h"

#include <linux/icmp.h> // the C library's own header lacks the socket filter
#include <netinet/in.h>
#include <sys/socket.h>

namespace platform {

Result<Descriptor> openIcmpSocket() {
    Descriptor socket(::socket(AF_INET, SOCK_RAW | SOCK_CLOEXEC | SOCK_NONBLOCK, IPPROTO_ICMP));
    if (!socket) return fail(lastPosixError("open ICMP socket"));
    // On the loopback interface the own requests would come in too.
    icmp_filter onlyReplies{~(1u << ICMP_ECHOREPLY)};
    if (::setsockopt(socket.get(), SOL_RAW, ICMP_FILTER, &onlyReplies, sizeof onlyReplies) < 0)
        return fail(lastPosixError("filter ICMP messages"));
    return socket;
}

} // namespace platform

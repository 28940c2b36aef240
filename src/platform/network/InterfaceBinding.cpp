#include "platform/network/InterfaceBinding.h"

#include <cerrno>
#include <sys/socket.h>

namespace platform {

Result<> bindToInterface(int descriptor, int family, std::uint32_t index) {
    int actual = 0;
    socklen_t length = sizeof actual;
    if (::getsockopt(descriptor, SOL_SOCKET, SO_DOMAIN, &actual, &length) < 0)
        return fail(lastPosixError("read socket's family"));
    if (actual != family) return fail("bind to interface", posixError(EAFNOSUPPORT));
    int value = static_cast<int>(index);
    if (::setsockopt(descriptor, SOL_SOCKET, SO_BINDTOIFINDEX, &value, sizeof value) < 0)
        return fail(lastPosixError("bind to interface"));
    // Refused to ordinary users, who have no tunnel to pass by.
    ::setsockopt(descriptor, SOL_SOCKET, SO_MARK, &ownTrafficMark, sizeof ownTrafficMark);
    return {};
}

} // namespace platform

#include "platform/Random.h"

#include <cerrno>
#include <sys/random.h>

namespace platform {

Result<> fillRandom(std::span<std::uint8_t> bytes) {
    while (!bytes.empty()) {
        ssize_t got = ::getrandom(bytes.data(), bytes.size(), 0);
        if (got < 0) {
            if (errno == EINTR) continue;
            return fail(lastPosixError("getrandom"));
        }
        bytes = bytes.subspan(static_cast<std::size_t>(got));
    }
    return {};
}

} // namespace platform

#include "platform/host/TunnelLock.h"

#include "platform/Clock.h"
#include "platform/host/ControlSocket.h"

#include <cerrno>
#include <csignal>
#include <fcntl.h>
#include <sys/file.h>

namespace platform::host {

using namespace std::chrono_literals;
using Role = TunnelLock::Role;

namespace {

// A thread that writes to a hung disk keeps its process for ever; all others have ended by then.
constexpr auto longestExit = 1s;

// A role is a lock on bytes of the file: the first one is the supervisor's, the others are for tunnels, each by its
// process's number.
struct flock bytesFor(Role role, off_t tunnel, off_t length) {
    struct flock bytes{};
    bytes.l_type = F_WRLCK;
    bytes.l_whence = SEEK_SET;
    bytes.l_start = role == Role::supervisor ? 0 : tunnel;
    bytes.l_len = role == Role::supervisor ? 1 : length;
    return bytes;
}

} // namespace

Result<TunnelLock> TunnelLock::open(const std::filesystem::path& path) {
    Descriptor file(::open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC | O_NOFOLLOW, 0600));
    if (file) return TunnelLock(std::move(file));
    return fail(errno == EACCES ? ErrNotAllowed : lastPosixError("open " + path.string()));
}

bool TunnelLock::take() const { return ::flock(file_.get(), LOCK_EX | LOCK_NB) == 0; }

void TunnelLock::assume(Role role) const {
    auto bytes = bytesFor(role, ::getpid(), 1);
    while (::fcntl(file_.get(), F_SETLKW, &bytes) != 0 && errno == EINTR) continue;
}

pid_t TunnelLock::holder(Role role) const {
    auto bytes = bytesFor(role, 1, 0 /* all */);
    return ::fcntl(file_.get(), F_GETLK, &bytes) == 0 && bytes.l_type != F_UNLCK ? bytes.l_pid : 0;
}

void TunnelLock::killTunnel() const {
    const Instant deadline = Clock::system().after(longestExit);
    for (pid_t tunnel; (tunnel = holder(Role::tunnel)) > 0 && Clock::system().now() < deadline;) {
        ::kill(tunnel, SIGKILL);
        Clock::system().sleepFor(1ms);
    }
}

} // namespace platform::host

#include "platform/host/TunnelLock.h"

#include "platform/Clock.h"
#include "platform/host/ControlSocket.h"

#include <cerrno>
#include <csignal>
#include <fcntl.h>
#include <sys/file.h>

namespace platform::host {

using namespace std::chrono_literals;

namespace {

// A thread that writes to a hung disk keeps its process for ever; all others have ended by then.
constexpr auto longestExit = 1s;

// Locks on single bytes of the file belong to one process, and tell its number. A tunnel's is at that number: a new one
// needn't wait for one that never ends.
constexpr off_t supervisorsByte = 0, firstTunnelsByte = 1, allThatFollow = 0;

struct flock bytes(off_t first, off_t count) {
    struct flock bytes{};
    bytes.l_type = F_WRLCK;
    bytes.l_whence = SEEK_SET;
    bytes.l_start = first;
    bytes.l_len = count;
    return bytes;
}

} // namespace

Result<TunnelLock> TunnelLock::open(const std::filesystem::path& path) {
    Descriptor file(::open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC | O_NOFOLLOW, 0600));
    if (file) return TunnelLock(std::move(file));
    return fail(errno == EACCES ? ErrNotAllowed : lastPosixError("open " + path.string()));
}

bool TunnelLock::take() const { return ::flock(file_.get(), LOCK_EX | LOCK_NB) == 0; }

void TunnelLock::becomeSupervisor() const { lock(supervisorsByte); }
pid_t TunnelLock::supervisor() const { return holder(supervisorsByte, 1); }
void TunnelLock::becomeTunnel() const { lock(::getpid()); }

void TunnelLock::killTunnel() const {
    const Instant deadline = Clock::system().after(longestExit);
    for (pid_t tunnel; (tunnel = holder(firstTunnelsByte, allThatFollow)) > 0 && Clock::system().now() < deadline;) {
        ::kill(tunnel, SIGKILL);
        Clock::system().sleepFor(1ms);
    }
}

void TunnelLock::lock(off_t byte) const {
    const auto wanted = bytes(byte, 1);
    while (::fcntl(file_.get(), F_SETLKW, &wanted) != 0 && errno == EINTR) continue;
}

pid_t TunnelLock::holder(off_t first, off_t count) const {
    auto found = bytes(first, count);
    return ::fcntl(file_.get(), F_GETLK, &found) == 0 && found.l_type != F_UNLCK ? found.l_pid : 0;
}

} // namespace platform::host

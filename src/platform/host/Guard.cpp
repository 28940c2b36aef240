/*
 * A file lock admits one tunnel at a time, and a forked process waits on a pipe for the tunnel's
 * end to run the undo. The parent keeps only the pipe's write end, which the kernel closes however
 * the process dies. The child inherits the lock and holds it until its undo is over, so the next
 * tunnel can't start in between.
 */
#include "platform/host/Guard.h"

#include "platform/Clock.h"

#include <cerrno>
#include <csignal>
#include <cstdio>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/prctl.h>

namespace platform::host {

using namespace std::chrono_literals;

namespace {

// The guard of a tunnel that has just ended may still be at work.
constexpr auto longestUndo = 3s;

Result<Descriptor> lock(const std::filesystem::path& path) {
    Descriptor file(::open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC | O_NOFOLLOW, 0600));
    if (!file) return fail(lastPosixError("open " + path.string()));
    const Instant deadline = Clock::system().after(longestUndo);
    while (::flock(file.get(), LOCK_EX | LOCK_NB) != 0) {
        if (Clock::system().now() > deadline) {
            char owner[16] = {};
            if (::pread(file.get(), owner, sizeof owner - 1, 0) < 0) return fail(lastPosixError("read lock"));
            return fail("a tunnel is up already: process " + std::string(owner) + " (tellun-tunnel stop ends it)");
        }
        Clock::system().sleepFor(20ms);
    }
    // Names the calling process, not the guard, as this runs before the fork. Truncating comes
    // first: 678 written over 12345 would read 67845.
    const std::string self = std::to_string(::getpid());
    if (::ftruncate(file.get(), 0) != 0 || ::pwrite(file.get(), self.data(), self.size(), 0) < 0)
        return fail(lastPosixError("write " + path.string()));
    return file;
}

[[noreturn]] void watch(int life, int lock, const std::function<Result<>()>& undo) {
    ::prctl(PR_SET_NAME, "tellun-guard");
    ::setsid();
    for (int signal : {SIGINT, SIGTERM, SIGHUP, SIGPIPE}) ::signal(signal, SIG_IGN);
    // Whoever reads this process's output must see its end.
    const int nothing = ::open("/dev/null", O_RDWR);
    for (int standard = 0; standard <= 2; ++standard) ::dup2(nothing, standard);
    // This also closes the inherited write end of the pipe. If the guard kept it, the read below
    // would never see the end of the tunnel.
    for (int other = 3; other < 1024; ++other)
        if (other != life && other != lock) ::close(other);
    if (::chdir("/") != 0) errno = 0;

    // Nobody writes to the pipe, so read returns 0 once the last write end is closed; only an
    // interrupted call is repeated.
    char none;
    while (::read(life, &none, 1) < 0 && errno == EINTR) continue;
    const bool isUndone = undo().has_value();
    ::_exit(isUndone ? 0 : 1); // ends the lock
}

} // namespace

Result<> Guard::tidyUp(const std::filesystem::path& lockFile, const std::function<Result<>()>& undo) {
    // The lock is held until undo has returned, so no tunnel can start meanwhile.
    auto locked = lock(lockFile);
    return locked ? undo() : fail(locked.error());
}

Result<Guard> Guard::start(const std::filesystem::path& lockFile, const std::function<Result<>()>& undo) {
    auto locked = lock(lockFile);
    if (!locked) return fail(locked.error());
    if (auto undone = undo(); !undone) return fail("take back what an earlier tunnel has left", undone.error());

    int ends[2];
    // Close-on-exec keeps the write end out of programs that the tunnel starts; one that outlived
    // it would delay the undo.
    if (::pipe2(ends, O_CLOEXEC) != 0) return fail(lastPosixError("pipe"));
    Descriptor reader(ends[0]), writer(ends[1]);
    // A flock belongs to the open file, which both processes share from here on: the parent's
    // closing its descriptor doesn't release it.
    const pid_t guard = ::fork();
    if (guard < 0) return fail(lastPosixError("start the guard process"));
    if (guard == 0) watch(reader.get(), locked->get(), undo);
    return Guard(std::move(writer)); // the guard alone holds the lock now
}

} // namespace platform::host

#pragma once

#include <csignal>
#include <filesystem>
#include <poll.h>
#include <sched.h>
#include <sys/prctl.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

/// A process beside this one that stays until this one has ended, however that comes about: Ctrl-C, a crash, SIGKILL.
/// Then it kills whatever this one has started and left running, and removes its folder. It also ends this process when
/// nobody reads its output any more, as after the end of a killed ctest.
class Keeper {
public:
    /// Called before main, while the process has a single thread.
    static void start(const std::filesystem::path& folder) {
        const int program = static_cast<int>(::syscall(SYS_pidfd_open, ::getpid(), 0));
        if (program < 0) return;
        // No process leaves the namespace of its host name by itself, whatever group, session or parent it moves to:
        // that tells which ones to kill. Without the right to make one, only this one is.
        const bool isMarked = ::unshare(CLONE_NEWUTS) == 0;
        const pid_t helper = ::fork();
        if (helper == 0) {
            ::setsid();
            // The keeper is no child of this process: tests wait for theirs, and ctest kills those of a slow one.
            if (::fork() == 0) keep(program, isMarked, folder);
            ::_exit(0);
        }
        ::waitpid(helper, nullptr, 0);
        ::close(program);
    }

private:
    [[noreturn]] static void keep(int program, bool isMarked, const std::filesystem::path& folder) {
        ::prctl(PR_SET_NAME, "test-keeper");
        ::dup2(program, STDIN_FILENO);
        ::close_range(STDERR_FILENO, ~0u, 0);
        pollfd ends[] = {{STDIN_FILENO, POLLIN, 0}, {STDOUT_FILENO, 0, 0}};
        ::poll(ends, 2, -1);
        ::close(STDOUT_FILENO); // whoever reads it waits for its end
        ::syscall(SYS_pidfd_send_signal, STDIN_FILENO, SIGKILL, nullptr, 0); // it may have lost its reader alone
        ::poll(ends, 1, -1);
        while (isMarked && killOthers()) ::usleep(1000);
        std::error_code ignored;
        std::filesystem::remove_all(folder, ignored);
        ::_exit(0);
    }

    /// Returns whether there were any.
    static bool killOthers() {
        bool wereThere = false;
        std::error_code ignored;
        const auto mark = std::filesystem::read_symlink("/proc/self/ns/uts");
        for (const auto& entry : std::filesystem::directory_iterator("/proc")) {
            const pid_t process = std::atoi(entry.path().filename().c_str());
            if (process <= 0 || process == ::getpid() ||
                std::filesystem::read_symlink(entry.path() / "ns/uts", ignored) != mark)
                continue;
            ::kill(process, SIGKILL);
            wereThere = true;
        }
        return wereThere;
    }
};

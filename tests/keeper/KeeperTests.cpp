/*
 * Runs Keeper in forked programs, since it acts on the process that starts it, and watches from
 * outside through pipes and waitpid. One test kills the program, the other takes away the reader
 * of its output.
 */
#include "Keeper.h"

#include "TemporaryFolder.h"
#include "rig/Process.h"

#include <gtest/gtest.h>
#include <linux/capability.h>

namespace {

TEST(KeeperTest, EndsWhatAKilledProgramHasLeft) {
    RIG_OR_SKIP();
    const TemporaryFolder folder;
    int lives[2];
    ASSERT_EQ(::pipe(lives), 0);
    const pid_t program = ::fork();
    if (program == 0) {
        Keeper::start(folder.path());
        if (::fork() == 0) {
            ::setsid();
            // The byte tells the test that this process has left the session, so the kill cannot
            // come too early.
            if (::write(lives[1], "", 1) != 1) ::_exit(1);
        }
        while (true) ::pause();
    }
    ::close(lives[1]);
    char byte;
    ASSERT_EQ(::read(lives[0], &byte, 1), 1);
    ::kill(program, SIGKILL);
    ::waitpid(program, nullptr, 0);
    // The end of the pipe comes only once the orphan is dead too, as it still holds the writing
    // end.
    EXPECT_EQ(::read(lives[0], &byte, 1), 0); // nobody holds the other end any more
    EXPECT_TRUE(rig::eventually([&] { return !std::filesystem::exists(folder.path()); }));
    ::close(lives[0]);
}

// Also one without the right to mark its processes.
TEST(KeeperTest, EndsAProgramWhoseOutputNobodyReadsAnyMore) {
    const TemporaryFolder folder;
    int output[2];
    ASSERT_EQ(::pipe(output), 0);
    const pid_t program = ::fork();
    if (program == 0) {
        // Without capabilities unshare fails, so the keeper can end only this program.
        __user_cap_header_struct version{_LINUX_CAPABILITY_VERSION_3, 0};
        const __user_cap_data_struct none[2]{};
        ::syscall(SYS_capset, &version, none);
        ::dup2(output[1], STDOUT_FILENO);
        ::close(output[0]);
        Keeper::start(folder.path());
        while (true) ::pause();
    }
    ::close(output[0]);
    ::close(output[1]);
    // With both ends closed here, the pipe has no reader left, which wakes the keeper's poll.
    EXPECT_TRUE(rig::eventually([&] { return ::waitpid(program, nullptr, WNOHANG) == program; }));
}

} // namespace

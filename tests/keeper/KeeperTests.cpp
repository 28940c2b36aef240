#include "Keeper.h"

#include "TemporaryFolder.h"
#include "rig/Process.h"

#include <gtest/gtest.h>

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
            if (::write(lives[1], "", 1) != 1) ::_exit(1);
        }
        while (true) ::pause();
    }
    ::close(lives[1]);
    char byte;
    ASSERT_EQ(::read(lives[0], &byte, 1), 1);
    ::kill(program, SIGKILL);
    ::waitpid(program, nullptr, 0);
    EXPECT_EQ(::read(lives[0], &byte, 1), 0); // nobody holds the other end any more
    EXPECT_TRUE(rig::eventually([&] { return !std::filesystem::exists(folder.path()); }));
    ::close(lives[0]);
}

} // namespace

#pragma once

#include <functional>
#include <sys/syscall.h>
#include <thread>
#include <unistd.h>

/// Runs `body` as somebody who is neither root nor this user. False when that needs rights that we don't have.
inline bool asAnotherUser(const std::function<void()>& body) {
    bool isAnother = false;
    std::thread([&] {
        isAnother = ::syscall(SYS_setresuid, 65534, 65534, 65534) == 0; // for this thread alone
        if (isAnother) body();
    }).join();
    return isAnother;
}

#define ANOTHER_USER_OR_SKIP()                                                                                         \
    if (!asAnotherUser([] {})) GTEST_SKIP() << "NOT TESTED: another user needs root"

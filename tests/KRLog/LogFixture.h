#pragma once

#include "BundleUtils/BuildFlavour.h"
#include "TemporaryFolder.h"
#include "clock/VirtualClock.h"
#include "platform/Bundle.h"
#include "platform/Clock.h"

#include <ctime>
#include <fstream>
#include <gtest/gtest.h>

inline std::string contentOf(const std::filesystem::path& file) {
    std::ifstream stream(file);
    return {std::istreambuf_iterator<char>(stream), {}};
}

/// A test with a system root and a clock of its own, in which it may play any program of the product. It begins
/// on 1 March 2025 at 10:15:00.123, in Central European Time.
class LogFixture : public testing::Test {
protected:
    LogFixture() {
        ::setenv("TZ", "CET-1", 1);
        ::tzset();
        platform::folders::setRoot(folder.path());
    }
    ~LogFixture() override {
        ::unsetenv("TZ");
        ::tzset();
        platform::folders::setRoot(usualRoot);
        platform::Bundle::setMain(usualProgram);
        kestovane::kDIRECT = true;
    }

    void play(const std::string& identifier, bool direct = true) {
        platform::Bundle::setMain({identifier, {}, {}, {{"CFBundleName", "Program"}}});
        kestovane::kDIRECT = direct;
    }

    const std::filesystem::path usualRoot = platform::folders::root();
    const platform::Bundle usualProgram = platform::Bundle::main();
    TemporaryFolder folder;
    platform::VirtualClock clock{platform::Date{1'740'820'500.123}};
};

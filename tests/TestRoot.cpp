// Part of every test program: what it writes below the system's root, logs and preferences for instance, goes
// to a folder of its own instead. Programs that it starts share that folder.

#include "TemporaryFolder.h"

#include <optional>

namespace {

struct TestRoot {
    std::optional<TemporaryFolder> folder;
    TestRoot() {
        if (std::getenv("TELLUN_ROOT")) return;
        folder.emplace();
        ::setenv("TELLUN_ROOT", folder->path().c_str(), 1);
    }
} root;

} // namespace

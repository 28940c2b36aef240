// Part of every test program, and of others that make networks: what it writes below the system's root, logs and
// preferences for instance, goes to a folder of its own instead, and temporary files too. Programs that it starts share
// that folder, and go with it; nobody else's folder is touched. The deployment there names no address that belongs to
// anybody.

#include "TemporaryFolder.h"
#include "keeper/Keeper.h"

#include <filesystem>
#include <fstream>
#include <nss.h>
#include <optional>
#include <sys/stat.h>

namespace {

struct TestRoot {
    std::optional<TemporaryFolder> folder;
    TestRoot() {
        ::__nss_configure_lookup("hosts", "files dns"); // or the machine's name services would ask its real network
        // A test with a process of its own is this program once more, and shares the folder.
        const char* starter = "TELLUN_TEST_PROCESS";
        if (const char* process = std::getenv(starter); process && std::atoi(process) == ::getppid()) return;
        // Whatever the user has set: texts are English, files for everybody, and paths short enough for sockets.
        ::setenv("LC_ALL", "C.UTF-8", 1);
        ::unsetenv("LANGUAGE");
        ::umask(022);
        ::setenv("TMPDIR", "/tmp", 1);
        // The machine's own services would take a test host's devices for theirs of the same numbers.
        ::setenv("DBUS_SYSTEM_BUS_ADDRESS", "unix:path=/dev/null", 1);
        sigset_t all, before;
        sigfillset(&all);
        ::sigprocmask(SIG_BLOCK, &all, &before); // for the keeper too; and Ctrl-C finds a folder that is looked after
        folder.emplace();
        Keeper::start(folder->path());
        ::sigprocmask(SIG_SETMASK, &before, nullptr);

        ::setenv("TELLUN_ROOT", folder->path().c_str(), 1);
        ::setenv(starter, std::to_string(::getpid()).c_str(), 1);
        const std::filesystem::path temporary = folder->path() / "tmp";
        std::filesystem::create_directories(temporary);
        std::filesystem::permissions(folder->path(), std::filesystem::perms(0755)); // some tests act as another user
        ::setenv("TMPDIR", temporary.c_str(), 1);
        const std::filesystem::path settings = folder->path() / "etc/tellun";
        std::filesystem::create_directories(settings);
        std::ofstream(settings / "deployment.conf")
            << "googlePingAddress = 192.0.2.8\ncloudflarePingAddress = 192.0.2.1\n"
               "networkCheckTargets = 192.0.2.1:53\ndnsOverHttpsUrl = https://192.0.2.30/dns-query\n";
    }
} root;

} // namespace

#ifdef __SANITIZE_THREAD__
extern "C" {

/// A thread that releases its own owner is joined by whoever comes next; at the end of the process that is nobody.
const char* __tsan_default_options() { return "report_thread_leaks=0"; }

/// Libraries that were built without the sanitizer: it does not see how their threads wait for each other.
const char* __tsan_default_suppressions() {
    return "race:libgrpc\nrace:libgpr\nrace:libabsl\nrace:libupb\nrace:libprotobuf\nrace:grpc::\n"
           "race:google::protobuf::\nrace:ossl_ht_\ncalled_from_lib:libgrpc.so\ncalled_from_lib:libgrpc++.so\n"
           "called_from_lib:libprotobuf.so\nthread:libgrpc\n";
}

} // extern "C"
#endif

/*
 * Holds two process-wide settings, the running program's bundle and the root folder, each filled
 * on first use unless set before. The folder functions build their paths on that root, and of
 * these only groupContainer also creates its folder.
 */
#include "platform/Bundle.h"

#include <cstdlib>
#include <mutex>
#include <sys/stat.h>
#include <unistd.h>

namespace platform {

namespace {

// Guards both settings. It isn't recursive: main() calls executable() while holding it, so
// executable() must not lock it or ask for a folder.
std::mutex mutex;

std::optional<Bundle>& mainBundle() {
    static std::optional<Bundle> bundle;
    return bundle;
}

std::filesystem::path& rootFolder() {
    static std::filesystem::path root = [] {
        const char* value = std::getenv("TELLUN_ROOT");
        // An empty variable counts as unset. The environment is read only once, so changing it
        // later has no effect.
        return std::filesystem::path(value && *value ? value : "/");
    }();
    return root;
}

} // namespace

Bundle Bundle::executable() {
    std::error_code error;
    // With an error code this doesn't throw; a failed read leaves the path empty. For "/usr/bin/x"
    // the resources are in "/usr/share/tellun".
    auto program = std::filesystem::read_symlink("/proc/self/exe", error);
    return {"com.kestovane.vpn.direct.PacketTunnel-Tellun",
            program,
            program.parent_path().parent_path() / "share" / "tellun",
            {{"CFBundleDisplayName", "Kestovane"},
             {"CFBundleName", "PacketTunnel-Tellun"},
             {"CFBundleShortVersionString", "1.0.0"},
             {"CFBundleVersion", "1"}},
            {}};
}

const Bundle& Bundle::main() {
    std::lock_guard guard(mutex);
    if (!mainBundle()) mainBundle() = executable();
    // The reference is used after the lock is released, which is why setMain must come before the
    // first reader: it assigns to this same object.
    return *mainBundle();
}

void Bundle::setMain(Bundle bundle) {
    std::lock_guard guard(mutex);
    mainBundle() = std::move(bundle);
}

namespace folders {

void setRoot(std::filesystem::path path) {
    std::lock_guard guard(mutex);
    rootFolder() = std::move(path);
}

std::filesystem::path root() {
    std::lock_guard guard(mutex);
    return rootFolder();
}

std::filesystem::path system(const std::string& absolutePath) {
    // The leading slash has to go, because joining an absolute path would discard the root. Under
    // "/tmp/t", "/run/tellun" becomes "/tmp/t/run/tellun".
    return root() / std::filesystem::path(absolutePath).relative_path();
}

Result<> make(const std::filesystem::path& folder) {
    std::filesystem::path current;
    // Works from the top down, as mkdir makes one level at a time: "/", "/run", "/run/tellun".
    // Folders that exist keep their mode.
    for (const auto& part : folder) {
        current /= part;
        if (part.empty()) continue; // behind a slash at the end
        if (::mkdir(current.c_str(), current == folder ? 0700 : 0755) == 0 || errno == EEXIST) continue;
        // What exists already may also stand on a read-only file system, or be closed to us.
        const int reason = errno;
        // Checks for a folder before reporting, with the reason saved first because this call may
        // change errno.
        if (std::error_code error; !std::filesystem::is_directory(current, error))
            return fail("make " + folder.string(), posixError(reason));
    }
    return {};
}

std::optional<std::filesystem::path> groupContainer(const std::string& group) {
    auto folder = system("/var/lib/tellun/groups") / group;
    if (!make(folder)) return std::nullopt;
    return folder;
}

std::filesystem::path caches() { return system("/var/cache/tellun"); }
std::filesystem::path applicationSupport() { return system("/var/lib/tellun"); }
std::filesystem::path runtime() { return system("/run/tellun"); }

} // namespace folders

} // namespace platform

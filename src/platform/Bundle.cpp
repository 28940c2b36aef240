#include "platform/Bundle.h"

#include <cstdlib>
#include <mutex>
#include <unistd.h>

namespace platform {

namespace {

std::mutex mutex;

std::optional<Bundle>& mainBundle() {
    static std::optional<Bundle> bundle;
    return bundle;
}

std::filesystem::path& rootFolder() {
    static std::filesystem::path root = [] {
        const char* value = std::getenv("TELLUN_ROOT");
        return std::filesystem::path(value && *value ? value : "/");
    }();
    return root;
}

} // namespace

Bundle Bundle::executable() {
    std::error_code error;
    auto program = std::filesystem::read_symlink("/proc/self/exe", error);
    return {"com.kestovane.vpn.direct.PacketTunnel-Tellun",
            program,
            program.parent_path().parent_path() / "share" / "tellun",
            {{"CFBundleDisplayName", "Kestovane"},
             {"CFBundleName", "PacketTunnel-Tellun"},
             {"CFBundleShortVersionString", "1.0"},
             {"CFBundleVersion", "1"}},
            {}};
}

const Bundle& Bundle::main() {
    std::lock_guard guard(mutex);
    if (!mainBundle()) mainBundle() = executable();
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
    return root() / std::filesystem::path(absolutePath).relative_path();
}

std::optional<std::filesystem::path> groupContainer(const std::string& group) {
    auto folder = system("/var/lib/tellun/groups") / group;
    std::error_code error;
    bool created = std::filesystem::create_directories(folder, error);
    if (error) return std::nullopt;
    if (created) std::filesystem::permissions(folder, std::filesystem::perms::owner_all, error);
    return folder;
}

std::filesystem::path caches() { return system("/var/cache/tellun"); }
std::filesystem::path applicationSupport() { return system("/var/lib/tellun"); }
std::filesystem::path runtime() { return system("/run/tellun"); }

} // namespace folders

} // namespace platform
